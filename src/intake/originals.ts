/**
 * The store of buyers' and customers' own documents: files beside the database, each named by its content and never
 * changed. Who may see which, and the rows that name them, are the callers' matter. No other code touches these files.
 */
import { hash } from 'node:crypto'
import {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { writeWhole } from '../db/files.ts'
import { readIdentity } from '../db/identity.ts'
import type { Db } from '../db/sql.ts'
import { acceptedExtensions, TENDER_DOCUMENT_LIMIT_V24 } from '../shared/intake/files.ts'
import { type CheckedOriginal, original } from './upload.ts'

/** A root is the name of a folder beside the database file. */
const TENDER_ROOT = 'tender-originals'

export interface StoredOriginal extends Omit<CheckedOriginal, 'bytes'> {
  /** False when the same content was there already. */
  readonly created: boolean
  readonly filePath: string
}

export function currentBusinessId(db: Db): string {
  const businessId = readIdentity(db)?.businessId
  if (!businessId) throw new Error('Business identity is not ready')
  return businessId
}

/** Checks a file as the page sent it, and keeps it. */
export function writeVerifiedOriginalBlobV24(db: Db, source: unknown, root = TENDER_ROOT): StoredOriginal {
  return keepOriginal(db, original(source), root)
}

export function keepOriginal(db: Db, { bytes, ...facts }: CheckedOriginal, root = TENDER_ROOT): StoredOriginal {
  const filePath = location(db, facts.sha256, facts.extension, root)
  const created = !entryAt(filePath)
  // Half a file under the content's name, after a power cut, would refuse this document for ever.
  if (created) writeWhole(filePath, (temporary) => writeFileSync(temporary, bytes, { flag: 'wx', mode: 0o600 }))
  else readVerified(filePath, facts.sha256, facts.size)
  return { ...facts, created, filePath }
}

/** Takes back a write whose row was never saved. A file that was there before belongs to other rows. */
export function discardOriginal({ created, filePath }: StoredOriginal): void {
  try {
    if (created) rmSync(filePath)
  } catch {
    // No row names it, so nobody will see it.
  }
}

export function readVerifiedOriginalBlobV24(
  db: Db,
  sha256: string,
  extension: string,
  size: number,
  root = TENDER_ROOT,
): Buffer {
  return readVerified(location(db, sha256, extension, root), sha256, size)
}

const entryAt = (path: string) => lstatSync(path, { throwIfNoEntry: false })

/** Digest and extension may come from a restored database, so they are tested before they become a path. */
function location(db: Db, sha256: string, extension: string, root: string): string {
  const businessId = currentBusinessId(db)
  if (!/^[0-9a-f]{64}$/.test(sha256) || !acceptedExtensions.includes(extension))
    throw new Error('Invalid original attachment identity')
  const rootFolder = ownFolder(resolve(dirname(db.location() ?? ''), root))
  const folder = ownFolder(join(rootFolder, hash('sha256', businessId)))
  if (dirname(realpathSync(folder)) !== realpathSync(rootFolder)) throw new Error('Unsafe attachment storage path')
  return join(folder, `${sha256}.${extension}`)
}

function ownFolder(path: string): string {
  if (entryAt(path)?.isSymbolicLink()) throw new Error('Unsafe attachment storage path')
  mkdirSync(path, { recursive: true, mode: 0o700 })
  return path
}

function readVerified(path: string, sha256: string, size: number): Buffer {
  const entry = entryAt(path)
  // Backups hold the rows but not the files: after a move to another computer this is what people meet.
  if (!entry) throw new Error('The original file is not on this device')
  if (!entry.isFile()) throw new Error('Original attachment path integrity check failed')
  const file = openSync(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
  try {
    const opened = fstatSync(file)
    if (!opened.isFile() || opened.size !== size || size > TENDER_DOCUMENT_LIMIT_V24)
      throw new Error('Original attachment integrity check failed')
    const bytes = readFileSync(file)
    if (hash('sha256', bytes) !== sha256) throw new Error('Original attachment hash integrity check failed')
    return bytes
  } finally {
    closeSync(file)
  }
}
