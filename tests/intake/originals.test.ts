/*
 * Checks an uploaded original in two stages: its claimed name, size, hash and type are tested
 * against its content, and that content is then stored and read back. The second test works on one
 * stored file and damages it step by step, so its order matters: each step starts from what the
 * one before left.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync, renameSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { chain } from '../../src/app/migrations.ts'
import { openDatabase } from '../../src/db/open.ts'
import { readVerifiedOriginalBlobV24, writeVerifiedOriginalBlobV24 } from '../../src/intake/originals.ts'
import { original } from '../../src/intake/upload.ts'
import { temporaryFolder } from '../support/folder.ts'
import { upload } from '../support/intake.ts'

const list = upload('list.txt', 'Paper')

test('nothing that the page says of a file is believed', () => {
  // The two markers take 10 bytes, so the content is exactly as long as asked: 5,242,880 bytes,
  // which is 5 MiB, pass, and one more is refused below.
  const pdfOf = (size: number) => upload('large.pdf', `%PDF-${' '.repeat(size - 10)}%%EOF`)
  assert.equal(original(pdfOf(5_242_880)).size, 5_242_880)
  for (const name of ['console.txt', 'COM0.txt']) original({ ...list, name })
  const unsafeNames = ['../list.txt', 'c:list.txt', 'con.txt', 'LPT9', 'list.txt ', 'list\u202e.txt', 7]
  // The regular base64 of Paper is UGFwZXI=. Ending in J= it decodes to the same five bytes, as
  // the last two bits are dropped, yet only the one spelling is taken.
  const cases: [changes: object, message: string][] = [
    ...unsafeNames.map((name): [object, string] => [{ name }, 'Invalid original filename']),
    [{ contentBase64: 'UGFw\nZXI=' }, 'Invalid attachment base64'],
    [{ contentBase64: 'UGFwZXJ=' }, 'Attachment size or encoding mismatch'],
    [{ size: 6 }, 'Attachment size or encoding mismatch'],
    [pdfOf(5_242_881), 'Attachment size or encoding mismatch'],
    [{ sha256: list.sha256.toUpperCase() }, 'Attachment hash mismatch'],
    [{ mimeType: 'text/csv' }, 'Attachment media type mismatch'],
  ]
  for (const [changes, message] of cases) assert.throws(() => original({ ...list, ...changes }), { message })
})

test('a content is kept once, privately, and never replaced or read through a link', (t) => {
  const folder = temporaryFolder()
  const db = openDatabase(join(folder, 'quillmart.db'), chain)
  t.after(() => db.close())
  const write = (source = list) => writeVerifiedOriginalBlobV24(db, source, 'kept')
  const read = (sha256 = list.sha256) => readVerifiedOriginalBlobV24(db, sha256, 'txt', list.size, 'kept')

  const { created, filePath } = write()
  // The second write has the same content under another name and makes no file, since files are
  // named by their hash.
  assert.deepEqual([created, write({ ...list, name: 'again.txt' }).created], [true, false])
  assert.deepEqual(readdirSync(dirname(filePath)), [`${list.sha256}.txt`])
  assert.equal(read().toString(), 'Paper')
  assert.throws(() => read(`../${list.sha256}`), { message: 'Invalid original attachment identity' })
  assert.throws(() => read('0'.repeat(64)), { message: 'The original file is not on this device' })

  writeFileSync(filePath, 'Pap')
  // A write meets the damaged file too, and must refuse it rather than put the right content in
  // its place.
  for (const use of [read, write]) assert.throws(() => use(), { message: 'Original attachment integrity check failed' })
  assert.equal(readFileSync(filePath, 'utf8'), 'Pap')

  // Windows has no such permissions, and lets only administrators make links.
  if (process.platform === 'win32') return
  assert.deepEqual([statSync(filePath).mode & 0o777, statSync(dirname(filePath)).mode & 0o777], [0o600, 0o700])
  const elsewhere = join(folder, 'elsewhere')
  renameSync(filePath, elsewhere)
  // The content is put right first, so that only the link is left to object to.
  writeFileSync(elsewhere, 'Paper')
  symlinkSync(elsewhere, filePath)
  for (const use of [read, write]) assert.throws(() => use(), /path integrity check failed/)
  renameSync(join(folder, 'kept'), join(folder, 'moved'))
  symlinkSync(join(folder, 'moved'), join(folder, 'kept'))
  for (const use of [read, write]) assert.throws(() => use(), { message: 'Unsafe attachment storage path' })
})
