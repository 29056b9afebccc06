import { setImmediate } from 'node:timers/promises'
import { holdDatabase } from '../db/hold.ts'
import type { Db } from '../db/sql.ts'
import { asText, jsonRecord } from '../gateway/input.ts'
import type { Untrusted } from '../gateway/operation.ts'
import { DOMAIN_CONTRACT_REVISION } from '../journal/events.ts'
import { request as httpRequest } from '../platform/https.ts'
import { messageOf } from '../shared/messageOf.ts'
import { saysUnreachable } from '../shared/unreachable.ts'
import { credential, server } from './credential.ts'
import { normalizeSyncServerUrl } from './serverUrl.ts'
import { setState, syncEnrollment } from './state.ts'

export interface CloudAnswer {
  readonly status: number
  readonly ok: boolean
  /** Empty where the body was no JSON object. */
  readonly body: Untrusted
  readonly isJson: boolean
  /** The server's word for a refusal, or the empty text. */
  readonly error: string
  /** The server's clock, in milliseconds; not a number where it doesn't tell. */
  readonly time: number
}

export interface CloudCall {
  /** Unless a method is named, a call with a body is a POST, else a GET. */
  readonly body?: object
  readonly method?: 'PUT' | 'DELETE'
  readonly timeLimit?: number
}

/** The system has many words for it, from a dead line to a hotel's certificate. */
function unreachable(error: unknown): never {
  throw saysUnreachable(messageOf(error)) ? error : new Error(`Network failure: ${messageOf(error)}`, { cause: error })
}

/** One call under /api/v2, with any kind of token or none, answered whatever status the cloud gives it. */
export async function request(
  { serverUrl, token }: { readonly serverUrl: string; readonly token?: string },
  path: string,
  { body, method, timeLimit = 12_000 }: CloudCall = {},
): Promise<CloudAnswer> {
  const answer = await httpRequest(`${normalizeSyncServerUrl(serverUrl)}/api/v2${path}`, {
    method: method ?? (body ? 'POST' : 'GET'),
    headers: {
      Accept: 'application/json',
      ...(token && { Authorization: `Bearer ${token}` }),
      ...(body && { 'Content-Type': 'application/json' }),
    },
    body: body && JSON.stringify(body),
    timeLimit,
  }).catch(unreachable)
  const { status, ok, headers } = answer
  // A filter or gateway on the way speaks by web pages, the cloud never does: it has not heard the call. That a call is
  // too large counts all the same.
  if (/^\s*</.test(answer.body) && status !== 413)
    throw new Error(`Network failure: a web page answered in place of the cloud (HTTP ${status})`)
  const record = jsonRecord(answer.body)
  const time = Date.parse(headers.date ?? '')
  return { status, ok, body: record ?? {}, isJson: !!record, error: asText(record?.error), time }
}

/** Ends a pass that has nothing more to write: its state stands already, or its business is gone. */
export class PassEnded extends Error {}

/** This device's way to its server, for one pass or one operation. */
export interface Link {
  readonly db: Db
  readonly serverUrl: string
  readonly token: string
  /**
   * Call after every wait. A restore or a new enrolment ends the work: a cursor written into the restored file would
   * skip events.
   */
  assertHeld(): void
}

/** None for a desktop that is not enrolled. */
export function openLink(db: Db): Link | undefined {
  const serverUrl = server(db)
  const token = serverUrl && credential()
  if (!token) return undefined
  const isSameDatabase = holdDatabase(db)
  const enrolment = () => JSON.stringify(syncEnrollment(db))
  const held = enrolment()
  function assertHeld(): void {
    if (!isSameDatabase() || enrolment() !== held)
      throw new PassEnded('Business workspace or its connection changed during synchronization')
  }
  return { db, serverUrl, token, assertHeld }
}

/** Lets the till be served in the middle of long work. */
export async function giveTurn(link: Link): Promise<void> {
  await setImmediate()
  link.assertHeld()
}

const MILLISECONDS_A_TURN = 20

/** Hands out the items, and lets the till take its turn between two of them. */
export async function* inTurns<Item>(link: Link, items: Iterable<Item>): AsyncGenerator<Item> {
  let start = performance.now()
  for (const item of items) {
    if (performance.now() - start > MILLISECONDS_A_TURN) {
      await giveTurn(link)
      start = performance.now()
    }
    yield item
  }
}

/** A call as this device, whose answer is left to the caller. */
export async function send(link: Link, path: string, call?: CloudCall): Promise<CloudAnswer> {
  try {
    return await request(link, path, call)
  } finally {
    link.assertHeld()
  }
}

function handleAuthorizationFailure({ db, token }: Link): never {
  // The refusal of a token that has been replaced meanwhile says nothing of the new one.
  if (credential() === token)
    setState(db, {
      auth_paused: 1,
      status: 'needs_attention',
      last_error: 'Device authorization requires repair',
      last_error_code: 'auth_required',
    })
  throw new PassEnded('AUTH_PAUSED')
}

/** What the server says that this desktop lacks. */
export function contractDemand({ body }: CloudAnswer): string {
  const missing = Array.isArray(body.missing_event_types) ? body.missing_event_types.map(asText) : []
  if (missing.length > 0) return `Missing required events: ${missing.join(', ')}`
  return `Branch requires contract revision ${asText(body.required_contract_revision || DOMAIN_CONTRACT_REVISION)}`
}

interface DeviceCall extends CloudCall {
  /** The server's words in a 403 that concern what was sent, and not the device. */
  readonly denials?: readonly string[]
  /** What the owner is told of a 426. Without it that answer is left to the caller. */
  readonly upgrade?: (answer: CloudAnswer) => string
}

/** A call as this device. An answer that settles the device's standing is recorded, and stops every later pass. */
export async function deviceCall(link: Link, path: string, call: DeviceCall = {}): Promise<CloudAnswer> {
  const answer = await send(link, path, call)
  if (answer.status === 401 || (answer.status === 403 && !call.denials?.includes(answer.error)))
    handleAuthorizationFailure(link)
  if (answer.status !== 426 || !call.upgrade) return answer
  setState(link.db, {
    status: 'upgrade_required',
    last_error: call.upgrade(answer),
    last_error_code: 'client_upgrade_required',
    compatibility_state: 'upgrade_required',
  })
  throw new PassEnded('UPGRADE_REQUIRED')
}
