import { now } from '../../db/clock.ts'
import type { Db } from '../../db/sql.ts'
import { isRecord } from '../../gateway/input.ts'
import { identity } from '../../journal/outbox.ts'
import type { PassStep } from '../../sync/pass.ts'
import { type CloudCall, type Link, openLink, request } from '../../sync/transport.ts'
import { verifyDelivery } from './delivery.ts'
import {
  acknowledgeOwnerReceiptV1,
  assertCurrentIdentity,
  pendingOwnerReceiptsV1,
  receiveOwnerCommandsV1,
} from './store.ts'

const MOST_DELIVERIES = 20
/** How a cloud answers that has no such channel. */
const notOffered: ReadonlySet<number> = new Set([404, 405, 426])

/**
 * Posts the receipts, then stores what the cloud delivers, and answers the ids of that. A refused token pauses nothing
 * here: the pass's own calls settle the device's standing.
 */
async function syncOwnerCommandChannelV1(link: Link): Promise<string[]> {
  const { db } = link
  const own = identity(db)
  async function exchange(path: string, call?: CloudCall) {
    const answer = await request(link, `/device/owner-commands${path}`, call)
    assertCurrentIdentity(db, own)
    return answer
  }

  for (const { id, receipt } of pendingOwnerReceiptsV1(db, own)) {
    const { status, body } = await exchange(`/${id}/receipt`, { body: receipt })
    if (notOffered.has(status)) return []
    if (status !== 200 || body.id !== id || body.state !== receipt.state)
      throw new Error('Owner request confirmation is unavailable; the local receipt is retained')
    acknowledgeOwnerReceiptV1(db, id, receipt.state)
  }

  const { status, body: page } = await exchange('?protocol=1')
  if (notOffered.has(status)) return []
  if (status !== 200 || page.protocol !== 1 || !Array.isArray(page.commands) || page.commands.length > MOST_DELIVERIES)
    throw new Error('Owner requests are unavailable; existing business sync continues')
  return page.commands.map((given: unknown) => {
    if (!isRecord(given) || given.server_time !== page.server_time) throw new Error('command_delivery_time_mismatch')
    const time = now().getTime()
    const delivery = verifyDelivery(given, own, link.token, time)
    receiveOwnerCommandsV1(db, delivery, own, time)
    return delivery.command.id
  })
}

/** Never in the clear, not even in development: the token that travels with each call is the key of the signatures. */
export async function refreshOwnerRequestsV1(db: Db, link = openLink(db)): Promise<string[]> {
  if (!link || new URL(link.serverUrl).protocol !== 'https:')
    throw new Error('Owner requests need a secure Corvanet connection')
  return await syncOwnerCommandChannelV1(link)
}

/** Its failure is nobody's concern: the next pass asks again. */
export const ownerRequestsStep: PassStep = { stage: 'afterPull', run: (link) => refreshOwnerRequestsV1(link.db, link) }
