import { join } from 'node:path'
import { localDateIso } from '../../src/db/clock.ts'
import { databaseName } from '../../src/db/files.ts'
import { addDays } from '../../src/shared/format/dates.ts'
import { startApp } from '../../tests/support/app.ts'
import { password } from '../../tests/support/business.ts'
import { testCertificate } from '../../tests/support/certificate.ts'
import { linesOf } from './day.ts'

export type BigShop = Awaited<ReturnType<typeof openBigShop>>

/** A day of ordinary trade. On the days around today lie the bench's own sales, by the thousand and of ten lines each. */
export const ordinaryDay = addDays(localDateIso(), -3)

export const lastDays = (days: number) => ({ from: addDays(ordinaryDay, 1 - days), to: ordinaryDay })

async function openBigShop(folder: string) {
  const app = await startApp({ folder, trust: (await testCertificate()).cert })
  const { token } = await app.call('auth', 'login', { username: 'owner', password })
  const asOwner = (group: string, method: string, ...input: unknown[]) => app.call(group, method, token, ...input)
  let sold = 0
  return {
    ...app,
    asOwner,
    file: join(folder, databaseName),
    /** As far as the text that goes to the window. */
    read: (group: string, method: string, input?: unknown) => app.callPacked(group, method, token, input),
    sellTenLines: () => asOwner('sales', 'complete', { items: linesOf(10, sold++) }),
  }
}

/** A subject that is measured in the filled shop's back end, with the owner signed in. */
export const inBigShop = (work: (shop: BigShop) => Promise<void>) => async (folder: string) => {
  const shop = await openBigShop(folder)
  await work(shop)
  await shop.stop()
}
