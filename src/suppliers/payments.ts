/*
 * Records payments of supplier debts, and decides for these and for deliveries which method and
 * which till pay. recordSupplierPayment does its work in one transaction: the payment is read and
 * valued against the debt as it stands, written with its frozen rate, and only then is the balance
 * refreshed for the till movement, the audit entry and the answer. Two amounts run through it all
 * and must not be mixed up: what the debt falls by and what really leaves the business.
 */
import { baseCurrency } from '../business/money/currencies.ts'
import { type ExchangeRateSource, recordMoneySnapshotV24 } from '../business/money/snapshots.ts'
import { prepareSupplierPaymentV24, type SupplierPaymentValuation } from '../business/money/supplierPayments.ts'
import {
  activePaymentMethod,
  type PaymentMethod,
  type PaymentMethodCode,
  paymentMethodCodes,
} from '../business/paymentMethods.ts'
import { sqlTime } from '../db/clock.ts'
import { type Db, insert, tx } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { asText, idOf, oneOf, optionalText } from '../gateway/input.ts'
import type { Request, Untrusted } from '../gateway/operation.ts'
import { ensurePayableCreatedV24, ensurePayablePaymentValuationSyncedV24 } from '../journal/payableEvents.ts'
import { openShiftById, recordTillMovement } from '../sales/till.ts'
import { minorToDecimalStringV24, rateText } from '../shared/money.ts'
import type { SettlementStatus } from '../stock/payablePosition.ts'
import { debtOf, paidInInvoiceCurrency, type ReceiptReference, refreshSupplierSettlement } from './payables.ts'

/** The rate of an amount in a foreign currency, which has none by default. */
export interface RateTerms {
  readonly rateSource?: ExchangeRateSource
  readonly rateEffectiveAt?: string
}

/** Cash may be taken from a cashier's till. */
export interface TillChoice {
  readonly fromTill?: boolean
  /**
   * Looked at only when fromTill is set and the method is cash.
   */
  readonly shiftId?: number | null
}

interface PayablePaymentRequest extends ReceiptReference, RateTerms, TillChoice {
  /** Decimal text, in the payment's currency. */
  readonly amount: string
  /** The base currency when it is missing. */
  readonly paymentCurrency?: string
  readonly paymentExchangeRate?: string
  readonly paymentMethod?: PaymentMethodCode
  readonly reference?: string
  readonly note?: string
}

interface SupplierPaymentResult {
  readonly id: number
  /** What the debt fell by. */
  readonly amount: number
  readonly paymentCurrency: string
  readonly originalAmount: string
  /**
   * Differs from amount when the rate has moved. For an invoice frozen at 50 base units to one
   * foreign unit, paying 40 at a rate of 55 lowers the debt by 2,000 while 2,200 leave the
   * business.
   */
  readonly actualBaseAmount: number
  readonly baseCurrency: string
  readonly paymentMethod: PaymentMethodCode
  readonly paymentMethodLabel: string
  readonly outstanding: number
  readonly settlementStatus: SettlementStatus
}

/** What names no method is cash. */
export function chosenMethod(db: Db, code: unknown): PaymentMethod {
  return activePaymentMethod(db, oneOf(paymentMethodCodes, code, 'cash'))
}

/** The shift whose till pays. A cashier answers for that cash, so nobody but the owner may take from it. */
export function chosenTill({ db, session }: Request, shiftId: unknown): number {
  // Comes before the shift is looked up, so anyone else gets this answer whether or not the till
  // is open.
  if (session.role !== 'owner') throw new Error('Only the Owner can link a supplier payment to a cashier till')
  const shift = openShiftById(db, idOf(shiftId))
  if (!shift) throw new Error('Choose an open cashier till for this supplier payment')
  return shift.id
}

/**
 * A payment ready to be written: its amounts are valued, and its method and till are already
 * decided.
 */
interface SupplierPayment {
  readonly receiptId: number
  readonly valuation: SupplierPaymentValuation
  readonly method: PaymentMethod
  readonly shiftId: number | null
  readonly userId: number
  readonly reference: string | null
  readonly note: string | null
}

/**
 * Turns minor units back into decimal text, which the snapshot takes: 1250 with a precision of 2
 * becomes 12.50.
 */
const paidText = (valuation: SupplierPaymentValuation) =>
  minorToDecimalStringV24(valuation.paymentOriginalAmountMinor, valuation.paymentPrecision)

