import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { lateMigrations, migrations } from './chain.ts'
import { setDb } from './connection.ts'
import { databaseName, removeUnfinished } from './files.ts'
import { registerSqlFunctions } from './functions.ts'
import { checkFoundationCompatibility } from './identity.ts'
import { takeCopiesAtStart, takeCopiesBeforeMigration, takeCopyBeforeQuotationRebuild } from './safetyCopies.ts'
import { type Db, tx } from './sql.ts'

let path = ''

/** Empty before start-up. */
export function getDatabasePath(): string {
  return path
}

/** Opens the workspace's database at start-up and keeps it as the application's one connection. */
export function initDatabase(folder: string): Db {
  mkdirSync(folder, { recursive: true })
  removeUnfinished(folder, databaseName)
  path = join(folder, databaseName)
  const db = existsSync(path) ? openDatabase(path, { before: takeCopiesAtStart }) : openDatabase(path)
  setDb(db)
  return db
}

interface Opening {
  /** The place of the database, where its safety copies stand too; a restore opens the new file elsewhere first. */
  readonly home?: string
  /** Runs on a database that this version understands, before anything of it changes. */
  readonly before?: (db: Db, home: string) => void
}

/** Opens, configures and migrates a database file; on any failure nothing stays open. */
export function openDatabase(file: string, { home = file, before }: Opening = {}): Db {
  // Also to look at it a writer is needed: only that can undo what a killed process left half written.
  const db = new DatabaseSync(file, { timeout: 5000 })
  try {
    // Triggers compile as soon as a statement on their table is prepared: without its functions even an update that
    // matches no row is refused.
    registerSqlFunctions(db)
    checkFoundationCompatibility(db)
    before?.(db, home)
    takeCopiesBeforeMigration(db, home)
    db.exec(`
      PRAGMA foreign_keys = ON;
      PRAGMA journal_mode = WAL;
      PRAGMA synchronous = FULL;
      PRAGMA wal_autocheckpoint = 2000;
      PRAGMA busy_timeout = 5000;`)
    tx(db, () => {
      for (const migrate of migrations) migrate(db)
    })
    takeCopyBeforeQuotationRebuild(db, home)
    for (const migrate of lateMigrations) migrate(db)
    // What a statement with triggers may have to undo would else go through a temporary file: hundreds of small writes a
    // sale. Only now, since the migrations may sort a long history.
    db.exec('PRAGMA temp_store = MEMORY')
    return db
  } catch (error) {
    db.close()
    throw error
  }
}
