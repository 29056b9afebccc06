/*
 * Works out what returned goods are worth, for the preview as well as for the real return.
 * previewReturn runs the whole path without writing, while readReturn calls the same askedLines,
 * isReturnable, lineRefund and totalRefund, so both price a given quantity by the same rules. A
 * line's refund comes from its original tax record where there is one, and otherwise from what
 * earlier returns have left of it.
 */
import { originalTaxRefundV24, refundWithin } from '../../business/tax/saleSnapshots.ts'
import { roundBaseQuantityV3 } from '../../business/units/quantities.ts'
import type { Db } from '../../db/sql.ts'
import { asNumber, idOf } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { lineTotal } from '../../shared/lineTotal.ts'
import { FRACTION_NOISE } from '../../shared/quantities.ts'
import { sumOf } from '../../shared/sumOf.ts'
import { taxPartsV24 } from '../../shared/tax/flat.ts'
import type { TaxParts } from '../../shared/tax/policy.ts'
import type { SaleHead } from '../history/head.ts'
import { readSaleHead, type SoldLine, soldLines } from '../history/view.ts'

export interface RefundLine {
  readonly saleItemId: number
  /** In the unit sold. */
  readonly quantity: number
}

export function isReturnable(line: SoldLine, quantity: number): boolean {
  // Fractions carry floating-point error: 0.1 + 0.2 comes out slightly above 0.3. The margin keeps
  // such a hair's breadth from refusing a full return.
  return quantity <= line.returnableQuantity + FRACTION_NOISE
}

/** What so much of a line is worth, with the tax that the sale really charged. All its returns add up to its price. */
export function lineRefund(db: Db, sale: SaleHead, line: SoldLine, quantity: number): TaxParts {
  // A result from the line's original tax record is final; the calculation below serves only lines
  // for which this gives nothing.
  const frozen = originalTaxRefundV24(db, line.id, quantity)
  if (frozen) return frozen
  // Older versions may have paid back more than the line's share, of the whole or of its tax.
  const gross = Math.max(0, line.taxGrossTotal - line.refundedNet - line.refundedTax)
  // Capped by the gross that is left, so the net below cannot turn negative: with 50 gross and 80
  // tax left, tax is 50 and net 0.
  const tax = Math.min(Math.max(0, line.taxAmount - line.refundedTax), gross)
  const left = { net: gross - tax, tax, gross }
  // The last return takes the exact remainder instead of a newly rounded share. Of three pieces
  // sold for 1000, with 666 already refunded, the last one gives 334.
  if (roundBaseQuantityV3(quantity) >= line.returnableQuantity) return left
  return refundWithin(left, taxPartsV24(lineTotal(line.unitPrice, quantity), sale.taxRateBps, sale.taxPriceMode))
}

export function totalRefund(refunds: readonly TaxParts[]): TaxParts {
  const sum = (part: keyof TaxParts) => sumOf(refunds, (refund) => refund[part])
  const total = { net: sum('net'), tax: sum('tax'), gross: sum('gross') }
  // Refuses fractions and NaN as well as sums too large for a number to hold exactly, before the
  // parts are compared.
  if (!Object.values(total).every(Number.isSafeInteger)) throw new Error('Refund totals exceed supported limits')
  if (total.net + total.tax !== total.gross) throw new Error('Original refund tax does not reconcile')
  return total
}

export function askedLines<Line extends RefundLine>(items: unknown): readonly Untrusted<Line>[] {
  // Anything but an array counts as no items, and a null item becomes an empty object, so reading
  // its members does not throw and the callers' own checks decide.
  return Array.isArray(items) ? items.map((item) => item ?? {}) : []
}

/** What a return of these lines would pay back. */
export function previewReturn(
  { db }: Request,
  input: Untrusted<{ saleId: number; items: readonly RefundLine[] }>,
): TaxParts {
  const saleId = idOf(input.saleId)
  if (!saleId) throw new Error('Choose a sale')
  const sale = readSaleHead(db, saleId)
  if (sale?.status !== 'completed') throw new Error('Only completed sales can be returned')
  const asked = askedLines(input.items)
  // Comes before the sold lines are loaded and searched once for each item.
  if (asked.length > 200) throw new Error('Too many refund lines')
  const sold = soldLines(db, saleId)
  const seen = new Set<number>()
  const refunds = asked.map((item) => {
    const id = idOf(item.saleItemId)
    const quantity = asNumber(item.quantity)
    // NaN, infinite, zero and negative quantities stop here. A repeated line does too, since each
    // item is compared with the full returnable quantity.
    if (!id || !Number.isFinite(quantity) || quantity <= 0 || seen.has(id))
      throw new Error('Invalid or duplicate refund line')
    seen.add(id)
    const line = sold.find((line) => line.id === id)
    if (!line || !isReturnable(line, quantity)) throw new Error('Refund quantity exceeds the original sale')
    return lineRefund(db, sale, line, quantity)
  })
  return totalRefund(refunds)
}
