/** An encrypted copy by mail, for businesses without a vault. The mailbox that keeps it can't open it. */
import { sqlTime } from '../../db/clock.ts'
import { getDb } from '../../db/connection.ts'
import { holdDatabase } from '../../db/hold.ts'
import { type Db, insert, run, tx, value } from '../../db/sql.ts'
import { operation } from '../../gateway/operation.ts'
import type { Job } from '../../gateway/scheduler.ts'
import { build } from '../../shared/build.ts'
import { escapeHtml } from '../../shared/format/html.ts'
import { type SimpleMail, sendSimpleEmail } from '../mail/message.ts'
import { auditOnline, ensureDeviceId, reportSettings, underWaySince, updateOnline } from '../mail/record.ts'
import { assertMailServerReachable, provisionedMailbox, smtpConfig } from '../mail/smtp.ts'
import { countTry, forgetTries, isPausing } from './retries.ts'
import { CHANGED_DURING_SNAPSHOT, createEncryptedSnapshot, type EncryptedSnapshot } from './snapshots.ts'
import {
  continuityStatus,
  isBackupDue,
  recoveryKeyWanted,
  recoveryReadyForOffDeviceBackup,
  requireExportedKey,
} from './state.ts'

/**
 * Goes as it stands into the mail, the log row and the audit entry. Only the scheduler passes
 * 'automatic' and 'retry'.
 */
type Reason = 'manual' | 'automatic' | 'retry' | 'closing'

interface MailedBackup {
  readonly ok: true
  readonly id: string
  readonly vaultId: string
  readonly sizeBytes: number
}

/** As a mail it grows by a third, and then just passes the common limit of 25 MB. */
const MAX_MAIL_BACKUP_BYTES = 17 * 1024 * 1024
const TOO_LARGE = 'Encrypted backup is too large for email custody. Use Business Continuity / Tessaran for this store.'
const WAITS_FOR_KEY = 'Export the recovery key to separate media before automatic off-device backup can run'

/** Lets one mailbox file the backups of many businesses apart, where its service takes such addresses. */
function custodyAlias(email: string, vaultId: string): string {
  // An address without exactly one @ doesn't match; the empty list then leaves the domain
  // undefined, and the address is used unchanged.
  const [, name, domain] = /^([^@]+)@([^@]+)$/.exec(email) ?? []
  if (domain?.toLowerCase() !== build.mailDomain) return email
  // The tag keeps only letters and digits, and of these the last 24: a vault id 'ab-12_cd' gives
  // 'backup-ab12cd'.
  return `${name}+backup-${vaultId.replace(/[^A-Za-z0-9]/g, '').slice(-24)}@${build.mailDomain}`
}

/**
 * Each line is escaped here, since the shop name is free text. Long hashes may break anywhere, so
 * they don't widen the table.
 */
function backupPage(shopName: string, lines: readonly string[]): string {
  const cell = 'padding:8px 0;border-bottom:1px solid #e2e8f0;word-break:break-all'
  const rows = lines.map((line) => `<tr><td style="${cell}">${escapeHtml(line)}</td></tr>`)
  return `<!doctype html><html><body style="margin:0;padding:24px;background:#ffffff">
<div style="max-width:680px;margin:0 auto;font:14px/1.5 Arial,Helvetica,sans-serif;color:#0f172a">
<h2 style="margin:0 0 8px">Orvanta encrypted backup</h2>
<p style="margin:0 0 16px"><b>${escapeHtml(shopName)}</b></p>
<table style="width:100%;border-collapse:collapse;font-size:14px">${rows.join('')}</table>
<p style="margin:16px 0 0;color:#475569">The attachment is encrypted before leaving the business PC. Keep the customer's .orvarecovery file separately.</p>
</div></body></html>`
}

/**
 * Describes the container from its own header, so the mail names the vault, version and time that
 * were sealed in, even if the settings have changed since. The same lines make the plain text and
 * the HTML. The attachment is passed as a file path, so the snapshot must still exist while the
 * mail is sent.
 */
