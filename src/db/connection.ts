import type { Db } from './sql.ts'

/** The one open connection; only a restore replaces it. */
let current: Db | undefined

export function getDb(): Db {
  if (!current) throw new Error('Database is not initialized')
  return current
}

export function setDb(db: Db | undefined): void {
  current = db
}
