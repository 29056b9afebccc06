/*
 * Stores a priced checkout: the sale, its lines, their frozen amounts, the journal event, debt,
 * stock, payments and finally the audit entry. Prices, taxes and settlement arrive worked out in
 * the PricedSale, and the helpers here mostly spread them over rows. The id of the sale row is
 * made first, and everything after it refers to that id. postSale fixes the sequence and gathers
 * what the steps return into the checkout's result.
 */
import { baseAnchoredSnapshots } from '../business/money/snapshots.ts'
import { recordSaleReceiptHeaderV24 } from '../business/tax/receiptHeader.ts'
import { recordSaleLineTaxV24 } from '../business/tax/saleSnapshots.ts'
import { localDateIso, now, sqlTime } from '../db/clock.ts'
import { type Db, insert, value } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { enqueueSaleV201 } from '../journal/saleEvents.ts'
import { ensureSaleValuationSyncedV24 } from '../journal/valuations.ts'
import { markQuotationConvertedV24 } from '../quotations/conversion.ts'
import type { TaxParts } from '../shared/tax/policy.ts'
import { PAID_AT_SALE } from './balance.ts'
import type { CheckoutLine } from './lines.ts'
import { giveNumber } from './numbers.ts'
import { markCheckedOut } from './orders/checkingOut.ts'
import type { PricedSale } from './pricing.ts'
import { auditDetails, type CheckoutResult, checkoutResult, type MoneyParts } from './result.ts'

/**
 * Writes the sale and all that follows from it, inside the checkout's transaction. The order is a contract with the sync
 * journal: the sale's event needs its complete lines, and the events of debts, stock and payments refer to the sale's.
 */
export function postSale(db: Db, sale: PricedSale): CheckoutResult {
  const { session, settlement, stock } = sale
  // Read once, so that the stored time and the date behind the sale's number come from the same
  // moment, even if the posting runs past midnight.
  const time = now()
  const createdAt = sqlTime(time)
  const id = insertSale(db, sale, createdAt)
  const header = recordSaleReceiptHeaderV24(db, id)
  const number = giveNumber(db, 'sales', id, localDateIso(time))
  // Each line keeps its new row id beside it, because the frozen amounts below are filed under
  // that id. All lines are in before the journal event is queued.
  const stored = sale.lines.map((line) => ({ line, id: insertLine(db, sale, id, line) }))
  const freeze = baseAnchoredSnapshots(db, sale.currency)
  const money = freezeSaleMoney(freeze, sale, id)
  const lines = stored.map(({ line, id }) => ({ line, money: freezeParts(freeze, 'sale_item', id, line.tax) }))
  if (sale.quote) markQuotationConvertedV24(db, sale.quote.quotationId, id, session.userId)
  enqueueSaleV201(db, id, session.userId)
  ensureSaleValuationSyncedV24(db, id, session.userId)
  // With a debtor, each payment is written twice: here against the debt, and by insertPayments as
  // a payment of the sale.
  if (settlement.debtor) insertCreditPayments(db, sale, id, createdAt)
  stock.post(db, { id, number, userId: session.userId })
  insertPayments(db, sale, id, createdAt)
  if (sale.order) markCheckedOut(db, sale.order, { id, number, userId: session.userId })
  // The session keeps the name of the sign-in, which its own user may have changed since.
  const salesperson = value<string>(db, 'SELECT full_name FROM users WHERE id = ?', session.userId) ?? session.fullName
  // Built from the number, the header and the amounts just stored. The audit entry takes its
  // details from the same result, so it matches what the caller gets.
  const result = checkoutResult(sale, { id, number, createdAt, salesperson, header, money, lines })
  audit(db, { user: session.userId, action: 'SALE_COMPLETED', type: 'sale', id, details: auditDetails(sale, result) })
  return result
}

/**
 * The net and gross totals are each stored in two columns, subtotal with tax_net_total and total
 * with tax_gross_total, and must stay equal. The variance is negative for a sale below standard:
 * 900 charged against 1000 gives -100.
 */
function insertSale(db: Db, sale: PricedSale, createdAt: string): number {
  const { session, totals, taxes, settlement } = sale
  const { debtor } = settlement
  return insert(db, 'sales', {
    salesperson_id: session.userId,
    subtotal: totals.net,
    total: totals.gross,
    payment_method: settlement.method,
    payment_method_label: settlement.methodLabel,
    settlement_status: settlement.status,
    credit_customer_name: debtor?.name,
    receipt_customer_name: settlement.receiptCustomerName,
    credit_customer_phone: debtor?.phone,
    credit_due_date: debtor?.dueDate,
    credit_note: debtor?.note,
    standard_total: totals.standardGross,
    price_variance_total: totals.gross - totals.standardGross,
    tax_profile_id: taxes.profileId,
    tax_name_snapshot: taxes.name,
    tax_rate_bps_snapshot: taxes.rateBps,
    tax_price_mode_snapshot: taxes.priceMode,
    tax_net_total: totals.net,
    tax_amount: totals.tax,
    tax_gross_total: totals.gross,
    shift_id: sale.shiftId,
    created_at: createdAt,
  })
}

