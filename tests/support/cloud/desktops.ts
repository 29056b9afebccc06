import assert from 'node:assert/strict'
import type { ConnectedStatus } from '../../../src/connected/status.ts'
import type { TestApp } from '../app.ts'
import { openShop, password, type TestShop } from '../business.ts'
import { startCloud, type TestCloud } from '../cloud.ts'

/** A shop at a cloud. `asOwner` signs in again by itself after a restart or a restore. */
export interface Desktop extends TestShop {
  readonly deviceId: string
  /** Runs one pass, and answers the status after it. */
  sync(): Promise<ConnectedStatus>
  status(): Promise<ConnectedStatus>
}

/** A cloud that knows the shop's business, and has no device yet. */
export function cloudFor(shop: Pick<TestApp, 'sql'>, options?: Parameters<typeof startCloud>[1]): Promise<TestCloud> {
  const [business] = shop.sql(
    'SELECT business_id AS businessId, store_id AS branchId, data_epoch AS dataEpoch FROM business_identity',
  )
  return startCloud(business, options)
}

/** The owner's enrolment of an existing business; `input` changes its fields. */
export const enrol = (cloud: TestCloud, shop: Pick<TestShop, 'asOwner'>, input: object = {}) =>
  shop.asOwner('syncV201', 'enroll', { serverUrl: cloud.url, ownerToken: cloud.ownerToken, ...input })

/** The same with the owner's account. */
export function enrolByAccount(cloud: TestCloud, shop: Pick<TestShop, 'asOwner'>, input: object = {}) {
  const { email, password } = cloud.account
  return shop.asOwner('syncV201', 'accountEnroll', { serverUrl: cloud.url, email, password, ...input })
}

export function asDesktop(shop: TestShop): Desktop {
  let owner = shop.owner
  async function asOwner(group: string, method: string, ...input: unknown[]) {
    try {
      return await shop.call(group, method, owner, ...input)
    } catch (error) {
      if (!(error as Error).message.startsWith('Session expired')) throw error
      owner = (await shop.call('auth', 'login', { username: 'owner', password })).token
      return shop.call(group, method, owner, ...input)
    }
  }
  const status = () => asOwner('syncV201', 'status')
  const deviceId = shop.sql('SELECT local_device_id AS id FROM mobile_sync_state')[0].id
  const desktop = Object.create(shop, { owner: { get: () => owner } }) as TestShop
  return Object.assign(desktop, { deviceId, asOwner, status, sync: () => shop.runJob('sync').then(status) })
}

/** Starts a cloud that shares everything, and enrols the shop as its first desktop. No pass has run yet. */
export async function connect(
  shop: TestShop,
  options?: Parameters<typeof startCloud>[1],
): Promise<{ cloud: TestCloud; desktop: Desktop }> {
  const cloud = await cloudFor(shop, options)
  await enrol(cloud, shop)
  return { cloud, desktop: asDesktop(shop) }
}

/** Sets up another computer and enrols it as a fresh peer, in the first branch unless another is named. */
export async function joinCloud(
  cloud: TestCloud,
  options: Parameters<typeof openShop>[0] & { branchId?: string } = {},
): Promise<Desktop> {
  const shop = await openShop(options)
  await enrol(cloud, shop, { mode: 'fresh_peer', branchId: options.branchId ?? cloud.business.branchId })
  return asDesktop(shop)
}

/** Lets the server refuse the newest unsent event of a type, as if its proof had come too late. */
export function refuseNewest(cloud: TestCloud, desktop: Pick<Desktop, 'sql'>, eventType: string): void {
  const unsent = "SELECT event_id AS id FROM v2_sync_outbox WHERE event_type = ? AND status = 'pending'"
  for (const { id } of desktop.sql(`${unsent} ORDER BY rowid DESC LIMIT 1`, eventType)) cloud.refusedEvents.add(id)
}

/** Lets the desktops pass in turn until nothing moves, and answers their status. */
export async function settle(...desktops: Desktop[]): Promise<ConnectedStatus[]> {
  const rounds: string[] = []
  while (rounds.length < 200) {
    const reports: ConnectedStatus[] = []
    for (const desktop of desktops) reports.push(await desktop.sync())
    const round = JSON.stringify(reports.map((report) => ({ ...report, lastSynced: null })))
    // Twice: the first download, and an event's first wait, each take a pass in which nothing is seen to move.
    if (round === rounds.at(-1) && round === rounds.at(-2)) return reports
    rounds.push(round)
  }
  assert.fail(`The desktops never come to rest: ${rounds.at(-1)}`)
}