function backupMail(db: Db, { file, header, sizeBytes, cipherSha256 }: EncryptedSnapshot, reason: Reason): SimpleMail {
  const shopName = value<string>(db, 'SELECT shop_name FROM business_settings WHERE id = 1') || 'Orvanta Business'
  const { storeId, deviceId } = continuityStatus(db)
  const { vaultId, sourceCreatedAt: stamp } = header
  const lines = [
    'Orvanta encrypted off-device backup',
    `Business: ${shopName}`,
    `Vault ID: ${vaultId}`,
    ...(storeId ? [`Store ID: ${storeId}`] : []),
    `Device ID: ${deviceId || ensureDeviceId(db)}`,
    `Orvanta version: ${header.appVersion}`,
    `Created: ${stamp}`,
    `Size: ${sizeBytes} bytes`,
    `Cipher SHA-256: ${cipherSha256}`,
    `Recovery fingerprint: ${header.keyFingerprint}`,
    `Reason: ${reason}`,
  ]
  // A file name is cut at 120 characters: a long shop name must not push out the time and the ending.
  const name = `Orvanta_${shopName.slice(0, 63)}_${vaultId.slice(-12)}_${stamp.replace(/[:.]/g, '-')}.orvabackup`
  return {
    to: custodyAlias(smtpConfig(db).custodyEmail, vaultId),
    subject: `[ORVANTA-BACKUP] ${shopName} | ${vaultId} | ${stamp}`,
    text: lines.join('\n'),
    html: backupPage(shopName, lines),
    attachment: { name, contentType: 'application/octet-stream', content: { file } },
  }
}

/** A business that has outgrown the mail would else be copied and sealed, only to be refused. */
function refuseTooLarge(db: Db): void {
  // Pages times page size is the size of the main database file, known without reading it through.
  // A size equal to the limit is refused as well, because the container adds a header to the
  // encrypted bytes.
  const size = value<number>(db, 'SELECT page_count * page_size FROM pragma_page_count, pragma_page_size') ?? 0
  if (size >= MAX_MAIL_BACKUP_BYTES) throw new Error(TOO_LARGE)
}

interface Sent {
  readonly id: string
  readonly vaultId: string
  readonly recipient: string
  readonly sizeBytes: number
  readonly cipherSha256: string
}

/**
 * The missing key is refused before any copying starts. The snapshot is disposed of when this
 * function ends, by return or by throw, so the send has to be awaited in here.
 */
async function mailSnapshot(db: Db, reason: Reason, isSame: () => boolean): Promise<Sent> {
  smtpConfig(db)
  requireExportedKey(db, 'Export the recovery key to separate media before creating an off-device backup')
  await using snapshot = await createEncryptedSnapshot(
    db,
    () => assertMailServerReachable(db),
    () => {
      // Counted before the size check, so the count doesn't depend on the database being small
      // enough.
      countTry(db, 'mail')
      refuseTooLarge(db)
    },
  )
  // Sealing takes a while, and another business may have been opened or restored meanwhile. Its
  // mailbox must not get this copy, so the check stands before the mail is built from the
  // settings.
  if (!isSame()) throw new Error(CHANGED_DURING_SNAPSHOT)
  const { header, sizeBytes, cipherSha256 } = snapshot
  // The first check went by the database's pages; this one goes by the finished container, which
  // is what gets attached.
  if (sizeBytes > MAX_MAIL_BACKUP_BYTES) throw new Error(TOO_LARGE)
  const mail = backupMail(db, snapshot, reason)
  const { id } = await sendSimpleEmail(db, mail)
  return { id, vaultId: header.vaultId, recipient: mail.to, sizeBytes, cipherSha256 }
}

/**
 * Runs inside the caller's transaction, so the settings, the log row and the audit entry stand or
 * fall together. Clearing the pending mark ends a series of retries.
 */
function recordSuccess(db: Db, user: number | null, reason: Reason, sent: Sent): void {
  const { vaultId, recipient, sizeBytes, cipherSha256 } = sent
  const time = sqlTime()
  updateOnline(db, { backup_last_success_at: time, backup_last_error: null, backup_pending: 0 })
  forgetTries(db, 'mail')
  insert(db, 'offsite_backup_log', {
    vault_id: vaultId,
    recipient,
    reason,
    size_bytes: sizeBytes,
    cipher_sha256: cipherSha256,
    status: 'sent',
    created_at: time,
    sent_at: time,
  })
  auditOnline(db, user, 'OFFSITE_BACKUP_SENT', { reason, vaultId, recipient, sizeBytes, cipherSha256 })
}

