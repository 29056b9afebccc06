import { useEffect, useState } from 'react'
import { useApi, useLoad, useSession } from '../../kit/index.ts'
import type { SellableProduct } from './cart.ts'
import { MOST_CARDS, refreshed } from './catalogue.ts'

type Products = readonly SellableProduct[]

/** The catalogue of the last visit, shown until the new one is there: fifty thousand products take a moment to come. */
let lastSeen: { readonly token: string; readonly products: Products } | undefined

/**
 * What can be sold. Of a long catalogue `first` comes ahead: enough to fill the cards, but nothing to search in.
 * `refresh` asks again for a few products, as after a sale, and answers them.
 */
export function useCatalogue() {
  const api = useApi()
  const { token, settings } = useSession()
  const [first, setFirst] = useState<Products>()
  const [before, setBefore] = useState(lastSeen?.token === token ? lastSeen.products : undefined)
  const { data, amend } = useLoad(async () => {
    if (lastSeen?.token !== token) {
      const some = await api.catalog.listSellable({ mostGoods: MOST_CARDS })
      if (some.length < MOST_CARDS) return some
      setFirst(some)
    }
    return api.catalog.listSellable()
  }, [api, token, settings.salespersonShowStock])
  const products = data ?? before
  const [arrival] = useState(() => Promise.withResolvers<void>())
  useEffect(() => {
    if (!products) return
    lastSeen = { token, products }
    arrival.resolve()
  }, [token, products, arrival])

  const refresh = async (productIds: readonly number[]): Promise<Products> => {
    const now = await api.catalog.listSellable({ productIds })
    const change = (known: Products) => refreshed(known, productIds, now)
    amend(change)
    // The first sale may come before the catalogue.
    setFirst((known) => known && change(known))
    setBefore((known) => known && change(known))
    return now
  }
  return { products, first, loaded: arrival.promise, refresh }
}
