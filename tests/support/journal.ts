import { join } from 'node:path'
import { after } from 'node:test'
import { chain } from '../../src/app/migrations.ts'
import { setClock } from '../../src/db/clock.ts'
import { openDatabase } from '../../src/db/open.ts'
import { all, type Db } from '../../src/db/sql.ts'
import { addPeople } from './database.ts'
import { temporaryFolder } from './folder.ts'

/** The journal's clock stands here; the rows of the tests are written at other times. */
export const clock = new Date('2026-03-01T08:15:30.125Z')

/** A migrated database with an owner (user 1) and a salesperson (user 2), and a way to open it again. */
export function journalDatabase(): { db: Db; reopen(): Db } {
  setClock(clock)
  const file = join(temporaryFolder(), 'quillmart.db')
  let db = openDatabase(file, chain)
  after(() => db.close())
  addPeople(db)
  return {
    db,
    reopen() {
      db.close()
      db = openDatabase(file, chain)
      return db
    },
  }
}

export interface JournalEvent {
  readonly event: string
  readonly entity: string
  readonly actor: string | null
  readonly payload: Record<string, unknown>
  readonly [column: string]: unknown
}

/** The events since an earlier one, each global id read as the row it stands for: "product:1". */
function events(db: Db, after = 0): JournalEvent[] {
  const names = new Map(
    all<{ id: string; name: string }>(
      db,
      "SELECT global_id AS id, entity_type || ':' || local_id AS name FROM sync_entity_map",
    ).map(({ id, name }) => [id, name]),
  )
  const read = (text: string) => text.replace(/[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}/g, (id) => names.get(id) ?? id)
  return all<Record<string, string>>(db, 'SELECT * FROM v2_sync_outbox WHERE rowid > ? ORDER BY rowid', after).map(
    ({ payload_json = '', event_type = '', entity_id = '', actor_id, ...rest }) => ({
      ...rest,
      event: event_type,
      entity: read(entity_id),
      actor: actor_id ? read(actor_id) : null,
      payload: JSON.parse(read(payload_json)),
    }),
  )
}

/** What a piece of work adds to the journal. */
export function told(db: Db, work: () => unknown): JournalEvent[] {
  const [last] = all<{ id: number }>(db, 'SELECT ifnull(MAX(rowid), 0) AS id FROM v2_sync_outbox')
  work()
  return events(db, last?.id)
}
