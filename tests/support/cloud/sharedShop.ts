import assert from 'node:assert/strict'
import { startApp, type TestApp } from '../app.ts'
import { openShop, password } from '../business.ts'
import type { TestCloud } from '../cloud.ts'
import { asDesktop, cloudFor, enrolByAccount } from './desktops.ts'

export const signInAt = async (app: TestApp, username: string, typed = password): Promise<string> =>
  (await app.call('auth', 'login', { username, password: typed })).token

/** Ends the lease of every package at the server, so that each desktop's next refresh brings a new one. */
export function renewPackages({ staff }: TestCloud): void {
  for (const held of staff.packages.values()) held.expiresAt = 0
}

/** A shop of `owner`, `till` and `stock` with 24 Soda at 500, enrolled and sharing everything. Its staff is still local. */
export async function openEnrolledShop() {
  let time = new Date('2026-03-02T08:00:00Z')
  const shop = await openShop({ now: time })
  const tokens = { till: await shop.staff('salesperson', 'till'), stock: await shop.staff('housekeeper', 'stock') }
  const product = { name: 'Soda', category: 'Drinks', costPrice: 300, sellingPrice: 500, openingStock: 24 }
  const soda: number = (await shop.asOwner('products', 'create', product)).id
  const cloud = await cloudFor(shop)
  Object.assign(cloud.staff, { offered: true, clock: time })
  await enrolByAccount(cloud, shop)
  const desktop = asDesktop(shop)
  const computers: TestApp[] = [shop]
  return {
    cloud,
    desktop,
    tokens,
    soda,
    account: { email: cloud.account.email, password: cloud.account.password },
    userId: (username: string): number => shop.sql('SELECT id FROM users WHERE username = ?', username)[0].id,
    sellSoda: (token: string, quantity = 1) =>
      shop.call('sales', 'complete', token, { items: [{ productId: soda, quantity }] }),
    /** Moves the clocks of the server and of every computer by so many minutes. */
    later(minutes: number): void {
      time = new Date(time.getTime() + minutes * 60_000)
      cloud.staff.clock = time
      for (const computer of computers) computer.at(time)
    },
    /** A computer on which nothing is set up yet. */
    async newComputer(): Promise<TestApp> {
      const computer = await startApp({ now: time, cloudOrigin: cloud.url })
      computers.push(computer)
      return computer
    },
    stop: () => Promise.all([cloud.stop(), ...computers.map((computer) => computer.stop())]),
  }
}

export type SharedShop = Awaited<ReturnType<typeof openEnrolledShop>>

/** The same once the first desktop has published its staff, and is managed. */
export async function openSharedShop(): Promise<SharedShop> {
  const shared = await openEnrolledShop()
  await shared.desktop.runJob('sync')
  assert.equal((await shared.desktop.asOwner('syncV201', 'status')).staffSetupWarning, null)
  return shared
}

/** One attempt to join as `till`; `input` changes its fields. */
export const attemptJoin = (cloud: TestCloud, computer: TestApp, input: object = {}) =>
  computer.call('join', 'onlineComplete', {
    businessCode: cloud.account.businessCode,
    username: 'till',
    password,
    ...input,
  })

/** The owner lets in every computer that waits. */
export function approveJoins({ staff }: TestCloud): void {
  for (const request of staff.requests.values()) request.approved = true
}

/** A second computer that has joined the shop, and is ready. */
export async function joinSharedShop({ cloud, newComputer }: SharedShop): Promise<TestApp> {
  const computer = await newComputer()
  await attemptJoin(cloud, computer)
  approveJoins(cloud)
  assert.equal((await attemptJoin(cloud, computer)).stage, 'ready')
  return computer
}
