/*
 * Books a supplier's delivery and lists the latest ones. One transaction writes the head, then all
 * lines, their valuation, the stock movements, the tender links, the settlement and finally the
 * activity log. The head comes first because its id and number go into nearly everything after it,
 * and the ids of the lines tie valuation and tender links to the goods. The list works out from
 * the payments what is still owed, rather than reading it from the head.
 */
import { persistPurchaseValuationV24 } from '../business/money/purchases.ts'
import type { ExchangeRateSource } from '../business/money/snapshots.ts'
import { prepareSupplierPaymentV24 } from '../business/money/supplierPayments.ts'
import type { PaymentMethodCode } from '../business/paymentMethods.ts'
import { sqlTime, utcDateIso } from '../db/clock.ts'
import { all, type Db, insert, tx, update } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import type { Request, Untrusted } from '../gateway/operation.ts'
import { freeNumber } from '../journal/numbers.ts'
import { ensurePayableCreatedV24, ensurePurchaseValuationSyncedV24 } from '../journal/payableEvents.ts'
import { recordTillMovement } from '../sales/till.ts'
import { minorToDecimalStringV24 } from '../shared/money.ts'
import { moveStock } from '../stock/ledger.ts'
import { payablePosition, type SettlementStatus } from '../stock/payablePosition.ts'
import { ensureTenderSnapshotSyncedV24 } from '../tenders/snapshot.ts'
import { linkTenderPurchaseReceiptV24, type TenderPurchaseReceiptLink } from '../tenders/supply/purchases.ts'
import { type Delivery, type DeliveryLine, readDelivery, type StockReceiptRequest } from './deliveryInput.ts'
import { type InvoiceMoney, invoiceColumns, joinInvoiceMoney, originalAmountText } from './frozenMoney.ts'
import type { StockReceiptPaymentStatus } from './payables.ts'
import { writeSupplierPayment } from './payments.ts'

/** Amounts are whole base units, apart from the invoice's own total. */
interface StockReceiptResult {
  readonly receiptId: number
  readonly receiptNumber: string
  readonly total: number
  readonly paymentStatus: StockReceiptPaymentStatus
  readonly paymentMethod: PaymentMethodCode | null
  /**
   * True for every delivery with a debt, also where part of it was paid at once.
   */
  readonly creditOpened: boolean
  readonly paidAmount: number
  readonly outstanding: number
  readonly dueDate: string | null
  readonly originalCurrency: string
  /**
   * A decimal text in the invoice's currency, unlike the whole base units of total.
   */
  readonly originalTotal: string
  readonly baseCurrency: string
  readonly exchangeRateScaled: number
  readonly rateSource: ExchangeRateSource
  readonly acquisitionCost: number
  readonly landedTotal: number
  readonly tenderLinks: readonly TenderPurchaseReceiptLink[]
}

/**
 * One delivery with its present standing. paymentStatus is read from the head as stored, while
 * paidAmount, outstanding and settlementStatus are computed from the payments at each read, so the
 * two kinds can differ: a part-paid debt is 'credit' in the first and 'part_paid' in the last.
 */
interface StockReceiptListRow extends InvoiceMoney {
  readonly id: number
  readonly receiptNumber: string | null
  readonly supplier: string | null
  readonly supplierReference: string | null
  readonly totalPurchaseValue: number
  readonly paymentStatus: StockReceiptPaymentStatus
  readonly creditOpened: 0 | 1
  readonly dueDate: string | null
  readonly paymentMethodLabel: string | null
  readonly shiftId: number | null
  readonly notes: string | null
  readonly createdAt: string
  readonly receivedBy: string
  readonly lineCount: number
  readonly paidAmount: number
  readonly outstanding: number
  readonly settlementStatus: SettlementStatus
  readonly acquisitionCost: number
  readonly landedTotal: number
}

/** A delivery whose head is written. */
interface Receipt extends Delivery {
  /**
   * Lines, movements, payments and tender links refer to the delivery by this id.
   */
  readonly id: number
  readonly number: string
}

/**
 * Knows no part payment: of a total of 1000, 400 paid now gives 'credit', and so does 0. A total
 * of 0 with nothing paid is 'paid'.
 */
