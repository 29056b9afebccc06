/*
 * Runs the same queries on the database of each desktop and requires equal answers. Local ids can
 * differ between desktops, so the queries put the global id from sync_entity_map in place of each.
 * Rows of the facts must agree everywhere, once travelled has allowed for events refused with
 * financial_actor_lease_expired. Rows of the records are compared only where they exist, but each
 * desktop must know their key. Both kinds go through plain first, so that endings added to
 * clashing names don't count as differences.
 */
import assert from 'node:assert/strict'
import type { Desktop } from '../../support/cloud/desktops.ts'

type Row = Record<string, unknown>

/**
 * The id is a piece of SQL, not a value: 't.id' becomes CAST(t.id AS TEXT) inside the subquery.
 * The result is NULL where the column is NULL or the entity has no mapping on this desktop.
 */
const globalId = (type: string, id: string) =>
  `(SELECT global_id FROM sync_entity_map WHERE entity_type = '${type}' AND local_id = CAST(${id} AS TEXT))`
/**
 * The second argument is for columns not named after their type, as in refers('stock_receipt',
 * 'receipt_id'). The alias keeps the column's own name, and the table must be called t.
 */
const refers = (type: string, column = `${type}_id`) => `${globalId(type, `t.${column}`)} AS ${column}`
/**
 * The key has to stay the first column, because travelled recognises a row by the start of its
 * JSON text. The query ends right after the alias t, which lets 'delivery lines' append a join.
 */
const rowsOf = (table: string, type: string, ...columns: string[]) =>
  `SELECT ${globalId(type, 't.id')} AS key, ${columns.join(', ')} FROM ${table} t`

/** An arrived time has a fraction. */
const time = 'datetime(created_at) AS time'
const taxes = 'tax_net_total, tax_amount, tax_gross_total'
const counted = 'display_unit_snapshot, base_unit_snapshot, conversion_factor_snapshot, display_quantity, base_quantity'
const payment = `amount, payment_method, payment_method_label, reference, ${time}`
const contact = 'name, phone, email, address, notes, is_active'

/** A record may be missing on the desktop that deleted it. */
const records: Readonly<Record<string, string>> = {
  categories: rowsOf('categories', 'category', 'name, is_active'),
  subcategories: rowsOf('subcategories', 'subcategory', 'name, is_active', refers('category')),
  customers: rowsOf('customers', 'customer', contact),
  suppliers: rowsOf('suppliers', 'supplier', contact, 'contact_person, tin'),
  products: rowsOf(
    'products',
    'product',
    'name, sku, barcode, item_type, unit, cost_price, selling_price, low_stock_threshold, is_active, stock_quantity',
    refers('category'),
    refers('subcategory'),
  ),
}

/** Every desktop has the same rows of these. */
const facts: Readonly<Record<string, string>> = {
  conversions: `SELECT ${refers('product')}, u.name, factor_to_base, selling_price, t.is_active
    FROM product_unit_conversions t JOIN units u ON u.id = t.unit_id`,
  movements: rowsOf(
    'inventory_movements',
    'inventory_movement',
    `movement_type, quantity_delta, unit_cost, reason, reference, note, purchase_unit_cost, ${time}`,
    ...['product', 'sale', 'supplier'].map((type) => refers(type)),
  ),
  sales: rowsOf(
    'sales',
    'sale',
    `sale_number, subtotal, total, standard_total, ${taxes}, status, payment_method, credit_customer_name, ${time}`,
    "IIF(status = 'completed', settlement_status, NULL) AS settlement",
    'EXISTS (SELECT 1 FROM sale_voids WHERE sale_id = t.id) AS hasVoid',
  ),
  'sale lines': rowsOf(
    'sale_items',
    'sale_item',
    `product_name, quantity, unit_price, unit_cost, line_total, ${taxes}, ${counted}`,
    refers('sale'),
    refers('product'),
  ),
  payments: rowsOf('sale_payments', 'sale_payment', payment, refers('sale')),
  collections: rowsOf('customer_credit_payments', 'receivable_payment', payment, 'note', refers('sale')),
  returns: rowsOf(
    'sale_returns',
    'sale_return',
    `return_number, total_refund, tax_refund, cash_refund_amount, credit_adjustment_amount, refund_method, ${time}`,
    refers('sale'),
  ),
  'returned lines': `SELECT ${refers('sale_return', 'return_id')}, ${refers('sale_item')}, quantity, line_total, ${taxes},
    condition_type FROM sale_return_items t`,
  deliveries: rowsOf(
    'stock_receipts',
    'stock_receipt',
    `receipt_number, total_purchase_value, payment_status, payment_method, credit_opened, credit_due_date, ${time}`,
    refers('supplier'),
  ),
  'delivery lines': `${rowsOf(
    'stock_receipt_items',
    'stock_receipt_item',
    `quantity, unit_cost, line_total, old_cost, new_cost, ${counted}`,
    'purchase_base_amount_minor, acquisition_cost_allocated_minor, landed_base_amount_minor, landed_unit_cost_base',
    refers('stock_receipt', 'receipt_id'),
    refers('product'),
  )} LEFT JOIN stock_receipt_landed_costs ON receipt_item_id = t.id`,
  'acquisition costs': `SELECT ${refers('stock_receipt', 'receipt_id')}, cost_type, amount_minor
    FROM purchase_acquisition_costs t`,
  'supplier payments': rowsOf(
    'supplier_credit_payments',
    'payable_payment',
    payment,
    refers('stock_receipt', 'receipt_id'),
  ),
  expenses: rowsOf(
    'expenses',
    'expense',
    `${payment}, expense_date, status, (SELECT name FROM expense_categories WHERE id = t.category_id) AS category`,
    refers('expense', 'correction_of_expense_id'),
  ),
  money: `SELECT m.global_id, component_key, original_currency, original_amount_minor, exchange_rate_scaled,
      base_amount_minor, datetime(rate_effective_at), rate_source
    FROM transaction_money_snapshots JOIN sync_entity_map m ON m.local_id = owner_id
      AND m.entity_type = IIF(owner_type = 'supplier_credit_payment', 'payable_payment', owner_type)
    WHERE owner_type <> 'expense' AND NOT (owner_type LIKE 'sale%' AND original_currency = base_currency)`,
}

