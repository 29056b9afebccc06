/** The books as a phone takes them. Names and order of the members are a contract with the phones. */
import { localDateIso, sqlTime } from '../../db/clock.ts'
import type { Db } from '../../db/sql.ts'
import { flag, globalId, number, optional, records, text, textOr, time, whole } from './fields.ts'

/**
 * Pass the id with its table, as in t.user_id: inside the subquery a bare name would be looked for
 * in users first.
 */
export const nameOfUser = (id: string) => optional(`(SELECT full_name FROM users WHERE id = ${id})`)

/**
 * The source must call its table t, for the global id is found by t.id.
 */
const namedEntry = (type: string) => ({ id: globalId(type, 't.id'), name: text('name'), isActive: flag('is_active') })

/**
 * Takes no cutoff and sends inactive rows too, marked by isActive, because older sales and
 * movements may refer to them.
 */
export const masterLists = (db: Db) => ({
  staff: records(db, 'users t ORDER BY t.id', {
    id: globalId('staff', 't.id'),
    fullName: text('full_name'),
    role: text('role'),
    isActive: flag('is_active'),
    createdAt: optional('created_at'),
  }),
  suppliers: records(db, 'suppliers t ORDER BY t.id', {
    id: globalId('supplier', 't.id'),
    name: text('name'),
    contactPerson: optional('contact_person'),
    phone: optional('phone'),
    email: optional('email'),
    tin: optional('tin'),
    address: optional('address'),
    notes: optional('notes'),
    isActive: flag('is_active'),
  }),
  categories: records(db, 'categories t ORDER BY t.id', namedEntry('category')),
  products: records(db, 'products t ORDER BY t.id', {
    id: globalId('product', 't.id'),
    sku: optional('sku'),
    barcode: optional('barcode'),
    name: text('name'),
    categoryId: globalId('category', 'category_id'),
    itemType: text('item_type'),
    unit: text('unit'),
    costPrice: whole('cost_price'),
    sellingPrice: whole('selling_price'),
    stockQuantity: number('stock_quantity'),
    lowStockThreshold: number('low_stock_threshold'),
    preferredSupplierId: globalId('supplier', 'preferred_supplier_id'),
    preparationStation: optional('preparation_station'),
    isActive: flag('is_active'),
    updatedAt: time('updated_at'),
  }),
})

/**
 * Tests the stored status, while chosenSales works out what is owed: a total of 1000 with 300 paid
 * and 200 adjusted leaves 500, so such a credit sale is sent however old it is. Payments and
 * returns are summed per sale before the join; joined row by row, a sale with two of each would
 * come four times.
 */
const onCredit = "settlement_status IN ('credit', 'part_paid')"

/** The sales since a stored time, and every older one that is still owed. Nothing is owed for a voided one. */
const chosenSales = `(
  SELECT * FROM (
    SELECT *, IIF(status = 'voided', 0, MAX(0, total - paid - adjusted)) AS outstanding FROM (
      SELECT sales.*, COALESCE(paid, 0) AS paid, COALESCE(refunded, 0) AS refunded, COALESCE(adjusted, 0) AS adjusted
      FROM sales
      LEFT JOIN (SELECT sale_id AS id, SUM(amount) AS paid FROM customer_credit_payments GROUP BY sale_id) USING (id)
      LEFT JOIN (SELECT sale_id AS id, SUM(total_refund) AS refunded, SUM(credit_adjustment_amount) AS adjusted
                 FROM sale_returns GROUP BY sale_id) USING (id)))
  WHERE created_at >= ? OR (${onCredit} AND outstanding > 0))`

/**
 * The label keeps a recent credit sale among the receivables whatever its settlement_status says.
 * The placeholder inside chosenSales comes along, so a statement built on this one takes the start
 * time too.
 */
const receivableSales = `(SELECT * FROM ${chosenSales} WHERE payment_method_label = 'Customer credit' OR ${onCredit})`

/** The same for the deliveries. */
const chosenDeliveries = `(
  SELECT * FROM (
    SELECT stock_receipts.*, COALESCE(paid, 0) AS paid, MAX(0, total_purchase_value - COALESCE(paid, 0)) AS outstanding
    FROM stock_receipts
    LEFT JOIN (SELECT receipt_id AS id, SUM(amount) AS paid FROM supplier_credit_payments GROUP BY receipt_id) USING (id))
  WHERE created_at >= ? OR (credit_opened AND outstanding > 0))`

/**
 * Tests credit_opened again, since chosenDeliveries also lets in recent deliveries that weren't on
 * credit.
 */
const payableDeliveries = `(SELECT * FROM ${chosenDeliveries} WHERE credit_opened)`

/**
 * The second argument is SQL, so a fixed text needs quotes of its own. Sale 42 without a number is
 * sent as SALE-42.
 */
