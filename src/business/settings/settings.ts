/*
 * Reads and saves the owner's settings. An update runs each field through its reader first, then
 * writes the row, the waiting business name and the audit entry in one transaction, and answers
 * with the settings read back.
 */
import { sqlTime } from '../../db/clock.ts'
import { type SqlValue, tx, update, value } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { readSetting, type SettingsField, settingsFields } from './fields.ts'
import { type BusinessSettings, columnOf, getSettings } from './record.ts'
import { queueBusinessNameV24 } from './sharedName.ts'

/** Saves the whole page of settings at once; there is no partial update. */
function updateSettings({ db, session }: Request, input: Untrusted<BusinessSettings>) {
  const saved: Record<string, SqlValue | string[]> = {}
  const columns: Record<string, SqlValue> = {}
  // All readers run before the transaction opens, so a refused field leaves nothing written.
  for (const field of Object.keys(settingsFields) as SettingsField[]) {
    const setting = readSetting(field, input[field], db)
    saved[field] = setting
    columns[columnOf(field)] = Array.isArray(setting) ? JSON.stringify(setting) : setting
  }

  tx(db, () => {
    // Compared before the update, which would make both names equal.
    const isRenamed = value(db, 'SELECT shop_name FROM business_settings WHERE id = 1') !== saved.shopName
    update(db, 'business_settings', 1, { ...columns, updated_by: session.userId, updated_at: sqlTime() })
    if (isRenamed) queueBusinessNameV24(db, String(saved.shopName))
    // The audit entry records only whether there is a logo, not its long text.
    const { businessLogoDataUrl, ...details } = saved
    audit(db, {
      user: session.userId,
      action: 'SETTINGS_UPDATED',
      type: 'business_settings',
      id: 1,
      details: { ...details, hasBusinessLogo: businessLogoDataUrl !== null },
    })
  })
  return getSettings(db) as BusinessSettings
}

export const settings = {
  get: operation({ session: true }, ({ db }) => getSettings(db)),
  update: operation({ roles: ['owner'] }, updateSettings),
}
