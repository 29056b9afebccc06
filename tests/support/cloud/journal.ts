/*
 * Keeps the journal of events that desktops push to the test server and pull from it. A push tries
 * its events one after another on a copy of the journal, and the real one grows once the whole
 * batch has passed. A pull cuts a range out of the same array and leaves out what does not concern
 * the device. Positions are counted from the array's indexes, so removing or reordering entries
 * would shift the receipts and cursors already given out.
 */
import { type CloudState, type Device, type Json, ok, type Reply, type Route, refusal } from './model.ts'
import { isShared } from './sharing.ts'

const sharedRecords = ['product', 'category', 'subcategory', 'customer', 'supplier', 'unit', 'product_unit_conversion']
const journalTime = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/

/** Of one event, as JSON. */
const MOST_BYTES = 65_536

/**
 * An unknown event gives -1 + 1 = 0, which push reads as false; the first entry gives 1.
 */
const positionOf = (journal: readonly Json[], { event_id }: Json) =>
  journal.findIndex((known) => known.event_id === event_id) + 1

function refusalOf(state: CloudState, device: Device, event: Json, before: readonly Json[]): Reply | undefined {
  const { businessId, dataEpoch } = state.business
  // A replacement sends what the lost device had left.
  const sender = state.recoveries.find(({ lostDeviceId }) => lostDeviceId === event.device_id)?.replacementId
  const scope = [event.business_id, event.branch_id, sender ?? event.device_id, event.data_epoch]
  if (scope.join() !== [businessId, device.branchId, device.id, dataEpoch].join()) return refusal(400, 'scope_mismatch')
  if (!journalTime.test(event.occurred_at) || !journalTime.test(event.recorded_at))
    return refusal(400, 'invalid_timestamp')
  if (!isShared(state, event.event_type)) return refusal(403, 'cloud_sharing_disabled')
  if (state.refusedEvents.has(event.event_id)) return refusal(403, 'financial_actor_lease_expired')
  if (Buffer.byteLength(JSON.stringify(event)) > MOST_BYTES) return refusal(413, 'event_too_large')
  if (!sharedRecords.includes(event.entity_type)) return undefined
  // `before` also holds the events accepted earlier in the same batch, so versions must rise
  // within it too. After version 3 another 3 is refused and 4 passes.
  const last = before.findLast(({ entity_id }) => entity_id === event.entity_id)
  return last && event.entity_version <= last.entity_version ? refusal(409, 'stale_entity_version') : undefined
}

/** All of a batch or nothing. A known event gets its first receipt again. */
function push(state: CloudState, device: Device, events: Json[]): Reply {
  if (events.length > 50) return refusal(400, 'too_many_events')
  const journal = [...state.journal]
  for (const event of events) {
    // A resent event skips the checks, so it still gets its receipt if sharing was switched off in
    // between.
    if (positionOf(journal, event)) continue
    const refused = refusalOf(state, device, event, journal)
    if (refused) return refused
    journal.push(event)
  }
  // With 10 entries before and 13 in the copy, this appends the copy's indexes 10 to 12.
  state.journal.push(...journal.slice(state.journal.length))
  return ok({ receipts: events.map((event) => ({ event_id: event.event_id, position: positionOf(journal, event) })) })
}

/** Of other branches a device learns only the transfers that name its own. */
const concerns = ({ branch_id, entity_type, payload }: Json, { branchId }: Device) =>
  branch_id === branchId ||
  (entity_type === 'stock_transfer' && [payload.source_branch_id, payload.destination_branch_id].includes(branchId))

/** The last position that a device can be given. */
export const highWaterOf = ({ journal }: CloudState, device: Device) =>
  String(journal.findLastIndex((event) => concerns(event, device)) + 1)

function pull({ journal }: CloudState, device: Device, query: URLSearchParams): Reply {
  const after = Number(query.get('after'))
  const limit = Number(query.get('limit'))
  // Numbered before the filter, so an entry keeps its place in the whole journal: after 10, the
  // first one looked at is 11.
  const entries = journal
    .slice(after, Number(query.get('until') ?? journal.length))
    .map((event, index) => ({ position: String(after + index + 1), event }))
    .filter(({ event }) => concerns(event, device))
  return ok({ entries: entries.slice(0, limit), has_more: entries.length > limit })
}

export const journalRoutes = (state: CloudState): Route[] => [
  { at: 'POST /sync/push', token: 'device', answer: ({ device, body }) => push(state, device, body.events) },
  { at: 'GET /sync/pull', token: 'device', answer: ({ device, query }) => pull(state, device, query) },
]
