import { baseAnchoredSnapshots } from '../business/money/snapshots.ts'
import { recordSaleReceiptHeaderV24 } from '../business/tax/receiptHeader.ts'
import { recordSaleLineTaxV24 } from '../business/tax/saleSnapshots.ts'
import { localDateIso, now, sqlTime } from '../db/clock.ts'
import { type Db, run } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import type { TaxParts } from '../shared/tax/policy.ts'
import { enqueueSaleV201 } from '../sync/saleEvents.ts'
import { ensureSaleValuationSyncedV24 } from '../sync/valuations.ts'
import type { CheckoutLine } from './lines.ts'
import type { PricedSale } from './pricing.ts'
import { auditDetails, type CheckoutResult, checkoutResult, type MoneyParts } from './result.ts'

/**
 * Writes the sale and all that follows from it, inside the checkout's transaction. The order is a contract with the sync
 * journal: the sale's event needs its complete lines, and the events of debts, stock and payments refer to the sale's.
 */
export function postSale(db: Db, sale: PricedSale): CheckoutResult {
  const { session, settlement, stock } = sale
  const time = now()
  const createdAt = sqlTime(time)
  const id = insertSale(db, sale, createdAt)
  const header = recordSaleReceiptHeaderV24(db, id)
  const number = `S-${localDateIso(time).replaceAll('-', '')}-${String(id).padStart(6, '0')}`
  run(db, 'UPDATE sales SET sale_number = ? WHERE id = ?', number, id)
  const stored = sale.lines.map((line) => ({ line, id: insertLine(db, sale, id, line) }))
  const freeze = baseAnchoredSnapshots(db, sale.currency)
  const money = freezeSaleMoney(freeze, sale, id)
  const lines = stored.map(({ line, id }) => ({ line, money: freezeParts(freeze, 'sale_item', id, line.tax) }))
  enqueueSaleV201(db, id, session.userId)
  ensureSaleValuationSyncedV24(db, id, session.userId)
  if (settlement.debtor) insertCreditPayments(db, sale, id, createdAt)
  stock.post(db, { id, number, userId: session.userId })
  insertPayments(db, sale, id, createdAt)
  const result = checkoutResult(sale, { id, number, createdAt, header, money, lines })
  audit(db, { user: session.userId, action: 'SALE_COMPLETED', type: 'sale', id, details: auditDetails(sale, result) })
  return result
}

function insertSale(db: Db, sale: PricedSale, createdAt: string): number {
  const { session, totals, taxes, settlement } = sale
  const { debtor } = settlement
  return run(
    db,
    `INSERT INTO sales (salesperson_id, subtotal, total, payment_method, payment_method_label, settlement_status,
       credit_customer_name, receipt_customer_name, credit_customer_phone, credit_due_date, credit_note, standard_total,
       price_variance_total, tax_profile_id, tax_name_snapshot, tax_rate_bps_snapshot, tax_price_mode_snapshot,
       tax_net_total, tax_amount, tax_gross_total, shift_id, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    session.userId,
    totals.net,
    totals.gross,
    settlement.method,
    settlement.methodLabel,
    settlement.status,
    debtor?.name,
    settlement.receiptCustomerName,
    debtor?.phone,
    debtor?.dueDate,
    debtor?.note,
    totals.standardGross,
    totals.gross - totals.standardGross,
    taxes.profileId,
    taxes.name,
    taxes.rateBps,
    taxes.priceMode,
    totals.net,
    totals.tax,
    totals.gross,
    sale.shiftId,
    createdAt,
  ).id
}

function insertLine(db: Db, sale: PricedSale, saleId: number, line: CheckoutLine): number {
  const { tax, unit, baseUnit } = line
  const { id } = run(
    db,
    `INSERT INTO sale_items (sale_id, product_id, product_name, unit_snapshot, quantity, unit_price, unit_cost,
       standard_unit_price, price_variance, price_override_reason, price_approved_by, line_total, tax_net_total,
       tax_amount, tax_gross_total, display_unit_snapshot, base_unit_snapshot, conversion_factor_snapshot,
       display_quantity, base_quantity)
     VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, ?12, ?13, ?14, ?15, ?4, ?16, ?17, ?5, ?18)`,
    saleId,
    line.productId,
    line.name,
    unit,
    line.quantity,
    line.unitPrice,
    line.unitCost,
    line.standardPrice,
    line.unitPrice - line.standardPrice,
    line.priceOverrideReason,
    sale.approver?.id,
    line.lineTotal,
    tax.net,
    tax.tax,
    tax.gross,
    baseUnit,
    line.factorToBase,
    line.baseQuantity,
  )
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
  const owed = { ownerType: 'sale', ownerId: saleId, componentKey: 'customer_outstanding' }
  return { ...parts, outstanding: settlement.debtor ? freeze(owed, totals.gross - settlement.paid) : null }
}

/** What a credit customer pays at once counts against the debt as well. */
function insertCreditPayments(db: Db, sale: PricedSale, saleId: number, createdAt: string): void {
  for (const payment of sale.settlement.payments)
    run(
      db,
      `INSERT INTO customer_credit_payments
         (sale_id, amount, payment_method, payment_method_label, shift_id, received_by, reference, note, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, 'Initial payment at sale', ?)`,
      saleId,
      payment.amount,
      payment.method,
      payment.label,
      payment.method === 'cash' ? sale.shiftId : null,
      sale.session.userId,
      payment.reference,
      createdAt,
    )
}

function insertPayments(db: Db, sale: PricedSale, saleId: number, createdAt: string): void {
  for (const [index, payment] of sale.settlement.payments.entries())
    run(
      db,
      `INSERT INTO sale_payments (sale_id, payment_method, payment_method_label, amount, reference, shift_id, received_by,
         source_key, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      saleId,
      payment.method,
      payment.label,
      payment.amount,
      payment.reference,
      payment.method === 'cash' ? sale.shiftId : null,
      sale.session.userId,
      `sale:${saleId}:payment:${index + 1}`,
      createdAt,
    )
}
