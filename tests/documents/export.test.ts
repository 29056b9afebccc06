/*
 * Checks what the user is told when an export cannot replace its target because another program
 * holds that file. The chosen path, the wait and the rename are all replaced, so the refusal needs
 * neither a dialog nor a real lock and costs no time.
 */
import assert from 'node:assert/strict'
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { test } from 'node:test'
import { exportFile } from '../../src/documents/export.ts'
import type { Request } from '../../src/gateway/operation.ts'
import { installPlatform, type Platform } from '../../src/platform/platform.ts'
import { temporaryFolder } from '../support/folder.ts'

test('an export over a report that is open in a spreadsheet says so', async (t) => {
  const folder = temporaryFolder()
  const chooseSaveFile = async () => join(folder, 'Sales.csv')
  installPlatform({ folders: { documents: folder }, chooseSaveFile } as unknown as Platform)
  t.mock.method(Atomics, 'wait', () => 'timed-out')
  t.mock.method(fs, 'renameSync', () => {
    throw Object.assign(new Error('rename'), { code: 'EBUSY' })
  })
  // Without this, code that imports renameSync by name would keep calling the real one.
  syncBuiltinESMExports()
  const request = { hold: () => () => {} } as unknown as Request
  await assert.rejects(exportFile(request, { fileName: 'Sales.csv', changed: '', build: () => 'Soda,500' }), {
    message: 'Another program is using the file "Sales.csv". Close it and try again.',
  })
})
