/** What the owner chooses about reports, notices and mailed backups, and the one view of how these services stand. */
import { sqlTime } from '../../db/clock.ts'
import { type Db, type SqlValue, tx, value } from '../../db/sql.ts'
import { asText, isGiven } from '../../gateway/input.ts'
import { normalizeTransactionEmailPolicy, type TransactionEmailPolicy } from '../../gateway/noticeQueue.ts'
import { operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { backupIntervals, backupRetentions, pulseModes, reportLanguages } from '../../shared/choices.ts'
import { continuityStatus, requireExportedKey } from '../backups/state.ts'
import { auditOnline, ensureDeviceId, type OnlineRow, reportSettings, updateOnline } from './record.ts'
import { DEFAULT_SENDER_NAME, plainEmail, provisionedMailbox, validEmail } from './smtp.ts'

/**
 * How one setting travels between its column, the owner's form and the activity log. onlineStatus
 * uses stored; saveOnlinePolicy feeds the result of stored into chosen, so a save can fall back on
 * what is there.
 */
interface Field<Value> {
  readonly column: keyof OnlineRow
  /** What the column's content means. */
  stored(content: OnlineRow[keyof OnlineRow]): Value
  /** What a save makes of the value that was sent, which may be missing or nonsense. */
  chosen(sent: unknown, stored: Value): Value
  /** Where the activity log has a name of its own for it. */
  readonly auditName?: string
}

/**
 * With 'kept', a save that leaves the flag out changes nothing; with 'off', it switches the flag
 * off. A caller that saves only some settings must therefore still send the 'off' flags that
 * should stay on.
 */
function flag(column: keyof OnlineRow, whenAbsent: 'kept' | 'off'): Field<boolean> {
  return {
    column,
    stored: Boolean,
    // Only undefined counts as left out: null is a value that was sent, and means off.
    chosen: (sent, stored) => (sent === undefined ? whenAbsent === 'kept' && stored : Boolean(sent)),
  }
}

/** One of the values. Anything else keeps the stored one; a column that holds none of them means the first. */
function choice<const Value extends string | number>(
  column: keyof OnlineRow,
  values: readonly [Value, ...Value[]],
): Field<Value> {
  return {
    column,
    // The fallback uses ?? and not ||, because 0 is a proper value among the weekdays.
    stored: (content) => among(values, content) ?? values[0],
    chosen: (sent, stored) => among(values, sent) ?? stored,
  }
}

/** One of the numbers; anything else gives the usual one. */
function step(column: keyof OnlineRow, steps: readonly number[], usual: number, auditName: string): Field<number> {
  return {
    column,
    // Zero, null and unreadable content all mean the usual number. Other numbers are passed on
    // even when they aren't among the steps; only a save brings them back to one.
    stored: (content) => Number(content) || usual,
    // The stored number is not consulted: with an interval of 6 hours stored, a save that doesn't
    // send one sets 24.
    chosen: (sent) => among(steps, sent) ?? usual,
    auditName,
  }
}

/**
 * Returns the list's own value and not what was sent, so the text "3" becomes the number 3.
 */
function among<Value extends string | number>(values: readonly Value[], sent: unknown): Value | undefined {
  const text = asText(sent)
  // Number('') is 0, so without isGiven a blank would pass for weekday 0.
  return values.find((known) => (typeof known === 'number' ? isGiven(text) && known === Number(text) : known === text))
}

function timeOfDay(column: keyof OnlineRow): Field<string> {
  return {
    column,
    stored: (content) => asText(content) || '20:00',
    // A missing or null time keeps the stored one, but a malformed one does not: "7:30" and
    // "24:00" both become 20:00, while " 07:30 " is trimmed and accepted.
    chosen: (sent, stored) => /^([01]\d|2[0-3]):[0-5]\d$/.exec(asText(sent ?? stored).trim())?.[0] ?? '20:00',
  }
}

const recipient: Field<string> = {
  column: 'report_recipient',
  stored: plainEmail,
  // An empty text is not missing, so it replaces the stored address. Whether the result is a valid
  // address is left to checkPolicy.
  chosen: (sent, stored) => plainEmail(sent ?? stored),
}

/**
 * The one setting that is an object. saveOnlinePolicy writes it as JSON, so the normalizer has to
 * take the column's text as well as the object that was sent.
 */
const noticeKinds: Field<TransactionEmailPolicy> = {
  column: 'transaction_email_policy',
  stored: normalizeTransactionEmailPolicy,
  chosen: (sent, stored) => normalizeTransactionEmailPolicy(sent ?? stored),
}

/**
 * The single list of settings. A key is the name in the input, in the status and, unless auditName
 * says otherwise, in the activity log; a new entry thereby joins the type, the status and the save
 * at once.
 */
const fields = {
  reportsEnabled: flag('report_enabled', 'off'),
  reportRecipient: recipient,
  reportLanguage: choice('report_language', reportLanguages),
  businessPulseEnabled: flag('business_pulse_enabled', 'kept'),
  businessPulseMode: choice('business_pulse_mode', pulseModes),
  businessPulseDashboard: flag('business_pulse_dashboard', 'kept'),
  businessPulseEmail: flag('business_pulse_email', 'kept'),
  businessPulsePdf: flag('business_pulse_pdf', 'kept'),
  reportDailyEnabled: flag('report_daily_enabled', 'kept'),
  reportTime: timeOfDay('report_time'),
  reportWeeklyEnabled: flag('report_weekly_enabled', 'kept'),
  reportWeeklyDay: choice<number>('report_weekly_day', [0, 1, 2, 3, 4, 5, 6]),
  reportWeeklyTime: timeOfDay('report_weekly_time'),
  reportMonthlyEnabled: flag('report_monthly_enabled', 'kept'),
  reportMonthlyTime: timeOfDay('report_monthly_time'),
  reportSendOnClosing: flag('report_send_on_closing', 'off'),
  transactionEmailsEnabled: flag('transaction_email_enabled', 'kept'),
  transactionEmailPolicy: noticeKinds,
  backupEnabled: flag('backup_enabled', 'off'),
  backupIntervalHours: step('backup_interval_hours', backupIntervals, 24, 'backupInterval'),
  backupSendOnClosing: flag('backup_send_on_closing', 'off'),
  localBackupRetention: step('local_backup_retention', backupRetentions, 30, 'localRetention'),
}

/**
 * Each setting's type is what its stored function returns, so it can't drift from the list.
 */
type OnlinePolicy = { readonly [Name in keyof typeof fields]: ReturnType<(typeof fields)[Name]['stored']> }

/**
 * Object.entries forgets which key goes with which type; the cast restores the names, and the
 * values stay unknown until policyOf.
 */
const allFields = Object.entries(fields) as [keyof OnlinePolicy, Field<unknown>][]

/**
 * Builds a whole policy by asking the reader for each field: the status reads the stored values, a
 * save the chosen ones. The cast relies on the reader returning the field's own type.
 */
function policyOf(read: (field: Field<unknown>, name: keyof OnlinePolicy) => unknown): OnlinePolicy {
  return Object.fromEntries(allFields.map(([name, field]) => [name, read(field, name)])) as OnlinePolicy
}

export interface OnlineServicesStatus extends OnlinePolicy {
  readonly mailerConfigured: boolean
  readonly senderEmail: string
  readonly senderName: string
  readonly custodyEmail: string
  /**
   * Speaks of the reportRecipient shown in this same status, which may be the business's contact
   * address.
   */
  readonly reportVerified: boolean
  readonly reportVerifiedAt: string
  /** Also counts the notices that were given up. */
  readonly transactionOutboxPending: number
  readonly transactionLastError: string
  readonly reportLastAttemptAt: string
  readonly reportLastSuccessAt: string
  readonly reportLastBusinessDate: string
  readonly reportLastError: string
  readonly backupPending: boolean
  readonly backupLastAttemptAt: string
  readonly backupLastSuccessAt: string
  readonly backupLastError: string
  readonly recoveryKeyExportedAt: string
  readonly recoveryKeyFingerprint: string
  readonly recoveryKeyLost?: true
  readonly vaultId: string
  readonly deviceId: string
}

/**
 * An address must not be empty, because requesting a code resets the confirmed one to an empty
 * text and two blanks would match. A save leaves the confirmation alone, so changing the recipient
 * and then changing it back needs no new code unless one was requested in between.
 */
function isConfirmed(row: OnlineRow, address: string): boolean {
  return address !== '' && address === row.report_verified_email && Boolean(row.report_verified_at)
}

/** Asks the system's keyring: never call it in the path of a sale. */
export function onlineStatus(db: Db): OnlineServicesStatus {
  const row = reportSettings(db)
  const { recoveryKeyExportedAt, recoveryKeyFingerprint, recoveryKeyLost, vaultId } = continuityStatus(db)
  // Stands in when no recipient is stored, for this view only: saving starts from the column
  // itself. If it is not one valid address, the recipient shown is empty.
  const contact = plainEmail(value(db, 'SELECT contact_email FROM business_settings WHERE id = 1'))
  // Receipts may show two addresses there.
  const reportRecipient = plainEmail(row.report_recipient) || (validEmail(contact) ? contact : '')
  const unsent = "SELECT COUNT(*) FROM transaction_email_outbox WHERE status IN ('pending', 'sending', 'failed')"
  // The settings are spread first so that the reportRecipient below, with its fallback, replaces
  // the stored one. The other order would lose the fallback.
  return {
    ...policyOf((field) => field.stored(row[field.column])),
    mailerConfigured: provisionedMailbox(db) !== undefined,
    senderEmail: row.sender_email,
    senderName: row.sender_name || DEFAULT_SENDER_NAME,
    custodyEmail: row.custody_email,
    reportRecipient,
    reportVerified: isConfirmed(row, reportRecipient),
    reportVerifiedAt: row.report_verified_at ?? '',
    transactionOutboxPending: value<number>(db, unsent) ?? 0,
    transactionLastError: row.transaction_email_last_error ?? '',
    reportLastAttemptAt: row.report_last_attempt_at ?? '',
    reportLastSuccessAt: row.report_last_success_at ?? '',
    reportLastBusinessDate: row.report_last_business_date ?? '',
    reportLastError: row.report_last_error ?? '',
    backupPending: Boolean(row.backup_pending),
    backupLastAttemptAt: row.backup_last_attempt_at ?? '',
    backupLastSuccessAt: row.backup_last_success_at ?? '',
    backupLastError: row.backup_last_error ?? '',
    recoveryKeyExportedAt,
    recoveryKeyFingerprint,
    ...(recoveryKeyLost && { recoveryKeyLost }),
    vaultId,
    deviceId: ensureDeviceId(db),
  }
}

/**
 * Nothing is switched on that could not be delivered, or would go to an address that nobody has confirmed. What was on
 * before stays as it is: a lost key or an unconfirmed address must not lock all the other settings.
 */
function checkPolicy(db: Db, row: OnlineRow, policy: OnlinePolicy): void {
  // Compares the policy about to be saved with the row as it still is, so it must run before the
  // update.
  const { reportRecipient } = policy
  const confirmed = isConfirmed(row, reportRecipient)
  // A new recipient counts as switching reports and alerts on again. If reports were on and the
  // address stays, nothing is asked; if the address changes, the new one must be confirmed first.
  // Backups don't depend on this address.
  const redirected = reportRecipient !== plainEmail(row.report_recipient)
  const reports = policy.reportsEnabled && (redirected || !row.report_enabled)
  const alerts = policy.transactionEmailsEnabled && (redirected || !row.transaction_email_enabled)
  const backups = policy.backupEnabled && !row.backup_enabled
  // Applies even with everything switched off. An empty address passes here, but is never
  // confirmed and so can't carry reports or alerts.
  if (reportRecipient && !validEmail(reportRecipient)) throw new Error('Enter a valid report recipient email')
  if (reports && !confirmed) throw new Error('Confirm the report email before enabling automated reports')
  if ((reports || backups || alerts) && !provisionedMailbox(db))
    throw new Error('Online delivery must be provisioned before enabling this feature')
  if (alerts && !confirmed) throw new Error('Confirm the Owner email before enabling transaction alerts')
  if (backups)
    requireExportedKey(db, 'Export the recovery key to separate media before enabling automatic off-device backup')
}

function saveOnlinePolicy({ db, session }: Request, input: Untrusted<Partial<OnlinePolicy>>): OnlineServicesStatus {
  const row = reportSettings(db)
  // Every setting gets a value, sent or not, so the save below rewrites all the columns of the
  // list.
  const policy = policyOf((field, name) => field.chosen(input[name], field.stored(row[field.column])))
  // Throws before anything is written: a refused save changes none of the settings, not even those
  // that were fine.
  checkPolicy(db, row, policy)
  const columns: Record<string, SqlValue> = { updated_at: sqlTime() }
  const details: Record<string, unknown> = {}
  for (const [name, { column, auditName }] of allFields) {
    const chosen = policy[name]
    // Only the kinds of notices are an object and need JSON to fit a column.
    columns[column] = typeof chosen === 'object' ? JSON.stringify(chosen) : chosen
    // Logs the values as they will be stored, after the fallbacks, and not as they were sent.
    details[auditName ?? name] = chosen
  }
  tx(db, () => {
    updateOnline(db, columns)
    auditOnline(db, session.userId, 'ONLINE_SERVICE_POLICY_UPDATED', details)
  })
  // Read afresh after the transaction, so the caller sees what the columns now hold.
  return onlineStatus(db)
}

export const policyOperations = {
  status: operation({ roles: ['owner'] }, ({ db }) => onlineStatus(db)),
  setPolicy: operation({ roles: ['owner'] }, saveOnlinePolicy),
}