function recordFailure(db: Db, user: number | null, reason: Reason, error: string): void {
  // The key waits for the owner: no second try can mend that.
  const lacksKey = provisionedMailbox(db) && !recoveryReadyForOffDeviceBackup(db)
  // After a network error with the key exported, the copy stays pending and the scheduler tries
  // again as 'retry'. Without the key it isn't pending. The stored error also tells claimAttempt
  // that this attempt is over.
  updateOnline(db, { backup_last_error: error, backup_pending: !lacksKey })
  insert(db, 'offsite_backup_log', {
    vault_id: continuityStatus(db).vaultId,
    recipient: reportSettings(db).custody_email,
    reason,
    status: 'failed',
    error,
    created_at: sqlTime(),
  })
  auditOnline(db, user, 'OFFSITE_BACKUP_FAILED', { reason, error })
}

/** Sends under way, whoever began them. */
let sending = 0

/** The outcome is written only into the business that the send began with; the caller learns it either way. */
async function offsiteBackupNow(db: Db, user: number | null, reason: Reason): Promise<MailedBackup> {
  // Taken before the first wait, so that it stands for the business whose data is sent.
  const isSame = holdDatabase(db)
  // A fresh time with no error marks the attempt as under way; claimAttempt in another window
  // refuses on just that.
  updateOnline(db, { backup_last_attempt_at: sqlTime(), backup_last_error: null })
  sending++
  try {
    const sent = await mailSnapshot(db, reason, isSame)
    if (isSame()) tx(db, () => recordSuccess(db, user, reason, sent))
    return { ok: true, id: sent.id, vaultId: sent.vaultId, sizeBytes: sent.sizeBytes }
  } catch (error) {
    // The failure is recorded and still thrown on, so the caller must handle it.
    if (isSame()) tx(db, () => recordFailure(db, user, reason, (error as Error).message))
    throw error
  } finally {
    sending--
  }
}

/** Mails the closed day's books, where the owner asked for that. */
export async function sendBackupAfterClosing(): Promise<void> {
  const db = getDb()
  const policy = reportSettings(db)
  // Goes straight to the send, without the scheduler's tests for due time, pause and claim.
  if (policy.backup_enabled && policy.backup_send_on_closing) await offsiteBackupNow(db, null, 'closing')
}

/** Refused while another window may be sending one. An attempt that has left its error is over. */
function claimAttempt(db: Db): boolean {
  // Test and mark are one statement, so two windows can't both win the claim. A missing attempt
  // time makes BETWEEN null, which COALESCE turns into 0, so the claim succeeds. A time later than
  // now, left by a clock since set back, falls outside the range and doesn't block either.
  const claim = `UPDATE online_services SET backup_last_attempt_at = ?2, backup_last_error = NULL
    WHERE id = 1 AND (backup_last_error IS NOT NULL OR NOT COALESCE(backup_last_attempt_at BETWEEN ?1 AND ?2, 0))`
  return run(db, claim, underWaySince(), sqlTime()).changes > 0
}

async function mailWhenDue(): Promise<void> {
  const db = getDb()
  const row = reportSettings(db)
  // The counter covers sends of this process, manual ones included; other windows are kept off by
  // the claim.
  if (sending > 0 || !row.backup_enabled || !provisionedMailbox(db)) return
  if (!recoveryReadyForOffDeviceBackup(db)) {
    const error = recoveryKeyWanted(db, WAITS_FOR_KEY)
    // Written only when the text differs, so a key that stays missing doesn't cause a write on
    // each run.
    if (row.backup_last_error !== error) updateOnline(db, { backup_last_error: error, backup_pending: 0 })
    return
  }
  // An interval of 0 or none counts as 24 hours, 2 is raised to 6, and 48 stays 48.
  const isDue = isBackupDue(row.backup_last_success_at, Math.max(6, row.backup_interval_hours || 24))
  // The claim comes last because it writes: tested earlier, it would mark an attempt that a pause
  // then stops. A pending copy goes as 'retry' even when the interval has passed as well.
  if ((row.backup_pending || isDue) && !isPausing(db, 'mail') && claimAttempt(db))
    await offsiteBackupNow(db, null, row.backup_pending ? 'retry' : 'automatic')
}

/**
 * Runs far more often than it mails, so that a failed or overdue copy is soon taken up;
 * mailWhenDue decides whether anything is sent.
 */
export const mailedBackupsJob: Job = {
  name: 'mailedBackups',
  label: 'Quillmart off-device backup scheduler',
  first: 30_000,
  every: 10 * 60_000,
  run: mailWhenDue,
}

export const mailedBackupOperations = {
  backupNow: operation({ roles: ['owner'] }, ({ db, session }) => offsiteBackupNow(db, session.userId, 'manual')),
}
