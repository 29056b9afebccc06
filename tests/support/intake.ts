import { hash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { extensionOf, mimeTypeOf, type OriginalSource } from '../../src/shared/intake/files.ts'

/** A file as the page sends it. */
export function upload(name: string, content: Uint8Array | string): OriginalSource {
  const bytes = Buffer.from(content)
  return {
    name,
    mimeType: mimeTypeOf(extensionOf(name)) ?? '',
    size: bytes.length,
    sha256: hash('sha256', bytes),
    contentBase64: bytes.toString('base64'),
  }
}

/** One buyer's table of five items, in every format: see make.sh beside them. */
export const fixturePath = (name: string): string => join(import.meta.dirname, '../intake/files', name)
export const fixture = (name: string): OriginalSource => upload(name, readFileSync(fixturePath(name)))
