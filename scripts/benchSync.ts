import { setTimeout } from 'node:timers/promises'
import type { TestShop } from '../tests/support/business.ts'
import { cloudFor, enrol } from '../tests/support/cloud/desktops.ts'

type Shop = Pick<TestShop, 'sql' | 'asOwner' | 'runJob'>

/** The slowest of the sales, a moment apart, while the work runs; in milliseconds. */
async function slowestSale(work: Promise<unknown>, sell: (time: number) => unknown): Promise<number> {
  const ended = work.then(() => true)
  let slowest = 0
  let time = 0
  do {
    const start = performance.now()
    await sell(time++)
    slowest = Math.max(slowest, performance.now() - start)
  } while (!(await Promise.race([ended, setTimeout(20, false)])))
  return slowest
}

/**
 * Connects the shop, and times its checkout beside each kind of pass. The copied sales have no events under their own
 * ids, so the first seeding of a workspace queues them all. Afterwards the shop is no longer connected.
 */
export async function slowestSalesDuringSync(shop: Shop, sell: (time: number) => unknown): Promise<[string, number][]> {
  const cloud = await cloudFor(shop)
  shop.sql('UPDATE v2_sync_state SET bootstrap_seeded = 0')
  shop.sql("UPDATE v2_sync_cursor SET cursor = '0'")
  shop.sql('DELETE FROM v2_sync_inbox')
  await enrol(cloud, shop)
  async function passes(count: number): Promise<void> {
    for (let pass = 0; pass < count; pass++) await shop.runJob('sync')
  }
  const seeding = await slowestSale(passes(1), sell)
  const connected = await slowestSale(passes(20), sell)
  const { lastError } = await shop.asOwner('syncV201', 'status')
  if (lastError) throw new Error(`The pass failed: ${lastError}`)
  await cloud.stop()
  const offline = await slowestSale(passes(20), sell)
  shop.sql('UPDATE v2_sync_enrollment SET server_url = NULL, enrolled_at = NULL')
  return [
    ['slowest checkout during seeding', seeding],
    ['slowest checkout during a sync pass', connected],
    ['slowest checkout during a pass, no network', offline],
  ]
}