const saleNumber = textOr('sale_number', "'SALE-' || t.id")
const receiptNumber = textOr('receipt_number', "'GRN-' || t.id")
/**
 * Here the second argument is a column: without a label, the phone gets the stored payment method.
 */
const paymentMethod = textOr('payment_method_label', 'payment_method')
/**
 * Worked out from the amounts and not from the stored status, so the source must have an
 * outstanding column. With 500 outstanding, 300 settled gives part_paid and 0 settled gives
 * credit; with nothing outstanding it is paid.
 */
const settlement = (settled: string) =>
  text(`CASE WHEN outstanding = 0 THEN 'paid' WHEN ${settled} > 0 THEN 'part_paid' ELSE 'credit' END`)

/**
 * Placeholders go by position: a list must pass as many arguments as its source has question
 * marks, in the same order.
 */
export function tradeLists(db: Db, cutoff: Date) {
  const since = sqlTime(cutoff)
  // Relies on columns that chosenSales adds: paid, refunded and adjusted are 0, not null, where
  // there are no payments or returns. A total of 1000 with 250 refunded gives a netTotal of 750.
  const sale = {
    id: globalId('sale', 't.id'),
    saleNumber,
    salespersonId: globalId('staff', 'salesperson_id'),
    paymentMethod,
    paymentMethodCode: text('payment_method'),
    paymentMethodLabel: optional('payment_method_label'),
    subtotal: whole('subtotal'),
    total: whole('total'),
    refundTotal: whole('refunded'),
    netTotal: whole('MAX(0, total - refunded)'),
    settlementStatus: textOr('settlement_status', "'paid'"),
    status: textOr('status', "'completed'"),
    customerName: optional('credit_customer_name'),
    customerPhone: optional('credit_customer_phone'),
    creditDueDate: optional('credit_due_date'),
    creditPaidAmount: whole('paid'),
    creditAdjustedAmount: whole('adjusted'),
    creditNote: optional('credit_note'),
    createdAt: time('created_at'),
  }
  // Columns name their table, since sale_items and products both have an id. Item name and price
  // are those kept on the line, not the product's present ones.
  const saleItem = {
    id: globalId('sale_item', 't.id'),
    saleId: globalId('sale', 't.sale_id'),
    productId: globalId('product', 't.product_id'),
    itemType: textOr('p.item_type', "'retail'"),
    itemName: text('t.product_name'),
    unit: optional("COALESCE(NULLIF(t.unit_snapshot, ''), p.unit, 'pcs')"),
    quantity: number('t.quantity'),
    unitPrice: whole('t.unit_price'),
    lineTotal: whole('t.line_total'),
  }
  // The change in quantity goes through number, because whole would cut -0.5 to 0.
  const movement = {
    id: globalId('inventory_movement', 't.id'),
    productId: globalId('product', 'p.id'),
    productName: text('p.name'),
    movementType: text('t.movement_type'),
    quantityDelta: number('t.quantity_delta'),
    reason: optional('t.reason'),
    reference: optional('t.reference'),
    actorId: globalId('staff', 't.user_id'),
    actorName: nameOfUser('t.user_id'),
    createdAt: time('t.created_at'),
  }
  const expense = {
    id: globalId('expense', 't.id'),
    categoryId: globalId('expense_category', 'category_id'),
    amount: whole('amount'),
    description: optional('description'),
    expenseDate: text('expense_date'),
    paymentMethod,
    paymentMethodCode: text('payment_method'),
    reference: optional('reference'),
    createdBy: globalId('staff', 'recorded_by'),
    status: textOr('status', "'posted'"),
    isVoided: flag("status = 'voided'"),
    createdAt: optional('created_at'),
    updatedAt: optional('updated_at'),
  }
  // Goes by the sale's age and debt, so an old sale that is still owed brings its items. The LEFT
  // JOIN keeps a line whose product is gone: its type becomes retail and, if it has no unit of its
  // own, its unit pcs.
  const lines = `sale_items t LEFT JOIN products p ON p.id = t.product_id WHERE t.sale_id IN (SELECT id FROM ${chosenSales})`
  const movements = 'inventory_movements t JOIN products p ON p.id = t.product_id WHERE t.created_at >= ?'
  // Takes the cutoff twice, as a time for the entry and as a local date for the day of the
  // expense. An old bill entered yesterday is therefore sent.
  const expenses = 'expenses t WHERE created_at >= ? OR expense_date >= ?'
  return {
    sales: records(db, `${chosenSales} t ORDER BY t.id`, sale, since),
    saleItems: records(db, `${lines} ORDER BY t.id`, saleItem, since),
    inventoryMovements: records(db, `${movements} ORDER BY t.id`, movement, since),
    expenseCategories: records(db, 'expense_categories t ORDER BY t.id', namedEntry('expense_category')),
    expenses: records(db, `${expenses} ORDER BY t.id`, expense, since, localDateIso(cutoff)),
  }
}

