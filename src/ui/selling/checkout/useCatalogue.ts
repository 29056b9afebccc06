import { useEffect, useRef, useState } from 'react'
import { useApi, useLoad, useSession } from '../../kit/index.ts'
import type { SellableProduct } from './cart.ts'
import { MOST_CARDS, refreshed } from './catalogue.ts'

export type Products = readonly SellableProduct[]

/** The catalogue of the last visit, shown until the new one is there: fifty thousand products take a moment to come. */
let lastSeen: { readonly token: string; readonly products: Products } | undefined

const FRESH_FOR_MS = 5 * 60_000

/**
 * What can be sold. Of a long catalogue `first` comes ahead: enough to fill the cards, but nothing to search in.
 * `refresh` asks again for a few products, as after a sale, or for a code that nothing here has, and answers them.
 * `renew` reads the whole catalogue again once it is some minutes old: what another computer has added may have no code.
 * No timer may call it, or a till that nobody touches would stay signed in.
 */
export function useCatalogue() {
  const api = useApi()
  const { token, settings } = useSession()
  const [first, setFirst] = useState<Products>()
  const [before, setBefore] = useState(lastSeen?.token === token ? lastSeen.products : undefined)
  /** 0 where that has failed. */
  const readAt = useRef(0)
  const { data, amend, reload } = useLoad(async () => {
    readAt.current = Date.now()
    try {
      if (lastSeen?.token !== token) {
        const some = await api.catalog.listSellable({ mostGoods: MOST_CARDS })
        if (some.length < MOST_CARDS) return some
        setFirst(some)
      }
      return await api.catalog.listSellable()
    } catch (error) {
      readAt.current = 0
      // The till sells by the list that it has. That it could not be read again is no news for the cashier.
      if (lastSeen?.token === token) return lastSeen.products
      throw error
    }
  }, [api, token, settings.salespersonShowStock])
  const products = data ?? before
  useEffect(() => {
    if (products) lastSeen = { token, products }
  }, [token, products])

  const refresh = async (wanted: { productIds: readonly number[] } | { code: string }): Promise<Products> => {
    const now = await api.catalog.listSellable(wanted)
    const change = (known: Products) => refreshed(known, 'productIds' in wanted ? wanted.productIds : [], now)
    amend(change)
    // The first sale may come before the catalogue.
    setFirst((known) => known && change(known))
    setBefore((known) => known && change(known))
    // The books answer again.
    if (readAt.current === 0) reload()
    return now
  }
  const renew = () => {
    // Either way: the computer's clock may have been put back.
    if (Math.abs(Date.now() - readAt.current) > FRESH_FOR_MS) reload()
  }
  return { products, first, refresh, renew }
}
