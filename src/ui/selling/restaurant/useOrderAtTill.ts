/*
 * Loads the order of the given id, looks up its products in the catalog and turns both into cart
 * lines, with any conversion problem reported as the page error.
 */
import { useEffect } from 'react'
import { useApi, useLoad, usePageError, useSession } from '../../kit/index.ts'
import type { CartLine } from '../checkout/cart.ts'
import { orderAsCart, titleAtTill } from './orders.ts'

/**
 * Shared by all renders, so the cart keeps one identity while there is nothing to show.
 */
const noLines: readonly CartLine[] = []

/** The service order that waits at the till, as a cart at the order's own prices. None without an id. */
export function useOrderAtTill(id: number | undefined) {
  const api = useApi()
  const { l } = useSession()
  const { setError } = usePageError()
  const { data, reload } = useLoad(async () => {
    if (id === undefined) return undefined
    const order = await api.orders.get(id)
    const products = await api.catalog.listSellable({ productIds: order.items.map(({ productId }) => productId) })
    return { order, ...orderAsCart(order, products, l) }
  }, [api, id, l])
  // An answer counts only for the id now asked for, so another order's lines never show under it.
  const read = data?.order.id === id ? data : undefined
  useEffect(() => {
    if (read?.problem) setError(read.problem)
  }, [read, setError])
  if (id === undefined) return undefined
  return { id, title: read ? titleAtTill(read.order) : '', cart: read?.cart ?? noLines, reload }
}
