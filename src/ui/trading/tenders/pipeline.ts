/** All tenders in a few figures, the same on their own page and on the dashboard. */

import { isCalendarDay } from '../../../shared/format/dates.ts'
import { sumOf } from '../../../shared/sumOf.ts'
import type { TenderDashboard, TenderListRow } from '../../../shared/tenders/overviews.ts'
import { isWithBuyer, type TenderStatus } from '../../../shared/tenders/vocabulary.ts'

const ended: readonly TenderStatus[] = ['lost', 'cancelled', 'closed']

/** The earliest first. Only a draft can be late: any other bid was sent, and its deadline has done its work. */
export function upcomingTenderDeadlines(tenders: readonly TenderListRow[], today: string) {
  return tenders
    .flatMap(({ deadline, ...tender }) =>
      deadline && isCalendarDay(deadline) && !ended.includes(tender.status)
        ? [{ ...tender, deadline, overdue: deadline < today }]
        : [],
    )
    .filter(({ status, overdue }) => status === 'draft' || !overdue)
    .sort((one, other) => one.deadline.localeCompare(other.deadline))
}

export function summarizeTenderPipeline(dashboard: TenderDashboard, tenders: readonly TenderListRow[], today: string) {
  const stage = (status: TenderStatus) => dashboard.pipeline.find((entry) => entry.status === status)
  const count = (status: TenderStatus) => stage(status)?.count ?? 0
  const bids = tenders.filter(({ status }) => status === 'draft' || isWithBuyer(status))
  return {
    preparing: count('draft'),
    preparingBase: stage('draft')?.valueBase ?? 0,
    submitted: count('submitted') + count('evaluation'),
    won: count('won'),
    // The dashboard's own receivables are only the eight largest.
    receivableBase: sumOf(tenders, (tender) => Math.max(0, tender.outstandingReceivableBase)),
    upcoming: upcomingTenderDeadlines(bids, today).filter(({ overdue }) => !overdue),
  }
}
