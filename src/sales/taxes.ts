import { assertLocalTaxPolicyAuthorityV24, hasStructuredTaxPolicy } from '../business/tax/assignments.ts'
import { resolveProductTaxV24 } from '../business/tax/effectiveTax.ts'
import type { SaleLineTax } from '../business/tax/saleSnapshots.ts'
import { calculateTaxLineV24, previewDigestTaxV24, type TaxDigestLine, taxDigestLine } from '../business/tax/taxLine.ts'
import { resolveCommercialTaxProfileV24 } from '../business/tax/taxProfiles.ts'
import type { Db } from '../db/sql.ts'
import { asText } from '../gateway/input.ts'
import { QUOTE_MISMATCH } from '../shared/quotations.ts'
import { taxPartsV24 } from '../shared/tax/flat.ts'
import type { TaxParts, TaxPriceMode } from '../shared/tax/policy.ts'

/** What one line was charged, what it would have been charged at its standard price, and by which policy. */
export interface LineTax extends AgreedTax {
  readonly standardGross: number
}

/** The tax of one line as a quotation holds it. */
export interface AgreedTax extends TaxParts {
  readonly frozen?: SaleLineTax
}

/** How one sale is taxed: what it stores of that, and the tax of each line. */
export interface TaxRegime {
  readonly profileId: number | null
  readonly name: string | null
  readonly rateBps: number
  readonly priceMode: TaxPriceMode
  taxLine(
    product: { readonly id: number; readonly name: string },
    amount: number,
    standardAmount: number,
    agreed?: AgreedTax,
  ): LineTax
  /** Refuses a sale whose taxes are not those that the cashier saw. */
  confirm(): void
}

/** From the first tax assignment on every product follows its own policy; until then one profile serves the sale. */
export function taxRegime(
  db: Db,
  today: string,
  input: { readonly taxProfileId?: unknown; readonly structuredTaxDigest?: unknown },
): TaxRegime {
  if (!hasStructuredTaxPolicy(db)) return flatRegime(db, today, input.taxProfileId)
  assertLocalTaxPolicyAuthorityV24(db)
  return policyRegime(db, today, asText(input.structuredTaxDigest))
}

function flatRegime(db: Db, today: string, taxProfileId: unknown): TaxRegime {
  const profile = resolveCommercialTaxProfileV24(db, { taxProfileId, atDate: today, useDefaultWhenMissing: true })
  const { rateBps = 0, priceMode = 'inclusive' } = profile ?? {}
  return {
    profileId: profile?.id ?? null,
    name: profile?.name ?? null,
    rateBps,
    priceMode,
    taxLine: (_product, amount, standardAmount) => ({
      ...taxPartsV24(amount, rateBps, priceMode),
      standardGross: taxPartsV24(standardAmount, rateBps, priceMode).gross,
    }),
    confirm() {},
  }
}

const unconfirmed = ({ name }: { readonly name: string }) =>
  new Error(`${name}: tax treatment must be confirmed by the Owner`)

function policyRegime(db: Db, today: string, previewed: string): TaxRegime {
  const charged: TaxDigestLine[] = []
  return {
    profileId: null,
    name: 'Product-level tax policies',
    rateBps: 0,
    priceMode: 'inclusive',
    taxLine(product, amount, standardAmount) {
      const policy = resolveProductTaxV24(db, product.id, today)
      if (policy.status !== 'assigned') throw unconfirmed(product)
      const tax = calculateTaxLineV24(amount, policy)
      charged.push(taxDigestLine(product.id, amount, policy, tax))
      const standardGross = standardAmount === amount ? tax.gross : calculateTaxLineV24(standardAmount, policy).gross
      return { net: tax.net, tax: tax.tax, gross: tax.gross, standardGross, frozen: { policy, tax } }
    },
    confirm() {
      if (previewDigestTaxV24(charged) !== previewed)
        throw new Error('The tax policy or cart changed after preview. Review the checkout and retry.')
    },
  }
}

export type QuotedTaxes = Pick<TaxRegime, 'name' | 'rateBps' | 'priceMode'>

/** A quotation's sale charges the tax that was quoted, whatever the rules say today. */
export function quotedRegime(quoted: QuotedTaxes): TaxRegime {
  return {
    ...quoted,
    profileId: null,
    taxLine(product, amount, standardAmount, agreed) {
      const policy = agreed?.frozen?.policy
      if (policy && policy.status !== 'assigned') throw unconfirmed(product)
      const priced = (policy ?? quoted).priceMode === 'exclusive' ? 'net' : 'gross'
      if (agreed?.[priced] !== amount) throw new Error(`${product.name}: ${QUOTE_MISMATCH}`)
      const standard = policy
        ? calculateTaxLineV24(standardAmount, policy)
        : taxPartsV24(standardAmount, quoted.rateBps, quoted.priceMode)
      return { ...agreed, standardGross: standard.gross }
    },
    confirm() {},
  }
}
