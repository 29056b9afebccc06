/** One tender with all that is under it. The owner's view is read; what staff get is cut from it. */
import { all, type Db } from '../db/sql.ts'
import type { FullTenderDetail, QuoteWithoutPrice, TenderDetail } from '../shared/tenders/records.ts'
import { financials, invoicesOf } from './billing/balances.ts'
import { linesOf, pick, tenderRow } from './rows.ts'

/**
 * Each key becomes a field of the result, and each query takes the tender's id as its one
 * parameter. LEFT JOIN keeps rows whose product, supplier, chosen quote or money snapshot is
 * absent. In SQLite CROSS JOIN also fixes the order of the loops, so the tender's few deliveries
 * or invoices are found first and their lines through the index. Delivery lines report what is
 * left after losses: 10 sent and 2.5 lost give `quantity` 7.5 and `dispatched_quantity` 10.
 */
const lists = {
  reservations: `SELECT r.*, p.name AS product_name
    FROM tender_stock_reservations r JOIN products p ON p.id = r.product_id WHERE r.tender_id = ? ORDER BY r.id`,
  requirements: `SELECT r.*, p.name AS product_name, q.supplier_name_snapshot, q.currency_code, q.original_total_minor,
      q.base_cost, q.logistics_base
    FROM tender_purchase_requirements r LEFT JOIN products p ON p.id = r.product_id
      LEFT JOIN tender_supplier_quotes q ON q.id = r.selected_supplier_quote_id
    WHERE r.tender_id = ? ORDER BY r.id`,
  purchaseReceipts: `SELECT l.*, r.receipt_number, i.unit_cost, i.line_total, m.original_currency,
      m.original_amount_minor, m.original_precision, m.base_currency, m.base_amount_minor, m.rate_effective_at,
      m.rate_source
    FROM tender_purchase_receipts l JOIN stock_receipts r ON r.id = l.stock_receipt_id
      JOIN stock_receipt_items i ON i.id = l.stock_receipt_item_id
      LEFT JOIN transaction_money_snapshots m ON m.owner_type = 'stock_receipt_item'
        AND m.owner_id = CAST(i.id AS TEXT) AND m.component_key = 'supplier_line'
    WHERE l.tender_id = ? ORDER BY l.id`,
  supplierQuotes: `SELECT q.*, s.name AS supplier_name
    FROM tender_supplier_quotes q LEFT JOIN suppliers s ON s.id = q.supplier_id
    WHERE q.tender_id = ? ORDER BY q.tender_line_id, q.is_selected DESC, q.id DESC`,
  documents: 'SELECT * FROM tender_documents WHERE tender_id = ? ORDER BY is_required DESC, id',
  deliveries: `SELECT d.*, (SELECT COUNT(*) FROM tender_delivery_lines WHERE delivery_id = d.id) AS line_count
    FROM tender_deliveries d WHERE d.tender_id = ? ORDER BY d.id DESC`,
  deliveryLines: `SELECT l.id, l.delivery_id, l.tender_line_id, l.product_id,
      ROUND(l.quantity - l.lost_quantity, 6) AS quantity, l.unit, l.actual_unit_cost_base, l.actual_cost_base,
      l.stock_mutated, l.lost_quantity, l.quantity AS dispatched_quantity, d.delivery_number, d.status AS delivery_status
    FROM tender_deliveries d CROSS JOIN tender_delivery_lines l ON l.delivery_id = d.id
    WHERE d.tender_id = ? ORDER BY l.id`,
  transitLosses: `SELECT x.* FROM tender_deliveries d CROSS JOIN tender_delivery_lines l ON l.delivery_id = d.id
      CROSS JOIN tender_transit_losses_v24 x ON x.delivery_line_id = l.id
    WHERE d.tender_id = ? ORDER BY x.id`,
  invoiceCorrections: `SELECT c.* FROM tender_invoices i CROSS JOIN tender_invoice_corrections_v24 c ON c.invoice_id = i.id
    WHERE i.tender_id = ? ORDER BY c.id`,
  collections: 'SELECT * FROM tender_collections WHERE tender_id = ? ORDER BY id DESC',
  costs: 'SELECT * FROM tender_costs WHERE tender_id = ? ORDER BY id DESC',
}

/** The owner's view. */
export function getTenderV24(db: Db, tenderId: unknown): FullTenderDetail {
  // The id as it was sent goes no further than this call; what follows uses the id of the row that
  // was found.
  const tender = tenderRow(db, tenderId)
  // One query per list, because a single join would multiply them: 3 deliveries and 4 costs would
  // come back as 12 rows.
  const rows = Object.entries(lists).map(([name, query]) => [name, all(db, query, tender.id)])
  return {
    ...tender,
    lines: linesOf(db, tender.id),
    ...(Object.fromEntries(rows) as Pick<FullTenderDetail, keyof typeof lists>),
    invoices: invoicesOf(db, tender.id),
    financials: financials(db, tender),
  }
}

/** No cost, margin, profit or supplier's price. */
export function staffView(tender: FullTenderDetail): TenderDetail {
  // Quotes are built from a list of permitted columns, since names alone wouldn't hide the
  // currency, the rate or the tax treatment. A new quote column stays hidden until it is named
  // here. The snapshot stands in when no supplier record is linked.
  const supplierQuotes = tender.supplierQuotes.map(
    (quote): QuoteWithoutPrice => ({
      ...pick(quote, ['id', 'tender_id', 'tender_line_id', 'validity_date', 'lead_time_days', 'is_selected', 'notes']),
      supplier_name: quote.supplier_name ?? quote.supplier_name_snapshot,
    }),
  )
  // The rest is filtered by name: `financials` and `costs` go as a whole, and requirements lose
  // `base_cost`, `logistics_base` and `original_total_minor`.
  return redactTenderStaffV24<TenderDetail>({ ...tender, supplierQuotes })
}

/** It goes by the names, so that a cost that is added one day is hidden without anybody thinking of it. */
const ownersKey = /cost|margin|profit|^(?:financials|logistics_base|logisticsBase|original_total_minor|line_total)$/i

/** The same two names are the buyer's money under a collection. */
const paidToSupplier: ReadonlySet<string> = new Set(['original_amount_minor', 'base_amount_minor'])

/** A copy of plain data without what only the owner may see, at any depth. The type must have those as optional. */
export function redactTenderStaffV24<Data>(data: Data, under = ''): Data {
  if (typeof data !== 'object' || data === null) return data
  // Items inherit the name of their list, so that a row still knows it belongs to
  // `purchaseReceipts`.
  if (Array.isArray(data)) return data.map((item) => redactTenderStaffV24(item, under)) as Data
  // A new object, so the owner's view that was passed in stays complete.
  const kept = {} as Data
  // `cost`, `margin` and `profit` match anywhere in a name, the other words only as the whole
  // name. `original_amount_minor` is dropped under `purchaseReceipts` and kept under
  // `collections`. That depends on the key in `lists`: rename it there and here together, or the
  // supplier's amounts reach staff.
  for (const key in data)
    if (!ownersKey.test(key) && !(under === 'purchaseReceipts' && paidToSupplier.has(key)))
      kept[key] = redactTenderStaffV24(data[key], key)
  return kept
}
