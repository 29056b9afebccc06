/*
 * Declares as plain data which row changes in the business tables become sync events, and which
 * SQL texts fill each event. Nothing runs here: `captureRecord` turns a shared record into an
 * insert and an update trigger, and `capture` turns a fact into one. The texts read the changed
 * row as NEW, or OLD where a fact needs the earlier state. An entity under `needs` must already
 * have its global id or no event is queued, while a `globalId` lookup in a payload merely leaves
 * its field null.
 */
import { type Capture, columns, globalId, type SharedRecord } from './capture.ts'

/**
 * No `changes` are given, so the payload's keys also become the column list of the update trigger.
 * A new key must therefore name a real column of `products`. There is no `editor` either, so an
 * update leaves with a null actor.
 */
export const productRecord = {
  table: 'products',
  triggers: 'v201_product',
  created: 'product.created',
  updated: 'product.updated',
  creator: 'NEW.created_by',
  // Stock on hand travels only as movements.
  payload: {
    ...columns('name', 'sku', 'barcode'),
    category_id: globalId('category', 'NEW.category_id'),
    subcategory_id: globalId('subcategory', 'NEW.subcategory_id'),
    ...columns('item_type', 'unit', 'cost_price', 'selling_price', 'low_stock_threshold', 'is_active'),
  },
} satisfies SharedRecord

/**
 * With neither `creator` nor `editor`, both events carry a null actor.
 */
export const categoryRecord = {
  table: 'categories',
  triggers: 'v202_category',
  created: 'category.created',
  updated: 'category.updated',
  payload: columns('name', 'is_active'),
} satisfies SharedRecord

/**
 * A product leaves even if its category has no global id, but a subcategory does not: `needs`
 * joins the category's mapping and yields no row without it. The subcategory's own id and version
 * are still written, as those steps run before the join.
 */
export const subcategoryRecord = {
  table: 'subcategories',
  triggers: 'v202_subcategory',
  created: 'subcategory.created',
  updated: 'subcategory.updated',
  needs: { category: 'NEW.category_id' },
  payload: { name: 'NEW.name', category_id: 'category.global_id', is_active: 'NEW.is_active' },
} satisfies SharedRecord

/**
 * The version is raised before the event is built, so an insert sends 1 and the next two updates
 * send 2 and 3. An update that finds no version counted yet starts at 2.
 */
export const customerRecord = {
  table: 'customers',
  triggers: 'v202_customer',
  created: 'customer.created',
  updated: 'customer.updated',
  creator: 'NEW.created_by',
  editor: 'NEW.updated_by',
  payload: columns('name', 'phone', 'email', 'address', 'notes', 'is_active'),
} satisfies SharedRecord

/**
 * `updated_by` is not in the payload, so assigning it alone makes no event. It must be set no
 * later than the statement that changes the other columns, or the event names the previous editor.
 */
export const supplierRecord = {
  table: 'suppliers',
  triggers: 'v202_supplier',
  created: 'supplier.created',
  updated: 'supplier.updated',
  creator: 'NEW.created_by',
  editor: 'NEW.updated_by',
  payload: columns('name', 'contact_person', 'phone', 'email', 'tin', 'address', 'notes', 'is_active'),
} satisfies SharedRecord

/** The records that devices share. Whatever assigns one of the payload's columns makes an event, with the whole state. */
export const sharedRecords: readonly SharedRecord[] = [
  productRecord,
  categoryRecord,
  subcategoryRecord,
  customerRecord,
  supplierRecord,
]

/** A delivery that opened a debt, also one that has been paid since. */
export const onCredit = "(NEW.payment_status = 'credit' OR NEW.credit_opened = 1)"

/**
 * One receipt row stands for two entities under the same local id. `mints` replaces the default,
 * so it must list `payable` itself as well, or the event would find no id of its own. Both are
 * made before the payload is read, which is why `receipt_id` has a value. A receipt inserted
 * without a number is left to the numbered variant in `facts`.
 */
export const payableCreated = {
  trigger: 'v202_payable_insert',
  after: 'INSERT ON stock_receipts',
  when: `${onCredit} AND NEW.receipt_number IS NOT NULL`,
  mints: ['stock_receipt', 'payable'],
  event: 'payable.created',
  operation: 'POST',
  actor: 'NEW.received_by',
  at: 'NEW.created_at',
  payload: {
    receipt_id: globalId('stock_receipt', 'NEW.id'),
    receipt_number: 'NEW.receipt_number',
    supplier_id: globalId('supplier', 'NEW.supplier_id'),
    supplier_name: 'NEW.supplier_name_snapshot',
    supplier_reference: 'NEW.supplier_reference',
    amount: 'NEW.total_purchase_value',
    due_date: 'NEW.credit_due_date',
    note: 'NEW.credit_note',
  },
} satisfies Capture

/**
 * Both needs point to the same receipt: receipt 7 must be mapped once as `payable` and once as
 * `stock_receipt`. This capture makes only the payment's own id.
 */
