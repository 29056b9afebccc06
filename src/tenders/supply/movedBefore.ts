import { mapId } from '../../db/globalIds.ts'
import { all, type Db } from '../../db/sql.ts'
import { sumOf } from '../../shared/sumOf.ts'
import { earlierMoves, type MovedBefore, unclaimed } from '../../stock/movedBefore.ts'

/** By this note the ledger's line of a dispatch names its tender line. */
export const dispatchNote = (lineId: number) => `Tender line ${lineId}`

/** Who has changed a tender: this device and, on a replacement, the lost one. Each change was queued. */
function authorsOf(db: Db, tenderId: number): ReadonlySet<string | null> {
  const changes = all<{ deviceId: string }>(
    db,
    "SELECT DISTINCT device_id AS deviceId FROM v2_sync_outbox WHERE entity_id = ? AND event_type = 'tender.snapshot'",
    mapId(db, 'tender', tenderId),
  )
  return new Set(changes.map(({ deviceId }) => deviceId))
}

/**
 * What a restore has left moved for a tender. Every desktop numbers its lines and deliveries from 1, and a restored one
 * gives lost numbers again: so only the tender's authors count, and a line only if it is older than its dispatch.
 */
export function movedForTender(db: Db, tenderId: number, productId: number): MovedBefore {
  const moves = earlierMoves(db, productId)
  if (moves.length === 0) return unclaimed(moves)
  const ofTender = <Row>(columns: string, table: string) =>
    all<Row>(db, `SELECT ${columns} FROM ${table} WHERE tender_id = ?`, tenderId)
  const lines = ofTender<{ id: number; createdAt: string }>('id, created_at AS createdAt', 'tender_lines')
  const deliveries = ofTender<{ number: string | null }>('delivery_number AS number', 'tender_deliveries')
  const isDelivered = (reference: string | null) => deliveries.some(({ number }) => number === reference)

  const claims = moves.filter(({ deviceId, reference }) => deviceId === null && isDelivered(reference))
  const authors = authorsOf(db, tenderId)
  const lost = Map.groupBy(
    moves.filter(({ deviceId }) => authors.has(deviceId)),
    ({ reference }) => reference,
  )
  const deliveredBefore = [...lost].flatMap(([reference, sameDelivery]) => {
    // Only a dispatch names the line. Without one the delivery is still here, and its return was lost.
    const dispatch = sameDelivery.find(({ delta }) => delta < 0)
    const isOfTender = dispatch
      ? lines.some(({ id, createdAt }) => dispatch.note === dispatchNote(id) && createdAt <= dispatch.createdAt)
      : isDelivered(reference)
    const [first] = sameDelivery
    return first && isOfTender ? [{ ...first, delta: sumOf(sameDelivery, ({ delta }) => delta) }] : []
  })
  return unclaimed([...deliveredBefore, ...claims])
}
