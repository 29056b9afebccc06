/*
 * Puts restores and starts through interrupted writes, a full disk, rival connections and unusable
 * backups, and checks which rows the business holds afterwards. The tests share one folder and the
 * one current connection behind getDb, so they depend on running one after another. All but the
 * last open a business in a subfolder of their own, and each ends by closing the connection and
 * clearing it with setDb. Backups from the helper land in the shared folder. Rows added before or
 * after a backup tell which file is live.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import fs, { copyFileSync, existsSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { chain } from '../../src/app/migrations.ts'
import { getDb, setDb } from '../../src/db/connection.ts'
import { registerSqlFunctions } from '../../src/db/functions.ts'
import { installationIdentity } from '../../src/db/identity.ts'
import { initDatabase, openDatabase } from '../../src/db/open.ts'
import { restoreDatabaseFromBackup } from '../../src/db/restore.ts'
import { run, value } from '../../src/db/sql.ts'
import { temporaryFolder } from '../support/folder.ts'

const folder = temporaryFolder()
const path = join(folder, 'quillmart.db')
const categories = () => value(getDb(), "SELECT group_concat(name, ' ' ORDER BY id) FROM categories")
const isSound = () => assert.equal(value(getDb(), 'PRAGMA integrity_check'), 'ok')

function backup(name: string): string {
  const file = join(folder, name)
  // Copies whatever business is open at this moment, including rows still in its write-ahead log.
  // VACUUM INTO refuses a target that already has content, so a name can be used only once in the
  // shared folder.
  run(getDb(), 'VACUUM INTO ?', file)
  return file
}

/** The files as a killed process leaves them in the middle of a large change: half of it is written. */
function killedHalfway(source: string, target: string): void {
  const db = new DatabaseSync(source)
  registerSqlFunctions(db)
  // A rollback journal is a file that can be copied along, which is why the mode is DELETE. The
  // filler comes to about 2000 x 400 = 800,000 characters, far more than five cached pages hold,
  // so SQLite has to write changed pages into the main file before any commit.
  db.exec(`PRAGMA journal_mode = DELETE; PRAGMA cache_size = 5; BEGIN; UPDATE categories SET name = 'Half';
    CREATE TABLE filler AS WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n LIMIT 2000)
      SELECT hex(randomblob(200)) FROM n`)
  // The copies must be taken while the transaction is open. The main file then holds part of the
  // change, and the journal beside it holds the old pages that undo it.
  for (const suffix of ['', '-journal']) copyFileSync(source + suffix, target + suffix)
  // Leaves the source as it was, so the same file can serve for a second half-written copy.
  db.exec('ROLLBACK')
  db.close()
}

test('what a killed process left half written is undone, in the business and in a backup', () => {
  const shop = join(folder, 'killed')
  const db = initDatabase(shop, chain)
  run(db, "INSERT INTO categories (name) VALUES ('Whole')")
  const source = backup('source.db')
  db.close()
  // Clears the closed database and its side files, so that only the two copies stand here. With
  // force, a side file that is already gone is no error.
  for (const suffix of ['', '-wal', '-shm']) rmSync(join(shop, `quillmart.db${suffix}`), { force: true })
  killedHalfway(source, join(shop, 'quillmart.db'))
  initDatabase(shop, chain)
  assert.equal(categories(), 'Whole')

  const chosen = join(folder, 'half.db')
  killedHalfway(source, chosen)
  // With the live table empty, 'Whole' can only come out of the backup.
  run(getDb(), 'DELETE FROM categories')
  restoreDatabaseFromBackup(chosen)
  assert.equal(categories(), 'Whole')
  isSound()
  // Undoing the change in the chosen file itself would have removed its journal. That it still
  // stands shows the user's backup was left alone.
  assert.equal(existsSync(`${chosen}-journal`), true)
  getDb().close()
  setDb(undefined)
})

test('a restore that runs out of room after its safety copy gives the room back and keeps the business open', () => {
  const shop = join(folder, 'full')
  const extraFiles = () => readdirSync(shop).filter((name) => /restoring|before-restore/.test(name))
  // Passes on the first open, when the folder has no extra file yet. During the restore the safety
  // copy exists, so the same migration throws there as a full disk would.
  const needsRoom = () => {
    if (extraFiles().length > 0) throw new Error('database or disk is full')
  }
  initDatabase(shop, { ...chain, migrations: [needsRoom, ...chain.migrations] })
  const file = backup('roomy.db')
  run(getDb(), "INSERT INTO categories (name) VALUES ('Kept')")
  assert.throws(() => restoreDatabaseFromBackup(file), { message: 'database or disk is full' })
  // 'Kept' was added after the backup, so finding it shows that the business still runs on its own
  // file.
  assert.deepEqual([categories(), extraFiles()], ['Kept', []])
  getDb().close()
  setDb(undefined)
})

