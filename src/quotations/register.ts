/** Every quotation that this desktop knows, the newest change first: its own, and those of other devices to look at. */
import { all, type Db } from '../db/sql.ts'
import { isGiven } from '../gateway/input.ts'
import type { Request, Untrusted } from '../gateway/operation.ts'
import { isTooLongToShare } from '../journal/outbox.ts'
import { type Page, type PageInput, readPage } from '../shared/paging.ts'
import type { QuotationStatus } from '../shared/quotations.ts'
import { sumOf } from '../shared/sumOf.ts'
import { originalsOf, type QuotationView } from './originals.ts'
import { headColumns, type QuotationHead, quotationsById, type Stored } from './store.ts'

/**
 * A row from another device has no id in this database, so it can't be opened or changed by one.
 * The fixed values let the compiler tell the two kinds apart by local.
 */
interface PeerQuotation extends QuotationHead {
  readonly id: null
  readonly local: false
  readonly editable: false
}

type OwnQuotation = Omit<QuotationView, 'convertedSaleId' | 'createdAt'> & {
  /** For its length, other devices don't get this revision. */
  readonly isTooLongToShare: boolean
}

export type ListedQuotation = OwnQuotation | PeerQuotation

export interface QuotationPage extends Page<ListedQuotation> {
  /** Over all pages. */
  readonly counts: { readonly [status in QuotationStatus]?: number }
}

/** Touches no payload: a line is 1.5 KB of it. */
const known = `
  SELECT id, 1 AS local, status, updated_at FROM quotations_v24
  UNION ALL
  SELECT rowid, 0, status, updated_at FROM v2_quotation_snapshots
  WHERE entity_id NOT IN (SELECT entity_id FROM quotations_v24)`

/** One page with the counts where a page is asked for, else the whole list. */
export function listQuotationsV24(
  { db }: Request,
  input: Untrusted<Omit<PageInput, 'search'>>,
): ListedQuotation[] | QuotationPage {
  // Either field alone is enough to get a page. In SQLite a limit of -1 means no limit, so listed
  // serves both cases with one query.
  if (!isGiven(input.page) && !isGiven(input.pageSize)) return listed(db, -1, 0)
  const { page, pageSize, offset } = readPage(input)
  // Counted over the same rows that listed pages through, so the total is simply the sum of the
  // counts. A status without quotations is absent from counts, not 0.
  const statuses = all<{ status: string; count: number }>(
    db,
    `SELECT status, COUNT(*) AS count FROM (${known}) GROUP BY status`,
  )
  return {
    rows: listed(db, pageSize, offset),
    total: sumOf(statuses, ({ count }) => count),
    page,
    pageSize,
    counts: Object.fromEntries(statuses.map(({ status, count }) => [status, count])),
  }
}

/**
 * Works in two steps: first the order and the ids of one page, then the full rows for just those
 * ids. That way payloads are parsed only for what is returned.
 */
function listed(db: Db, limit: number, offset: number): ListedQuotation[] {
  // Many rows can share one updated_at. Origin and id settle such ties, since without a complete
  // order a row could show up on two pages or on none.
  const order = all<{ id: number; local: 0 | 1 }>(
    db,
    `SELECT id, local FROM (${known}) ORDER BY updated_at DESC, local DESC, id DESC LIMIT ? OFFSET ?`,
    limit,
    offset,
  )
  // The two tables number their rows independently, so an own quotation 3 and another device's row
  // 3 can stand on the same page. Ids must stay apart by origin.
  const idsOf = (local: 0 | 1) => order.filter((row) => row.local === local).map(({ id }) => id)
  const [own, peers] = [ownQuotations(db, idsOf(1)), peerQuotations(db, idsOf(0))]
  // The lookups below promise no order, so the page's order is restored here. An id without a row
  // drops out instead of leaving a hole.
  return order.flatMap(({ id, local }) => (local ? own : peers).get(id) ?? [])
}

function ownQuotations(db: Db, ids: readonly number[]): Map<number, ListedQuotation> {
  // Fetched for the whole page at once, not once per quotation.
  const originals = originalsOf(db, ids)
  return new Map(
    quotationsById(db, ids).map(({ convertedSaleId: _sale, createdAt: _created, ...quotation }) => [
      quotation.id,
      {
        ...quotation,
        originalDocuments: originals.get(quotation.id) ?? [],
        isTooLongToShare: isTooLongToShare(db, quotation.entityId, 'quotation.snapshot'),
      },
    ]),
  )
}

function peerQuotations(db: Db, rowIds: readonly number[]): Map<number, ListedQuotation> {
  const rows = all<Stored<QuotationHead> & { rowId: number }>(
    db,
    `SELECT rowid AS rowId, ${headColumns} FROM v2_quotation_snapshots WHERE rowid IN (SELECT value FROM json_each(?))`,
    JSON.stringify(rowIds),
  )
  // Keyed by rowid, as the id of these entries is null. The payload is still text when read and is
  // parsed here.
  return new Map(
    rows.map(({ rowId, ...head }) => [
      rowId,
      { ...head, id: null, local: false, editable: false, payload: JSON.parse(head.payload) },
    ]),
  )
}
