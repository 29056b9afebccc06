/** The check of a file that the page sends. Nothing that it says of the file is believed. */
import { hash } from 'node:crypto'
import { hasControlCharacter, isBase64, recordOf } from '../gateway/input.ts'
import { inspectTenderDocumentV24, TENDER_DOCUMENT_LIMIT_V24 } from '../shared/intake/files.ts'

export const LONGEST_BASE64 = Math.ceil(TENDER_DOCUMENT_LIMIT_V24 / 3) * 4

export interface CheckedOriginal {
  readonly name: string
  readonly mimeType: string
  readonly size: number
  readonly sha256: string
  readonly extension: string
  readonly bytes: Buffer
}

/** A subject that keeps originals may refuse in words of its own. */
export interface UploadRefusals {
  readonly encoding: string
  readonly size: string
  readonly hash: string
  readonly type: string
  /** Without it, the inspection refuses an empty file. */
  readonly empty?: string
}

const usualRefusals: UploadRefusals = {
  encoding: 'Invalid attachment base64',
  size: 'Attachment size or encoding mismatch',
  hash: 'Attachment hash mismatch',
  type: 'Attachment media type mismatch',
}

/** What Windows forbids in a name, and the marks that would show "fdp.exe" as "exe.pdf". */
const unsafeName = /[\\/<>:"|?*\u202a-\u202e\u2066-\u2069]|[. ]$|^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i

/** The name is proposed again when a copy is saved. */
export function safeOriginalName(name: unknown): string {
  if (typeof name !== 'string' || !name || name.length > 255 || hasControlCharacter(name) || unsafeName.test(name))
    throw new Error('Invalid original filename')
  return name
}

export function original(source: unknown, refusals = usualRefusals): CheckedOriginal {
  const given = recordOf(source)
  const name = safeOriginalName(given.name)
  const { contentBase64 } = given
  if (typeof contentBase64 !== 'string' || contentBase64.length > LONGEST_BASE64 || !isBase64(contentBase64))
    throw new Error(refusals.encoding)
  const bytes = Buffer.from(contentBase64, 'base64')
  const size = bytes.length
  if (size !== given.size || size > TENDER_DOCUMENT_LIMIT_V24 || bytes.toString('base64') !== contentBase64)
    throw new Error(refusals.size)
  if (size === 0 && refusals.empty) throw new Error(refusals.empty)
  const sha256 = hash('sha256', bytes)
  if (sha256 !== given.sha256) throw new Error(refusals.hash)
  const { extension, mimeType } = inspectTenderDocumentV24(name, bytes)
  if (mimeType !== given.mimeType) throw new Error(refusals.type)
  return { name, mimeType, size, sha256, extension, bytes }
}
