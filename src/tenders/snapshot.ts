/**
 * A tender travels to other devices whole, once for each revision. They stop at a revision that comes with two contents,
 * so the snapshot holds nothing but what is stored. Its members and their order are a format.
 */
import { actorId, ensureEntityGlobalIdV24, localId, mapped } from '../db/globalIds.ts'
import { all, type Db, value } from '../db/sql.ts'
import { asText } from '../gateway/input.ts'
import type { SyncEventEnvelope } from '../journal/events.ts'
import { insertOutbox } from '../journal/outbox.ts'
import type {
  FullTenderDetail,
  FullTenderLine,
  FullTenderPurchaseReceipt,
  TenderCollection,
  TenderInvoiceBalance,
} from '../shared/tenders/records.ts'
import { pick, tenderRow, touch } from './rows.ts'
import { getTenderV24 } from './views.ts'

/**
 * The members are named by hand, so a new column of the tender does not travel until it is added
 * here. Notes, eligibility notes and the local ids of customer and tax profile stay at home.
 * `updated_at` is the stored time, not that of sending, which keeps a second reading of the same
 * revision equal to the first.
 */
function headOf(tender: FullTenderDetail) {
  return {
    tender_number: tender.tenderNumber,
    title: tender.title,
    procuring_entity: tender.procuringEntity,
    reference: tender.reference,
    project_name: tender.projectName,
    deadline: tender.deadline,
    status: tender.status,
    currency_code: tender.currencyCode,
    currency_precision: tender.currencyPrecision,
    base_currency: tender.baseCurrency,
    base_precision: tender.basePrecision,
    exchange_rate_scaled: tender.exchangeRateScaled,
    exchange_rate_scale: tender.exchangeRateScale,
    rate_source: tender.rateSource,
    rate_effective_at: tender.rateEffectiveAt,
    tax_name: tender.taxName,
    tax_rate_bps: tender.taxRateBps,
    tax_price_mode: tender.taxPriceMode,
    quoted_net_minor: tender.quotedNetMinor,
    quoted_tax_minor: tender.quotedTaxMinor,
    quoted_gross_minor: tender.quotedGrossMinor,
    quoted_net_base: tender.quotedNetBase,
    quoted_tax_base: tender.quotedTaxBase,
    quoted_gross_base: tender.quotedGrossBase,
    expected_cost_base: tender.expectedCostBase,
    expected_margin_base: tender.expectedMarginBase,
    expected_margin_bps: tender.expectedMarginBps,
    contract_reference: tender.contractReference,
    award_date: tender.awardDate,
    revision: tender.revision,
    updated_at: tender.updatedAt,
  }
}

/** A line and its product as other devices know them. */
interface GlobalIds {
  /**
   * A line always has its global id by the time it is sent. The product's is null if the line has
   * no product or the product has no global id yet.
   */
  readonly line_id: string
  readonly product_id: string | null
}

/**
 * Maps the local id of each line to its global ids. Although it looks like a reading it can write,
 * since a line without a global id is given one on the way.
 */
function globalIdsOf(db: Db, tenderId: number): Map<number, GlobalIds> {
  // Both joins are left joins, so a line that is not mapped yet still comes back and can get its
  // id below.
  const rows = all<{ id: number; line: string | null; product: string | null }>(
    db,
    `SELECT l.id, line.global_id AS line, product.global_id AS product FROM tender_lines l
       LEFT JOIN sync_entity_map line ON ${mapped('line', 'tender_line', 'l.id')}
       LEFT JOIN sync_entity_map product ON ${mapped('product', 'product', 'l.product_id')}
     WHERE l.tender_id = ?`,
    tenderId,
  )
  // Only the line's id is made on demand; a product without one is sent as null, beside its name.
  return new Map(
    rows.map(({ id, line, product }) => [
      id,
      { line_id: line ?? ensureEntityGlobalIdV24(db, 'tender_line', id), product_id: product },
    ]),
  )
}

/**
 * The line number is not sent, so the place in the array is what tells the order of the lines.
 */
