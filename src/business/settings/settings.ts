import { sqlTime } from '../../db/clock.ts'
import { type SqlValue, tx, update } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { readSetting, type SettingsField, settingsFields } from './fields.ts'
import { type BusinessSettings, getSettings } from './record.ts'

/** Saves the whole page of settings at once; there is no partial update. */
function updateSettings({ db, session }: Request, input: Untrusted<BusinessSettings>) {
  const saved: Record<string, SqlValue | string[]> = {}
  const columns: Record<string, SqlValue> = {}
  for (const field of Object.keys(settingsFields) as SettingsField[]) {
    const value = readSetting(field, input[field], db)
    saved[field] = value
    columns[settingsFields[field][0]] = Array.isArray(value) ? JSON.stringify(value) : value
  }

  tx(db, () => {
    update(db, 'business_settings', 1, { ...columns, updated_by: session.userId, updated_at: sqlTime() })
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
