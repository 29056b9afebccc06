/** The reports that go out by themselves. Only the latest of each kind is made up for, and a week of closings. */
import { localDateIso, now } from '../../db/clock.ts'
import { getDb } from '../../db/connection.ts'
import { all, type Db } from '../../db/sql.ts'
import type { Job } from '../../gateway/scheduler.ts'
import { type OnlineServicesStatus, onlineStatus } from '../../services/mail/policy.ts'
import { reportSettings } from '../../services/mail/record.ts'
import { addDays } from '../../shared/format/dates.ts'
import { endOfMonthBefore, localClock, periodFor, type ReportKind } from '../periods.ts'
import {
  type AutomaticReason,
  alreadySent,
  discountEarlyReports,
  discountUnfinishedDay,
  sendAutomatically,
} from './delivery.ts'

export async function sendReportAfterClosing(businessDate: string): Promise<void> {
  const db = getDb()
  const { report_enabled, report_send_on_closing } = reportSettings(db)
  if (!report_enabled || !report_send_on_closing) return
  // Only now: looked for at every check, the closings of the past week would all be mailed again after an upgrade.
  discountUnfinishedDay(db, businessDate)
  await sendAutomatically(db, periodFor('daily', businessDate), 'closing')
}

/** The last day on which this time of day has come. */
const latestDayPast = (time: string) => addDays(localDateIso(), localClock() >= time ? 0 : -1)

function latestWeeklyDue(weekday: number, time: string): string {
  const daysBack = (now().getDay() - weekday + 7) % 7
  return addDays(localDateIso(), daysBack === 0 && localClock() < time ? -7 : -daysBack)
}

const latestMonthlyDue = (time: string) => endOfMonthBefore(addDays(latestDayPast(time), 1))

/** The three oldest of the last week. After the clock has fallen back by years, none of those ahead of it. */
function missedClosings(db: Db, recipient: string): string[] {
  const closed = all<{ day: string }>(
    db,
    'SELECT business_date AS day FROM business_day_closings WHERE business_date BETWEEN ? AND ? ORDER BY business_date',
    addDays(localDateIso(), -7),
    localDateIso(),
  )
  return closed
    .map(({ day }) => day)
    .filter((day) => !alreadySent(db, periodFor('daily', day), recipient))
    .slice(0, 3)
}

interface Round {
  /** Names it in the log. */
  readonly label: string
  readonly kind: ReportKind
  readonly reason: AutomaticReason
  /** The last days of the periods that are due. */
  readonly days: false | readonly string[]
}

function roundsDue(db: Db, policy: OnlineServicesStatus): Round[] {
  const scheduled = (kind: 'daily' | 'weekly' | 'monthly', enabled: boolean, day: string): Round => ({
    label: `${kind} report scheduler`,
    kind,
    reason: `${kind}_scheduled`,
    days: enabled && [day],
  })
  const missed = policy.reportSendOnClosing && missedClosings(db, policy.reportRecipient)
  return [
    { label: 'Daily Closing report retry', kind: 'daily', reason: 'closing', days: missed },
    scheduled('daily', policy.reportDailyEnabled, latestDayPast(policy.reportTime)),
    scheduled('weekly', policy.reportWeeklyEnabled, latestWeeklyDue(policy.reportWeeklyDay, policy.reportWeeklyTime)),
    scheduled('monthly', policy.reportMonthlyEnabled, latestMonthlyDue(policy.reportMonthlyTime)),
  ]
}

async function sendWhatIsDue(): Promise<void> {
  const db = getDb()
  // Before the status, which asks the system's keyring.
  if (!reportSettings(db).report_enabled) return
  discountEarlyReports(db)
  const policy = onlineStatus(db)
  if (!policy.mailerConfigured || !policy.reportVerified) return
  for (const { label, kind, reason, days } of roundsDue(db, policy)) {
    try {
      for (const day of days || []) await sendAutomatically(db, periodFor(kind, day), reason)
    } catch (error) {
      // The others would fail alike: they wait for the next check.
      return console.error(`Orvanta ${label}:`, error)
    }
  }
}

export const reportsJob: Job = {
  name: 'reports',
  label: 'Orvanta automated report scheduler',
  first: 25_000,
  every: 10 * 60_000,
  run: sendWhatIsDue,
}
