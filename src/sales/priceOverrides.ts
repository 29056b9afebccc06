/*
 * Settles the price of one unit sold. The seller's role and the settings give a policy, the typed
 * price or else the standard one is taken, and a price that differs is held against the policy and
 * the product's limits. A price equal to the standard needs no reason, limit check or approval.
 */
import type { BusinessSettings } from '../business/settings/record.ts'
import { asText, plausibleAmount, safeText } from '../gateway/input.ts'
import { FALLBACK_CURRENCY } from '../shared/money.ts'
import type { Session } from '../shared/session.ts'

export interface PriceBounds {
  readonly name: string
  /** For one unit of the product's own. */
  readonly minSellPrice: number | null
  /**
   * Null sets no limit, except under 'within_range', where the standard price then takes its
   * place.
   */
  readonly maxSellPrice: number | null
}

/** How far the business trusts the seller with prices. */
export interface PriceRules {
  readonly policy: 'free' | 'none' | 'within_range' | 'owner_approval'
  readonly currency: string
  /** Asks for the owner's approval, once a sale. */
  approve(): void
}

/** The owner's prices are not limited. */
export function priceRulesFor({ role }: Session, settings: BusinessSettings, approve: () => void): PriceRules {
  // The configured policy binds salespeople only; any other role gets 'free'.
  const policy = role === 'salesperson' ? settings.salespersonPriceOverridePolicy : 'free'
  return { policy, currency: settings.currency || FALLBACK_CURRENCY, approve }
}

/** The price that the customer pays for one unit sold, with the reason where it isn't the standard one. */
export function chargedPrice(
  rules: PriceRules,
  product: PriceBounds,
  standard: number,
  factor: number,
  asked: { readonly actualUnitPrice?: unknown; readonly priceOverrideReason?: unknown },
): { readonly price: number; readonly reason: string | null } {
  // Fractions are cut before the comparison: with a standard of 500, a typed 500.75 counts as 500
  // and needs no reason. Blank text means the standard price.
  const typed = asText(asked.actualUnitPrice).trim()
  const price = typed === '' ? standard : Math.trunc(Number(typed))
  if (!Number.isFinite(price) || price < 0) throw new Error(`${product.name}: selling price must be zero or greater`)
  if (price === standard) return { price, reason: null }
  plausibleAmount(price)
  const reason = safeText(asked.priceOverrideReason, `${product.name} price override reason`, 200)
  checkOverride(rules, product, price, standard, factor)
  return { price, reason }
}

function checkOverride(rules: PriceRules, product: PriceBounds, price: number, standard: number, factor: number): void {
  // Scales a limit to the unit sold: a minimum of 100 with a factor of 12 becomes 1200.
  const bound = (limit: number | null) => (limit === null ? undefined : Math.round(limit * factor))
  const minimum = bound(product.minSellPrice)
  const maximum = bound(product.maxSellPrice)
  switch (rules.policy) {
    case 'free':
      return
    case 'within_range': {
      // With a standard of 500, a minimum of 400 and no maximum, prices from 400 to 500 pass.
      const least = minimum ?? standard
      const most = maximum ?? standard
      if (price < least || price > most)
        throw new Error(`${product.name}: price must be between ${least} and ${most} ${rules.currency}`)
      return
    }
    case 'owner_approval':
      if (minimum !== undefined && price < minimum)
        throw new Error(`${product.name}: price is below the configured minimum`)
      if (maximum !== undefined && price > maximum)
        throw new Error(`${product.name}: price is above the configured maximum`)
      // Asked only once the limits hold, so approval can't lift a price past them.
      rules.approve()
      return
    // Takes 'none' and also any policy value not named above, so an unknown setting refuses the
    // override.
    default:
      throw new Error(`${product.name}: price override is not allowed for salespeople`)
  }
}
