import { hash } from 'node:crypto'
import { isMinorAmount } from '../../shared/money.ts'
import { sumOf } from '../../shared/sumOf.ts'
import {
  type AssignedTaxPolicy,
  FULL_RATE_BPS,
  MOST_COMPONENTS,
  TAX_TREATMENTS_V24,
  type TaxComponentRef,
  type TaxedComponent,
  type TaxLineResult,
} from '../../shared/tax/policy.ts'
import { shareHalfUp } from '../money/exact.ts'

/** An assigned policy is one. Policies frozen in older documents come back as plain data, so everything is checked. */
interface TaxRule {
  readonly treatment: string
  readonly priceMode: string
  readonly components?: readonly TaxComponentRef[]
}

/** The exact tax of one line. The amount is the gross where prices include tax, else the net. */
export function calculateTaxLineV24(amountMinor: number, rule: TaxRule): TaxLineResult {
  if (!isMinorAmount(amountMinor)) throw new Error('Amounts must be safe, nonnegative minor units')
  const components = rule.components ?? []
  checkRule(rule, components)
  if (rule.treatment !== 'STANDARD_RATED') return { net: amountMinor, tax: 0, gross: amountMinor, components: [] }
  return rule.priceMode === 'exclusive' ? addTax(amountMinor, components) : takeTaxOut(amountMinor, components)
}

function checkRule({ treatment, priceMode }: TaxRule, components: readonly TaxComponentRef[]): void {
  if (!TAX_TREATMENTS_V24.some((known) => known === treatment)) throw new Error('Invalid tax treatment')
  if (priceMode !== 'inclusive' && priceMode !== 'exclusive') throw new Error('Invalid tax price mode')
  if (treatment !== 'STANDARD_RATED') {
    if (components.length > 0) throw new Error('Nonstandard tax treatment cannot add components')
    return
  }
  if (components.length === 0 || components.length > MOST_COMPONENTS) throw new Error('Invalid tax component count')
  const seen = new Set<string>()
  for (const { id, revision, rateBps, base } of components) {
    const sound =
      id &&
      !seen.has(id) &&
      Number.isSafeInteger(revision) &&
      revision >= 1 &&
      isMinorAmount(rateBps) &&
      rateBps <= FULL_RATE_BPS &&
      (base === 'NET' || base === 'NET_PLUS_PRIOR')
    if (!sound) throw new Error('Invalid tax component')
    seen.add(id)
  }
  if (components.every(({ rateBps }) => rateBps === 0)) throw new Error('Use explicit zero-rated treatment')
  if (priceMode === 'inclusive' && components.some(({ base }) => base !== 'NET'))
    throw new Error('Inclusive compound taxation is unsupported')
}

function addTax(net: number, components: readonly TaxComponentRef[]): TaxLineResult {
  let total = 0
  const taxed = components.map((component) => {
    const base = component.base === 'NET_PLUS_PRIOR' ? net + total : net
    const tax = shareHalfUp(base, component.rateBps, FULL_RATE_BPS)
    total += tax
    return withTax(component, tax)
  })
  const gross = net + total
  if (!isMinorAmount(gross)) throw new Error('Tax amount exceeds supported monetary limits')
  return { net, tax: total, gross, components: taxed }
}

/** The tax is what the net leaves over; it goes to the components by their rates, the last units by largest remainder. */
function takeTaxOut(gross: number, components: readonly TaxComponentRef[]): TaxLineResult {
  const rates = sumOf(components, ({ rateBps }) => rateBps)
  const net = shareHalfUp(gross, FULL_RATE_BPS, FULL_RATE_BPS + rates)
  const tax = gross - net
  const shares = components.map((component) => {
    const share = BigInt(tax) * BigInt(component.rateBps)
    return { component, tax: Number(share / BigInt(rates)), remainder: Number(share % BigInt(rates)) }
  })
  let left = tax - sumOf(shares, (share) => share.tax)
  const byRemainder = [...shares].sort((a, b) => b.remainder - a.remainder)
  for (const share of byRemainder) {
    if (left === 0) break
    share.tax += 1
    left -= 1
  }
  return { net, tax, gross, components: shares.map((share) => withTax(share.component, share.tax)) }
}

/** Frozen with the sale and covered by the digest: these members, in this order. */
function withTax({ id, revision, name, rateBps, base }: TaxComponentRef, tax: number): TaxedComponent {
  return { id, revision, name, rateBps, base, tax }
}

/** One line taxed by its product's group, as the cart's preview showed it and the sale must repeat it. */
export interface TaxDigestLine {
  readonly productId: number
  readonly amountMinor: number
  readonly groupId: string
  readonly revision: number
  readonly treatment: string
  readonly priceMode: string
  readonly components: readonly TaxedComponent[]
  readonly tax: number
  readonly gross: number
}

/** Preview and sale both make their lines here: the digest covers the members in this order. */
export function taxDigestLine(
  productId: number,
  amountMinor: number,
  { groupId, groupRevision: revision, treatment, priceMode }: AssignedTaxPolicy,
  { components, tax, gross }: TaxLineResult,
): TaxDigestLine {
  return { productId, amountMinor, groupId, revision, treatment, priceMode, components, tax, gross }
}

/** The digest by which a sale proves that it charges the taxes that the cashier saw. */
export function previewDigestTaxV24(lines: readonly TaxDigestLine[]): string {
  return hash('sha256', JSON.stringify(lines))
}
