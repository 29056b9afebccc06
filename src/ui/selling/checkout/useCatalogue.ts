import { useCallback, useState } from 'react'
import { useApi, useLoad, useSession } from '../../kit/index.ts'
import type { SellableProduct } from './cart.ts'
import { refreshed } from './catalogue.ts'

/** What can be sold. After a sale only the products that it sold are asked for again. */
export function useCatalogue() {
  const api = useApi()
  const { salespersonShowStock } = useSession().settings
  const { data } = useLoad(() => api.catalog.listSellable(), [api, salespersonShowStock])
  const [latest, setLatest] = useState<{ of: typeof data; products: readonly SellableProduct[] }>()
  const products = latest && latest.of === data ? latest.products : data
  const refresh = useCallback(
    async (productIds: readonly number[]) => {
      const now = await api.catalog.listSellable({ productIds })
      setLatest((old) => ({
        of: data,
        products: refreshed((old?.of === data ? old?.products : data) ?? [], productIds, now),
      }))
    },
    [api, data],
  )
  return { products, refresh }
}
