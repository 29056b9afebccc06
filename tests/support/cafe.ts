import { openShop, type TestShop } from './business.ts'

/** Ids of what `openCafe` stocks and offers. */
export type Kitchen = Record<'milk' | 'leaves' | 'flour' | 'oil' | 'tea' | 'shake' | 'samosa', number>

/**
 * A café that also sells milk. Tea (bar) and milkshakes are made to order, samosas in batches: none is prepared yet. It is
 * noon unless told otherwise, since what is prepared counts for one day.
 */
export async function openCafe(options: Parameters<typeof openShop>[0] = {}): Promise<[TestShop, Kitchen]> {
  const now = new Date(new Date().setHours(12, 0, 0, 0))
  const shop = await openShop({ now, ...options, setup: { businessType: 'hybrid', ...options.setup } })
  const stock = async (name: string, unit: string, openingStock: number, costPrice: number, sellingPrice = 0) => {
    const product = { name, unit, openingStock, costPrice, sellingPrice, itemType: sellingPrice ? 'retail' : 'stock' }
    return (await shop.asOwner('products', 'create', { ...product, category: 'Pantry' })).id
  }
  const dish = async (item: object, ...recipe: [ingredient: number, quantity: number, unit: string][]) => {
    const { id } = await shop.asOwner('menu', 'create', item)
    const components = recipe.map(([ingredientProductId, quantity, unit]) => ({ ingredientProductId, quantity, unit }))
    await shop.asOwner('menu', 'setRecipe', { menuItemId: id, components })
    return id
  }
  const milk = await stock('Milk', 'litre', 3, 800, 1000)
  const leaves = await stock('Tea leaves', 'kg', 0.5, 6000)
  const flour = await stock('Flour', 'kg', 3, 1100)
  const oil = await stock('Oil', 'litre', 1, 2600)
  const drink = { category: 'Drinks', servingUnit: 'cup', preparationStation: 'Bar / Barista' }
  const snack = { category: 'Snacks', servingUnit: 'piece', productionMode: 'batch_prepared' }
  const tea = await dish({ ...drink, name: 'Milk tea', sellingPrice: 900 }, [milk, 200, 'ml'], [leaves, 7, 'g'])
  const shake = await dish({ ...drink, name: 'Milkshake', sellingPrice: 2200 }, [milk, 350, 'ml'])
  const samosa = await dish({ ...snack, name: 'Samosa', sellingPrice: 300 }, [flour, 40, 'g'], [oil, 15, 'ml'])
  return [shop, { milk, leaves, flour, oil, tea, shake, samosa }]
}

/** Lines of a sale or an order. */
export function itemsOf(...lines: [productId: number, quantity: number][]) {
  return lines.map(([productId, quantity]) => ({ productId, quantity }))
}

/** The details of the latest entry of that kind in the activity log. */
export function lastAudit(shop: TestShop, action: string) {
  return JSON.parse(shop.sql('SELECT details FROM audit_logs WHERE action = ? ORDER BY id DESC', action)[0].details)
}
