/** The one row that holds what the business decided about mail, and the mailbox's login beside it. */
import { randomBytes } from 'node:crypto'
import { now, sqlTime } from '../../db/clock.ts'
import { type Db, get, type SqlValue, update } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { secretFile } from '../../gateway/secretFile.ts'
import type { AuditAction } from '../../shared/auditActions.ts'

type TextColumn =
  | 'smtp_host'
  | 'sender_email'
  | 'sender_name'
  | 'custody_email'
  | 'report_recipient'
  | 'report_verified_email'
  | 'report_language'
  | 'business_pulse_mode'
  | 'report_time'
  | 'report_weekly_time'
  | 'report_monthly_time'
  | 'transaction_email_policy'
  | 'device_id'
  | 'verification_email'
  | 'verification_hash'
  | 'updated_at'

type OptionalTextColumn =
  | 'mailer_configured_at'
  | 'report_verified_at'
  | 'transaction_email_last_error'
  | 'report_last_attempt_at'
  | 'report_last_success_at'
  | 'report_last_business_date'
  | 'report_last_error'
  | 'backup_last_attempt_at'
  | 'backup_last_success_at'
  | 'backup_last_error'
  | 'verification_expires_at'

type NumberColumn =
  | 'smtp_port'
  | 'smtp_secure'
  | 'report_enabled'
  | 'business_pulse_enabled'
  | 'business_pulse_dashboard'
  | 'business_pulse_email'
  | 'business_pulse_pdf'
  | 'report_daily_enabled'
  | 'report_weekly_enabled'
  | 'report_weekly_day'
  | 'report_monthly_enabled'
  | 'report_send_on_closing'
  | 'transaction_email_enabled'
  | 'backup_enabled'
  | 'backup_interval_hours'
  | 'backup_send_on_closing'
  | 'backup_pending'
  | 'local_backup_retention'

export type OnlineRow = Readonly<
  Record<TextColumn, string> & Record<OptionalTextColumn, string | null> & Record<NumberColumn, number>
>

interface MailerCredentials {
  readonly smtpUser: string
  readonly smtpAppPassword: string
}

export const mailCredentials = secretFile<MailerCredentials>(
  'online-services-secrets.bin',
  'Windows protected storage is unavailable; mail credentials cannot be stored safely',
)

/** The whole row. Every start makes sure that it is there. */
export function reportSettings(db: Db): OnlineRow {
  return get<OnlineRow>(db, 'SELECT * FROM online_services WHERE id = 1') as OnlineRow
}

export function updateOnline(db: Db, changes: { readonly [Column in keyof OnlineRow]?: SqlValue }): void {
  update(db, 'online_services', 1, changes)
}

export function auditOnline(db: Db, user: number | null, action: AuditAction, details: object): void {
  audit(db, { user, action, type: 'online_service', id: 'mailer', details })
}

/**
 * A send that began since then may still be under way, in another window of the application. It is shorter than the pause
 * between two checks: the next one makes up for a window that was killed.
 */
export const underWaySince = () => sqlTime(new Date(now().getTime() - 9 * 60_000))

/** Without an error before a report is sent, with it after a send that failed. */
export function markReportAttempt(db: Db, error?: string): void {
  updateOnline(db, { report_last_attempt_at: sqlTime(), report_last_error: error || null })
}

export function markReportSuccess(db: Db, businessDate: string): void {
  updateOnline(db, {
    report_last_success_at: sqlTime(),
    report_last_business_date: businessDate,
    report_last_error: null,
  })
}

/** Tells this computer's mails from those of others that use the same mailbox. Made at first need. */
export function ensureDeviceId(db: Db): string {
  const known = reportSettings(db).device_id
  if (known) return known
  const deviceId = `maildev_${randomBytes(12).toString('hex')}`
  updateOnline(db, { device_id: deviceId })
  return deviceId
}

/** The language of the owner's reports and codes: the chosen one, else the business's own. */
export function reportLanguage(row: OnlineRow, businessLanguage: string | undefined): 'en' | 'rw' {
  return (row.report_language === 'follow' ? businessLanguage : row.report_language) === 'rw' ? 'rw' : 'en'
}
