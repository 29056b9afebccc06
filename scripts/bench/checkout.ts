import { openEnrolledShop, renewPackages, signInAt } from '../../tests/support/cloud/sharedShop.ts'
import { History } from './history.ts'
import type { BigShop } from './shop.ts'
import { measure, record, timed } from './table.ts'

/** In turns, so that both meet the same disk and the same load; ten at a time, so that each has its pages at hand. */
export async function measureCheckout(shop: BigShop): Promise<void> {
  const history = new History(shop.file)
  const written = await history.writtenBy(shop.sellTenLines)
  history.forgetTriggers()
  const ours: number[] = []
  const bare: number[] = []
  for (let turn = 0; turn < 30; turn++) {
    for (let time = 0; time < 10; time++) ours.push(await timed(shop.sellTenLines))
    for (let time = 0; time < 10; time++) bare.push(history.timeBareWrite(written, bare.length + 1))
  }
  history.close()
  const checkout = record('request', 'sales.complete, 10 lines', ...ours)
  record('checkout', 'sales.complete', checkout / record(undefined, 'SQLite alone, the same rows', ...bare))
}

/**
 * What shared staff add to a checkout. It is timed in a small shop of its own, since a desktop that is managed stays so,
 * and the cost doesn't grow with the history.
 */
export async function measureManagedCheckout(): Promise<void> {
  const { cloud, desktop, sellSoda, stop } = await openEnrolledShop()
  desktop.sql('UPDATE products SET stock_quantity = 100000')
  async function checkouts(name: string): Promise<void> {
    const till = await signInAt(desktop, 'till')
    await measure('request', name, 300, () => sellSoda(till))
  }
  await checkouts('small shop: checkout, local staff')
  await desktop.sync()
  await desktop.runJob('sync')
  await checkouts('small shop: checkout, shared staff')
  cloud.staff.proofs = { policy: true, material: true }
  renewPackages(cloud)
  await desktop.asOwner('users', 'refreshSharedAccess')
  await checkouts('small shop: checkout, shared staff and proofs')
  await stop()
}
