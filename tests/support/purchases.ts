import { openShop, type TestShop } from './business.ts'

export interface BuyingShop extends TestShop {
  readonly supplierId: number
  /** 7 pcs at 1,700, also bought in boxes of 6. */
  readonly oil: number
  readonly box: number
  /** No kg yet, at 1,300. */
  readonly sugar: number
}

/** A shop with debts switched on, dollars and yuan beside its francs, one supplier and two products. */
export async function openBuyingShop(options: Parameters<typeof openShop>[0] = {}): Promise<BuyingShop> {
  const shop = await openShop(options)
  shop.sql('UPDATE business_settings SET debts_enabled = 1')
  await shop.asOwner('trading', 'configureCurrencies', {
    baseCurrency: 'RWF',
    enabledCurrencies: [{ code: 'USD' }, { code: 'CNY' }],
  })
  const make = async (group: string, record: object): Promise<number> =>
    (await shop.asOwner(group, 'create', record)).id
  const supplierId = await make('suppliers', { name: 'Lake Farms' })
  const oil = await make('products', { name: 'Oil', costPrice: 1700, sellingPrice: 2500, openingStock: 7 })
  const sugar = await make('products', { name: 'Sugar', unit: 'kg', costPrice: 1300, sellingPrice: 1600 })
  const units = await shop.asOwner('products', 'saveUnitConversion', {
    productId: oil,
    displayUnit: 'box',
    factorToBase: 6,
  })
  return Object.assign(shop, { supplierId, oil, sugar, box: units[1].unitId })
}

/** The rows of a query as lists, to compare at a glance. */
export const rowsOf = (shop: TestShop, query: string): unknown[][] => shop.sql(query).map(Object.values)