export function customerCreditLists(db: Db, cutoff: Date) {
  const since = sqlTime(cutoff)
  // A receivable is its sale seen as a debt: sale 7 gives the receivable for row 7, under a type
  // of its own. Credit from returns settles it just as payments do.
  const receivable = {
    id: globalId('customer_receivable', 't.id'),
    saleId: globalId('sale', 't.id'),
    saleNumber,
    customerName: textOr('credit_customer_name', "'Customer'"),
    customerPhone: optional('credit_customer_phone'),
    originalAmount: whole('total'),
    paidAmount: whole('paid'),
    adjustedAmount: whole('adjusted'),
    outstanding: whole('outstanding'),
    dueDate: optional('credit_due_date'),
    settlementStatus: settlement('paid + adjusted'),
    createdAt: time('created_at'),
  }
  // Both ids come from sale_id. The type and row number are those used for the receivable above,
  // so the two records meet.
  const payment = {
    id: globalId('customer_credit_payment', 't.id'),
    receivableId: globalId('customer_receivable', 'sale_id'),
    saleId: globalId('sale', 'sale_id'),
    amount: whole('amount'),
    methodLabel: optional('payment_method_label'),
    reference: optional('reference'),
    receivedBy: globalId('staff', 'received_by'),
    receivedByName: nameOfUser('t.received_by'),
    note: optional('note'),
    createdAt: time('created_at'),
  }
  // Chosen by receivable and not by the date of payment, so an old debt comes with its whole
  // payment history.
  const payments = `customer_credit_payments t WHERE sale_id IN (SELECT id FROM ${receivableSales})`
  return {
    customerReceivables: records(db, `${receivableSales} t ORDER BY t.id`, receivable, since),
    customerCreditPayments: records(db, `${payments} ORDER BY t.id`, payment, since),
  }
}

export function supplierLists(db: Db, cutoff: Date) {
  const since = sqlTime(cutoff)
  const delivery = {
    id: globalId('stock_receipt', 't.id'),
    receiptNumber,
    supplierId: globalId('supplier', 'supplier_id'),
    supplierName: optional('supplier_name_snapshot'),
    supplierReference: optional('supplier_reference'),
    totalPurchaseValue: whole('total_purchase_value'),
    receivedBy: globalId('staff', 'received_by'),
    receivedByName: nameOfUser('t.received_by'),
    createdAt: time('created_at'),
  }
  const line = {
    id: globalId('stock_receipt_item', 't.id'),
    receiptId: globalId('stock_receipt', 't.receipt_id'),
    productId: globalId('product', 'p.id'),
    productName: text('p.name'),
    quantity: number('t.quantity'),
    purchaseUnitCost: whole('t.unit_cost'),
    lineTotal: whole('t.line_total'),
  }
  // Read from the delivery as a receivable is from its sale. There are no adjustments on this
  // side, so payments alone settle it.
  const payable = {
    id: globalId('supplier_payable', 't.id'),
    receiptId: globalId('stock_receipt', 't.id'),
    receiptNumber,
    supplierName: textOr('supplier_name_snapshot', "'Supplier'"),
    originalAmount: whole('total_purchase_value'),
    paidAmount: whole('paid'),
    outstanding: whole('outstanding'),
    dueDate: optional('credit_due_date'),
    settlementStatus: settlement('paid'),
    createdAt: time('created_at'),
  }
  const payment = {
    id: globalId('supplier_credit_payment', 't.id'),
    payableId: globalId('supplier_payable', 'receipt_id'),
    receiptId: globalId('stock_receipt', 'receipt_id'),
    amount: whole('amount'),
    methodLabel: optional('payment_method_label'),
    reference: optional('reference'),
    paidBy: globalId('staff', 'paid_by'),
    paidByName: nameOfUser('t.paid_by'),
    note: optional('note'),
    createdAt: time('created_at'),
  }
  // Id and name come from the joined product, so a line without one is left out.
  const lines = `stock_receipt_items t JOIN products p ON p.id = t.product_id
    WHERE t.receipt_id IN (SELECT id FROM ${chosenDeliveries})`
  const payments = `supplier_credit_payments t WHERE receipt_id IN (SELECT id FROM ${payableDeliveries})`
  return {
    stockReceipts: records(db, `${chosenDeliveries} t ORDER BY t.id`, delivery, since),
    stockReceiptItems: records(db, `${lines} ORDER BY t.id`, line, since),
    supplierPayables: records(db, `${payableDeliveries} t ORDER BY t.id`, payable, since),
    supplierCreditPayments: records(db, `${payments} ORDER BY t.id`, payment, since),
  }
}
