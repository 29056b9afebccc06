/*
 * Prepares two desktops in different branches of one business, each with its own products, and
 * lets them pass until they are at rest, so that a test starts from an exchanged state.
 */
import { randomUUID } from 'node:crypto'
import { openShop, type TestShop } from '../business.ts'
import { connect, joinCloud, settle } from './desktops.ts'

export const addProduct = async (shop: TestShop, name: string, fields: object = {}): Promise<number> =>
  (await shop.asOwner('products', 'create', { name, costPrice: 350, sellingPrice: 500, ...fields })).id

/** Each product's stock, by its name. */
export const stockAt = (shop: Pick<TestShop, 'sql'>): Record<string, number> =>
  Object.fromEntries(shop.sql('SELECT name, stock_quantity FROM products').map(Object.values))

/** Branch A has 24 Soda. Branch B has Soap, under the same automatic SKU, and 5 Cola. */
export async function openBranches() {
  // The new branch has to be listed before the second desktop joins, because the cloud answers an
  // enrolment in an unknown branch with 404.
  const { cloud, desktop: a } = await connect(await openShop())
  const branchB = randomUUID()
  cloud.branches.push({ branch_id: branchB, name: 'Huye', status: 'active' })
  const b = await joinCloud(cloud, { branchId: branchB })
  const soda = await addProduct(a, 'Soda', { openingStock: 24 })
  const soap = await addProduct(b, 'Soap')
  const cola = await addProduct(b, 'Cola', { openingStock: 5 })
  await settle(a, b)
  return { cloud, a, b, branchB, soda, soap, cola }
}
