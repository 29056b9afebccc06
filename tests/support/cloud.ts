/**
 * Stands in for the cloud: real HTTP on loopback, all in memory, written from what a desktop sends and expects. It
 * imports nothing from src/, so that a mistake there is not made here too.
 */

import { once } from 'node:events'
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import https from 'node:https'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { testCertificate } from './certificate.ts'
import { accountRoutes } from './cloud/account.ts'
import { configurationRoutes } from './cloud/configuration.ts'
import { deviceRoutes } from './cloud/devices.ts'
import type { Fault } from './cloud/faults.ts'
import { journalRoutes } from './cloud/journal.ts'
import { newKeys } from './cloud/keys.ts'
import { type Business, type Call, type CloudState, type Json, type Reply, type Route, refusal } from './cloud/model.ts'
import { ownerCommandRoutes } from './cloud/ownerCommands.ts'
import { recoveryRoutes } from './cloud/recovery.ts'
import { sharedDomains, sharingRoutes } from './cloud/sharing.ts'
import { newStaffState, staffRoutes } from './cloud/staff.ts'
import { staffAccessRoutes } from './cloud/staffAccess.ts'
import { type StoredBackup, sendReply, type VaultRoutes, vaultRoutes } from './vault.ts'

export { faults } from './cloud/faults.ts'

// A back end takes its copy of the environment when it starts.
process.env.QUILLMART_SYNC_ALLOW_HTTP = '1'

const BASE = '/api/v2'

/** One line a subject. */
const routesOf = (state: CloudState, vault: VaultRoutes): Route[] => [
  ...deviceRoutes(state),
  ...accountRoutes(state),
  ...sharingRoutes(state),
  ...configurationRoutes(state),
  ...journalRoutes(state),
  ...ownerCommandRoutes(state),
  ...recoveryRoutes(state, vault.backups),
  ...staffRoutes(state),
  ...staffAccessRoutes(state),
  {
    at: '* /continuity/*',
    token: 'device',
    // `callOf` has cut the base off the path, while the vault matches full paths, so it is put
    // back here. The vault gets the raw bytes rather than the parsed body. When it has no answer,
    // the call ends as a 404.
    answer: ({ method, path, headers, bytes }) =>
      vault.answer({ method, path: BASE + path, headers, body: bytes }) ?? refusal(404, 'not_found'),
  },
]

/**
 * The cloud as a test holds it: the state that the routes work on, together with the record of
 * calls and the switches for faults.
 */
export interface TestCloud extends CloudState {
  readonly url: string
  /** Every call, oldest first. */
  readonly calls: Call[]
  readonly backups: StoredBackup[]
  /** The ids of the devices that can't reach the server until they are taken out again. */
  readonly cutOff: Set<string>
  /** Sets a fault for the next call of a path ("/sync/push"): of one device, or of any. */
  failNext(path: string, fault: Fault, deviceId?: string): void
  /** Forgets the faults that no call has met. */
  clearFaults(): void
  stop(): Promise<void>
}

/**
 * Every cloud starts from fresh collections, so two clouds in one test share nothing here. No
 * configuration is published yet, which counts as revision 0, and no device is known until one
 * enrols.
 */
const newState = (business: Business): CloudState => ({
  business,
  ownerToken: 'the-owner-token',
  keys: newKeys(),
  staff: newStaffState(),
  account: { email: 'aline@example.com', password: 'cloud password', businessCode: 'ZELQ-7K4M', tokens: new Set() },
  branches: [{ branch_id: business.branchId, name: 'Main branch', status: 'active' }],
  devices: new Map(),
  journal: [],
  refusedEvents: new Set(),
  ownerCommands: { issued: [], time: new Date() },
  recoveries: [],
  seeded: new Set(),
  contract: {
    required_contract_revision: 12,
    required_event_types: [
      'quotation.snapshot',
      'customer_order.snapshot',
      'customer_order.chunk',
      'purchasing_advance.snapshot',
    ],
  },
  configurations: [],
  displayName: { name: 'Kigali Corner Shop', revision: 0 },
  sharing: { enabled: true, revision: 1, owner_selected: true, domains: sharedDomains() },
})

/**
 * Reads the whole request before anything is decided. The device is looked up by its token even
 * when it is revoked; refusing it is left to `answerBy`.
 */
async function callOf(request: IncomingMessage, { devices }: CloudState): Promise<Call> {
  const { method = '', headers } = request
  const url = new URL(request.url ?? '', 'http://localhost')
  const token = headers.authorization?.replace(/^Bearer /, '')
  const bytes = await buffer(request)
  // Only this exact content type is parsed. Other calls get an empty object as body, and their
  // content stays in `bytes`.
  const body = headers['content-type'] === 'application/json' ? JSON.parse(bytes.toString()) : {}
  const device = [...devices.values()].find((known) => known.token === token)
  // A path outside the base becomes empty, so it matches no route that names a path and ends as a
  // 404.
  const path = url.pathname.startsWith(BASE) ? url.pathname.slice(BASE.length) : ''
  return { method, path, query: url.searchParams, headers, token, device, bytes, body }
}

/**
 * The first route whose method and path fit decides the answer. If its token is wrong the call is
 * refused with 401, and later routes are not tried, so the order of `routesOf` matters where
 * patterns overlap.
 */
