/** Money that the buyer paid, and what the tender cost beside its goods. Neither is a sale or touches a till. */
import { originalAmountMinor as amountInOriginal } from '../../business/money/exact.ts'
import { sqlTime } from '../../db/clock.ts'
import { type Db, insert } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { isGiven, optionalText, reqText } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import type { TenderInvoiceBalance } from '../../shared/tenders/records.ts'
import { type Actor, lineRow, tenderRow, touch } from '../rows.ts'
import {
  type Conversion,
  type CurrencyTerms,
  convertMinor,
  currencyColumns,
  currentBase,
  minor,
  positiveMinor,
  readConversion,
} from '../values.ts'
import { tenderInvoiceBalanceV24 } from './balances.ts'
import { storeStatus } from './invoices.ts'

/** In any enabled currency. In the invoice's own, the rate may be left to the invoice. */
interface CollectionDraft extends CurrencyTerms {
  readonly invoiceId: number
  /**
   * In minor units of the currency paid. The base value is worked out from it and is not taken
   * from the input.
   */
  readonly amountMinor: number
  readonly paymentMethod?: string
  readonly reference?: string
  readonly notes?: string
}

/**
 * What a payment takes off the debt. Every part of an invoice in dollars is rounded to francs, so the last one can come
 * to a few more or less than are owed. It settles them where no other amount in cents would come nearer.
 */
function settledBase(invoice: TenderInvoiceBalance, originalAmountMinor: number, conversion: Conversion): number {
  // Example: a cent is worth 13 francs and 4,997 francs are owed. The nearest payment is 384
  // cents, which converts to 4,992. It still returns 4,997, so that no 5 francs stay open which no
  // payment in cents could clear.
  const { currencyCode, currencyPrecision: originalPrecision, exchangeRateScaled, basePrecision } = conversion
  const baseAmount = convertMinor(originalAmountMinor, conversion)
  const owed = invoice.outstanding_base
  const isInItsTerms = currencyCode === invoice.currency_code && exchangeRateScaled === invoice.exchange_rate_scaled
  // At another rate or in another currency the difference is a real one and must stay. In the base
  // currency nothing was rounded, so a payment one unit short leaves one unit owed.
  if (!isInItsTerms || currencyCode === invoice.base_currency) return baseAmount
  const terms = { originalPrecision, exchangeRateScaled, basePrecision }
  const isNearest = originalAmountMinor === amountInOriginal({ baseAmountMinor: owed, ...terms })
  // One base unit of difference counts as rounding even where another amount would come nearer.
  // Returning the debt itself, not the converted sum, is what brings the balance to zero.
  return isNearest || Math.abs(baseAmount - owed) <= 1 ? owed : baseAmount
}

/**
 * Reads the balance, values the payment against it, writes the row and only then derives the
 * invoice's status anew. It returns the tender's id, not that of the collection.
 */
export function recordTenderCollectionV24(db: Db, input: Untrusted<CollectionDraft>, { userId }: Actor): number {
  const invoice = tenderInvoiceBalanceV24(db, input.invoiceId)
  const { id: invoiceId, tender_id: tenderId } = invoice
  if (invoice.status === 'cancelled') throw new Error('Tender invoice not found')
  const base = currentBase(db)
  // The payment is compared with the debt as a plain number. That only holds while both count the
  // same currency with the same number of decimals.
  if (base.code !== invoice.base_currency || base.decimalPrecision !== invoice.base_precision)
    throw new Error('Collection must use the invoice historical base currency')
  const conversion = readConversion(db, input, {
    currencyCode: invoice.currency_code,
    baseCurrency: base.code,
    exchangeRateScaled: invoice.exchange_rate_scaled,
  })
  const originalAmountMinor = positiveMinor(input.amountMinor, 'Collection amount')
  const baseAmount = settledBase(invoice, originalAmountMinor, conversion)
  // The check comes after the settling, so a last payment that rounds a little over the debt still
  // passes: 385 cents at 13 francs make 5,005, but against 5,002 owed they count as 5,002. Zero is
  // refused too: it arises when a payment is worth less than half a base unit, or when nothing is
  // owed.
  if (baseAmount === 0 || baseAmount > invoice.outstanding_base)
    throw new Error('Collection exceeds invoice outstanding balance')
  const id = insert(db, 'tender_collections', {
    tender_id: tenderId,
    invoice_id: invoiceId,
    original_amount_minor: originalAmountMinor,
    base_amount: baseAmount,
    ...currencyColumns(conversion, input.rateSource, input.rateEffectiveAt),
    payment_method: reqText(input.paymentMethod || 'other', 'Payment method', 40),
    reference: optionalText(input.reference, 160),
    notes: optionalText(input.notes, 500),
    received_by: userId,
    created_at: sqlTime(),
  })
  // Must follow the insert, because the status is worked out from the balance as it is stored by
  // then.
  storeStatus(db, invoiceId)
  touch(db, tenderId, userId)
  const details = { invoiceId, tenderId, currency: conversion.currencyCode, originalAmountMinor, baseAmount }
  audit(db, { user: userId, action: 'TENDER_COLLECTION_RECORDED', type: 'tender_collection', id, details })
  return tenderId
}

interface CostDraft {
  readonly tenderId: number
  /** None for a cost of the whole tender. */
  readonly lineId?: number | null
  /**
   * Already in the base currency: unlike a collection, a cost goes through no conversion and keeps
   * no rate.
   */
  readonly amountBase: number
  readonly costType: string
  readonly description?: string
}

/**
 * Adds the cost as a row of its own. The expected cost and margin stored with the tender are not
 * worked out again here.
 */
export function recordTenderCostV24(db: Db, input: Untrusted<CostDraft>, { userId }: Actor): number {
  const { id: tenderId } = tenderRow(db, input.tenderId)
  const line = isGiven(input.lineId) ? lineRow(db, input.lineId) : undefined
  // Without this the cost would be booked to one tender while it points to a line of another.
  if (line && line.tenderId !== tenderId) throw new Error('Tender cost line mismatch')
  const amount = minor(input.amountBase, 'Tender cost amount')
  const costType = reqText(input.costType, 'Tender cost type', 80)
  const id = insert(db, 'tender_costs', {
    tender_id: tenderId,
    tender_line_id: line?.id,
    cost_type: costType,
    amount_base: amount,
    description: optionalText(input.description, 500),
    recorded_by: userId,
    created_at: sqlTime(),
  })
  touch(db, tenderId, userId)
  const details = { tenderId, lineId: line?.id ?? null, costType, amount }
  audit(db, { user: userId, action: 'TENDER_COST_RECORDED', type: 'tender_cost', id, details })
  return tenderId
}