function lineEntry(line: FullTenderLine, ids: GlobalIds) {
  return {
    line_id: ids.line_id,
    product_id: ids.product_id,
    product_name: line.productName,
    line_kind: line.lineKind,
    description: line.description,
    specification: line.specification,
    fulfilment_mode: line.fulfilmentMode,
    quantity: line.quantity,
    unit: line.unit,
    quoted_unit_price_minor: line.quotedUnitPriceMinor,
    quoted_net_minor: line.quotedNetMinor,
    quoted_tax_minor: line.quotedTaxMinor,
    quoted_gross_minor: line.quotedGrossMinor,
    quoted_gross_base: line.quotedGrossBase,
    expected_cost_base: line.expectedCostBase,
    readiness: line.readiness,
    delivered_quantity: line.deliveredQuantity,
  }
}

/**
 * Shared by the entries below; the place where it is spread into a list of keys sets the place of
 * its members in the snapshot.
 */
const currency = ['currency_code', 'currency_precision'] as const
const base = ['base_currency', 'base_precision'] as const

/**
 * Invoices already carry the names of the format, so picking is enough. The order of the keys is
 * the order sent: moving one changes the text of the snapshot.
 */
function invoiceEntry(invoice: TenderInvoiceBalance) {
  return {
    ...pick(invoice, ['invoice_number', ...currency, 'net_minor', 'tax_minor', 'gross_minor', ...base, 'gross_base']),
    ...pick(invoice, ['paid_base', 'outstanding_base', 'credited_base', 'refund_due_base', 'net_gross_base']),
    ...pick(invoice, ['due_date', 'status', 'created_at']),
  }
}

/**
 * The local `invoice_id` means nothing on another device, so the invoice's number goes instead, or
 * null if the tender has no such invoice.
 */
function collectionEntry(collection: TenderCollection, tender: FullTenderDetail) {
  return {
    invoice_number: tender.invoices.find(({ id }) => id === collection.invoice_id)?.invoice_number ?? null,
    ...pick(collection, [...currency, 'original_amount_minor', ...base, 'base_amount']),
    ...pick(collection, ['payment_method', 'reference', 'created_at']),
  }
}

/** A delivery from before currencies were kept was in the base currency. */
function receiptEntry(receipt: FullTenderPurchaseReceipt, tender: FullTenderDetail) {
  // Each member falls back by itself. With no currency fields, a line total of 50000 is sent as
  // both the original and the base amount, in the tender's base currency. `??` keeps a stored
  // amount of 0. The rate's date falls back on the stored creation time, never on the present, so
  // that the contents stay the same at every reading.
  return {
    receipt_number: receipt.receipt_number,
    quantity_received: receipt.quantity_received,
    currency_code: receipt.original_currency ?? tender.baseCurrency,
    currency_precision: receipt.original_precision ?? tender.basePrecision,
    original_amount_minor: receipt.original_amount_minor ?? receipt.line_total,
    base_currency: receipt.base_currency ?? tender.baseCurrency,
    base_precision: tender.basePrecision,
    base_amount_minor: receipt.base_amount_minor ?? receipt.line_total,
    rate_effective_at: receipt.rate_effective_at ?? receipt.created_at,
    rate_source: receipt.rate_source ?? 'MANUAL',
  }
}

/**
 * Follows the function's return value. The `tender_id` in the queued payload is added later and is
 * not part of this type.
 */
export type TenderSnapshot = ReturnType<typeof tenderSyncSnapshotV24>

function tenderSyncSnapshotV24(db: Db, tender: FullTenderDetail) {
  const ids = globalIdsOf(db, tender.id)
  // Keyed by local id, so that quotes and receipts can find their line. The cast relies on
  // `tender` being up to date: a line in it that the table no longer has would find no ids, and
  // `lineEntry` would throw.
  const lines = new Map(tender.lines.map((line) => [line.id, lineEntry(line, ids.get(line.id) as GlobalIds)]))
  // `||` also passes over an empty description, on to the product's name. A row whose line is not
  // in the map gets "Requirement" and an undefined `line_id`.
  const ofLine = ({ tender_line_id }: { readonly tender_line_id: number }) => {
    const line = lines.get(tender_line_id)
    return { line_id: line?.line_id, description: line?.description || line?.product_name || 'Requirement' }
  }
  // Of the suppliers' quotes only the selected ones travel.
  return {
    ...headOf(tender),
    lines: [...lines.values()],
    invoices: tender.invoices.map(invoiceEntry),
    collections: tender.collections.map((collection) => collectionEntry(collection, tender)),
    sourcing: tender.supplierQuotes
      .filter((quote) => quote.is_selected === 1)
      .map((quote) => ({
        ...ofLine(quote),
        supplier_name: quote.supplier_name || quote.supplier_name_snapshot || 'Supplier',
        ...pick(quote, [...currency, 'original_total_minor', ...base, 'base_cost', 'logistics_base']),
        ...pick(quote, ['lead_time_days', 'validity_date']),
      })),
    purchase_receipts: tender.purchaseReceipts.map((link) => ({ ...ofLine(link), ...receiptEntry(link, tender) })),
    outstanding_receivable_base: tender.financials.outstandingReceivableBase,
    actual_margin_base: tender.financials.actualMarginBase,
    actual_margin_bps: tender.financials.actualMarginBps,
  }
}

