/** The program that reads one PDF, picture or old Office file in a process of its own. It knows no database. */
import { hash } from 'node:crypto'
import { answerParent } from '../../platform/child.ts'
import { extensionOf, type OriginalSource } from '../../shared/intake/files.ts'
import type { ExtractedTable, ExtractionResult } from '../../shared/intake/parse.ts'
import { messageOf } from '../../shared/messageOf.ts'
import { TableCollector } from '../tables.ts'
import { readImage } from './images.ts'
import { readLegacyWord, readLegacyWorkbook } from './legacy.ts'
import { addTablesOf, COMPLETE_SOURCE, type SourceLine } from './lines.ts'
import { Ocr } from './ocr.ts'
import { readPdf } from './pdf.ts'

export interface ExtractionWorkerRequest {
  readonly source: OriginalSource
  /** The folder of the OCR model. */
  readonly languagePath: string
}

export type ExtractionWorkerReply = { readonly result: ExtractionResult } | { readonly error: string }

async function extract(source: OriginalSource, found: TableCollector, ocr: Ocr): Promise<ExtractionResult> {
  const bytes = Buffer.from(source.contentBase64, 'base64')
  const isSame = bytes.length === source.size && bytes.toString('base64') === source.contentBase64
  if (!isSame || hash('sha256', bytes) !== source.sha256) throw new Error('Original document hash or encoding mismatch')
  addTablesOf(await read(extensionOf(source.name), bytes, found, ocr), found)
  if (found.isEmpty) throw new Error('No readable text found; retain original and enter requirements manually')
  found.warn(
    'Extraction is a review draft. Preserve and verify the original wording, quantity, unit and price; missing values stay blank.',
  )
  // The page opens the first table, and only the complete source is sure to leave nothing out.
  const rank = (table: ExtractedTable) => (table.source.startsWith(COMPLETE_SOURCE) ? 0 : 1)
  const { tables, warnings } = found.result
  return { tables: tables.toSorted((one, other) => rank(one) - rank(other)), warnings }
}

/** A workbook has its tables ready; every other format gives lines in which to look for one. */
async function read(extension: string, bytes: Buffer, found: TableCollector, ocr: Ocr): Promise<SourceLine[]> {
  if (extension === 'pdf') return readPdf(bytes, ocr, found)
  if (['png', 'jpg', 'jpeg'].includes(extension)) return readImage(bytes, extension === 'png' ? 'png' : 'jpeg', ocr)
  if (extension === 'doc') return readLegacyWord(bytes, found)
  if (extension !== 'xls') throw new Error('Unsupported extraction format')
  await readLegacyWorkbook(bytes, found)
  return []
}

answerParent(async ({ source, languagePath }: ExtractionWorkerRequest): Promise<ExtractionWorkerReply> => {
  const found = new TableCollector('Extract at most 500 rows and 1 MiB of source text')
  const ocr = new Ocr(languagePath, found)
  try {
    return { result: await extract(source, found, ocr) }
  } catch (error) {
    return { error: messageOf(error) }
  } finally {
    await ocr.stop()
  }
})
