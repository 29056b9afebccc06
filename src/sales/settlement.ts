/*
 * Turns the payment part of a checkout into a settlement: the payments taken now, what is still
 * owed and who owes it. The credit terms are read first by readCredit, and the caller hands them
 * to settle along with the sale total. There the input becomes a list of shares, each share is
 * checked and given its method's label, and their sum is held against the total. Input stays
 * untrusted until a share has been resolved.
 */
import { activePaymentMethod, type PaymentMethodCode, paymentMethodCodes } from '../business/paymentMethods.ts'
import { dayOrToday } from '../db/localDay.ts'
import type { Db } from '../db/sql.ts'
import { asNumber, asText, isAmong, oneOf, optionalText, wholeAmount } from '../gateway/input.ts'
import type { Untrusted } from '../gateway/operation.ts'
import { asTyped } from '../shared/asTyped.ts'
import { sumOf } from '../shared/sumOf.ts'

interface PaymentShare {
  readonly method: PaymentMethodCode
  readonly amount: number
  readonly reference?: string
}

export interface SettlementRequest {
  /** How the money taken now is split. When present, even empty, it is all of it. */
  readonly payments?: readonly PaymentShare[]
  /** For a single payment of the whole total; "credit" asks for customer credit. */
  readonly paymentMethod?: PaymentMethodCode | 'credit'
  readonly customerCredit?: boolean
  readonly creditCustomerName?: string
  readonly creditCustomerPhone?: string
  readonly creditDueDate?: string
  readonly creditNote?: string
  /** A first payment at a credit sale, where `payments` is absent. */
  readonly creditInitialPaymentAmount?: number | string
  readonly creditInitialPaymentMethod?: PaymentMethodCode
  readonly creditInitialPaymentReference?: string
  readonly receiptCustomerName?: string
}

interface ResolvedPayment {
  readonly method: PaymentMethodCode
  readonly label: string
  readonly amount: number
  readonly reference: string | null
}

interface Debtor {
  readonly name: string
  readonly phone: string | null
  readonly dueDate: string
  readonly note: string | null
}

/** How a sale is paid, and what of it stays open. */
export interface Settlement {
  readonly payments: readonly ResolvedPayment[]
  /**
   * The sum of the payments above, from 0 up to the sale total.
   */
  readonly paid: number
  /**
   * "credit" means that nothing was paid now, "part_paid" that something was but not all.
   */
  readonly status: 'paid' | 'credit' | 'part_paid'
  /**
   * The method of a single payment; "other" when there are several or none.
   */
  readonly method: PaymentMethodCode
  readonly methodLabel: string
  /** Who owes the rest; none when nothing is left to pay. */
  readonly debtor: Debtor | undefined
  readonly receiptCustomerName: string | null
}

/** What was agreed with a customer who pays later. */
export interface CreditTerms {
  /**
   * May be null here: settle insists on a name when part of the total stays open.
   */
  readonly name: string | null
  readonly phone: string | null
  readonly dueDate: string
  readonly note: string | null
  /**
   * Still unchecked as a payment: it passes through resolveShare like a share from the input.
   */
  readonly firstPayment: Untrusted<PaymentShare>
}

const trimmed = (value: unknown) => asText(value).trim()

/** The terms of a credit sale, or nothing where none is asked for. */
export function readCredit(input: Untrusted<SettlementRequest>, debtsEnabled: boolean): CreditTerms | undefined {
  // Either sign is enough, but the flag has to be the boolean true; a text such as "true" doesn't
  // count. The setting is tested after this, so ordinary sales go through while debts are
  // disabled.
  if (input.customerCredit !== true && trimmed(input.paymentMethod) !== 'credit') return undefined
  if (!debtsEnabled) throw new Error('Customer credit is disabled by the Owner in Settings')
  const amount = wholeAmount(input.creditInitialPaymentAmount)
  return {
    firstPayment: {
      method: oneOf(paymentMethodCodes, trimmed(input.creditInitialPaymentMethod), 'cash'),
      amount,
      reference: optionalText(input.creditInitialPaymentReference, 120),
    },
    name: optionalText(asTyped(asText(input.creditCustomerName)), 120),
    phone: optionalText(input.creditCustomerPhone, 60),
    note: optionalText(input.creditNote, 300),
    dueDate: dayOrToday(trimmed(input.creditDueDate)),
  }
}

