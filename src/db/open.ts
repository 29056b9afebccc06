import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { lateMigrations, migrations } from './chain.ts'
import { setDb } from './connection.ts'
import { registerSqlFunctions } from './functions.ts'
import { checkFoundationCompatibility } from './identity.ts'
import { takeCopiesBeforeMigration, takeCopiesBeforeOpening, takeCopyBeforeQuotationRebuild } from './safetyCopies.ts'
import { type Db, tx } from './sql.ts'

export const databaseName = 'quillmart.db'

let path = ''

/** Empty before start-up. */
export function getDatabasePath(): string {
  return path
}

/** Opens the workspace's database at start-up and keeps it as the application's one connection. */
export function initDatabase(folder: string): Db {
  mkdirSync(folder, { recursive: true })
  path = join(folder, databaseName)
  if (existsSync(path)) {
    const probe = new DatabaseSync(path, { readOnly: true })
    try {
      checkFoundationCompatibility(probe)
    } finally {
      probe.close()
    }
    const source = new DatabaseSync(path, { timeout: 5000 })
    try {
      takeCopiesBeforeOpening(source, path)
    } finally {
      source.close()
    }
  }
  const db = openDatabase(path)
  setDb(db)
  return db
}

/** Opens, configures and migrates a database file; on any failure nothing stays open. */
export function openDatabase(file: string): Db {
  const db = new DatabaseSync(file, { timeout: 5000 })
  try {
    // Triggers compile as soon as a statement on their table is prepared: without its functions even an update that
    // matches no row is refused.
    registerSqlFunctions(db)
    checkFoundationCompatibility(db)
    takeCopiesBeforeMigration(db, file)
    db.exec(`
      PRAGMA foreign_keys = ON;
      PRAGMA journal_mode = WAL;
      PRAGMA synchronous = FULL;
      PRAGMA busy_timeout = 5000;`)
    tx(db, () => {
      for (const migrate of migrations) migrate(db)
    })
    takeCopyBeforeQuotationRebuild(db, file)
    for (const migrate of lateMigrations) migrate(db)
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

/** Removes what an earlier file of this name left beside it: a foreign log would be played into the new file. */
export function removeJournals(file: string): void {
  for (const suffix of ['-wal', '-shm', '-journal']) rmSync(file + suffix, { force: true })
}