/**
 * price_variance is for one unit here, not for the line: 3 units at 450 against a standard of 500
 * store -50. The approver is the sale's, so price_approved_by is the same on all lines, also on
 * those at the standard price.
 */
function insertLine(db: Db, sale: PricedSale, saleId: number, line: CheckoutLine): number {
  const { tax, unit, baseUnit } = line
  const id = insert(db, 'sale_items', {
    sale_id: saleId,
    product_id: line.productId,
    product_name: line.name,
    unit_snapshot: unit,
    quantity: line.quantity,
    unit_price: line.unitPrice,
    unit_cost: line.unitCost,
    standard_unit_price: line.standardPrice,
    price_variance: line.unitPrice - line.standardPrice,
    price_override_reason: line.priceOverrideReason,
    price_approved_by: sale.approver?.id,
    line_total: line.lineTotal,
    tax_net_total: tax.net,
    tax_amount: tax.tax,
    tax_gross_total: tax.gross,
    display_unit_snapshot: unit,
    base_unit_snapshot: baseUnit,
    conversion_factor_snapshot: line.factorToBase,
    display_quantity: line.quantity,
    base_quantity: line.baseQuantity,
  })
  // Needs the id of the row just inserted. A line without frozen tax details has its tax amounts
  // in that row alone.
  if (tax.frozen)
    recordSaleLineTaxV24(db, {
      ...tax.frozen,
      saleId,
      saleItemId: id,
      currencyCode: sale.currency.baseCurrency,
      fxRate: sale.currency.exchangeRate,
    })
  return id
}

type Freeze = ReturnType<typeof baseAnchoredSnapshots>

function freezeParts(freeze: Freeze, ownerType: string, ownerId: number, parts: TaxParts): MoneyParts {
  return {
    net: freeze({ ownerType, ownerId, componentKey: 'customer_net' }, parts.net),
    tax: freeze({ ownerType, ownerId, componentKey: 'customer_tax' }, parts.tax),
    gross: freeze({ ownerType, ownerId, componentKey: 'customer_gross' }, parts.gross),
  }
}

function freezeSaleMoney(freeze: Freeze, { settlement, totals }: PricedSale, saleId: number) {
  const parts = freezeParts(freeze, 'sale', saleId, totals)
  // What the debtor still owes after paying at the counter: a gross total of 1000 with 300 paid
  // freezes 700. Without a debtor nothing is frozen for it and the result holds null.
  const owed = { ownerType: 'sale', ownerId: saleId, componentKey: 'customer_outstanding' }
  return { ...parts, outstanding: settlement.debtor ? freeze(owed, totals.gross - settlement.paid) : null }
}

/** What a credit customer pays at once counts against the debt as well. */
function insertCreditPayments(db: Db, sale: PricedSale, saleId: number, createdAt: string): void {
  // Only cash is tied to the shift, by the same rule as in insertPayments, so the two must change
  // together. A sale wholly on credit, with no payments, writes nothing here.
  for (const payment of sale.settlement.payments)
    insert(db, 'customer_credit_payments', {
      sale_id: saleId,
      amount: payment.amount,
      payment_method: payment.method,
      payment_method_label: payment.label,
      shift_id: payment.method === 'cash' ? sale.shiftId : null,
      received_by: sale.session.userId,
      reference: payment.reference,
      note: PAID_AT_SALE,
      created_at: createdAt,
    })
}

function insertPayments(db: Db, sale: PricedSale, saleId: number, createdAt: string): void {
  // The position in the list goes into source_key, counted from 1: the second payment of sale 12
  // gets sale:12:payment:2. Another order of the payments would give them other keys.
  for (const [index, payment] of sale.settlement.payments.entries())
    insert(db, 'sale_payments', {
      sale_id: saleId,
      payment_method: payment.method,
      payment_method_label: payment.label,
      amount: payment.amount,
      reference: payment.reference,
      shift_id: payment.method === 'cash' ? sale.shiftId : null,
      received_by: sale.session.userId,
      source_key: `sale:${saleId}:payment:${index + 1}`,
      created_at: createdAt,
    })
}
