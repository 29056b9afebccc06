/**
 * For whoever helps a shop that has lost its computer: opens a sealed backup with the recovery key, into an empty folder
 * in which the next start finds the business. No screen can, since a new computer has no business yet to sign in to.
 */
import { mkdirSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { databaseName, writeWhole } from '../db/files.ts'
import { assertBackup } from '../db/restore.ts'
import { asText, jsonRecord } from '../gateway/input.ts'
import { unpack } from '../services/backups/container.ts'
import { readKeyFile } from '../services/backups/recoveryKey.ts'
import { messageOf } from '../shared/messageOf.ts'

const usage = 'Name three things, each in quotation marks: the backup, the recovery key file and an empty folder.'

/** Answers when the copy was made. */
function openInto(folder: string, backup: string, keyFile: string): string {
  for (const file of [backup, keyFile])
    if (!statSync(file, { throwIfNoEntry: false })?.isFile()) throw new Error(`There is no file "${file}".`)
  const { key } = readKeyFile(jsonRecord(readFileSync(keyFile, 'utf8')) ?? {})
  mkdirSync(folder, { recursive: true })
  if (readdirSync(folder).length > 0)
    throw new Error(`The folder "${folder}" is not empty. Rename it, or name another one: nothing is overwritten.`)
  let madeAt = ''
  writeWhole(join(folder, databaseName), (temporary) => {
    madeAt = asText(unpack(backup, temporary, key, '').sourceCreatedAt)
    assertBackup(temporary)
  })
  return madeAt
}

const [backup, keyFile, target] = process.argv.slice(2)
try {
  if (!backup || !keyFile || !target) throw new Error(usage)
  const folder = resolve(target)
  const madeAt = openInto(folder, backup, keyFile)
  console.log(`The business, as it was on ${new Date(madeAt).toLocaleString()}, is now in "${folder}".`)
} catch (error) {
  console.error(`Nothing was written. ${messageOf(error)}`)
  process.exitCode = 1
}
