import { DatabaseSync } from 'node:sqlite'
import { getDb } from '../../src/db/connection.ts'
import type { Outcome, Probe } from './protocol.ts'

const accidents = [TypeError, RangeError, SyntaxError, ReferenceError, URIError]

const isAccident = (error: unknown) =>
  !(error instanceof Error) || accidents.some((kind) => error instanceof kind) || 'errcode' in error || 'errno' in error

/** The driver names a changeset's tables only while applying it. */
function tablesIn(changes: Uint8Array): string[] {
  const tables: string[] = []
  if (changes.length === 0) return tables
  using nowhere = new DatabaseSync(':memory:')
  nowhere.applyChangeset(changes, { filter: (table) => tables.push(table) < 0 })
  return tables
}

/** Runs in the back end's thread. The changes are read before they are undone, so a half-written refusal shows. */
export async function outcomeOf(send: () => Promise<unknown>, probe: Probe): Promise<Outcome> {
  const db = getDb()
  if (probe === 'undo') db.exec('BEGIN')
  const watch = db.createSession()
  try {
    const ending = await send().then(
      () => ({ isAccident: false }),
      (error) => ({ refusal: String(error?.message), isAccident: isAccident(error) }),
    )
    return { ...ending, changedTables: tablesIn(watch.changeset()) }
  } finally {
    watch.close()
    if (db.isTransaction) db.exec('ROLLBACK')
  }
}
