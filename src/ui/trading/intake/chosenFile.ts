import { inspectTenderDocumentV24, type OriginalSource } from '../../../shared/intake/files.ts'

/** A call takes only so many arguments. */
const SLICE = 0x8000

function base64Of(bytes: Uint8Array): string {
  let signs = ''
  for (let at = 0; at < bytes.length; at += SLICE) signs += String.fromCharCode(...bytes.subarray(at, at + SLICE))
  return btoa(signs)
}

/** Reads and inspects a file, and puts it into the form in which the back end takes it. */
export async function readChosenFile(file: File) {
  const bytes = new Uint8Array(await file.arrayBuffer())
  const inspection = inspectTenderDocumentV24(file.name, bytes)
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))
  const original: OriginalSource = {
    name: file.name,
    mimeType: inspection.mimeType,
    size: bytes.length,
    sha256: Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join(''),
    contentBase64: base64Of(bytes),
  }
  return { bytes, inspection, original }
}
