import { once } from 'node:events'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { testCertificate } from '../tests/support/certificate.ts'
import { enrollInVault, exportRecoveryKey, type OwnerAtWork } from '../tests/support/vault.ts'
import { slowestSaleDuring } from './benchTill.ts'

/** The slowest sale while the business is copied, sealed and uploaded; in milliseconds. */
export async function slowestSaleDuringBackup(shop: OwnerAtWork, sell: (time: number) => unknown): Promise<number> {
  // The tests' vault keeps what it gets in memory: this one drops it.
  const vault = createServer({ ...(await testCertificate()), requestTimeout: 0 }, (request, response) =>
    request.resume().on('end', () => response.end('{}')),
  )
  await once(vault.listen(0, '127.0.0.2'), 'listening')
  await enrollInVault(shop, `https://127.0.0.2:${(vault.address() as AddressInfo).port}`)
  await exportRecoveryKey(shop)
  const slowest = await slowestSaleDuring(shop.asOwner('continuity', 'backupNow'), sell)
  vault.close()
  return slowest
}
