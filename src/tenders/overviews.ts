/** The register and the dashboard: all tenders at once, each in a few figures. */
import { now } from '../db/clock.ts'
import { all, type Db } from '../db/sql.ts'
import type { TenderDashboard, TenderListRow } from '../shared/tenders/overviews.ts'
import { financials, receivablesByTender } from './billing/balances.ts'
import { inCamelCase, pick, tenderRow } from './rows.ts'

/**
 * The queries that use these column lists must call the tenders table t, and so must those that
 * use the line counts below.
 */
const named = inCamelCase('t', 'id, tender_number, title')
const listed = inCamelCase(
  't',
  `procuring_entity, reference, project_name, deadline, status, currency_code, quoted_gross_minor, quoted_gross_base,
   revision, updated_at`,
)
/**
 * Kept apart from the other columns so that the list can leave them out for those who may not see
 * margins.
 */
const margins = inCamelCase('t', 'expected_cost_base, expected_margin_base, expected_margin_bps')
/**
 * A tender without a row among the receivables comes out of the LEFT JOIN with NULLs, which are
 * turned into 0 here.
 */
const receivables = ['invoicedGrossBase', 'collectedBase', 'outstandingReceivableBase', 'refundDueBase']
  .map((sum) => `COALESCE(r.${sum}, 0) AS ${sum}`)
  .join(', ')

/**
 * The condition goes into the SQL as text, so pass only fixed strings written in the code, never
 * input.
 */
const linesThat = (condition: string) => `(SELECT COUNT(*) FROM tender_lines WHERE tender_id = t.id AND ${condition})`
const readyLines = `${linesThat("readiness = 'ready_for_delivery'")} AS readyLines`

/** What needs work comes first, and in that the nearest deadline. */
export function listTendersV24(db: Db, includeSensitive: boolean): TenderListRow[] {
  // Without the sensitive right the margin fields are missing from the rows, not set to zero. A
  // tender without a deadline gets the date 9999-12-31 for sorting and so comes last in its group.
  return all(
    db,
    `SELECT ${named}, ${listed}, ${includeSensitive ? `${margins},` : ''}
       ${linesThat('TRUE')} AS lineCount, ${readyLines}, ${receivables}
     FROM tenders t LEFT JOIN (${receivablesByTender}) r ON r.tender_id = t.id
     ORDER BY CASE t.status WHEN 'won' THEN 0 WHEN 'evaluation' THEN 1 WHEN 'submitted' THEN 2 WHEN 'draft' THEN 3 ELSE 4 END,
       COALESCE(t.deadline, '9999-12-31'), t.id DESC`,
  )
}

/**
 * The id decides between tenders changed at the same moment, so the cut after eight rows gives the
 * same ones each time.
 */
const lastChanged = 'ORDER BY t.updated_at DESC, t.id DESC LIMIT 8'

/**
 * Loads each tender whole and works out its financials one by one. The limit of eight in the query
 * keeps that affordable.
 */
function profitability(db: Db): TenderDashboard['profitability'] {
  return all<{ id: number }>(db, `SELECT id FROM tenders t WHERE status IN ('won', 'closed') ${lastChanged}`)
    .map(({ id }) => tenderRow(db, id))
    .map((tender) => ({
      ...pick(tender, ['id', 'tenderNumber', 'title', 'expectedMarginBase']),
      actualMarginBase: financials(db, tender).actualMarginBase,
    }))
}

export function tenderDashboardV24(db: Db, includeSensitive: boolean): TenderDashboard {
  // Deadlines already past stay in dueSoon and come first. For the deliveries the inner query
  // picks eight won tenders that have lines, so the counts run for those alone; the outer one
  // sorts again because SQL does not promise to keep a subquery's order. The profitability key is
  // absent, not empty, where margins may not be seen.
  return {
    pipeline: all(
      db,
      'SELECT status, COUNT(*) AS count, TOTAL(quoted_gross_base) AS valueBase FROM tenders GROUP BY 1 ORDER BY 1',
    ),
    dueSoon: all(
      db,
      `SELECT ${named}, procuring_entity AS procuringEntity, deadline, status FROM tenders t
       WHERE status IN ('draft', 'submitted', 'evaluation') AND deadline IS NOT NULL ORDER BY deadline, id LIMIT 8`,
    ),
    deliveries: all(
      db,
      `SELECT ${named}, ${readyLines}, ${linesThat("readiness <> 'fulfilled'")} AS openLines
       FROM (SELECT * FROM tenders t WHERE status = 'won'
         AND EXISTS (SELECT 1 FROM tender_lines WHERE tender_id = t.id) ${lastChanged}) t ${lastChanged}`,
    ),
    receivables: all(
      db,
      `SELECT ${named}, r.outstandingReceivableBase AS outstandingBase
       FROM (${receivablesByTender}) r JOIN tenders t ON t.id = r.tender_id
       WHERE outstandingBase > 0 ORDER BY outstandingBase DESC, t.id LIMIT 8`,
    ),
    updatedAt: now().toISOString(),
    ...(includeSensitive && { profitability: profitability(db) }),
  }
}
