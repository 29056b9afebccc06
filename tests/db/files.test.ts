/*
 * Checks how a file is written whole, how temporary names differ and how a share is addressed.
 * Renames fail in a chosen order through a faked fs, and the clock stands still. No other program,
 * real delay or network share is needed.
 */
import assert from 'node:assert/strict'
import fs, { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { sqliteAddress, temporaryName, writeWhole } from '../../src/db/files.ts'
import { temporaryFolder } from '../support/folder.ts'

test('a file that another program holds is waited for, then named, and never half replaced', (t) => {
  const folder = temporaryFolder()
  const file = join(folder, 'Sales.xlsx')
  const { renameSync } = fs
  let refusals: string[] = []
  // Returns at once, so waiting between attempts costs no time.
  t.mock.method(Atomics, 'wait', () => 'timed-out')
  t.mock.method(fs, 'renameSync', (source: string, target: string) => {
    const code = refusals.shift()
    if (code) throw Object.assign(new Error(code), { code })
    renameSync(source, target)
  })
  // Modules that import renameSync by name see the fake only after this call.
  syncBuiltinESMExports()
  const write = (text: string, codes: string[]) => {
    refusals = codes
    writeWhole(file, (temporary) => writeFileSync(temporary, text))
  }
  write('first', ['EPERM', 'EBUSY', 'EACCES'])
  assert.throws(() => write('second', Array(1000).fill('EPERM')), {
    message: 'Another program is using the file "Sales.xlsx". Close it and try again.',
  })
  // With a retry the queue would be empty and the rename would succeed, so the throw shows that
  // this error is passed on at once.
  assert.throws(() => write('third', ['ENOSPC']), { code: 'ENOSPC' })
  assert.deepEqual([readdirSync(folder), readFileSync(file, 'utf8')], [['Sales.xlsx'], 'first'])
})

test('two copies that begin in the same millisecond do not write into one file', (t) => {
  t.mock.timers.enable({ apis: ['Date'] })
  assert.notEqual(temporaryName('backup.db'), temporaryName('backup.db'))
})

test('a file on a network share has an address that SQLite takes', () => {
  // This address has office as its host. SQLite takes only an empty host or localhost, so the name
  // has to move into the path.
  const share = pathToFileURL('\\\\office\\back ups\\x.db', { windows: true })
  assert.equal(sqliteAddress(share).href, 'file:////office/back%20ups/x.db')
  // In memory, so that only the address is judged.
  new DatabaseSync(new URL('?mode=memory', sqliteAddress(share))).close()
})
