import { sqlTime } from '../../db/clock.ts'
import { run, type SqlValue, tx } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { readSetting, type SettingsField, settingsFields } from './fields.ts'
import { type BusinessSettings, getSettings } from './record.ts'

const assignments = Object.values(settingsFields).map(([column]) => `${column} = ?`)

/** Saves the whole page of settings at once; there is no partial update. */
function updateSettings({ db, session }: Request, input: Untrusted<BusinessSettings>) {
  const saved: Record<string, SqlValue | string[]> = {}
  for (const field of Object.keys(settingsFields) as SettingsField[])
    saved[field] = readSetting(field, input[field], db)

  tx(db, () => {
    run(
      db,
      `UPDATE business_settings SET ${assignments.join(', ')}, updated_by = ?, updated_at = ? WHERE id = 1`,
      ...Object.values(saved).map((value) => (Array.isArray(value) ? JSON.stringify(value) : value)),
      session.userId,
      sqlTime(),
    )
    const { businessLogoDataUrl, ...details } = saved
    audit(db, {
      user: session.userId,
      action: 'SETTINGS_UPDATED',
      type: 'business_settings',
      id: 1,
      details: { ...details, hasBusinessLogo: businessLogoDataUrl !== null },
    })
  })
  // Nothing is shared yet, so there is nothing that sharing could have failed at.
  return { ...(getSettings(db) as BusinessSettings), cloudSettingsNotice: null as string | null }
}

export const settings = {
  get: operation({ session: true }, ({ db }) => getSettings(db)),
  update: operation({ roles: ['owner'] }, updateSettings),
}
