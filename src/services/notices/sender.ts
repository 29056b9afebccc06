/** Mails the queued notices to the owner, a few at a time, and tries a failed one again after ever longer pauses. */
import { hash } from 'node:crypto'
import { baseCurrency } from '../../business/money/currencies.ts'
import { now, sqlTime } from '../../db/clock.ts'
import { getDb } from '../../db/connection.ts'
import { holdDatabase } from '../../db/hold.ts'
import { keptLogo } from '../../db/logos.ts'
import { all, type Db, run, tx, update, value } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { safeDetails, type TransactionEmailPayload } from '../../gateway/noticeQueue.ts'
import type { Job } from '../../gateway/scheduler.ts'
import { logFault } from '../../platform/log.ts'
import { sendSimpleEmail } from '../mail/message.ts'
import { onlineStatus } from '../mail/policy.ts'
import { updateOnline } from '../mail/record.ts'
import { MailboxError } from '../mail/smtp.ts'
import { render } from './render.ts'

interface QueuedNotice {
  readonly id: number
  readonly recipient: string
  readonly payload_json: string
  readonly attempts: number
}

const MINUTE = 60_000
/** Mail services lock a mailbox that sends in bursts. */
const BATCH = 10
const MOST_ATTEMPTS = 12
/** In minutes. */
const LONGEST_PAUSE = 320

const minutesFromNow = (minutes: number) => new Date(now().getTime() + minutes * MINUTE)

async function processOutbox(db: Db): Promise<void> {
  releaseInterrupted(db)
  const due = dueNotices(db)
  // Before the status, which asks the keyring: most checks find nothing to send.
  if (due.length === 0) return
  const { mailerConfigured, reportVerified } = onlineStatus(db)
  if (!mailerConfigured || !reportVerified) return
  // After a restore or a reset, these ids belong to other rows.
  const sameDatabase = holdDatabase(db)
  for (const row of due) {
    if (!claim(db, row.id)) continue
    try {
      const payload = payloadOf(db, row)
      const { shopName: businessName, logoDataUrl } = payload
      const mail = render(payload, baseCurrency(db).code)
      // It names the entry of the activity log, so no other notice has the same.
      const key = hash('sha256', row.payload_json)
      await sendSimpleEmail(db, { ...mail, to: row.recipient, logoDataUrl, businessName, key })
      if (!sameDatabase()) return
      markSent(db, row, payload)
    } catch (error) {
      logFault('transaction email', error)
      if (!sameDatabase()) return
      // The others would fail alike. No attempt is counted, or days without internet would use them all up.
      const isMailboxShut = error instanceof MailboxError
      markFailed(db, row.id, (error as Error).message, isMailboxShut ? undefined : nextAttempt(row))
      if (isMailboxShut) return
    }
  }
}

/**
 * The application ended during these sends. That is no fault of the notice, so no attempt is counted. One that seems to
 * begin later was under way while the clock stood ahead.
 */
function releaseInterrupted(db: Db): void {
  run(
    db,
    `UPDATE transaction_email_outbox
     SET status = 'failed', last_error = COALESCE(NULLIF(last_error, ''), 'Interrupted while sending')
     WHERE status = 'sending' AND datetime(COALESCE(NULLIF(last_attempt_at, ''), created_at)) NOT BETWEEN ? AND ?`,
    sqlTime(minutesFromNow(-10)),
    sqlTime(minutesFromNow(10)),
  )
}

/**
 * The newest ones, in their order. After days without internet hundreds wait, and the mail service takes only so many a
 * day: what has just happened must not stand behind last week's news.
 *
 * Names its index: in the order of the ids, the planner might walk through every notice that was ever sent. A next try
 * beyond the longest pause was set by a clock that stood ahead, and is due.
 */
function dueNotices(db: Db): QueuedNotice[] {
  return all<QueuedNotice>(
    db,
    `SELECT id, recipient, payload_json, attempts
     FROM transaction_email_outbox INDEXED BY idx_transaction_email_outbox_status
     WHERE status IN ('pending', 'failed') AND attempts < ?
       AND (COALESCE(datetime(next_attempt_at), '') <= ? OR datetime(next_attempt_at) > ?)
     ORDER BY id DESC LIMIT ?`,
    MOST_ATTEMPTS,
    sqlTime(),
    sqlTime(minutesFromNow(LONGEST_PAUSE)),
    BATCH,
  ).reverse()
}

/** Another copy of the application may have taken the row since it was read. */
function claim(db: Db, id: number): boolean {
  const claimed = run(
    db,
    `UPDATE transaction_email_outbox SET status = 'sending', last_attempt_at = ?
     WHERE id = ? AND status IN ('pending', 'failed')`,
    sqlTime(),
    id,
  )
  return claimed.changes > 0
}

function payloadOf(db: Db, row: QueuedNotice): TransactionEmailPayload {
  const payload: TransactionEmailPayload = JSON.parse(row.payload_json || '{}')
  const logoDataUrl = payload.logoSha256 ? (keptLogo(db, payload.logoSha256) ?? '') : payload.logoDataUrl
  return { ...payload, logoDataUrl, details: recordedDetails(db, payload.auditId) ?? payload.details }
}

/** The activity log has the last word on what happened. */
function recordedDetails(db: Db, auditId: number): unknown {
  const text = value<string>(db, 'SELECT details FROM audit_logs WHERE id = ? AND json_valid(details)', auditId)
  return text ? safeDetails(JSON.parse(text)) : undefined
}

function markSent(db: Db, { id, recipient }: QueuedNotice, { auditId, action }: TransactionEmailPayload): void {
  tx(db, () => {
    update(db, 'transaction_email_outbox', id, { status: 'sent', sent_at: sqlTime(), last_error: null })
    updateOnline(db, { transaction_email_last_error: null })
    const details = { recipient, sourceAuditId: auditId, sourceAction: action }
    audit(db, { user: null, action: 'TRANSACTION_EMAIL_SENT', type: 'transaction_email', id, details })
  })
}

/** The pause doubles from 5 minutes up to the longest. */
const nextAttempt = ({ attempts }: QueuedNotice) => ({
  attempts: attempts + 1,
  next_attempt_at: minutesFromNow(Math.min(5 * 2 ** attempts, LONGEST_PAUSE)).toISOString(),
})

function markFailed(db: Db, id: number, message: string, next?: ReturnType<typeof nextAttempt>): void {
  const error = message.slice(0, 1000)
  tx(db, () => {
    update(db, 'transaction_email_outbox', id, { status: 'failed', last_error: error, ...next })
    updateOnline(db, { transaction_email_last_error: error })
  })
}

export const noticesJob: Job = {
  name: 'notices',
  label: 'Orvanta transaction mailer',
  first: 20_000,
  every: 5 * MINUTE,
  run: () => processOutbox(getDb()),
}
