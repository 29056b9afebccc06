import { getDb } from './connection.ts'
import { installationIdentity } from './identity.ts'
import type { Db } from './sql.ts'

/**
 * Call before a wait, and ask the answer after it: is this still the open database, with the same identity? After a
 * restore or a reset it is not, and what was begun before must write nothing.
 */
export function holdDatabase(db: Db = getDb()): () => boolean {
  const identity = () => JSON.stringify(installationIdentity(db))
  const held = identity()
  return () => db.isOpen && getDb() === db && identity() === held
}
