import { openEnrolledShop, renewPackages, signInAt } from '../tests/support/cloud/sharedShop.ts'

type Measure = (name: string, times: number, work: () => unknown) => Promise<unknown>

/**
 * What shared staff add to a checkout. It is timed in a small shop of its own, since a desktop that is managed stays so,
 * and the cost doesn't grow with the history.
 */
export async function measureManagedCheckout(measure: Measure): Promise<void> {
  const { cloud, desktop, sellSoda, stop } = await openEnrolledShop()
  desktop.sql('UPDATE products SET stock_quantity = 100000')
  async function checkouts(name: string): Promise<void> {
    const till = await signInAt(desktop, 'till')
    await measure(name, 300, () => sellSoda(till))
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
