import { type Db, isDiskFailure, tx, value } from '../db/sql.ts'
import { asText, isRecord } from '../gateway/input.ts'
import { passes } from '../journal/copies.ts'
import type { SyncEventEnvelope, SyncEventType } from '../journal/events.ts'
import { masterVersion } from '../journal/masterVersions.ts'
import { applyOrAgree } from './conflicts.ts'
import { applyEntry, type Entry, type InboxFailure, inboxRow, isOwnEvent, passedOver, passOver } from './inbox.ts'
import { pushRank } from './queue.ts'
import { type SyncErrorCode, type SyncState, setCursor, setState, syncCursor, unblocked } from './state.ts'
import { contractDemand, deviceCall, inTurns, type Link } from './transport.ts'

const PAGE = 100

function entryOf(given: unknown): Entry {
  const { position, event } = isRecord(given) ? given : ({} as Record<string, unknown>)
  if (!/^\d+$/.test(asText(position)) || !isRecord(event) || typeof event.event_id !== 'string')
    throw new Error('PULL_INVALID_ENTRY')
  // What else an event lacks, applying it tells.
  return { position: asText(position), event: event as unknown as SyncEventEnvelope }
}

async function fetchPage(link: Link, after: string, until: string | null = null) {
  const query = new URLSearchParams({ after, limit: String(PAGE), ...(until !== null && { until }) })
  const answer = await deviceCall(link, `/sync/pull?${query}`, { upgrade: contractDemand })
  if (!answer.ok) throw new Error(`PULL_HTTP_${answer.status}_${answer.error}`)
  const { entries, has_more } = answer.body
  return { entries: Array.isArray(entries) ? entries.map(entryOf) : [], hasMore: has_more === true }
}

/** A page may repeat earlier entries: they never take a position back. */
const later = (one: string, other: string) => (BigInt(other) > BigInt(one) ? other : one)

/** The rest of the journal after a position. The cursor stays. */
export async function* entriesAfter(link: Link, start: string): AsyncGenerator<Entry> {
  let position = start
  for (let goesOn = true; goesOn; ) {
    const after = position
    const page = await fetchPage(link, after)
    for await (const entry of inTurns(link, page.entries)) {
      yield entry
      position = later(position, entry.position)
    }
    goesOn = page.hasMore && position !== after
  }
}

function isKnownHere(db: Db, event: SyncEventEnvelope): boolean {
  return (
    inboxRow(db, event) !== undefined ||
    isOwnEvent(db, event) ||
    masterVersion(db, event.entity_type, event.entity_id) !== undefined ||
    value(db, 'SELECT 1 FROM sync_entity_map WHERE global_id = ?', event.entity_id) !== undefined
  )
}

/** Answers whether it was applied. One that fails is met again in its order. */
function applyEarly(db: Db, entry: Entry): boolean {
  // Nothing waits for a conversion, and of two that share a row the later must be written last.
  if (entry.event.entity_type === 'product_unit_conversion') return false
  try {
    if (isKnownHere(db, entry.event)) return false
    applyEntry(db, entry)
    return true
  } catch (error) {
    if (isDiskFailure(error)) throw error
    return false
  }
}

interface Reading {
  readonly eventId: string
  /** How far it came, so that a long wait doesn't download the journal every five seconds. */
  position: string
  /** What it applied may let it apply more the next time. */
  foundSomething: boolean
}

const lastReading = new WeakMap<Db, Reading>()

/**
 * What an event waits for may stand behind it: sales that were shared before the inventory are ahead of their products.
 * Takes from the rest of the journal what is new here and would have left before it. The cursor stays.
 */
async function readAhead(link: Link, { event, position }: Entry): Promise<void> {
  const { db } = link
  const last = lastReading.get(db)
  const goesOn = last?.eventId === event.event_id && !last.foundSomething
  const reading = goesOn ? last : { eventId: event.event_id, position, foundSomething: false }
  lastReading.set(db, reading)
  for await (const entry of entriesAfter(link, reading.position)) {
    const leftBefore = pushRank(entry.event.entity_type) < pushRank(event.entity_type)
    if (leftBefore && applyEarly(db, entry)) reading.foundSomething = true
    reading.position = later(reading.position, entry.position)
  }
}

/**
 * What may be missing for good, with the event that would bring it: the server has refused it, or the owner shares only
 * what builds on it.
 */
const broughtBy: Readonly<Record<string, SyncEventType>> = {
  MISSING_SALE: 'sale.posted',
  MISSING_SALE_ITEM: 'sale.posted',
  MISSING_PAYABLE_PAYMENT: 'payable.payment_posted',
  MISSING_EXPENSE: 'expense.posted',
  MISSING_STOCK_RECEIPT: 'inventory.received',
  MISSING_STOCK_RECEIPT_ITEM: 'inventory.received',
}

const broughtWith = (entries: readonly Entry[]) =>
  Object.keys(broughtBy).filter((missing) => entries.some(({ event }) => event.event_type === broughtBy[missing]))

async function applyOrFetchAhead(link: Link, entry: Entry): Promise<InboxFailure | undefined> {
  const { db } = link
  const mayNeverCome = ({ reason }: InboxFailure) => Object.hasOwn(broughtBy, reason)
  // One reading in vain does for all that stand before its end: a new computer may meet hundreds.
  const waitsInVain = (failure: InboxFailure) =>
    mayNeverCome(failure) && BigInt(lastReading.get(db)?.position ?? 0) >= BigInt(entry.position)
  let failure = applyOrAgree(db, entry)
  if (failure?.retryable && (failure.again || mayNeverCome(failure)) && !waitsInVain(failure)) {
    await readAhead(link, entry)
    failure = applyOrAgree(db, entry)
  }
  if (!failure || !waitsInVain(failure)) return failure
  passOver(db, entry)
  return undefined
}

const standstills: Partial<Record<SyncErrorCode, Partial<SyncState>>> = {
  missing_dependency: { status: 'waiting_dependency', compatibility_state: 'compatible' },
  client_upgrade_required: { status: 'upgrade_required', compatibility_state: 'upgrade_required' },
}

function blockedAt({ position, event }: Entry, { errorCode, reason }: InboxFailure): Partial<SyncState> {
  return {
    ...(standstills[errorCode] ?? { status: 'needs_attention', compatibility_state: 'blocked' }),
    last_error: reason,
    last_error_code: errorCode,
    blocked_event_position: position,
    blocked_event_type: asText(event.event_type),
  }
}

/** Applies the journal from the cursor on, and stops before the first event that fails. Answers whether one did. */
export async function pullRemote(link: Link): Promise<boolean> {
  const { db } = link
  for (;;) {
    const { cursor: after, bootstrap_high_water: until } = syncCursor(db)
    const { entries, hasMore } = await fetchPage(link, after, until)
    let cursor = after
    let block: Partial<SyncState> | undefined
    for await (const entry of inTurns(link, entries)) {
      const failure = await applyOrFetchAhead(link, entry)
      block = failure && blockedAt(entry, failure)
      if (block) break
      cursor = later(cursor, entry.position)
    }
    // What they were waiting for may have come with this page.
    const waiting = passedOver(db, broughtWith(entries))
    for await (const entry of inTurns(link, waiting)) passes(() => applyEntry(db, entry))
    tx(db, () => {
      setCursor(db, { cursor, bootstrap_high_water: block || hasMore ? until : null })
      setState(db, block ?? unblocked)
    })
    if (block) return true
    if (!hasMore || cursor === after) return false
  }
}