/** A row as text, without the endings that its number, name or code got where it met its like. */
function plain(row: Row, deviceIds: readonly string[]): string {
  // An ending starts with the first six characters of a device id or of the row's own global id.
  // Rows selected without a key add only a mark cut from the word undefined.
  const marks = [...deviceIds, String(row.key)].map((id) => id.slice(0, 6))
  // Only endings right before a closing quote are removed, and several in a row go at once. With a
  // device id that starts with a1b2c3, "Product 3-a1b2c3-2" becomes "Product 3".
  return JSON.stringify(row).replace(new RegExp(`(-(${marks.join('|')})(-\\d)?)+"`, 'g'), '"')
}

/**
 * The query ends inside its WHERE clause, so that the two below can narrow it with AND.
 */
const refusedEntities = "SELECT entity_id AS id FROM v2_sync_outbox WHERE last_error = 'financial_actor_lease_expired'"

/** What was voided or corrected on its desktop alone. */
const refusedEnds = `${refusedEntities} AND event_type IN ('sale.void_posted', 'expense.reversed')`

/** The facts that never left their desktop, and the lines of those sales. */
const refusedFacts = `${refusedEntities} AND event_type NOT IN ('sale.void_posted', 'expense.reversed')
  UNION SELECT line.value ->> 'sale_item_id' FROM v2_sync_outbox, json_each(payload_json, '$.lines') line
  WHERE event_type = 'sale.posted' AND last_error = 'financial_actor_lease_expired'`

/** Compares, by global id, all that desktops of one business must have alike. */
export function assertSameBooks(desktops: readonly Desktop[]): void {
  const deviceIds = desktops.map(({ deviceId }) => deviceId)
  // Each query passed in must name its column id.
  const ids = (desktop: Desktop, query: string) => new Set(desktop.sql(query).map(({ id }) => id))
  // A refusal is looked up in the outbox of each desktop, and the ids are pooled, since the rows
  // of one desktop are judged by what was refused at another too.
  const everywhere = (query: string) => desktops.flatMap((desktop) => [...ids(desktop, query)])
  const stayed = everywhere(refusedFacts)
  const endedAlone = everywhere(refusedEnds)
  /** All desktops have the movement of the goods, but only one knows the sale. */
  function travelled(name: string, row: string): string[] {
    // Searching the whole text finds the sale's own row and also rows that refer to it, such as
    // its lines and payments.
    const sale = stayed.find((id) => row.includes(id))
    // The desktop that knows the sale has its global id in the movement, while the others find no
    // mapping and read null. Writing null here makes the two equal; other facts about the sale are
    // dropped.
    if (sale) return name === 'movements' ? [row.replace(`"${sale}"`, 'null')] : []
    // Matching the start of the text picks the voided sale or corrected expense itself, not the
    // rows that refer to it.
    const standsElsewhere = endedAlone.some((id) => row.startsWith(`{"key":"${id}"`))
    // These three columns tell whether the sale or expense was ended, which differs between its
    // own desktop and the rest. The commas between them stay, but they are the same on each side.
    return [standsElsewhere ? row.replace(/"(status|settlement|hasVoid)":[^,}]+/g, '') : row]
  }
  for (const [name, query] of Object.entries(facts)) {
    // The flatMap lets travelled leave a row out by returning an empty list.
    const [first = [], ...others] = desktops.map((desktop) =>
      desktop.sql(query).flatMap((row) => travelled(name, plain(row, deviceIds))),
    )
    // Without this, a kind of fact that no step produced would pass as equal empty lists.
    assert.ok(first.length > 0, `The steps made no ${name}`)
    // The queries set no order, so both sides are sorted. Comparing lists and not sets makes a
    // fact that was applied twice show up.
    for (const other of others) assert.deepEqual(other.toSorted(), first.toSorted(), `The ${name} differ`)
  }

  // A mapping has to outlive its deleted row: a desktop that deleted a product must still hold its
  // global id while another has the product.
  const known = desktops.map((desktop) => ids(desktop, 'SELECT global_id AS id FROM sync_entity_map'))
  for (const [name, query] of Object.entries(records)) {
    const rows: Row[] = desktops.flatMap((desktop) => desktop.sql(query))
    // The copies of one record from all desktops meet under its global id. A record deleted
    // everywhere forms no group and isn't compared.
    for (const [key, copies] of Map.groupBy(rows, (row) => row.key)) {
      assert.ok(
        known.every((held) => held.has(key)),
        `One of the ${name} never arrived: ${JSON.stringify(copies)}`,
      )
      const texts = copies.map((row) => plain(row, deviceIds))
      // Equal copies collapse to one text, so three copies of which one has another phone give a
      // size of 2 and fail.
      assert.equal(new Set(texts).size, 1, `The ${name} differ:\n${texts.join('\n')}`)
    }
  }
}
