/** Which of a buyer's files are taken. The page asks before it sends one, the back end again before it keeps one. */
import { OFFICE_TYPE } from '../format/ooxml.ts'

export const TENDER_DOCUMENT_LIMIT_V24 = 5 * 1024 * 1024
/** In bytes of UTF-8. */
export const TENDER_TEXT_LIMIT_V24 = 1024 * 1024

/** A file as the page sends it. */
export interface OriginalSource {
  readonly name: string
  readonly mimeType: string
  readonly size: number
  readonly sha256: string
  readonly contentBase64: string
}

interface DocumentInspection {
  readonly extension: string
  readonly mimeType: string
  /** "manual_required" is all that the page can't read by itself. */
  readonly extraction: 'delimited' | 'plain_text' | 'manual_required'
  readonly message: string
}

const signatures = {
  pdf: [0x25, 0x50, 0x44, 0x46, 0x2d],
  compound: [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1],
  zip: [0x50, 0x4b, 0x03, 0x04],
  png: [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a],
  jpeg: [0xff, 0xd8, 0xff],
}

export function hasSignature(bytes: Uint8Array, kind: keyof typeof signatures): boolean {
  return signatures[kind].every((byte, at) => bytes[at] === byte)
}

const latin1 = (bytes: Uint8Array) => new TextDecoder('latin1').decode(bytes)

export const isWholePdf = (bytes: Uint8Array): boolean =>
  hasSignature(bytes, 'pdf') && latin1(bytes.subarray(-2048)).includes('%%EOF')

/**
 * Phones write notes or a short film behind the picture's end mark. So it is looked for from where the picture's data
 * begin: a small copy that stands before them has an end mark of its own.
 */
function isWholeJpeg(bytes: Uint8Array): boolean {
  if (!hasSignature(bytes, 'jpeg')) return false
  let data = 2
  while (bytes[data] === 0xff && bytes[data + 1] !== 0xda)
    data += 2 + 256 * (bytes[data + 2] ?? 0) + (bytes[data + 3] ?? 0)
  return [data, -2].some((from) => latin1(bytes.subarray(from)).includes('\xff\xd9'))
}

const isCompound = (bytes: Uint8Array) => hasSignature(bytes, 'compound')

/** An archive holds the names of its parts as plain text. */
const isPackageWith = (part: string) => (bytes: Uint8Array) => {
  const text = latin1(bytes)
  if (/vbaProject\.bin/i.test(text)) throw new Error('Macro-enabled Office documents are not accepted')
  return hasSignature(bytes, 'zip') && text.includes('[Content_Types].xml') && text.includes(part)
}

const PICTURES = 'PDF/image text extraction and OCR'
const OFFICE = 'Office document extraction'

/** A type without a test of its bytes is text. */
const fileTypes = new Map<string, readonly [mimeType: string, fits?: (bytes: Uint8Array) => boolean, reader?: string]>([
  ['csv', ['text/csv']],
  ['tsv', ['text/tab-separated-values']],
  ['txt', ['text/plain']],
  ['pdf', ['application/pdf', isWholePdf, PICTURES]],
  ['doc', ['application/msword', isCompound, OFFICE]],
  ['docx', [`${OFFICE_TYPE}.wordprocessingml.document`, isPackageWith('word/document.xml'), OFFICE]],
  ['xls', ['application/vnd.ms-excel', isCompound, OFFICE]],
  ['xlsx', [`${OFFICE_TYPE}.spreadsheetml.sheet`, isPackageWith('xl/workbook.xml'), OFFICE]],
  ['png', ['image/png', (bytes) => hasSignature(bytes, 'png'), PICTURES]],
  ['jpg', ['image/jpeg', isWholeJpeg, PICTURES]],
  ['jpeg', ['image/jpeg', isWholeJpeg, PICTURES]],
])

export const acceptedExtensions: readonly string[] = [...fileTypes.keys()]

export function extensionOf(name: string): string {
  return name.slice(name.lastIndexOf('.') + 1).toLowerCase()
}

export function mimeTypeOf(extension: string): string | undefined {
  return fileTypes.get(extension)?.[0]
}

export function inspectTenderDocumentV24(name: string, bytes: Uint8Array): DocumentInspection {
  if (bytes.length > TENDER_DOCUMENT_LIMIT_V24) throw new Error('Attachments are limited to 5 MiB')
  if (bytes.length === 0) throw new Error('The selected file is empty')
  const extension = extensionOf(name)
  const [mimeType, fits, reader] = fileTypes.get(extension) ?? []
  if (!mimeType) throw new Error('This file type is not supported for tender attachments')
  if (!fits) {
    decodeTenderDocumentTextV24(bytes)
    const message = 'Offline text extraction; review every requirement before import.'
    return { extension, mimeType, extraction: extension === 'txt' ? 'plain_text' : 'delimited', message }
  }
  if (!fits(bytes))
    throw new Error(
      `The file signature does not match the selected ${extension.toUpperCase()} format, or the document is incomplete`,
    )
  const message = `Original attachment only. Automatic ${reader} is not installed. Enter or paste requirements manually; nothing was extracted.`
  return { extension, mimeType, extraction: 'manual_required', message }
}

export function refuseLongText(content: string | Uint8Array): void {
  const { length } = typeof content === 'string' ? new TextEncoder().encode(content) : content
  if (length > TENDER_TEXT_LIMIT_V24) throw new Error('Text extraction is limited to 1 MiB')
}

export function decodeTenderDocumentTextV24(bytes: Uint8Array): string {
  refuseLongText(bytes)
  const text = strictlyDecoded(bytes)
  if (/[\u0000-\u0008\u000b\u000c\u000e-\u001f]/.test(text))
    throw new Error('The file contains binary content rather than supported text')
  refuseLongText(text)
  return text
}

/** Guessing a code page would change the buyer's words without a sign. */
function strictlyDecoded(bytes: Uint8Array): string {
  const mark = ((bytes[0] ?? 0) << 8) | (bytes[1] ?? 0)
  const encoding = mark === 0xfffe ? 'utf-16le' : mark === 0xfeff ? 'utf-16be' : 'utf-8'
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(bytes)
  } catch {
    throw new Error('Unsupported text encoding; save the source as UTF-8 or UTF-16 with a BOM')
  }
}