// Windows itself replaces no open file.
const skip = process.platform === 'win32'
test('a second start during a restore sells nothing into the file that goes', { skip }, (t) => {
  const shop = join(folder, 'second')
  const file = join(shop, 'quillmart.db')
  initDatabase(shop, chain)
  const chosen = backup('chosen.db')
  const started: DatabaseSync[] = []
  const sell = (db: DatabaseSync) => db.exec("PRAGMA journal_mode = WAL; INSERT INTO categories (name) VALUES ('Sold')")
  const steps = ['copyFileSync', 'linkSync', 'renameSync'] as const
  for (const step of steps) {
    const original = fs[step] as (...args: unknown[]) => unknown
    t.mock.method(fs, step, (...args: unknown[]) => {
      // Only calls that name the live file itself, as source or target, are of interest. The rival
      // opens just before such a step and tries to write. Its timeout of 0 makes a lock fail at
      // once instead of being waited for.
      if (args.includes(file)) {
        const second = new DatabaseSync(file, { timeout: 0 })
        registerSqlFunctions(second)
        assert.throws(() => sell(second), { message: 'database is locked' }, step)
        // Stays open across the replacement, so that it still points at the old file afterwards.
        started.push(second)
      }
      return original(...args)
    })
  }
  syncBuiltinESMExports()
  const { safetyBackupPath } = restoreDatabaseFromBackup(chosen)
  t.mock.restoreAll()
  // Named imports keep the fakes after restoreAll until they are synced again.
  syncBuiltinESMExports()
  // Without this the loop below could pass with nothing to check, if the restore took none of the
  // three steps on the live file.
  assert.notEqual(started.length, 0)
  for (const second of started) {
    // The lock is gone by now, but the connection belongs to the file that was replaced. The write
    // has to fail, or the sale would be lost with that file.
    assert.throws(() => sell(second), { message: /readonly/ })
    second.close()
  }
  assert.equal(existsSync(safetyBackupPath), true)
  getDb().close()
  setDb(undefined)
})

test('a start is also locked out where the disk gives a file no second name', { skip }, (t) => {
  const shop = join(folder, 'copied')
  const file = join(shop, 'quillmart.db')
  initDatabase(shop, chain)
  const chosen = backup('copied.db')
  // With -e, the first argument after the script is process.argv[1], here the database path.
  const start = "new (require('node:sqlite').DatabaseSync)(process.argv[1]).exec('PRAGMA journal_mode = WAL')"
  const move = fs.renameSync
  // Makes the restore do without a hard link.
  t.mock.method(fs, 'linkSync', () => {
    throw new Error('not supported')
  })
  t.mock.method(fs, 'renameSync', (from: string, to: string) => {
    // This is the last moment before the new file takes the live name. The start runs in a process
    // of its own because SQLite's file locks on Unix belong to a process, so a lock lost in this
    // one would only show from outside.
    if (to === file) assert.match(spawnSync(process.execPath, ['-e', start, file]).stderr.toString(), /is locked/)
    move(from, to)
  })
  syncBuiltinESMExports()
  restoreDatabaseFromBackup(chosen)
  t.mock.restoreAll()
  syncBuiltinESMExports()
  getDb().close()
  setDb(undefined)
})

test('a restore that somebody holds up on Windows keeps the business open', (t) => {
  const shop = join(folder, 'held')
  initDatabase(shop, chain)
  const chosen = backup('held.db')
  const refuse = (message: string) => {
    throw new Error(message)
  }
  t.mock.property(process, 'platform', 'win32')
  t.mock.method(fs, 'renameSync', () => refuse('busy'))
  // Whoever has opened the file holds its second name too, and a virus scanner looks at the new one.
  const remove = fs.rmSync
  t.mock.method(fs, 'rmSync', (path: string) =>
    /before-restore|restoring/.test(path) ? refuse('EBUSY: unlink') : remove(path, { force: true }),
  )
  syncBuiltinESMExports()
  // The rename's error must come through, not the 'EBUSY: unlink' of the clearing up that fails
  // after it.
  assert.throws(() => restoreDatabaseFromBackup(chosen), { message: 'busy' })
  t.mock.restoreAll()
  syncBuiltinESMExports()
  run(getDb(), "INSERT INTO categories (name) VALUES ('Sold')")
  getDb().close()
  setDb(undefined)
})

