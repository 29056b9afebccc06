/** The one way on which a report reaches the owner, whoever or whatever asked for it. */
import { localDateIso, now, sqlTime } from '../../db/clock.ts'
import { holdDatabase } from '../../db/hold.ts'
import { type Db, get, insert, run, tx, update } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { asText } from '../../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { platform } from '../../platform/platform.ts'
import { mailerSender } from '../../services/mail/message.ts'
import { onlineStatus } from '../../services/mail/policy.ts'
import { markReportAttempt, markReportSuccess, reportSettings, underWaySince } from '../../services/mail/record.ts'
import { assertMailServerReachable, smtpSendEnvelope, validEmail } from '../../services/mail/smtp.ts'
import type { UserRole } from '../../shared/roles.ts'
import { periodFor, type ReportKind, type ReportPeriod } from '../periods.ts'
import { pulseModeOn } from '../pulse.ts'
import { read } from '../reader.ts'
import { mimeMessage } from './message.ts'
import { pdfHtml } from './pdf.ts'
import { reportView } from './view.ts'

const automatic = { sent: 'AUTOMATED_REPORT_SENT', failed: 'AUTOMATED_REPORT_FAILED' } as const

/** Why a report is sent, and what the activity log then calls it. */
const reasons = {
  manual: { sent: 'OWNER_REPORT_MANUAL_SENT', failed: 'OWNER_REPORT_MANUAL_FAILED' },
  staff_request: { sent: 'STAFF_REPORT_SENT_TO_OWNER', failed: 'STAFF_REPORT_TO_OWNER_FAILED' },
  test: { sent: 'OWNER_REPORT_TEST_SENT', failed: 'OWNER_REPORT_TEST_FAILED' },
  closing: automatic,
  daily_scheduled: automatic,
  weekly_scheduled: automatic,
  monthly_scheduled: automatic,
} as const

type Requested = 'manual' | 'staff_request' | 'test'
export type AutomaticReason = Exclude<keyof typeof reasons, Requested>

interface Delivery {
  readonly period: ReportPeriod
  readonly recipient: string
  readonly reason: keyof typeof reasons
  readonly user: number | null
}

interface SentReport {
  readonly ok: true
  readonly messageId: string
  readonly businessDate: string
  readonly periodKey: string
  readonly reportKind: ReportKind
  readonly recipient: string
  readonly reason: keyof typeof reasons
}

const CHANGED = 'Business changed before the report was sent. Try again.'

let lastDelivery: Promise<unknown> = Promise.resolve()

/** One at a time: a closing beside a check of the scheduler finds the other's report sent. */
function atItsTurn<Result>(db: Db, work: (recipient: string) => Promise<Result>): Promise<Result> {
  const isSame = holdDatabase(db)
  const turn = lastDelivery.then(() => {
    if (!isSame()) throw new Error(CHANGED)
    return work(confirmedRecipient(db))
  })
  lastDelivery = turn.catch(() => {})
  return turn
}

function confirmedRecipient(db: Db): string {
  const { mailerConfigured, reportRecipient, reportVerified } = onlineStatus(db)
  if (!mailerConfigured) throw new Error('Online report delivery is not provisioned')
  if (!validEmail(reportRecipient)) throw new Error('A valid Owner report recipient email is required')
  if (!reportVerified) throw new Error('The Owner report email must be confirmed first')
  return reportRecipient
}

/**
 * Given a time, what has been on its way since then counts too. What the owner asked for stands for no week or month: it
 * may have gone out before the last day was over. The oldest rows have no key, and are known by their reason.
 */
export function alreadySent(db: Db, { kind, key, to }: ReportPeriod, recipient: string, begunSince?: string): boolean {
  const sent = `SELECT 1 FROM report_delivery_log WHERE business_date = ?1 AND recipient = ?2
    AND (status = 'sent' OR status = 'pending' AND created_at BETWEEN ?5 AND ?6)
    AND report_kind = ?3
    AND (period_key = ?4 AND (?3 = 'daily' OR reason <> 'manual')
      OR ?3 = 'daily' AND reason IN ('scheduled', 'daily_scheduled', 'closing'))`
  return get(db, sent, to, recipient, kind, key, begunSince, sqlTime()) !== undefined
}

/**
 * A report that seems to come from the future went out while the clock stood ahead, before its day was over. It no longer
 * counts as sent. Only today's are doubted: by a clock that has fallen back by years, every report is of the future.
 */
export function discountEarlyReports(db: Db): void {
  run(
    db,
    `UPDATE report_delivery_log SET status = 'failed', error = 'Sent while the clock stood ahead'
     WHERE business_date = ? AND status = 'sent' AND datetime(sent_at) > ?`,
    localDateIso(),
    sqlTime(new Date(now().getTime() + 60 * 60_000)),
  )
}

/**
 * A daily report that was begun before its day was closed lacks the evening: it was an update, and doesn't stand for the
 * day. One that seems to come from the future was begun before, too.
 */
