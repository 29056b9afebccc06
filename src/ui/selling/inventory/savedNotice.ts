import { dotted } from '../../../shared/format/joined.ts'
import { toast, useApi, useSession } from '../../kit/index.ts'
import type { Product } from './products.ts'

/**
 * Reports that a product was saved. A box that has a price of its own keeps it when that of the product changes. The
 * owner must hear of it, or it goes on at the old one.
 */
export function useSavedNotice(): (message: string, before: Product) => Promise<void> {
  const api = useApi()
  const { l, money } = useSession()
  return async (message, { id, sellingPrice: oldPrice }) => {
    // Whatever becomes of this question, the product is saved.
    const units = await api.products.unitConversions({ productId: id }).catch(() => [])
    const price = units.find(({ isBase }) => isBase)?.sellingPrice ?? oldPrice
    const kept = units.filter((unit) => unit.sellingPrice !== Math.round(price * unit.factorToBase))
    const prices = kept.map(({ displayUnit, sellingPrice }) => `${displayUnit} ${money(sellingPrice)}`).join(' · ')
    toast.success(dotted(message, price !== oldPrice && prices && `${l('Not changed', 'Ibitahindutse')}: ${prices}`))
  }
}
