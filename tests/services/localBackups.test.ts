/*
 * Drives the local backups of a test shop through its service calls and compares the answers with
 * the files on disk. Sales made before and after a copy tell which books are in place after a
 * restore. The damaged, foreign and unreachable cases change the database or the folders directly
 * between calls, so the order of those steps matters. The last test leaves the shop aside and
 * checks the queue that lets readers overlap but gives a restore the file alone.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { withFileAlone, withSecondConnection } from '../../src/db/copy.ts'
import { databaseName } from '../../src/db/files.ts'
import { openShop, password, refuses, type TestShop } from '../support/business.ts'
import { damage } from '../support/damage.ts'

const folderOf = (shop: TestShop) => join(shop.folder, 'Documents', 'Quillmart Backups')
const count = (shop: TestShop, table: string) => shop.sql(`SELECT COUNT(*) AS n FROM ${table}`)[0].n

test('a restore brings back the books of the copy, signs everybody out and keeps what it replaced', async () => {
  const shop = await openShop({ now: new Date('2026-05-04T08:00:00Z') })
  const cashier = await shop.staff('salesperson')
  const rice = await shop.asOwner('products', 'create', { name: 'Rice', sellingPrice: 1000, openingStock: 20 })
  const sell = () => shop.asOwner('sales', 'complete', { items: [{ productId: rice.id, quantity: 1 }] })
  for (let sale = 0; sale < 3; sale++) await sell()
  await refuses(shop.call('backup', 'create', cashier), 'Access denied')
  const { path } = await shop.asOwner('backup', 'create')
  assert.deepEqual(readdirSync(folderOf(shop)), ['Quillmart_Backup_2026-05-04_08-00-00.000.db'])
  // The copy holds three sales and the shop now has five, so the counts further down tell the
  // restored books from the replaced ones.
  await sell()
  await sell()

  const name = basename(path)
  await refuses(shop.asOwner('backup', 'restoreFile', { name, password: 'wrong' }), 'Owner password is incorrect')
  // No file has been chosen on the platform, which counts as canceling and not as an error.
  assert.deepEqual(await shop.asOwner('backup', 'restore', { password }), { canceled: true })
  // Asked for while another copy is being made: the restore waits for it.
  shop.at(new Date('2026-05-04T09:00:00Z'))
  const [, restored] = await Promise.all([
    shop.asOwner('backup', 'create'),
    shop.asOwner('backup', 'restoreFile', { name, password }),
  ])
  assert.equal(restored.restoredFrom, path)
  assert.equal(count(shop, 'sales'), 3)
  // The cashier's token is refused like the owner's: a restore ends the sessions of others too,
  // not just of the one who asked.
  for (const token of [shop.owner, cashier]) await refuses(shop.call('settings', 'get', token), /Session expired/)
  using safety = new DatabaseSync(restored.safetyBackupPath)
  // The safety copy must hold the five sales and also the audit entry of the request, so that
  // entry has to be written before the copy is made. The spread turns the row into an ordinary
  // object, as strict deepEqual also compares prototypes.
  const held = safety.prepare(`SELECT (SELECT COUNT(*) FROM sales) AS sales, entity_id AS name FROM audit_logs
    WHERE action = 'RESTORE_REQUESTED'`)
  assert.deepEqual({ ...held.get() }, { sales: 5, name })
  // The two calls of create account for both files, so the safety copy lies outside this folder.
  assert.equal(readdirSync(folderOf(shop)).length, 2)
  await shop.stop()
})

test('a damaged business sells on, and none of its copies takes the place of a good one', async () => {
  const shop = await openShop()
  const rice = await shop.asOwner('products', 'create', { name: 'Rice', sellingPrice: 1000, openingStock: 500 })
  const sell = () => shop.asOwner('sales', 'complete', { items: [{ productId: rice.id, quantity: 1 }] })
  for (let sale = 0; sale < 110; sale++) await sell()
  const { path } = await shop.asOwner('backup', 'create')
  // One more than are kept.
  for (let old = 0; old < 30; old++) writeFileSync(join(folderOf(shop), `Quillmart_Backup_${old}.db`), 'x')
  const copies = readdirSync(folderOf(shop))
  // Moves what is still in the write-ahead log into the database file and empties the log.
  // Otherwise SQLite could go on reading intact pages from the log, and the damage to the file
  // would not show.
  shop.sql('PRAGMA wal_checkpoint(TRUNCATE)')
  damage(join(shop.folder, databaseName), 'sale_items')

  await sell()
  const wayOut = /is damaged.* copy its data folder .* restore the newest earlier backup/
  await refuses(shop.asOwner('backup', 'create'), wayOut)
  await refuses(shop.asOwner('settings', 'resetBusiness', { password, confirmation: 'RESET BUSINESS' }), wayOut)
  // With the schema damaged as well, the attempt must still end in the same advice to the owner.
  damage(join(shop.folder, databaseName), 'sqlite_schema')
  await refuses(shop.asOwner('backup', 'create'), wayOut, 'not even a copy')
  // With 31 copies lying here, a create that went through would add one and prune others. The
  // unchanged list shows that the refused ones did neither.
  assert.deepEqual(readdirSync(folderOf(shop)), copies)
  // The 110 sales from before the damage and the one made after it.
  assert.equal(count(shop, 'sales'), 111)

  // The restore must work although the present database is damaged, and must still leave a safety
  // copy of it. The login that follows is needed because the restore ended the owner's session.
  const { safetyBackupPath } = await shop.asOwner('backup', 'restoreFile', { name: basename(path), password })
  assert.equal(existsSync(safetyBackupPath), true)
  const { token } = await shop.call('auth', 'login', { username: 'owner', password })
  await shop.call('backup', 'create', token)
  await shop.stop()
})

test('a copy that would put the wrong books here is refused', async () => {
  const [shop, other] = await Promise.all([openShop(), openShop()])
  const restore = (path: string) => {
    shop.platform.chooseFile(path)
    return shop.asOwner('backup', 'restore', { password })
  }
  await refuses(restore((await other.asOwner('backup', 'create')).path), /different Quillmart business/)
  const { path } = await shop.asOwner('backup', 'create')

  // The copy was taken before this change, so it still carries the former epoch and no longer
  // matches the business it came from.
  shop.sql('UPDATE business_identity SET data_epoch = 2')
  shop.sql("UPDATE v2_sync_enrollment SET server_url = 'https://cloud.invalid'")
  await refuses(restore(path), /different Quillmart business, branch, device, or data epoch/)
  // The owner's token still works, so a refused restore signs nobody out.
  assert.ok(await shop.asOwner('settings', 'get'))
  await Promise.all([shop.stop(), other.stop()])
})

test('the folder is listed, searched and pruned, and nothing else in it is touched', async () => {
  const shop = await openShop()
  const folder = folderOf(shop)
  mkdirSync(folder, { recursive: true })
  // All later than the computer's clock, as after that has fallen back.
  const names = Array.from({ length: 22 }, (_, day) => `${day ? 'Quillmart_Backup_' : 'QUILLMART_BACKUP_'}${day}.db`)
  // The two foreign files get the latest times of all, 23 and 24 January. A latest time of 22
  // January in the list therefore shows that they are not counted.
  for (const [day, name] of [...names, 'Quillmart_Backup_1.db.old', 'notes.db'].entries()) {
    writeFileSync(join(folder, name), 'x')
    const time = new Date(Date.UTC(2099, 0, day + 1))
    utimesSync(join(folder, name), time, time)
  }
  const list = (input: object) => shop.asOwner('backup', 'list', input)
  // The search is trimmed and ignores case, so it finds numbers 2, 20 and 21, newest first. Page 0
  // becomes 1 and a page size of 25 becomes 20. The total counts the three matches, but totalBytes
  // covers all 22 files of one byte.
  const { rows, ...figures } = await list({ search: ' BACKUP_2 ', page: 0, pageSize: 25 })
  assert.deepEqual(
    rows.map((row: { name: string }) => row.name),
    [names[21], names[20], names[2]],
  )
  const latestAt = '2099-01-22T00:00:00.000Z'
  assert.deepEqual(figures, { total: 3, page: 1, pageSize: 20, totalBytes: 22, latestAt, retention: 30, folder })
  assert.equal((await list({ page: 3, pageSize: 10 })).rows.length, 2)

  const remove = (name: string) => shop.asOwner('backup', 'delete', { name, password })
  await refuses(remove('notes.db'), 'Invalid backup selection')
  // The folders in front of the name are dropped, so this deletes the copy of that name in the
  // backup folder and reaches nothing outside it.
  await remove(`..\\../${names[21]}`)
  await refuses(remove(`${names[21]}`), 'Backup file no longer exists')

  await refuses(shop.asOwner('backup', 'setRetention', { retention: 5 }), 'Invalid local backup retention')
  // One of the 22 copies has been deleted. A retention of 30 leaves the 21 others, and 15 prunes
  // at once down to numbers 6 to 20.
  for (const [retention, left] of [
    [30, 21],
    [15, 15],
  ]) {
    await shop.asOwner('backup', 'setRetention', { retention })
    assert.equal((await list({})).total, left)
  }
  const { path } = await shop.asOwner('backup', 'create')
  // The new copy makes 16, so number 6 goes. By file time the new copy is the oldest here, yet it
  // must not be the one pruned.
  const kept = [...names.slice(7, 21), basename(path), 'Quillmart_Backup_1.db.old', 'notes.db']
  assert.deepEqual(readdirSync(folder).sort(), kept.sort())
  await shop.stop()
})

test('while the documents are out of reach, copies lie in the data folder, and those of both places are found', async () => {
  const shop = await openShop()
  const documents = join(shop.folder, 'Documents')
  const meanwhile = join(shop.folder, 'Quillmart Backups')
  const away = `${documents} on another drive`
  await shop.asOwner('backup', 'create')
  renameSync(documents, away)
  // A plain file in the place of the folder makes every attempt to create a folder below it fail.
  writeFileSync(documents, 'No folder can be made here')
  // The copy made before the move is out of reach, which gives an empty list and not an error.
  assert.equal((await shop.asOwner('backup', 'list')).total, 0)
  const { path } = await shop.asOwner('backup', 'create')
  assert.equal(dirname(path), meanwhile)
  assert.equal((await shop.asOwner('backup', 'openFolder')).path, meanwhile)

  rmSync(documents)
  renameSync(away, documents)
  const { total, folder } = await shop.asOwner('backup', 'list')
  assert.deepEqual([total, folder], [2, folderOf(shop)])
  // The name alone is enough to find a copy in the fallback folder, even while the documents are
  // back in reach.
  await shop.asOwner('backup', 'restoreFile', { name: basename(path), password })

  renameSync(documents, away)
  writeFileSync(documents, 'No folder can be made here')
  const { token } = await shop.call('auth', 'login', { username: 'owner', password })
  const reset = { password, confirmation: 'RESET BUSINESS' }
  const { backupPath } = await shop.call('settings', 'resetBusiness', token, reset)
  assert.equal(dirname(backupPath), meanwhile)
  await shop.stop()
})

test('a process killed during a copy leaves no backup, and a later copy sweeps what it left', async () => {
  const shop = await openShop()
  const folder = (await shop.asOwner('backup', 'openFolder')).path
  const source = (file: string) => JSON.stringify(new URL(`../../src/${file}`, import.meta.url))
  // The copy is started without waiting for it, and the process kills itself as soon as a file
  // appears in the folder. SIGKILL lets no cleanup run. Date.now is set back after the database is
  // opened, so the copy works with a clock a week behind.
  const killedAWeekAgo = `
    import { readdirSync } from 'node:fs'
    import { chain } from ${source('app/migrations.ts')}
    import { copyDatabaseTo } from ${source('db/copy.ts')}
    import { initDatabase } from ${source('db/open.ts')}
    initDatabase(process.argv[1], chain)
    const weekAgo = Date.now() - 7 * 24 * 3600 * 1000
    Date.now = () => weekAgo
    copyDatabaseTo(process.argv[2])
    while (readdirSync(${JSON.stringify(folder)}).length === 0) await new Promise(setImmediate)
    process.kill(process.pid, 'SIGKILL')`
  const target = join(folder, 'Quillmart_Backup_killed.db')
  spawnSync(process.execPath, ['--input-type=module', '-e', killedAWeekAgo, join(shop.folder, 'other'), target])
  // Something was left behind but not under the target name, so an unfinished copy cannot pass for
  // a backup.
  assert.notDeepEqual(readdirSync(folder), [])
  assert.equal(existsSync(target), false)
  assert.equal((await shop.asOwner('backup', 'list')).total, 0)
  const { path } = await shop.asOwner('backup', 'create')
  assert.deepEqual(readdirSync(folder), [basename(path)])
  await shop.stop()
})

test('readers run side by side, a restore after them, and later readers after the restore', async () => {
  // The first reader stays open until its promise is settled. The restore fails on purpose after
  // noting its turn, and the last reader must run all the same. allSettled takes in both
  // rejections.
  const order: string[] = []
  const copy = Promise.withResolvers<void>()
  const all = Promise.allSettled([
    withSecondConnection(() => copy.promise),
    withSecondConnection(() => order.push('report')),
    withFileAlone(() => assert.fail(String(order.push('restore')))),
    withSecondConnection(() => order.push('later report')),
  ])
  await setImmediate()
  // The second reader ran beside the open first one, while the restore waits and holds back the
  // reader that came after it.
  assert.deepEqual(order, ['report'])
  // The first reader ends with an error, which must free the queue just as a success would.
  copy.reject(new Error('The disk is full'))
  await all
  assert.deepEqual(order, ['report', 'restore', 'later report'])
})
