/*
 * Turns a checkout request into a posted sale. The cart comes from one of three places, a service
 * order, a quotation or the lines that were sent, and a quotation also brings its own currency and
 * taxes. It is therefore looked up first, and what it brings replaces what would be read from the
 * request. Everything gathered goes into one set of terms, by which the cart is priced and then
 * posted inside a single transaction.
 */
import { requireArrivedBusiness } from '../business/settings/guards.ts'
import { getSettings } from '../business/settings/record.ts'
import { assertLocalTaxPolicyAuthorityV24 } from '../business/tax/assignments.ts'
import { localDateIso } from '../db/clock.ts'
import { type Db, tx } from '../db/sql.ts'
import { operation, type Request, type Untrusted } from '../gateway/operation.ts'
import { prepareQuotationConversionV24, type QuotationConversion } from '../quotations/conversion.ts'
import { type CustomerCurrencyRequest, readCurrency } from './currency.ts'
import type { AskedLine } from './lines.ts'
import { orderedLines, orderToCheckOut } from './orders/checkingOut.ts'
import { postSale } from './posting.ts'
import { type PricingRequest, priceSale, type SaleTerms } from './pricing.ts'
import type { CheckoutResult } from './result.ts'
import { readCredit } from './settlement.ts'
import { quotedRegime, taxRegime } from './taxes.ts'
import { activeShiftFor } from './till.ts'

interface CheckoutRequest extends PricingRequest, CustomerCurrencyRequest {
  /** 0 sells without tax; absent leaves it to the default profile. */
  readonly taxProfileId?: number
  /** The digest of the cart's tax preview, where products have tax policies. */
  readonly structuredTaxDigest?: string
  /** Sells the lines of this order, whatever `items` holds. */
  readonly serviceOrderId?: number
  /** Sells this accepted quotation with its own lines, taxes and currency, whatever else is sent. */
  readonly quoteId?: number
}

function askedLines(items: unknown): AskedLine[] {
  // What is not an array becomes an empty cart, which completeSale refuses. A null line becomes
  // {}, so it keeps its place and can still be read for its fields.
  return Array.isArray(items) ? items.map((line) => ({ asked: line ?? {} })) : []
}

function quoteToConvert(db: Db, input: Untrusted<CheckoutRequest>): QuotationConversion {
  const quote = prepareQuotationConversionV24(db, input.quoteId)
  // One line with frozen tax is enough to ask for this authority.
  if (quote.lines.some(({ frozen }) => frozen?.tax?.frozen)) assertLocalTaxPolicyAuthorityV24(db)
  // Keeps order and quotation apart, so completeSale never holds both.
  if (input.serviceOrderId) throw new Error('A quotation conversion cannot also be a Commande checkout')
  return quote
}

/** Sells a cart: everything is checked and written in one transaction, or nothing is. */
function completeSale({ db, session }: Request, input: Untrusted<CheckoutRequest>): CheckoutResult {
  requireArrivedBusiness(db)
  const settings = getSettings(db)
  if (!settings) throw new Error('Business settings are unavailable')
  const quote = input.quoteId ? quoteToConvert(db, input) : undefined
  const currency = quote?.currency ?? readCurrency(db, settings.currency, input)
  const taxes = quote ? quotedRegime(quote.taxes) : taxRegime(db, localDateIso(), input)
  const order = input.serviceOrderId ? orderToCheckOut(db, input.serviceOrderId) : undefined
  const cart = order ? orderedLines(order) : (quote?.lines ?? askedLines(input.items))
  const credit = readCredit(input, settings.debtsEnabled)
  // Stands after the choice of the cart, so it also holds for an order or a quotation without
  // lines.
  if (cart.length === 0) throw new Error('Cart is empty')
  const shift = activeShiftFor(db, session.userId)
  if (settings.requireShiftBeforeSale && !shift) throw new Error('Open a cashier shift before starting a sale')
  // Where the settings do not require a shift, a sale may be made with none open; its shiftId is
  // then null.
  const terms: SaleTerms = { session, settings, currency, taxes, credit, shiftId: shift?.id ?? null, order, quote }
  return tx(db, () => postSale(db, priceSale(db, terms, cart, input)))
}

export const sales = {
  complete: operation({ roles: ['owner', 'salesperson'] }, completeSale),
}
