import { unitRecords } from '../business/units/tables.ts'
import { all, type Db } from '../db/sql.ts'
import {
  type Capture,
  captureRows,
  countFirstVersions,
  creationOf,
  globalId,
  neverQueued,
  type RowRange,
  tableOf,
} from '../journal/capture.ts'
import * as changes from '../journal/changes.ts'
import { entityOf, type SyncEventType } from '../journal/events.ts'
import { ensurePayablePaymentValuationSyncedV24, ensurePurchaseValuationSyncedV24 } from '../journal/payableEvents.ts'
import { ensureAllQuotationSnapshotsSyncedV24 } from '../journal/quotationEvents.ts'
import { enqueueReturnV24, enqueueSaleV201 } from '../journal/saleEvents.ts'
import { ensureAllTaxProfilesSyncedV24 } from '../journal/taxProfileEvents.ts'
import { ensureSaleValuationSyncedV24 } from '../journal/valuations.ts'
import { ensureTenderSnapshotSyncedV24 } from '../tenders/snapshot.ts'

/** Queues the events that the rows of one table lack, a stretch at a time; without a table, all at once. */
interface SeedStep {
  readonly table?: string
  readonly queue: (db: Db, range: RowRange) => void
}

const captured = (change: Capture, unless?: 'any event'): SeedStep => ({
  table: tableOf(change),
  queue: (db, range) => captureRows(db, change, range, unless),
})

const versioned = (change: Capture): SeedStep => ({
  table: tableOf(change),
  queue(db, range) {
    countFirstVersions(db, change, range)
    captureRows(db, change, range)
  },
})

/** Rows that are told by a function. The database finds the few that were not; the condition reads the row as NEW. */
function told(
  table: string,
  tell: (db: Db, id: number, userId?: number) => unknown,
  { when = 'true', by = 'NULL' }: { when?: string; by?: string },
): SeedStep {
  const query = `SELECT id, ${by} AS userId FROM ${table} AS NEW WHERE id > ? AND id <= ? AND ${when} ORDER BY id`
  return {
    table,
    queue(db, { after, until }) {
      for (const { id, userId } of all<{ id: number; userId: number }>(db, query, after, until)) tell(db, id, userId)
    },
  }
}

const lacks = (event: SyncEventType) => neverQueued(globalId(entityOf(event), 'NEW.id'), `'${event}'`)

const inForeignCurrency = `EXISTS (SELECT 1 FROM transaction_money_snapshots money
  WHERE money.owner_type = 'sale' AND money.owner_id = CAST(NEW.id AS TEXT) AND money.component_key = 'customer_gross'
    AND money.original_currency <> money.base_currency)`

const { correction_of_expense_id, ...expenseAlone } = changes.expensePosted.payload

/** All that a business did before it kept a journal, in the order in which it is queued. */
export const seedSteps: readonly SeedStep[] = [
  // A product is told as it is today, so it bears today's time: older deliveries then leave its cost alone.
  captured({ ...creationOf(changes.productRecord), at: undefined }, 'any event'),
  told('sales', enqueueSaleV201, { when: lacks('sale.posted'), by: 'salesperson_id' }),
  captured(changes.movementPosted, 'any event'),
  captured(changes.salePaymentPosted, 'any event'),
  versioned(creationOf(changes.categoryRecord)),
  versioned({ ...creationOf(changes.subcategoryRecord), at: undefined }),
  versioned(creationOf(changes.customerRecord)),
  versioned(creationOf(changes.supplierRecord)),
  captured({ ...changes.expensePosted, payload: expenseAlone }),
  captured({
    ...changes.expenseReversed,
    when: "NEW.status = 'voided'",
    at: 'COALESCE(NEW.voided_at, NEW.updated_at)',
    joins: changes.expensePosted.joins,
    payload: { original_expense_id: 'self.global_id', amount: 'NEW.amount', reason: 'NEW.void_reason' },
  }),
  captured(changes.collectionPosted),
  captured({ ...changes.payableCreated, when: changes.onCredit }),
  captured(changes.payablePaymentPosted),
  told('sale_returns', enqueueReturnV24, { when: lacks('sale.return_posted') }),
  captured(changes.saleVoided),
  captured({ ...changes.shiftClosed, when: "NEW.status = 'closed'" }),
  told('sales', ensureSaleValuationSyncedV24, { when: inForeignCurrency }),
  told('stock_receipts', ensurePurchaseValuationSyncedV24, { when: lacks('purchase.valued') }),
  told('supplier_credit_payments', ensurePayablePaymentValuationSyncedV24, {
    when: lacks('payable.payment_valued'),
  }),
  told('tenders', ensureTenderSnapshotSyncedV24, { by: 'updated_by' }),
  { queue: (db) => ensureAllTaxProfilesSyncedV24(db) },
  { table: 'quotations_v24', queue: ensureAllQuotationSnapshotsSyncedV24 },
  ...unitRecords.map(creationOf).map(versioned),
]