export function discountUnfinishedDay(db: Db, day: string): void {
  run(
    db,
    `UPDATE report_delivery_log SET report_kind = 'update' WHERE business_date = ?1 AND report_kind = 'daily'
      AND created_at NOT BETWEEN (SELECT closed_at FROM business_day_closings WHERE business_date = ?1) AND ?2`,
    day,
    sqlTime(),
  )
}

/** Sends once for each period and recipient, and nothing once the owner has switched the reports off. */
export function sendAutomatically(db: Db, period: ReportPeriod, reason: AutomaticReason): Promise<void> {
  return atItsTurn(db, async (recipient) => {
    if (!reportSettings(db).report_enabled) return
    const delivery = { period, recipient, reason, user: null }
    // At its turn nothing else is on its way from here, but maybe from another window.
    const isTaken = () => alreadySent(db, period, recipient, underWaySince())
    const row = tx(db, () => (isTaken() ? undefined : logAttempt(db, delivery)))
    if (row !== undefined) await deliver(db, delivery, row)
  })
}

/** A failed attempt stays in the log as it is; the next one has a row of its own. */
async function deliver(db: Db, delivery: Delivery, row = logAttempt(db, delivery)): Promise<SentReport> {
  const { period, recipient, reason, user } = delivery
  const { kind: reportKind, key: periodKey, from, to } = period
  const isSame = holdDatabase(db)
  const tell = (outcome: 'sent' | 'failed', facts: object) => {
    const details = { reportKind, periodKey, ...facts }
    audit(db, { user, action: reasons[reason][outcome], type: 'business_report', id: 'email', details })
  }
  try {
    const messageId = await send(db, delivery, isSame)
    if (isSame())
      tx(db, () => {
        update(db, 'report_delivery_log', row, { status: 'sent', gmail_message_id: messageId, sent_at: sqlTime() })
        markReportSuccess(db, to)
        tell('sent', { from, to, recipient, reason, transport: 'smtp', messageId })
      })
    return { ok: true, messageId, businessDate: to, periodKey, reportKind, recipient, reason }
  } catch (failure) {
    const error = (failure as Error).message
    if (isSame())
      tx(db, () => {
        update(db, 'report_delivery_log', row, { status: 'failed', error })
        markReportAttempt(db, error)
        tell('failed', { recipient, reason, error })
      })
    throw failure
  }
}

function logAttempt(db: Db, { period, recipient, reason }: Delivery): number {
  return tx(db, () => {
    markReportAttempt(db)
    return insert(db, 'report_delivery_log', {
      business_date: period.to,
      recipient,
      reason,
      report_kind: period.kind,
      period_key: period.key,
      status: 'pending',
      created_at: sqlTime(),
    })
  })
}

/** Answers the id of the message. */
async function send(db: Db, { period, recipient: to }: Delivery, isSame: () => boolean): Promise<string> {
  // A shop without internet would else start a browser for the paper at every check.
  await assertMailServerReachable(db)
  const data = (await read('reportData', period.kind, period.to)).toJSON()
  if (!isSame()) throw new Error(CHANGED)
  const pdf = await platform().printToPdf(pdfHtml(reportView(data, pulseModeOn(db, 'pdf'))), { tagged: false })
  if (!isSame()) throw new Error(CHANGED)
  const from = mailerSender(db, data.shopName).header
  const message = mimeMessage(reportView(data, pulseModeOn(db, 'email')), { to, from, pdf })
  return (await smtpSendEnvelope(db, to, message)).id
}

/** What somebody asks for is always sent, however often. */
function sendOnRequest({ db, session }: Request, kind: ReportKind, date: unknown, reason: Requested) {
  const period = periodFor(kind, asText(date) || localDateIso())
  return atItsTurn(db, (recipient) => deliver(db, { period, recipient, reason, user: session.userId }))
}

function oneDayReport(roles: readonly UserRole[], kind: ReportKind, reason: Requested) {
  return operation({ roles }, (request: Request, input: Untrusted<{ date?: string }>) =>
    sendOnRequest(request, kind, input.date, reason),
  )
}

const periodKinds = ['daily', 'weekly', 'monthly'] as const

function sendPeriodReport(request: Request, input: Untrusted<{ kind?: (typeof periodKinds)[number]; date?: string }>) {
  const kind = periodKinds.find((known) => known === (input.kind || 'daily'))
  if (!kind) throw new Error('Unsupported report period')
  return sendOnRequest(request, kind, input.date, 'manual')
}

export const reportMailOperations = {
  sendTestReport: oneDayReport(['owner'], 'test', 'test'),
  sendReportNow: oneDayReport(['owner'], 'update', 'manual'),
  sendReportToOwner: oneDayReport(['owner', 'salesperson', 'housekeeper'], 'update', 'staff_request'),
  sendPeriodReport: operation({ roles: ['owner'] }, sendPeriodReport),
}