/**
 * A list in the input comes first, then the first payment of a credit sale, then one payment of
 * the whole total. A first payment of 0 becomes an empty list, because resolveShare refuses
 * amounts of 0. For the same reason a lone zero share is dropped when the total is 0.
 */
function sharesOf(
  input: Untrusted<SettlementRequest>,
  total: number,
  credit: CreditTerms | undefined,
): readonly Untrusted<PaymentShare>[] {
  const single = { method: oneOf(paymentMethodCodes, trimmed(input.paymentMethod), 'cash'), amount: total }
  let shares: readonly Untrusted<PaymentShare>[] = [single]
  // An empty entry becomes an empty share, so it fails in resolveShare with a message about the
  // method and not on reading a property of null.
  if (Array.isArray(input.payments)) shares = input.payments.map((share) => share ?? {})
  else if (credit) shares = credit.firstPayment.amount ? [credit.firstPayment] : []
  // A free item is paid with nothing.
  return total === 0 && shares.length === 1 && asNumber(shares[0]?.amount) === 0 ? [] : shares
}

/**
 * The set is shared by all shares of one settlement and filled as they are resolved, so the second
 * share with the same method is the one refused.
 */
function resolveShare(db: Db, share: Untrusted<PaymentShare>, used: Set<string>): ResolvedPayment {
  const code = trimmed(share.method)
  if (!isAmong(paymentMethodCodes, code)) throw new Error('Choose only active payment methods')
  if (used.has(code)) throw new Error('Use each payment method only once in the same sale')
  used.add(code)
  const amount = asNumber(share.amount)
  // Whole amounts let the sum be compared with the total exactly, without a rounding tolerance.
  if (!Number.isSafeInteger(amount) || amount <= 0)
    throw new Error('Each payment must be a positive whole base-currency amount')
  const { code: method, label } = activePaymentMethod(db, code)
  return { method, label, amount, reference: optionalText(share.reference, 120) }
}

/**
 * For a total of 1000 without credit, the payments must add up to exactly 1000. With credit, 300
 * paid now gives "part_paid" and a debtor for the other 700, and no payment gives "credit". More
 * than 1000 is refused in both cases.
 */
export function settle(
  db: Db,
  input: Untrusted<SettlementRequest>,
  total: number,
  terms: { readonly credit: CreditTerms | undefined; readonly currency: string; readonly asksReceiptName: boolean },
): Settlement {
  const { credit } = terms
  const used = new Set<string>()
  const payments = sharesOf(input, total, credit).map((share) => resolveShare(db, share, used))
  const paid = sumOf(payments, ({ amount }) => amount)
  if (paid > total) throw new Error(`Total paid now cannot exceed the sale total of ${total} ${terms.currency}`)
  if (!credit && paid !== total)
    throw new Error('Payment allocations must equal the sale total. Enable customer credit for a balance due.')

  // Credit that was asked for but paid in full leaves no debtor: the sale counts as "paid" and
  // needs no customer name.
  const owing = credit && paid < total ? credit : undefined
  const debtor = owing && { ...owing, name: requireName(owing.name) }
  const [only, ...more] = payments
  const label = only && more.length === 0 ? only.label : 'Split payment'
  const creditLabel = only ? `Customer credit • ${label}` : 'Customer credit'
  // A debtor's name goes on the receipt whatever the receipt field says. That field is read when
  // nobody owes and the caller's terms ask for a name.
  let receiptCustomerName = debtor?.name ?? null
  if (!debtor && terms.asksReceiptName) receiptCustomerName = optionalText(input.receiptCustomerName, 120)
  return {
    payments,
    paid,
    status: debtor ? (paid > 0 ? 'part_paid' : 'credit') : 'paid',
    method: only && more.length === 0 ? only.method : 'other',
    methodLabel: debtor ? creditLabel : label,
    debtor,
    receiptCustomerName,
  }
}

function requireName(name: string | null): string {
  if (!name) throw new Error('Customer name is required for a credit sale')
  return name
}