/** One payment of a debt, with its frozen money and its events. Runs inside the caller's transaction. */
export function writeSupplierPayment(db: Db, payment: SupplierPayment): number {
  const { receiptId, valuation, method, userId } = payment
  // Other devices must know the debt before they hear of its payment.
  ensurePayableCreatedV24(db, receiptId, userId)
  // The row holds the fall of the debt, not the money handed over; that goes into the snapshot. It
  // is inserted first because the snapshot and the event both need its id.
  const id = insert(db, 'supplier_credit_payments', {
    receipt_id: receiptId,
    amount: valuation.payableReductionBaseMinor,
    payment_method: method.code,
    payment_method_label: method.label,
    shift_id: payment.shiftId,
    paid_by: userId,
    reference: payment.reference,
    note: payment.note,
    created_at: sqlTime(),
  })
  // The owner type and component key must stay the same as in joinPaymentMoney, or the payment
  // would later be read without its money.
  const snapshot = recordMoneySnapshotV24(db, {
    ownerType: 'supplier_credit_payment',
    ownerId: id,
    componentKey: 'payment',
    originalCurrency: valuation.paymentCurrency,
    originalAmount: paidText(valuation),
    exchangeRate: rateText(valuation.actualExchangeRateScaled),
    baseCurrency: valuation.baseCurrency,
    rateEffectiveAt: valuation.rateEffectiveAt,
    rateSource: valuation.rateSource,
  })
  // The snapshot works out the base amount again from the decimal text and the rate. It must equal
  // the valuation to the last minor unit, since the till and the audit entry use the valuation's
  // figure; the error stops the payment before its event.
  if (snapshot.baseAmountMinor !== valuation.actualBaseAmountMinor)
    throw new Error('Supplier payment FX snapshot did not reconcile')
  // Stands after the check, so that no event is made for a payment whose two base amounts
  // disagree.
  ensurePayablePaymentValuationSyncedV24(db, id, userId)
  return id
}

/**
 * Must run in the transaction that writes the payment, because the valuation holds only for the
 * balance read here.
 */
function readPayment(request: Request, input: Untrusted<PayablePaymentRequest>): SupplierPayment {
  const { db, session } = request
  const method = chosenMethod(db, input.paymentMethod)
  const reference = optionalText(input.reference, 160)
  const note = optionalText(input.note, 300)
  // The whole request is passed on, as it names the delivery by the same fields as a
  // ReceiptReference.
  const debt = debtOf(db, input)
  // The debt goes in twice, as the paid and total amounts in the invoice's currency and as the
  // balance in the base currency. An invoice without frozen money passes null for its currency,
  // rate, precision and original total.
  const valuation = prepareSupplierPaymentV24(db, {
    invoiceOriginalCurrency: debt.originalCurrency,
    invoiceExchangeRateScaled: debt.exchangeRateScaled,
    invoiceOriginalPrecision: debt.originalPrecision,
    invoiceOriginalTotalMinor: debt.originalAmountMinor,
    // The debt is the sum of its rounded lines; the snapshot rounds the whole invoice once, and may differ.
    invoiceBaseTotalMinor: debt.totalPurchaseValue,
    invoicePaidOriginalMinor: paidInInvoiceCurrency(db, debt),
    outstandingBaseMinor: debt.outstanding,
    paymentCurrency: asText(input.paymentCurrency).trim() || baseCurrency(db).code,
    paymentAmount: input.amount,
    paymentExchangeRate: input.paymentExchangeRate,
    rateEffectiveAt: input.rateEffectiveAt || undefined,
    rateSource: input.rateSource || undefined,
  })
  // With another method than cash the wish for a till is ignored, not refused.
  const fromTill = method.code === 'cash' && Boolean(input.fromTill)
  // The till movement carries a base amount only, so cash in another currency cannot be booked
  // through it.
  if (fromTill && valuation.paymentCurrency !== valuation.baseCurrency)
    throw new Error('Only base-currency cash payments can be linked to a cashier till')
  const shiftId = fromTill ? chosenTill(request, input.shiftId) : null
  return { receiptId: debt.receiptId, valuation, method, shiftId, userId: session.userId, reference, note }
}

export function recordSupplierPayment(
  request: Request,
  input: Untrusted<PayablePaymentRequest>,
): SupplierPaymentResult {
  const { db } = request
  return tx(db, () => {
    const payment = readPayment(request, input)
    const { receiptId, valuation, method, shiftId, userId, reference, note } = payment
    const id = writeSupplierPayment(db, payment)
    // Has to follow the write: the outstanding amount in the audit entry and in the answer is the
    // one after this payment.
    const { receiptNumber, supplier, outstanding, settlementStatus } = refreshSupplierSettlement(db, receiptId)
    // Shared by the audit entry and the answer, so that both tell the same amounts.
    const paid = {
      amount: valuation.payableReductionBaseMinor,
      paymentMethod: method.code,
      paymentMethodLabel: method.label,
      paymentCurrency: valuation.paymentCurrency,
      originalAmount: paidText(valuation),
      actualBaseAmount: valuation.actualBaseAmountMinor,
    }
    // Without a till there is no movement. With one, the amount is what was really handed over, as
    // that is what the drawer loses, and not the fall of the debt.
    if (shiftId)
      recordTillMovement(db, {
        shiftId,
        userId,
        type: 'OUT',
        amount: paid.actualBaseAmount,
        reason: `Supplier debt payment ${receiptNumber}`,
        stockReceiptId: receiptId,
      })
    audit(db, {
      user: userId,
      action: 'SUPPLIER_CREDIT_PAYMENT_RECORDED',
      type: 'stock_receipt',
      id: receiptId,
      details: {
        receiptNumber,
        supplier,
        ...paid,
        payableReductionBase: paid.amount,
        rateSource: valuation.rateSource,
        reference,
        note,
        outstandingAfter: outstanding,
      },
    })
    return { id, ...paid, baseCurrency: valuation.baseCurrency, outstanding, settlementStatus }
  })
}