export const payablePaymentPosted = {
  trigger: 'v202_payable_payment',
  after: 'INSERT ON supplier_credit_payments',
  event: 'payable.payment_posted',
  operation: 'POST',
  actor: 'NEW.paid_by',
  at: 'NEW.created_at',
  needs: { payable: 'NEW.receipt_id', stock_receipt: 'NEW.receipt_id' },
  payload: {
    payable_id: 'payable.global_id',
    receipt_id: 'stock_receipt.global_id',
    ...columns('amount', 'payment_method', 'payment_method_label', 'reference', 'note'),
  },
} satisfies Capture

const earlierLines = `(SELECT COUNT(*) FROM stock_receipt_items earlier
  WHERE earlier.receipt_id = i.receipt_id AND earlier.product_id = i.product_id AND earlier.id < i.id)`

/**
 * A product may stand on several lines of a delivery: its n-th movement means its n-th line, or the last there is. To
 * count its movements reads all that it ever received, which is spared where it has one line.
 */
const lineOfMovement = `SELECT MAX(i.id) FROM stock_receipt_items i
  WHERE i.receipt_id = receipt.id AND i.product_id = NEW.product_id
    AND (${earlierLines} = 0 OR ${earlierLines} <= (SELECT COUNT(*) FROM inventory_movements moved
      WHERE moved.product_id = NEW.product_id AND moved.movement_type = 'RECEIVE' AND moved.reference = NEW.reference
        AND moved.id < NEW.id))`

/**
 * `event` still fixes the entity when `eventSql` picks the name, so all the names in the CASE must
 * belong to `inventory_movement`. DAMAGE becomes an adjustment, and an unlisted type falls to
 * ELSE. The joins are LEFT so that a movement without a delivery still leaves, with null receipt
 * and line fields. The receipt must be joined first, because the search for the line reads
 * `receipt.id`.
 */
export const movementPosted = {
  trigger: 'v201_movement_insert',
  after: 'INSERT ON inventory_movements',
  event: 'inventory.movement.posted',
  eventSql: `CASE WHEN NEW.movement_type = 'RECEIVE' THEN 'inventory.received'
      WHEN NEW.movement_type IN ('DAMAGE', 'EXPIRED', 'LOST', 'INTERNAL_USE', 'RETURN_SUPPLIER', 'CUSTOMER_RETURN',
        'CORRECTION') THEN 'inventory.adjustment_posted'
      ELSE 'inventory.movement.posted' END`,
  operation: 'POST',
  actor: 'NEW.user_id',
  at: 'NEW.created_at',
  needs: { product: 'NEW.product_id' },
  // A delivery's movement names the delivery by its number. For any other movement the comparison has no value, and
  // neither table is searched.
  joins: `LEFT JOIN stock_receipts receipt
    ON receipt.receipt_number = CASE WHEN NEW.movement_type = 'RECEIVE' THEN NEW.reference END
  LEFT JOIN stock_receipt_items line ON line.id = (${lineOfMovement})`,
  payload: {
    product_id: 'product.global_id',
    ...columns(
      'movement_type',
      'quantity_delta',
      'display_unit_snapshot',
      'base_unit_snapshot',
      'conversion_factor_snapshot',
      'display_quantity',
      'base_quantity',
      'unit_cost',
      'reason',
      'reference',
      'note',
    ),
    sale_id: globalId('sale', 'NEW.sale_id'),
    supplier_id: globalId('supplier', 'NEW.supplier_id'),
    supplier_name: 'NEW.supplier_name_snapshot',
    ...columns('supplier_reference', 'purchase_unit_cost'),
    receipt_id: globalId('stock_receipt', 'receipt.id'),
    receipt_item_id: globalId('stock_receipt_item', 'line.id'),
    receipt_number: 'receipt.receipt_number',
    receipt_total: 'receipt.total_purchase_value',
    receipt_payment_status: 'receipt.payment_status',
    receipt_payment_method: 'receipt.payment_method',
    receipt_payment_method_label: 'receipt.payment_method_label',
    receipt_credit_opened: 'receipt.credit_opened',
    receipt_due_date: 'receipt.credit_due_date',
    receipt_credit_note: 'receipt.credit_note',
    receipt_notes: 'receipt.notes',
    item_type_snapshot: 'line.item_type_snapshot',
    line_total: 'line.line_total',
    old_cost: 'line.old_cost',
    new_cost: 'line.new_cost',
  },
} satisfies Capture

/**
 * The sale must have its global id before its payment row is inserted; a payment written earlier
 * queues nothing.
 */
export const salePaymentPosted = {
  trigger: 'v201_payment_insert',
  after: 'INSERT ON sale_payments',
  event: 'sale_payment.posted',
  operation: 'POST',
  actor: 'NEW.received_by',
  at: 'NEW.created_at',
  needs: { sale: 'NEW.sale_id' },
  payload: { sale_id: 'sale.global_id', ...columns('payment_method', 'payment_method_label', 'amount', 'reference') },
} satisfies Capture