/** Revisions only rise, so the newest event tells; the older ones may be hundreds of large texts. */
function queuedRevision(db: Db, globalId: string): number | undefined {
  // `->>` gives the number itself rather than its JSON text, which the strict comparison with the
  // tender's revision needs. With nothing queued the answer is undefined, which equals no
  // revision.
  return value(
    db,
    `SELECT payload_json ->> 'revision' FROM v2_sync_outbox
     WHERE entity_id = ? AND event_type = 'tender.snapshot' ORDER BY rowid DESC LIMIT 1`,
    globalId,
  )
}

/** A restored database holds what was sent after its backup as a copy. Those numbers are taken, by other contents. */
const isTaken = (db: Db, globalId: string, revision: number) =>
  value(db, 'SELECT 1 FROM v2_tender_snapshots WHERE entity_id = ? AND revision >= ?', globalId, revision) !== undefined

/**
 * Queues the tender's present revision unless it is queued, and answers its global id. Whoever has just read the owner's
 * view hands it in.
 */
export function ensureTenderSnapshotSyncedV24(
  db: Db,
  tenderId: number,
  userId?: number,
  read?: FullTenderDetail,
): string {
  // Without a reading handed in, the head alone is enough to decide; the full tender is read only
  // when a snapshot has to be built. A `read` from before the last `touch` would bring the old
  // revision with it.
  const { revision, updatedAt } = read ?? tenderRow(db, tenderId)
  const globalId = ensureEntityGlobalIdV24(db, 'tender', tenderId)
  // Calling again is harmless: with revision 7 queued, a tender at 7 adds nothing, and at 8 it
  // adds an event. If a copy at revision 9 is held, 8 counts as taken and nothing is queued until
  // `touch` lifts the tender to 10.
  if (queuedRevision(db, globalId) !== revision && !isTaken(db, globalId, revision))
    insertOutbox(db, {
      entityId: globalId,
      eventType: 'tender.snapshot',
      operation: 'POST',
      entityVersion: 1,
      actorId: actorId(db, userId),
      occurredAt: updatedAt,
      payload: { ...tenderSyncSnapshotV24(db, read ?? getTenderV24(db, tenderId)), tender_id: globalId },
    })
  // Answered also when nothing was queued.
  return globalId
}

/**
 * True as soon as there is one tender, whatever its status.
 */
export const hasTenders = (db: Db) => value(db, 'SELECT 1 FROM tenders') !== undefined

/**
 * The type is compared first, so other events need no lookup. A snapshot of a tender that has no
 * local id here gives false.
 */
export function tellsOfOwnTender(db: Db, { event_type, entity_id }: SyncEventEnvelope): boolean {
  return event_type === 'tender.snapshot' && localId(db, 'tender', asText(entity_id)) !== undefined
}

/** Queues the tender as it stands, under a number that the others will take. */
export function republishTender(db: Db, globalId: string): void {
  const tenderId = localId(db, 'tender', globalId)
  const userId = value<number>(db, 'SELECT updated_by FROM tenders WHERE id = ?', tenderId)
  // Stops quietly if the tender is not known here or nobody is recorded as its last editor, whose
  // id the new revision needs.
  if (!tenderId || !userId) return
  // The revision has to rise first, or the call below could find it queued or taken and do
  // nothing. With 5 here and a copy at 8, it becomes MAX(5, 8) + 1 = 9.
  touch(db, tenderId, userId)
  // No reading is handed in, so the raised revision is read afresh.
  ensureTenderSnapshotSyncedV24(db, tenderId, userId)
}
