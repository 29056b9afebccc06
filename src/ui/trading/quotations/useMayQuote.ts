import { mayQuotePrice } from '../../../shared/quotations.ts'
import { useSession } from '../../kit/index.ts'
import type { CatalogItem } from './draft.ts'

export type MayQuote = (product: CatalogItem, price: number) => boolean

/** Whether whoever is signed in may quote a product at a price. */
export function useMayQuote(): MayQuote {
  const { user, settings } = useSession()
  const policy = user.role === 'owner' ? 'free' : settings.salespersonPriceOverridePolicy
  return (product, price) => mayQuotePrice(policy, product, price)
}
