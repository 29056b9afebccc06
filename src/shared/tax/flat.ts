import { isMinorAmount } from '../money.ts'
import { FULL_RATE_BPS, isInForce, type TaxParts, type TaxPriceMode } from './policy.ts'

/** One rate for whole documents, used while no product has a tax group. Flags are 0 or 1. */
export interface CommercialTaxProfile {
  readonly id: number
  readonly name: string
  readonly rateBps: number
  readonly priceMode: TaxPriceMode
  readonly effectiveFrom: string
  readonly effectiveTo: string | null
  readonly isDefault: number
  readonly isActive: number
}

/** Whether sales have lost their tax without a word. Before a business's first tax begins, there is none to miss. */
export function lacksDefaultTax(profiles: readonly CommercialTaxProfile[], day: string): boolean {
  const hasHadTax = profiles.some(({ rateBps, effectiveFrom }) => rateBps > 0 && effectiveFrom <= day)
  return hasHadTax && !profiles.some((profile) => profile.isDefault === 1 && isInForce(profile, day))
}

/**
 * Splits an amount at one rate. The till shows what the back end books, so both run this code; sales that are already
 * posted were split in doubles, and a refund must come to the same numbers.
 */
export function taxPartsV24(
  amountMinor: number | string,
  rateBps: number | string,
  mode?: TaxPriceMode | '' | null,
): TaxParts {
  const amount = wholeNumber(amountMinor, 'Tax amount')
  const rate = wholeNumber(rateBps, 'Tax rate')
  if (rate > FULL_RATE_BPS) throw new Error('Tax rate is outside the supported range')
  const priceMode = mode || 'inclusive'
  if (priceMode !== 'inclusive' && priceMode !== 'exclusive') throw new Error('Invalid tax price mode')
  if (rate === 0) return { net: amount, tax: 0, gross: amount }
  if (priceMode === 'exclusive') {
    const tax = Math.round((amount * rate) / FULL_RATE_BPS)
    return { net: amount, tax, gross: amount + tax }
  }
  const net = Math.round((amount * FULL_RATE_BPS) / (FULL_RATE_BPS + rate))
  return { net, tax: amount - net, gross: amount }
}

function wholeNumber(value: number | string, label: string): number {
  const number = Number(value)
  if (!isMinorAmount(number)) throw new Error(`${label} must be a non-negative integer`)
  return number
}
