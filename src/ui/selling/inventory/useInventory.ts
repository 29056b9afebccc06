import { useCallback, useRef } from 'react'
import { useApi, useLoad } from '../../kit/index.ts'
import { type Category, type Product, withProduct } from './products.ts'

export interface Inventory {
  readonly products: readonly Product[]
  readonly categories: readonly Category[]
}

/**
 * The lists that all tabs share. After a change of one product only that one is asked again: a large shop's whole list
 * takes a moment.
 */
export function useInventory() {
  const api = useApi()
  const ask = useCallback(
    async (productIds?: readonly number[]): Promise<Inventory> => {
      const [products, categories] = await Promise.all([
        api.products.list(productIds ? { productIds } : {}),
        api.categories.list(),
      ])
      return { products, categories }
    },
    [api],
  )
  /** Whether the lists have followed every change so far. */
  const isWhole = useRef(false)
  const { data, reload, amend } = useLoad(async () => {
    isWhole.current = false
    const all = await ask()
    isWhole.current = true
    return all
  }, [ask])
  const reloadProduct = async (id: number): Promise<void> => {
    const changed = isWhole.current && (await ask([id]).catch(() => undefined))
    isWhole.current = Boolean(changed)
    if (!changed) return reload()
    amend(({ products }) => ({ ...changed, products: withProduct(products, id, changed.products[0]) }))
  }
  return { inventory: data, reload, reloadProduct }
}