const statusOf = ({ paidNow, valuation }: Delivery): StockReceiptPaymentStatus =>
  paidNow < valuation.supplierTotalBaseMinor ? 'credit' : 'paid'

/**
 * Needs the id, so it can only run once the head is inserted. Id 42 gives a number that ends in
 * -00042, after the UTC day; an id of more than five digits keeps them all. What freeNumber
 * answers is what gets stored, so use the returned number and don't build it again.
 */
function numberDelivery(db: Db, id: number): string {
  const dated = `GRN-${utcDateIso().replaceAll('-', '')}-${String(id).padStart(5, '0')}`
  const number = freeNumber(db, 'stock_receipts', dated)
  update(db, 'stock_receipts', id, { receipt_number: number })
  return number
}

/**
 * Writes the head and hands back the delivery with its id and final number, which the later steps
 * rely on.
 */
function insertReceipt(db: Db, delivery: Delivery): Receipt {
  const { supplier, debt } = delivery
  // How a debt is paid stands with each of its payments.
  const paidInFull = debt ? undefined : delivery
  // credit_opened and payment_status matter together later: payablePosition counts a delivery
  // without payments as paid in full only if no credit was opened and the status is 'paid'.
  const id = insert(db, 'stock_receipts', {
    supplier_id: supplier?.id,
    supplier_name_snapshot: supplier?.name,
    supplier_reference: delivery.supplierReference,
    total_purchase_value: delivery.valuation.supplierTotalBaseMinor,
    payment_status: statusOf(delivery),
    payment_method: paidInFull?.method?.code,
    payment_method_label: paidInFull?.method?.label,
    shift_id: paidInFull?.shiftId,
    credit_opened: debt !== undefined,
    credit_due_date: debt?.dueDate,
    credit_note: debt?.note,
    notes: delivery.notes,
    received_by: delivery.userId,
    created_at: sqlTime(),
  })
  return { ...delivery, id, number: numberDelivery(db, id) }
}

/**
 * Keeps the quantity both as bought and in base units: 5 boxes with a factor of 12 are stored as
 * quantity 5 and base_quantity 60. unit_cost is the price of one box, whereas old_cost and
 * new_cost are the product's cost before and after. Returns the id of the line.
 */
function insertLine(db: Db, receipt: Receipt, line: DeliveryLine): number {
  const { product, unit } = line
  return insert(db, 'stock_receipt_items', {
    receipt_id: receipt.id,
    product_id: product.id,
    item_type_snapshot: product.itemType,
    quantity: line.displayQuantity,
    unit_cost: line.purchaseDisplayUnitCostBase,
    line_total: line.purchaseBaseAmountMinor,
    old_cost: line.oldCost,
    new_cost: line.newCost,
    display_unit_snapshot: unit.displayUnit,
    base_unit_snapshot: unit.baseUnit,
    conversion_factor_snapshot: unit.factorToBase,
    display_quantity: line.displayQuantity,
    base_quantity: line.baseQuantity,
  })
}

/**
 * Brings one line into stock: first the product's cost, then stock and ledger together through
 * moveStock.
 */
function stockLine(db: Db, receipt: Receipt, line: DeliveryLine): void {
  const { supplier, userId } = receipt
  // The new cost was worked out when the delivery was read; here it is only applied. Without a
  // supplier, the product keeps the preferred one it has.
  const { product, newCost: cost } = line
  // Also an unchanged cost is written: with it other devices get the product as it stands, before its movement.
  update(db, 'products', product.id, { cost_price: cost, ...(supplier && { preferred_supplier_id: supplier.id }) })
  // delta and unitCost are per base unit, purchaseUnitCost and displayQuantity per unit as bought.
  // Mixing them up would change the stock by boxes instead of pieces.
  moveStock(db, {
    productId: product.id,
    type: 'RECEIVE',
    delta: line.baseQuantity,
    unitCost: cost,
    reason: `Supplier delivery ${receipt.number}`,
    reference: receipt.number,
    note: receipt.notes,
    userId,
    supplierId: supplier?.id,
    supplierName: supplier?.name,
    supplierReference: receipt.supplierReference,
    purchaseUnitCost: line.purchaseDisplayUnitCostBase,
    unit: { ...line.unit, displayQuantity: line.displayQuantity },
  })
  // The history holds changes only, so a delivery at the same cost adds no row.
  if (cost !== line.oldCost)
    insert(db, 'cost_history', {
      product_id: product.id,
      old_cost: line.oldCost,
      new_cost: cost,
      supplier_id: supplier?.id,
      stock_receipt_id: receipt.id,
      changed_by: userId,
      created_at: sqlTime(),
    })
}

