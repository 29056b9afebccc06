import { type OwnerApproval, verifyOwnerApproval } from '../auth/approval.ts'
import type { BusinessSettings } from '../business/settings/record.ts'
import type { Db } from '../db/sql.ts'
import type { Untrusted } from '../gateway/operation.ts'
import type { QuotationConversion } from '../quotations/conversion.ts'
import type { Session } from '../shared/session.ts'
import type { TaxParts } from '../shared/tax/policy.ts'
import type { SaleCurrency } from './currency.ts'
import { Deductions } from './deductions.ts'
import { type AskedLine, type CartLine, type CheckoutLine, evaluateLine } from './lines.ts'
import { isSentToday, type ServiceOrder } from './orders/detail.ts'
import { type PriceRules, priceRulesFor } from './priceOverrides.ts'
import { type CreditTerms, type Settlement, type SettlementRequest, settle } from './settlement.ts'
import type { TaxRegime } from './taxes.ts'

export interface PricingRequest extends SettlementRequest {
  readonly items?: readonly CartLine[]
  /** For changed prices that an owner must approve. */
  readonly ownerApproval?: OwnerApproval
}

/** What holds for the whole sale, settled before its transaction begins. */
export interface SaleTerms {
  readonly session: Session
  readonly settings: BusinessSettings
  readonly currency: SaleCurrency
  readonly taxes: TaxRegime
  readonly credit: CreditTerms | undefined
  readonly shiftId: number | null
  /** The service order that the sale settles. */
  readonly order: ServiceOrder | undefined
  /** The accepted quotation that becomes this sale. */
  readonly quote: QuotationConversion | undefined
}

interface SaleTotals extends TaxParts {
  /** What the same lines would have cost at their standard prices. */
  readonly standardGross: number
}

/** A sale that passed every check. */
export interface PricedSale extends SaleTerms {
  readonly lines: readonly CheckoutLine[]
  readonly totals: SaleTotals
  readonly stock: Deductions
  readonly settlement: Settlement
  /** The owner who approved changed prices at the till. */
  readonly approver: Approver | undefined
}

interface Approver {
  readonly id: number
  readonly fullName: string
}

/** Prices the cart, checks stock and taxes and settles the payment, all on what the transaction reads. */
export function priceSale(
  db: Db,
  terms: SaleTerms,
  cart: readonly AskedLine[],
  input: Untrusted<PricingRequest>,
): PricedSale {
  const { session, settings, taxes } = terms
  let approver: Approver | undefined
  const own = priceRulesFor(session, settings, () => {
    approver ??= verifyOwnerApproval(db, input.ownerApproval ?? {})
  })
  // A quotation's prices were judged when it was written, and the owner has accepted them.
  const prices: PriceRules = terms.quote ? { ...own, policy: 'free' } : own
  const stock = new Deductions(!terms.order || isSentToday(terms.order))
  const rules = { businessType: settings.businessType, prices, taxes }
  const lines = cart.map((line) => evaluateLine(db, rules, line, stock))
  const totals = totalsOf(lines)
  stock.check(db, session.role !== 'salesperson' || settings.salespersonShowStock)
  taxes.confirm()
  const settlement = settle(db, input, totals.gross, {
    credit: terms.credit,
    currency: prices.currency,
    asksReceiptName: settings.askCustomerNameOnReceipt,
  })
  return { ...terms, lines, totals, stock, settlement, approver }
}

function totalsOf(lines: readonly CheckoutLine[]): SaleTotals {
  const totals = { net: 0, tax: 0, gross: 0, standardGross: 0 }
  for (const { tax } of lines) {
    totals.net += tax.net
    totals.tax += tax.tax
    totals.gross += tax.gross
    totals.standardGross += tax.standardGross
  }
  return totals
}
