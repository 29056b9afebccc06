import { existsSync, mkdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setDb } from './connection.ts'
import { databaseName, removeUnfinished } from './files.ts'
import { registerSqlFunctions } from './functions.ts'
import { checkFoundationCompatibility } from './identity.ts'
import { takeCopiesAtStart, takeCopiesBeforeMigration, takeCopyBeforeQuotationRebuild } from './safetyCopies.ts'
import { type Db, isDamage, isInUse, tx } from './sql.ts'

type Migration = (db: Db) => void

/** What brings a database up to date. The start hands it over, so that this floor knows no subject. */
export interface Chain {
  /** In one transaction. */
  readonly migrations: readonly Migration[]
  /** After that transaction, on the open connection. */
  readonly lateMigrations: readonly Migration[]
}

export const DATABASE_IN_USE = 'Another program is using the business database. Close it and try again.'

let path = ''
let chainOfStart: Chain = { migrations: [], lateMigrations: [] }

/** Empty before start-up. */
export function getDatabasePath(): string {
  return path
}

/** Opens the workspace's database at start-up and keeps it as the application's one connection. */
export function initDatabase(folder: string, chain: Chain): Db {
  mkdirSync(folder, { recursive: true })
  removeUnfinished(folder, databaseName)
  path = join(folder, databaseName)
  chainOfStart = chain
  try {
    const db = openDatabase(path, chain, existsSync(path) ? { before: takeCopiesAtStart } : {})
    setDb(db)
    return db
  } catch (error) {
    throw inOwnersWords(error)
  }
}

/** SQLite's own words tell an owner nothing. What is damaged here is beyond the restore that the window offers. */
export function inOwnersWords(error: unknown): unknown {
  if (isInUse(error)) return new Error(DATABASE_IN_USE, { cause: error })
  if (!isDamage(error)) return error
  const steps = `The business database "${path}" is damaged. Orvanta can start from a backup:

1. Close every window of Orvanta, and copy the folder of this file to another disk.
2. Rename ${databaseName}, and delete ${databaseName}-wal and ${databaseName}-shm.
3. Copy the newest backup of this business there, and name it ${databaseName}. The backups of all businesses lie in "Quillmart Backups", among your documents or in %APPDATA%\\Quillmart.
4. Start Orvanta. The sign-in screen shows whose backup it was, and "Create backup" tells whether it is sound.`
  return new Error(steps, { cause: error })
}

/** Opens a file that is the workspace's database, or is to take its place, as the start opened that. */
export function openAsWorkspace(file: string): Db {
  return openDatabase(file, chainOfStart, { home: path })
}

interface Opening {
  /** The place of the database, where its safety copies stand too; a restore opens the new file elsewhere first. */
  readonly home?: string
  /** Runs on a database that this version understands, before anything of it changes. */
  readonly before?: (db: Db, home: string) => void
}

/** Tells the files apart that stand in one place, one after the other. Windows replaces none that is open. */
const fileAt = (path: string) =>
  process.platform === 'win32' ? undefined : statSync(path, { throwIfNoEntry: false })?.ino

/** Opens, configures and migrates a database file; on any failure nothing stays open. */
export function openDatabase(file: string, chain: Chain, { home = file, before }: Opening = {}): Db {
  const found = fileAt(file)
  const isReplaced = () => found !== undefined && fileAt(file) !== found
  // Also to look at it a writer is needed: only that can undo what a killed process left half written.
  const db = new DatabaseSync(file, { timeout: 5000 })
  try {
    // Triggers compile as soon as a statement on their table is prepared: without its functions even an update that
    // matches no row is refused.
    registerSqlFunctions(db)
    checkFoundationCompatibility(db)
    before?.(db, home)
    takeCopiesBeforeMigration(db, home)
    // The cache is 32 MB: SQLite's own 2 MB don't hold the indexes that a list of debts goes through.
    db.exec(`
      PRAGMA foreign_keys = ON;
      PRAGMA journal_mode = WAL;
      PRAGMA synchronous = FULL;
      PRAGMA wal_autocheckpoint = 2000;
      PRAGMA cache_size = -32768;
      PRAGMA busy_timeout = 5000;`)
    // Until here another window's restore could put a new file in this place. With the old one and the new one's log,
    // SQLite would write a mixture of both.
    if (isReplaced()) throw new Error(DATABASE_IN_USE)
    tx(db, () => {
      for (const migrate of chain.migrations) migrate(db)
    })
    takeCopyBeforeQuotationRebuild(db, home)
    for (const migrate of chain.lateMigrations) migrate(db)
    // What a statement with triggers may have to undo would else go through a temporary file: hundreds of small writes a
    // sale. Only now, since the migrations may sort a long history.
    db.exec('PRAGMA temp_store = MEMORY')
    return db
  } catch (error) {
    db.close()
    throw isReplaced() ? new Error(DATABASE_IN_USE, { cause: error }) : error
  }
}