/** Goods that were bought for a tender are promised to it, now that they are in stock. */
function linkToTenders(
  db: Db,
  receipt: Receipt,
  itemIds: ReadonlyMap<DeliveryLine['key'], number>,
): TenderPurchaseReceiptLink[] {
  const { id: stockReceiptId, userId } = receipt
  // One line may yield several links or none, hence the flattening. The quantity passed on is in
  // base units.
  const links = receipt.lines.flatMap(({ key, requirementId, baseQuantity: quantityReceived }) => {
    // Goods that were bought for no tender requirement stay free stock.
    if (!requirementId) return []
    // The key is sure to be found, for the map was built from these same lines.
    const stockReceiptItemId = itemIds.get(key) as number
    return linkTenderPurchaseReceiptV24(
      db,
      { requirementId, stockReceiptId, stockReceiptItemId, quantityReceived },
      userId,
    )
  })
  // Runs after all links are made, and once per tender: two lines for the same tender lead to one
  // sync that covers both.
  for (const tenderId of new Set(links.map((link) => link.tenderId)))
    ensureTenderSnapshotSyncedV24(db, tenderId, userId)
  return links
}

/** The debt, what is paid of it at once, and the cash that leaves a till. */
function settle(db: Db, receipt: Receipt): void {
  const { id, debt, method, paidNow, shiftId, userId } = receipt
  // The payable comes before its first payment, which is written against it below.
  if (debt) ensurePayableCreatedV24(db, id, userId)
  // A delivery paid in full gets no payment row, and payablePosition reads that as settled. A debt
  // without a method had nothing paid at once, so it gets none either.
  if (debt && method)
    writeSupplierPayment(db, {
      receiptId: id,
      valuation: prepareSupplierPaymentV24(db, {
        outstandingBaseMinor: receipt.valuation.supplierTotalBaseMinor,
        paymentAmount: paidNow,
      }),
      method,
      shiftId,
      userId,
      reference: debt.paymentReference ?? receipt.supplierReference,
      note: 'Initial payment at receipt',
    })
  const reason = `Supplier payment ${receipt.number}`
  // Cash leaves the till only if a shift is named, be it for a full payment or the first part of a
  // debt.
  if (shiftId) recordTillMovement(db, { shiftId, userId, type: 'OUT', amount: paidNow, reason, stockReceiptId: id })
}

/** What the activity log and the answer both say of a delivery. */
function factsOf({ number, valuation, paidNow, debt, method }: Receipt) {
  // What is outstanding here is as of the receipt: a total of 1000 with 400 paid now leaves 600.
  // Later payments don't alter the logged figure.
  return {
    receiptNumber: number,
    total: valuation.supplierTotalBaseMinor,
    originalCurrency: valuation.originalCurrency,
    originalTotal: minorToDecimalStringV24(valuation.supplierTotalOriginalMinor, valuation.originalPrecision),
    exchangeRateScaled: valuation.exchangeRateScaled,
    rateSource: valuation.rateSource,
    acquisitionCost: valuation.acquisitionTotalBaseMinor,
    landedTotal: valuation.landedTotalBaseMinor,
    outstanding: valuation.supplierTotalBaseMinor - paidNow,
    dueDate: debt?.dueDate ?? null,
    paymentMethod: method?.code ?? null,
  }
}

/**
 * Returns the facts of the delivery as booked. The input is read inside the transaction too, so
 * the costs and products it relies on belong to the same state that the writes change.
 */
