import { mapId } from '../../db/globalIds.ts'
import { all, type Db } from '../../db/sql.ts'
import { type EarlierMove, earlierMoves } from '../../stock/movedBefore.ts'

/** By this note the ledger's line of a dispatch names its tender line. */
export const dispatchNote = (lineId: number) => `Tender line ${lineId}`

/** This device, and who else has changed the tender: on a replacement, the lost one. Each change was queued. */
function authorsOf(db: Db, tenderId: number): ReadonlySet<string | null> {
  const authors = all<{ deviceId: string }>(
    db,
    `SELECT local_device_id AS deviceId FROM mobile_sync_state
     UNION SELECT device_id FROM v2_sync_outbox WHERE entity_id = ? AND event_type = 'tender.snapshot'`,
    mapId(db, 'tender', tenderId),
  )
  return new Set(authors.map(({ deviceId }) => deviceId))
}

/**
 * The moves of a tender whose deliveries a restore has lost. Every desktop numbers its lines and deliveries from 1, and a
 * restored one gives lost numbers again: so only the tender's authors count, and a line only if it is older than its
 * dispatch.
 */
export function movedForTender(db: Db, tenderId: number, productId: number): EarlierMove[] {
  const moves = earlierMoves(db, productId)
  if (moves.length === 0) return moves
  const ofTender = <Row>(columns: string, table: string) =>
    all<Row>(db, `SELECT ${columns} FROM ${table} WHERE tender_id = ?`, tenderId)
  const lines = ofTender<{ id: number; createdAt: string }>('id, created_at AS createdAt', 'tender_lines')
  const deliveries = ofTender<{ number: string | null }>('delivery_number AS number', 'tender_deliveries')
  const isDelivered = (reference: string | null) => deliveries.some(({ number }) => number === reference)

  const claims = moves.filter(({ isClaim, reference }) => isClaim && isDelivered(reference))
  const authors = authorsOf(db, tenderId)
  const dispatches = new Map<string | null, EarlierMove>()
  const lost = moves.filter((move) => {
    const { deviceId, reference, delta } = move
    if (!authors.has(deviceId)) return false
    if (delta < 0) dispatches.set(reference, move)
    // Only a dispatch names the line, and a return belongs to the last one of its number. Without one the delivery is
    // still here, and its return was lost.
    const dispatch = dispatches.get(reference)
    if (!dispatch) return isDelivered(reference)
    return lines.some(({ id, createdAt }) => dispatch.note === dispatchNote(id) && createdAt <= dispatch.createdAt)
  })
  return [...lost, ...claims]
}
