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
  const known = useRef<Inventory>(undefined)
  const changed = useRef<number>(undefined)
  // A single product is put only into a list that lacks nothing: not after a failure, nor while another answer is awaited.
  const isWhole = useRef(false)
  const { data, reload } = useLoad(async () => {
    const id = isWhole.current ? changed.current : undefined
    changed.current = undefined
    isWhole.current = false
    const [listed, categories] = await Promise.all([
      api.products.list(id === undefined ? {} : { productIds: [id] }),
      api.categories.list(),
    ])
    const products = id !== undefined && known.current ? withProduct(known.current.products, id, listed[0]) : listed
    known.current = { products, categories }
    isWhole.current = true
    return known.current
  }, [])
  const reloadProduct = useCallback(
    (id: number) => {
      changed.current = id
      return reload()
    },
    [reload],
  )
  return { inventory: data, reload, reloadProduct }
}
