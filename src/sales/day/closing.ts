/*
 * Previews, freezes and exports the figures of one business day, and sums up the losses over a
 * range of days. Preview and export both go through previewOf, which puts a stored closing before
 * freshly worked out figures. Closing a day writes one row that holds the whole summary as JSON,
 * and that JSON is what later previews and exports read back. The loss summary stands apart: it
 * queries its own range and doesn't look at closings.
 */
import { getSettings } from '../../business/settings/record.ts'
import { localDateIso, sqlTime } from '../../db/clock.ts'
import { type DayRange, dayOrToday } from '../../db/localDay.ts'
import { type Db, get, insert, tx } from '../../db/sql.ts'
import { type ExportResult, exportFile } from '../../documents/export.ts'
import { audit } from '../../gateway/audit.ts'
import { reportRange } from '../../gateway/input.ts'
import { type Access, operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { platform } from '../../platform/platform.ts'
import { cashDifferences, lossTypes, stockLosses } from '../figures/losses.ts'
import { refundFigures, voidCount } from '../figures/trading.ts'
import { storedSummary } from '../shifts.ts'
import { closingCsv, closingPage } from './document.ts'
import { type BusinessDaySummary, businessDaySummary } from './summary.ts'

interface Closing {
  readonly id: number
  readonly closedAt: string
}

interface ClosingPreview extends BusinessDaySummary {
  /** The figures are the frozen ones. */
  readonly closed: boolean
  /**
   * Null exactly when `closed` is false; otherwise it names the row that the figures came from.
   */
  readonly closing: Closing | null
}

type Day = Untrusted<{ date?: string }>

/**
 * A falsy result is how both callers tell that the day is open: previewOf then shows live figures,
 * and closeDay goes on.
 */
function closingOf(db: Db, date: string) {
  return get<Closing & { summary: string }>(
    db,
    'SELECT id, closed_at AS closedAt, summary_json AS summary FROM business_day_closings WHERE business_date = ?',
    date,
  )
}

/** A closed day as it was frozen, any other as it stands now. What an older closing didn't keep is worked out. */
function previewOf(db: Db, date: string): ClosingPreview {
  const closing = closingOf(db, date)
  const frozen = storedSummary<Partial<BusinessDaySummary>>(closing?.summary)
  const live = businessDaySummary(db, date)
  if (!closing || !frozen) return { ...live, closed: false, closing: null }
  // The order of the spreads matters: a frozen field overwrites the live one, and a field that the
  // stored JSON lacks keeps its live value. If 500 was frozen as revenue and later sales bring the
  // live figure to 620, 500 is shown.
  return { ...live, ...frozen, closed: true, closing: { id: closing.id, closedAt: closing.closedAt } }
}

function closingPreview({ db }: Request, input: Day): ClosingPreview {
  return previewOf(db, dayOrToday(input.date))
}

/** Freezes a day's figures for good. Later sales of that day still enter the ledgers, but not its closing. */
function closeDay({ db, session }: Request, input: Day): BusinessDaySummary & { id: number } {
  const date = dayOrToday(input.date)
  return tx(db, () => {
    if (closingOf(db, date)) throw new Error('This business day is already closed')
    // It would stay a day of zeros whatever is sold on it, and its report would count as mailed.
    if (date > localDateIso()) throw new Error('A business day cannot be closed before it has begun')
    // Worked out once, so that the two checks below, the stored row, the audit entry and the
    // answer all rest on the same figures.
    const summary = businessDaySummary(db, date)
    // Counts only shifts that started on this date. A till still open since an earlier day doesn't
    // stop the closing; it is listed in `openSinceEarlier` instead.
    if (summary.openShifts > 0)
      throw new Error(`The business day cannot be closed while ${summary.openShifts} cashier shift(s) remain open`)
    if (summary.pendingCounts > 0)
      throw new Error(`Resolve ${summary.pendingCounts} submitted stock count(s) before closing the business day`)
    // The single columns repeat figures of the summary; closingOf reads back `summary_json`, not
    // them.
    const id = insert(db, 'business_day_closings', {
      business_date: date,
      revenue: summary.revenue,
      cogs: summary.cogs,
      gross_profit: summary.grossProfit,
      operating_expenses: summary.operatingExpenses,
      net_operating_profit: summary.netOperatingProfit,
      cash_expected: summary.cashExpected,
      cash_counted: summary.cashCounted,
      cash_variance: summary.cashVariance,
      transactions: summary.transactions,
      returns_total: summary.refundsTotal,
      losses_total: summary.lossesTotal,
      summary_json: JSON.stringify(summary),
      closed_by: session.userId,
      closed_at: sqlTime(),
    })
    audit(db, {
      user: session.userId,
      action: 'BUSINESS_DAY_CLOSED',
      type: 'business_day_closing',
      id,
      details: summary,
    })
    return { id, ...summary }
  })
}

function exportClosing(
  request: Request,
  input: Untrusted<{ date?: string; format?: 'csv' | 'pdf' }>,
): Promise<ExportResult> {
  const date = dayOrToday(input.date)
  // The input is untrusted: a missing format means CSV, and whatever isn't 'csv' becomes 'pdf', so
  // no other text reaches the file name.
  const format = (input.format ?? 'csv') === 'csv' ? 'csv' : 'pdf'
  const summary = previewOf(request.db, date)
  const settings = getSettings(request.db)
  if (!settings) throw new Error('Business settings are unavailable')
  return exportFile(request, {
    fileName: `Orvanta-Daily-Closing-${date}.${format}`,
    filter: { name: format.toUpperCase(), extension: format },
    changed: 'Business changed while exporting. Reopen the daily closing.',
    // Uses the summary and settings read above, so the file shows the day as it stood when the
    // export was asked for.
    build: () =>
      format === 'csv'
        ? closingCsv(summary, settings)
        : platform().printToPdf(closingPage(summary, settings), { tagged: false }),
    // The date serves as the id, because a day that is still open can be exported, too, and has no
    // closing id.
    audit: () => ({
      action: 'DAILY_CLOSING_EXPORTED',
      type: 'report',
      id: date,
      details: { format, sections: settings.closingReportSections },
    }),
  })
}

/** Where money and goods went missing. Unlike the closing it counts corrections too, up or down. */
function lossSummary({ db }: Request, input: Untrusted<Partial<DayRange>>) {
  const range = reportRange(input)
  const { refundsTotal, returns } = refundFigures(db, range)
  // Stock movements are valued without their sign: corrections of +3 and -2 at a unit cost of 10
  // come to 50 in two events, not to 10.
  return {
    ...range,
    inventory: stockLosses(db, range, [...lossTypes, 'CORRECTION']),
    refunds: { amount: refundsTotal, events: returns },
    voids: { events: voidCount(db, range) },
    cash: cashDifferences(db, range),
  }
}

const owner: Access = { roles: ['owner'] }

export const closingOperations = {
  closingPreview: operation(owner, closingPreview),
  closeDay: operation(owner, closeDay),
  exportClosing: operation(owner, exportClosing),
  lossSummary: operation(owner, lossSummary),
}
