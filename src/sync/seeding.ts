import { randomUUID } from 'node:crypto'
import { type Db, run, tx, value } from '../db/sql.ts'
import { asText } from '../gateway/input.ts'
import { insertOutbox } from '../journal/outbox.ts'
import { seedSteps } from './seedSteps.ts'
import { isShared, sharingLocalV24 } from './sharing.ts'
import { proposeHighWater, setState, syncState } from './state.ts'
import { deviceCall, giveTurn, type Link } from './transport.ts'

const ROWS_AT_ONCE = 20
/** Moving its events ahead and the commit take as long again, and a sale may wait for all of it. */
const MILLISECONDS_A_SLICE = 10
const FIRST_ROW_ID = -(2 ** 40)

const lastRowId = (db: Db, condition = 'true') =>
  value<number | null>(db, `SELECT MAX(rowid) FROM v2_sync_outbox WHERE ${condition}`)

/**
 * Moves what the work queues ahead of all captured events, in its own order: the void of an old sale must not leave
 * before the sale. Seeded events take the row ids up to 0. The last one always has 0 itself, so that SQLite goes on to
 * number captured events from 1 also in an outbox that was empty.
 */
function queueAhead<Result>(db: Db, work: () => Result): Result {
  const top = lastRowId(db) ?? 0
  const result = work()
  const last = lastRowId(db) ?? 0
  if (last === top) return result
  const free = (lastRowId(db, 'rowid < 0') ?? FIRST_ROW_ID) + 1
  run(db, 'UPDATE v2_sync_outbox SET rowid = ? WHERE rowid = 0', free)
  run(db, 'UPDATE v2_sync_outbox SET rowid = rowid - ?1 + ?2 WHERE rowid > ?1 AND rowid < ?3', top, free, last)
  run(db, 'UPDATE v2_sync_outbox SET rowid = 0 WHERE rowid = ?', last)
  return result
}

/** Without a product that may leave, the server would wait for ever for the branch's first event. */
function queueEmptyMarker(db: Db): void {
  if (value(db, 'SELECT 1 FROM products LIMIT 1') && isShared(sharingLocalV24(db), 'inventory')) return
  // It is queued together with the mark of the seeding, so never twice.
  insertOutbox(db, {
    entityId: randomUUID(),
    eventType: 'bootstrap.empty',
    operation: 'POST',
    entityVersion: 1,
    payload: { empty: true },
  })
}

/** The whole seeding, which may be left between any two stretches of rows. The mark comes last. */
function* seeding(db: Db): Generator<void> {
  for (const { table, queue } of seedSteps) {
    const end = table ? (value<number | null>(db, `SELECT MAX(rowid) FROM ${table}`) ?? 0) : 1
    for (let after = 0; after < end; after += ROWS_AT_ONCE) yield queue(db, { after, until: after + ROWS_AT_ONCE })
  }
  queueEmptyMarker(db)
  setState(db, { bootstrap_seeded: 1 })
}

/** Answers whether the seeding is done. */
function seedOneSlice(db: Db, work: Generator<void>): boolean {
  const end = performance.now() + MILLISECONDS_A_SLICE
  return tx(db, () =>
    queueAhead(db, () => {
      while (performance.now() < end) if (work.next().done) return true
      return false
    }),
  )
}

/**
 * Once, where the server asks for it, turns what the business did before it kept a journal into the events that it
 * would have written. Nothing is queued twice, so a seeding that was cut short simply begins again.
 */
export async function seedIfNeeded(link: Link): Promise<void> {
  const { db } = link
  if (syncState(db).bootstrap_seeded) return
  const answer = await deviceCall(link, '/bootstrap', { upgrade: () => 'Branch requires a newer Quillmart contract' })
  if (!answer.ok) throw new Error(`BOOTSTRAP_HTTP_${answer.status}`)
  if (!answer.isJson) throw new Error('BOOTSTRAP_INVALID_ANSWER')
  proposeHighWater(db, asText(answer.body.high_water) || '0')
  if (answer.body.initial_domain_seed !== 'required') return setState(db, { bootstrap_seeded: 1 })
  const work = seeding(db)
  while (!seedOneSlice(db, work)) {
    await giveTurn(link)
    // Left to itself, SQLite would copy the logs of several slices within the commit of one, or of a sale.
    db.exec('PRAGMA wal_checkpoint(PASSIVE)')
    await giveTurn(link)
  }
}