function answerBy(routes: readonly Route[], call: Call, { ownerToken, account, staff }: CloudState): Reply {
  const { device, token = '' } = call
  // An unknown device gives undefined for `revoked`, which is not false, so it is refused just
  // like a revoked one.
  const admits = {
    any: true,
    owner: token === ownerToken,
    account: account.tokens.has(token),
    staff: staff.sessions.has(token),
    'account or device': account.tokens.has(token) || device?.revoked === false,
  }
  for (const route of routes) {
    // "POST /owner/devices/:id/revoke" becomes "^POST /owner/devices/([^/]+)/revoke$", so a call
    // for "/owner/devices/d1/revoke" hands "d1" to the route. A star matches anything, slashes
    // included, and is not handed over.
    const pattern = new RegExp(`^${route.at.replaceAll('*', '.*').replace(/:\w+/g, '([^/]+)')}$`)
    const names = pattern.exec(`${call.method} ${call.path}`)?.slice(1).map(decodeURIComponent)
    // A route without parameters gives an empty list, which still counts as a match; only a failed
    // match gives undefined.
    if (!names) continue
    if (route.token === 'device')
      return device && !device.revoked ? route.answer({ ...call, device }, ...names) : refusal(401, 'unknown_token')
    return admits[route.token] ? route.answer(call, ...names) : refusal(401, 'unknown_token')
  }
  return refusal(404, 'not_found')
}

/**
 * Sends the reply, or breaks it off as the fault says. The route has done its work by now, so with
 * `cut` or `stall` the state has changed although the desktop never gets a full answer.
 */
async function deliver(response: ServerResponse, reply: Reply, { after, cut, stall }: Fault): Promise<void> {
  await after?.(reply.body as Json)
  if (stall) {
    const text = JSON.stringify(reply.body)
    // The full length is announced but only half of the text follows: of 101 characters, 50 are
    // sent. The desktop is left waiting for the rest until `stall` settles and the connection is
    // destroyed.
    response.writeHead(reply.status, { 'content-length': Buffer.byteLength(text) })
    await new Promise((sent) => response.write(text.slice(0, text.length / 2), sent))
    await stall()
  }
  if (cut || stall) response.destroy()
  else sendReply(response, reply)
}

/** With `secure` it speaks HTTPS, under `testCertificate()`. */
export async function startCloud(business: Business, { secure = false } = {}): Promise<TestCloud> {
  const state = newState(business)
  const vault = vaultRoutes()
  const routes = routesOf(state, vault)
  const calls: Call[] = []
  const cutOff = new Set<string>()
  const planned: { path: string; fault: Fault; deviceId?: string }[] = []

  // A cut-off device is turned away before the plans are looked at, so its planned faults stay for
  // later. Otherwise the oldest plan that fits is taken out and used once: two faults planned for
  // one path meet two calls, in that order.
  function faultFor({ path, device }: Call): Fault {
    if (device && cutOff.has(device.id)) return { cut: 'before the work' }
    const index = planned.findIndex((plan) => plan.path === path && (!plan.deviceId || plan.deviceId === device?.id))
    return index < 0 ? {} : (planned.splice(index, 1)[0]?.fault ?? {})
  }

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // A desktop may be killed in the middle of its call.
    const call = await callOf(request, state).catch(() => undefined)
    // Recorded before any fault applies, so `calls` also holds the calls that were cut off without
    // an answer.
    if (call) calls.push(call)
    const fault = call && faultFor(call)
    if (!fault || fault.cut === 'before the work') return void response.destroy()
    // Runs before the route, so it can still change the state that the route is about to answer
    // from.
    await fault.before?.(call, state)
    if (state.staff.clock) response.setHeader('date', state.staff.clock.toUTCString())
    // A reply set by the fault takes the place of the routes altogether: no token is checked and
    // no route changes the state.
    await deliver(response, fault.reply ?? answerBy(routes, call, state), fault)
  }

  const server = secure ? https.createServer(await testCertificate(), serve) : http.createServer(serve)
  // A connection that the server closes just as it is used again would be a fault that no test has set.
  server.keepAliveTimeout = 0
  // The secure address is one of the names in the shared certificate; under another address the
  // desktop's check of the host name would fail.
  const host = secure ? '127.0.0.2' : '127.0.0.1'
  // Port 0 lets the system pick a free one, so several clouds can run side by side. After `unref`
  // a cloud that nobody stopped doesn't keep the process alive.
  await once(server.listen(0, host).unref(), 'listening')
  // The spread copies only the outer object. Its maps, sets and lists are the ones the routes use,
  // so a test may change their contents, but assigning a whole new value to a field here would not
  // reach the routes.
  return {
    ...state,
    url: `${secure ? 'https' : 'http'}://${host}:${(server.address() as AddressInfo).port}`,
    calls,
    backups: vault.backups,
    cutOff,
    failNext: (path, fault, deviceId) => void planned.push({ path, fault, deviceId }),
    clearFaults: () => void planned.splice(0),
    async stop() {
      // Closing alone would wait for connections still in use, such as a stalled one, so they are
      // all dropped.
      server.close().closeAllConnections()
      await once(server, 'close')
    },
  }
}
