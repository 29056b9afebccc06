/*
 * Adds a row while a database copy is under way, then restores that copy to see what it caught.
 * The faked clock does the interfering, since the copy itself reads it. The business must end up
 * with both rows, the copy with the first alone.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import { chain } from '../../src/app/migrations.ts'
import { LONG_READING } from '../../src/db/checkpoints.ts'
import { getDb } from '../../src/db/connection.ts'
import { copyDatabaseTo } from '../../src/db/copy.ts'
import { initDatabase } from '../../src/db/open.ts'
import { restoreDatabaseFromBackup } from '../../src/db/restore.ts'
import { run, value } from '../../src/db/sql.ts'
import { temporaryFolder } from '../support/folder.ts'

test('a long copy shows the moment of its start, and its helper thread has let go of the file when it ends', async (t) => {
  const folder = temporaryFolder()
  const db = initDatabase(folder, chain)
  const categories = () => value(getDb(), "SELECT group_concat(name, ' ' ORDER BY id) FROM categories")
  run(db, "INSERT INTO categories (name) VALUES ('Before')")
  const logged = t.mock.method(console, 'error')
  // The copy reads the time at its start and at its end. In between the shop works, and the copy takes long.
  let time = 0
  t.mock.method(performance, 'now', () => {
    // Time is 0 on the first reading alone, so the row goes in once. Each reading adds twice
    // LONG_READING, which makes the copy look long without any waiting.
    if (time === 0) run(db, "INSERT INTO categories (name) VALUES ('Meanwhile')")
    time += 2 * LONG_READING
    return time
  })
  const file = join(folder, 'copy.db')
  await copyDatabaseTo(file)
  assert.deepEqual([categories(), logged.mock.callCount()], ['Before Meanwhile', 0])

  restoreDatabaseFromBackup(file)
  assert.equal(categories(), 'Before')
  getDb().close()
})