test('a start whose file is replaced before it holds it writes nothing into the new one', { skip }, () => {
  const shop = join(folder, 'replaced')
  const file = join(shop, 'quillmart.db')
  initDatabase(shop, chain)
  const restored = backup('restored.db')
  // Leaving WAL mode before closing means that no log of the old file lies beside the one that
  // takes its place.
  getDb().exec('PRAGMA journal_mode = DELETE')
  getDb().close()
  // Plays a restore and another start that both get in before openDatabase holds the file. That
  // other start stays open, so getDb belongs to it from here on.
  const before = () => {
    renameSync(restored, file)
    run(initDatabase(shop, chain), "INSERT INTO categories (name) VALUES ('New')")
  }
  assert.throws(() => openDatabase(file, chain, { before }), { message: /^Another program is using/ })
  assert.equal(categories(), 'New')
  isSound()
  getDb().close()
  setDb(undefined)
})

test('a restore brings the backup back and keeps the business open whatever happens', () => {
  initDatabase(folder, chain)
  const identity = installationIdentity(getDb())
  run(getDb(), "INSERT INTO categories (name) VALUES ('Old')")
  const good = backup('good.db')

  // Rows that stand only in the backup's own write-ahead log belong to it.
  const writer = new DatabaseSync(good)
  registerSqlFunctions(writer)
  // The writer has to stay open until the restore is over. Closing the last connection would move
  // the logged row into good.db itself, and the test would no longer depend on the log.
  writer.exec("PRAGMA journal_mode = WAL; INSERT INTO categories (name) VALUES ('Logged')")
  run(getDb(), "INSERT INTO categories (name) VALUES ('New')")

  const before = getDb()
  const { safetyBackupPath } = restoreDatabaseFromBackup(good, identity)
  writer.close()
  assert.notEqual(getDb(), before)
  assert.equal(categories(), 'Old Logged')
  isSound()
  const safety = new DatabaseSync(safetyBackupPath, { readOnly: true })
  // The safety copy holds the state just before the restore, 'Old' and 'New', while 'Logged' was
  // only in the backup.
  assert.equal(value(safety, 'SELECT COUNT(*) FROM categories'), 2)
  safety.close()

  const broken = backup('broken.db')
  const damaged = new DatabaseSync(broken)
  damaged.exec('DROP TABLE audit_logs')
  damaged.close()
  const foreign = backup('foreign.db')
  const other = new DatabaseSync(foreign)
  // The trigger refuses a changed store_id, so it has to go before the id can be altered.
  other.exec("DROP TRIGGER v2_business_identity_immutable; UPDATE business_identity SET store_id = 'elsewhere'")
  other.close()
  const newer = backup('newer.db')
  const future = new DatabaseSync(newer)
  future.exec('UPDATE v2_foundation SET contract_version = 2')
  future.close()
  const text = join(folder, 'text.db')
  writeFileSync(text, 'This is no database. '.repeat(400))
  // Passes every check and fails only when it is opened, after the live file was replaced.
  const trap = backup('trap.db')
  const trapped = new DatabaseSync(trap)
  trapped.exec(`UPDATE v2_foundation SET device_id = device_id;
    DROP TRIGGER v2_metadata_identity_immutable; UPDATE v2_foundation SET device_id = 'another'`)
  trapped.close()

  const refusals: [string, RegExp][] = [
    [broken, /^Selected file is not a valid Quillmart backup$/],
    [text, /^Selected file is not a valid Quillmart backup$/],
    [foreign, /^This backup belongs to a different Quillmart business/],
    [newer, /^Unsupported or newer Quillmart foundation/],
    [trap, /^Foundation identity mismatch; restore an intact backup$/],
  ]
  for (const [file, message] of refusals) {
    assert.throws(() => restoreDatabaseFromBackup(file, identity), { message })
    // For the trap this also shows that the live file was put back after it had been replaced.
    assert.equal(categories(), 'Old Logged', file)
    isSound()
  }

  // Another program holds the file: no backup is looked at, nothing is touched, and the connection stays as it was.
  const neighbour = new DatabaseSync(path)
  // BEGIN alone takes no lock. The SELECT takes a read lock, which lasts until the neighbour
  // closes because the transaction stays open.
  neighbour.exec('BEGIN; SELECT * FROM categories')
  const standing = getDb()
  const copies = () => readdirSync(folder).filter((name) => name.includes('before-restore')).length
  const copiesBefore = copies()
  // The text file would be refused as an invalid backup if it were read, so this message shows
  // that the lock is tested first.
  assert.throws(() => restoreDatabaseFromBackup(text, identity), { message: /^Another program is using/ })
  neighbour.close()
  assert.equal(getDb(), standing)
  assert.equal(copies(), copiesBefore)
  run(getDb(), "INSERT INTO categories (name) VALUES ('Still open')")
  // The write above went to a log, so the refused restore left the business in WAL mode.
  assert.equal(existsSync(`${path}-wal`), true)
  assert.deepEqual(
    readdirSync(folder).filter((name) => name.includes('.tmp-')),
    [],
  )
  getDb().close()
  setDb(undefined)
})
