import { FALLBACK_CURRENCY, FX_RATE_SCALE_V24 } from '../../../shared/money.ts'
import type { TenderAccess } from '../../../shared/tenders/access.ts'
import type { ProductInUnits } from '../../../shared/units.ts'
import { useApi, useLoad, useSession } from '../../kit/index.ts'
import type { Findable } from '../../kit/productSearch.ts'
import { parseFxRateScaled } from './amounts.ts'
import type { CurrencyValues } from './suggestions.ts'

export interface TenderProduct extends Findable, ProductInUnits {
  /** The owner may keep it from salespeople. */
  readonly stockQuantity: number | null
}

export type TenderChoices = NonNullable<ReturnType<typeof useTenderChoices>['choices']>

/** What the forms offer to choose from. It is asked once a visit, and only where the person's rights would get it. */
export function useTenderChoices({ canDraft, canSource }: TenderAccess) {
  const api = useApi()
  const { user, settings } = useSession()
  const lists = useLoad(async () => {
    const [suppliers, customers, known, taxProfiles] = await Promise.all([
      canSource ? api.tenders.suppliers() : [],
      canDraft ? api.tenders.customers() : [],
      api.trading.currencies(),
      api.tenders.taxProfiles(),
    ])
    const currencies = known.filter(({ isEnabled }) => isEnabled)
    const base = currencies.find(({ isBase }) => isBase)
    const baseCode = base?.code ?? (settings.currency || FALLBACK_CURRENCY)
    return { suppliers, customers, currencies, taxProfiles, baseCode, basePrecision: base?.decimalPrecision ?? 0 }
  }, [api, canDraft, canSource, settings.currency])
  // Apart from the rest: a large catalogue takes a while, and only the editor of a line waits for it.
  const products = useLoad(async (): Promise<readonly TenderProduct[]> => {
    if (!canDraft) return []
    const all = await (user.role === 'salesperson' ? api.catalog.listSellable() : api.products.list())
    return all.filter(({ isActive }) => isActive)
  }, [api, canDraft, user.role])
  return { choices: lists.data, products: products.data, reloadChoices: lists.reload, reloadProducts: products.reload }
}

/** A form's currency as a request names it. */
export function currencyTerms({ baseCode }: TenderChoices, { currencyCode, fxRate, rateSource }: CurrencyValues) {
  const exchangeRateScaled = currencyCode === baseCode ? FX_RATE_SCALE_V24 : parseFxRateScaled(fxRate)
  return { currencyCode, exchangeRateScaled, rateSource }
}