export function createReceipt(request: Request, input: Untrusted<StockReceiptRequest>): StockReceiptResult {
  const { db } = request
  return tx(db, () => {
    const receipt = insertReceipt(db, readDelivery(request, input))
    const { id, lines, valuation, paidNow, shiftId, userId } = receipt
    // A movement's event is filled from the delivery's number and lines, and the n-th movement of a product means its
    // n-th line: so all lines come first, then their movements in the same order.
    const receiptItemIds = new Map(lines.map((line) => [line.key, insertLine(db, receipt, line)]))
    // Needs the ids of the lines, so it can't run before they are inserted.
    persistPurchaseValuationV24(db, { receiptId: id, receiptItemIds, valuation, createdBy: userId })
    for (const line of lines) stockLine(db, receipt, line)
    const tenderLinks = linkToTenders(db, receipt, receiptItemIds)
    // Follows the stored valuation, the movements and the tender links, and precedes the
    // settlement, so the valuation is synced before the debt is created.
    ensurePurchaseValuationSyncedV24(db, id, userId)
    settle(db, receipt)

    const facts = factsOf(receipt)
    const isDebt = receipt.debt !== undefined
    const details = {
      ...facts,
      supplier: receipt.supplier?.name ?? null,
      supplierReference: receipt.supplierReference,
      lines: lines.length,
      tenderLinks: tenderLinks.map(({ tenderId, requirementId, quantityReceived }) => ({
        tenderId,
        requirementId,
        quantityReceived,
      })),
      debtPurchase: isDebt,
      paidNow,
      fromTill: shiftId !== null,
      shiftId,
    }
    // Written within the transaction, so the log entry stands or falls with the delivery.
    audit(db, { user: userId, action: 'STOCK_RECEIPT_CREATED', type: 'stock_receipt', id, details })
    return {
      receiptId: id,
      ...facts,
      paymentStatus: statusOf(receipt),
      creditOpened: isDebt,
      paidAmount: paidNow,
      baseCurrency: valuation.baseCurrency,
      tenderLinks,
    }
  })
}

/** The latest hundred. They hold only totals, so the inventory manager sees them as the owner does. */
export function listReceipts({ db }: Request): StockReceiptListRow[] {
  // The name must match the alias of stock_receipts in the query below.
  const position = payablePosition('r')
  // Sums one landed-cost column over a delivery's lines. Without such rows the sum is NULL; the
  // query then takes 0 as acquisition cost and the purchase value as landed total.
  const landed = (column: string) =>
    `(SELECT SUM(c.${column}) FROM stock_receipt_items i
      JOIN stock_receipt_landed_costs c ON c.receipt_item_id = i.id WHERE i.receipt_id = r.id)`
  // SQL can't supply originalTotal, so it is left out of the row type and added to each row from
  // its invoice columns.
  return all<Omit<StockReceiptListRow, 'originalTotal'>>(
    db,
    `SELECT r.id, r.receipt_number AS receiptNumber, r.supplier_name_snapshot AS supplier,
       r.supplier_reference AS supplierReference, r.total_purchase_value AS totalPurchaseValue,
       r.payment_status AS paymentStatus, r.credit_opened AS creditOpened, r.credit_due_date AS dueDate,
       COALESCE(r.payment_method_label, r.payment_method) AS paymentMethodLabel, r.shift_id AS shiftId, r.notes,
       r.created_at AS createdAt, u.full_name AS receivedBy, ${invoiceColumns},
       (SELECT COUNT(*) FROM stock_receipt_items i WHERE i.receipt_id = r.id) AS lineCount,
       ${position.paid} AS paidAmount, ${position.outstanding} AS outstanding,
       ${position.settlementStatus} AS settlementStatus,
       COALESCE(${landed('acquisition_cost_allocated_minor')}, 0) AS acquisitionCost,
       COALESCE(${landed('landed_base_amount_minor')}, r.total_purchase_value) AS landedTotal
     FROM stock_receipts r JOIN users u ON u.id = r.received_by ${joinInvoiceMoney('r.id')}
     ORDER BY r.id DESC LIMIT 100`,
  ).map((row) => ({ ...row, originalTotal: originalAmountText(row) }))
}