/**
 * Here `category` is the joined table, not a mapping from `needs`. The event carries the name as
 * it stood at the insert. The join is an inner one, so an expense whose category row is absent
 * makes no event.
 */
export const expensePosted = {
  trigger: 'v202_expense_insert',
  after: 'INSERT ON expenses',
  event: 'expense.posted',
  operation: 'POST',
  actor: 'NEW.recorded_by',
  at: 'NEW.created_at',
  joins: 'JOIN expense_categories category ON category.id = NEW.category_id',
  payload: {
    expense_date: 'NEW.expense_date',
    category_name: 'category.name',
    ...columns('amount', 'payment_method', 'payment_method_label', 'reference', 'description', 'from_till'),
    correction_of_expense_id: globalId('expense', 'NEW.correction_of_expense_id'),
  },
} satisfies Capture

/**
 * Only the step into 'voided' counts; assigning it again is silent. Nothing is minted, since the
 * event belongs to the expense's existing id. Correcting 100 to 80 sends `old_amount` 100 and
 * `new_amount` 80; a plain void leaves `new_amount` null. Because it reads OLD, `captureRows`
 * cannot replay it.
 */
export const expenseReversed = {
  trigger: 'v202_expense_reverse',
  after: 'UPDATE OF status ON expenses',
  when: "OLD.status <> 'voided' AND NEW.status = 'voided'",
  mints: [],
  event: 'expense.reversed',
  operation: 'REVERSE',
  actor: 'NEW.voided_by',
  at: 'NEW.voided_at',
  // A correction writes its revision before it reverses; a plain void has none.
  joins: `LEFT JOIN expense_revisions revision
    ON revision.id = (SELECT MAX(r.id) FROM expense_revisions r WHERE r.expense_id = NEW.id)`,
  payload: {
    original_expense_id: 'self.global_id',
    amount: 'OLD.amount',
    old_amount: 'OLD.amount',
    new_amount: "json_extract(revision.new_values, '$.amount')",
    reason: 'NEW.void_reason',
    correction_reason: 'revision.reason',
  },
} satisfies Capture

/**
 * A receivable is mapped under its sale's local id, so a second payment on the same sale finds the
 * id already made and reuses it. The sale's own id is not made here, and without it there is no
 * event.
 */
export const collectionPosted = {
  trigger: 'v202_receivable_payment',
  after: 'INSERT ON customer_credit_payments',
  event: 'receivable.payment_posted',
  operation: 'POST',
  actor: 'NEW.received_by',
  at: 'NEW.created_at',
  // A sale of another device may be here long before the event that names its debt.
  mints: ['receivable_payment', ['receivable', 'NEW.sale_id']],
  needs: { receivable: 'NEW.sale_id', sale: 'NEW.sale_id' },
  payload: {
    receivable_id: 'receivable.global_id',
    sale_id: 'sale.global_id',
    ...columns('amount', 'payment_method', 'payment_method_label', 'reference', 'note'),
  },
} satisfies Capture

/**
 * The row is a void, but the event tells of the sale, hence `id`. The default mint would take
 * NEW.id as a sale's id: void 3 of sale 40 would map sale 3.
 */
export const saleVoided = {
  trigger: 'v202_sale_void',
  after: 'INSERT ON sale_voids',
  id: 'NEW.sale_id',
  mints: [],
  event: 'sale.void_posted',
  operation: 'VOID',
  actor: 'NEW.voided_by',
  at: 'NEW.created_at',
  payload: { sale_id: 'self.global_id', reason: 'NEW.reason' },
} satisfies Capture

/**
 * The summary gets its global id under the shift's local id at closing. The figures are read as
 * the status changes, so they must be written in that statement or before it. Without `closed_by`,
 * the shift's own user is the actor.
 */
export const shiftClosed = {
  trigger: 'v202_shift_summary',
  after: 'UPDATE OF status ON shifts',
  when: "OLD.status <> 'closed' AND NEW.status = 'closed'",
  event: 'shift.summary_posted',
  operation: 'POST',
  actor: 'COALESCE(NEW.closed_by, NEW.user_id)',
  at: 'NEW.ended_at',
  payload: columns(
    'opening_float',
    'counted_cash',
    'expected_cash',
    'variance',
    'close_reason',
    'closing_note',
    'summary_json',
    'started_at',
    'ended_at',
  ),
} satisfies Capture

/** Facts are told once and never change. */
export const facts: readonly Capture[] = [
  payableCreated,
  // A delivery's number is made from its id, one statement later, and the event must not leave without it.
  {
    ...payableCreated,
    trigger: 'v202_payable_numbered',
    after: 'UPDATE OF receipt_number ON stock_receipts',
    when: `${payableCreated.when} AND OLD.receipt_number IS NULL AND NOT EXISTS (
      SELECT 1 FROM v2_sync_outbox WHERE entity_id = ${globalId('payable', 'NEW.id')} AND event_type = 'payable.created')`,
  },
  payablePaymentPosted,
  movementPosted,
  salePaymentPosted,
  expensePosted,
  expenseReversed,
  collectionPosted,
  saleVoided,
  shiftClosed,
]
