/** How long a customer waits at the till while the application does something else. */
import { once } from 'node:events'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { setTimeout } from 'node:timers/promises'
import { removeSteadily } from '../../src/db/largeFiles.ts'
import { testCertificate } from '../../tests/support/certificate.ts'
import { cloudFor, enrol } from '../../tests/support/cloud/desktops.ts'
import { enrollInVault, exportRecoveryKey } from '../../tests/support/vault.ts'
import { type BigShop, lastDays } from './shop.ts'
import { record, timed } from './table.ts'

/** Far more sales than any shop makes, so that no pause of the back end passes unseen. */
const BETWEEN_SALES = 50

export async function sellDuring(name: string, work: Promise<unknown>, sell: () => unknown): Promise<void> {
  const start = performance.now()
  const ended = work.then(() => true)
  let slowest = 0
  do slowest = Math.max(slowest, await timed(sell))
  while (!(await Promise.race([ended, setTimeout(BETWEEN_SALES, false)])))
  record('wait', `during ${name} (${((performance.now() - start) / 1000).toFixed(1)} s)`, slowest)
}

export async function measureReport(shop: BigShop): Promise<void> {
  await sellDuring("a year's report", shop.read('reports', 'get', lastDays(365)), shop.sellTenLines)
}

/** The business is copied into its folder of backups; then it is copied, sealed and uploaded. */
export async function measureBackup(shop: BigShop): Promise<void> {
  const local = shop.asOwner('backup', 'create')
  await sellDuring('a local backup', local, shop.sellTenLines)
  await removeSteadily((await local).path)

  // The tests' vault keeps what it gets in memory: this one drops it.
  const vault = createServer({ ...(await testCertificate()), requestTimeout: 0 }, (request, response) =>
    request.resume().on('end', () => response.end('{}')),
  )
  await once(vault.listen(0, '127.0.0.2'), 'listening')
  await enrollInVault(shop, `https://127.0.0.2:${(vault.address() as AddressInfo).port}`)
  await exportRecoveryKey(shop)
  await sellDuring('a vault backup', shop.asOwner('continuity', 'backupNow'), shop.sellTenLines)
  vault.close()
}

/** Connects the shop for each kind of pass. Afterwards it is no longer connected. */
export async function measureSync(shop: BigShop): Promise<void> {
  const cloud = await cloudFor(shop)
  shop.sql('UPDATE v2_sync_state SET bootstrap_seeded = 0')
  shop.sql("UPDATE v2_sync_cursor SET cursor = '0'")
  shop.sql('DELETE FROM v2_sync_inbox')
  await enrol(cloud, shop)
  async function passes(count: number): Promise<void> {
    for (let pass = 0; pass < count; pass++) await shop.runJob('sync')
  }
  await sellDuring('seeding', passes(1), shop.sellTenLines)
  await sellDuring('sync passes', passes(20), shop.sellTenLines)
  const { lastError } = await shop.asOwner('syncV201', 'status')
  if (lastError) throw new Error(`The pass failed: ${lastError}`)
  await cloud.stop()
  await sellDuring('passes without a network', passes(20), shop.sellTenLines)
  shop.sql('UPDATE v2_sync_enrollment SET server_url = NULL, enrolled_at = NULL')
}
