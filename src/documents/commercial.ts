import { platform } from '../platform/platform.ts'
import { BYTE_ORDER_MARK, csvText } from '../shared/format/csv.ts'
import type { DocumentFormat } from '../shared/format/documentFormat.ts'
import { type Block, blocksFor } from './blocks.ts'
import { docxFor } from './docx.ts'
import { type Logo, logoFor, withOfficeLogo } from './logo.ts'
import { rtfFor } from './rtf.ts'
import { xlsxFor } from './xlsx.ts'

/** A paper for a customer, as one printable page (page.ts). Every format shows what that page shows, and no more. */
export interface CommercialDocument {
  readonly html: string
  readonly title: string
  readonly company: { readonly logoDataUrl: string }
}

/** What a save dialog calls each format. */
export const formatNames: Readonly<Record<DocumentFormat, string>> = {
  pdf: 'PDF document',
  csv: 'CSV spreadsheet',
  xlsx: 'Excel workbook',
  docx: 'Word document',
  doc: 'Word-compatible document',
}

function csvFor(blocks: readonly Block[]): Uint8Array {
  const rows = blocks.flatMap((block) =>
    'text' in block ? [[block.text]] : block.rows.map((row) => row.map(({ text }) => text)),
  )
  return Buffer.from(`${BYTE_ORDER_MARK}${csvText(rows)}\r\n`)
}

type Writer = (blocks: readonly Block[], logo: Logo | undefined, title: string) => Uint8Array

const writers = new Map<string, Writer>(Object.entries({ csv: csvFor, xlsx: xlsxFor, doc: rtfFor, docx: docxFor }))

export function buildCommercialExportV24(document: CommercialDocument, format: string): Uint8Array {
  const write = writers.get(format)
  if (!write) throw new Error('Unsupported commercial document format')
  return write(blocksFor(document.html), logoFor(document.company.logoDataUrl), document.title)
}

/**
 * The document's file in any of the five formats: what an export builds. An office file goes without a logo that can't be
 * read, unless there is a refusal for it.
 */
export async function commercialFile(
  document: CommercialDocument,
  format: DocumentFormat,
  unreadableLogo?: string,
): Promise<Uint8Array> {
  if (format === 'pdf') return platform().printToPdf(document.html)
  const company = format === 'csv' ? document.company : await withOfficeLogo(document.company, unreadableLogo)
  return buildCommercialExportV24({ ...document, company }, format)
}
