import { fileURLToPath } from 'node:url'
import type { PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { isWholePdf } from '../../shared/intake/files.ts'
import { refuseDamaged } from '../damaged.ts'
import type { TableCollector } from '../tables.ts'
import { linesOf, refuseTooManyLines, type SourceLine } from './lines.ts'
import { MOST_PIXELS, type Ocr, whitePaper } from './ocr.ts'

const MOST_PAGES = 50
const MOST_ITEMS = 50_000
/** A page with fewer characters is a scan, perhaps with a stamp or a page number as text. */
const LEAST_TEXT = 80

const damaged = refuseDamaged('PDF')

/** The reader wants the closing slash on Windows too. */
const readersFolder = (name: string) =>
  `${fileURLToPath(new URL(name, import.meta.resolve('pdfjs-dist/package.json')))}/`

export async function readPdf(bytes: Buffer, ocr: Ocr, found: TableCollector): Promise<SourceLine[]> {
  if (!isWholePdf(bytes)) throw new Error('Invalid PDF signature')
  const { getDocument, PDFWorker } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  const reader = new PDFWorker()
  await reader.promise
  const opening = getDocument({
    worker: reader,
    data: new Uint8Array(bytes),
    // Without these decoders a black-and-white scan is a blank page, and no error.
    wasmUrl: readersFolder('wasm'),
    standardFontDataUrl: readersFolder('standard_fonts'),
    cMapUrl: readersFolder('cmaps'),
    stopAtErrors: true,
    maxImageSize: MOST_PIXELS,
    disableFontFace: true,
    useSystemFonts: false,
  })
  try {
    const document = await opening.promise.catch(damaged)
    if (document.numPages > MOST_PAGES) throw new Error('PDF page limit is 50; split the original for extraction')
    let lines: SourceLine[] = []
    let number = 1
    const tooLarge = new Set<number>()
    // The page is then drawn without its picture, and nothing else tells of it.
    reader.port.addEventListener('message', ({ data }) => {
      if (data.reason?.message?.startsWith('Image exceeded maximum allowed size')) tooLarge.add(number)
    })
    for (; number <= document.numPages; number++) {
      const page = await document.getPage(number).catch(damaged)
      lines = lines.concat(linesOf((await writtenText(page)) ?? (await scannedText(page, ocr)), number))
      refuseTooManyLines(lines)
      page.cleanup()
    }
    if (tooLarge.size > 0) {
      const pages = [...tooLarge].join(', ')
      const advice = `Not read: PDF page ${pages}. The scan exceeds 12 megapixels; scan again at 300 dpi or less.`
      if (lines.length === 0) throw new Error(advice)
      found.warn(advice)
    }
    return lines
  } finally {
    await opening.destroy()
    reader.destroy()
  }
}

/** The page's own text, row by row from the top; nothing for a scan. */
async function writtenText(page: PDFPageProxy): Promise<string | undefined> {
  const items = (await page.getTextContent().catch(damaged)).items
    .filter((item) => 'str' in item)
    // The reader marks a line's end by an empty item on the next line, where it would count as one more column.
    .filter((item) => item.str)
    .map(({ str: text, transform }) => ({ text, x: Number(transform[4]), y: Number(transform[5]) }))
  if (items.length > MOST_ITEMS) throw new Error('PDF text resource limit exceeded')
  if (items.reduce((length, { text }) => length + text.trim().length, 0) < LEAST_TEXT) return undefined
  return [...Map.groupBy(items, ({ y }) => Math.round(y * 2))]
    .sort(([one], [other]) => other - one)
    .map(([, row]) => row.sort((one, other) => one.x - other.x).map(({ text }) => text))
    .map((texts) => texts.join('  '))
    .join('\n')
}

async function scannedText(page: PDFPageProxy, ocr: Ocr): Promise<string> {
  const viewport = page.getViewport({ scale: 2 })
  if (viewport.width * viewport.height > MOST_PIXELS) throw new Error('Scanned PDF page exceeds 12 megapixels')
  const paper = await whitePaper(Math.ceil(viewport.width), Math.ceil(viewport.height))
  await page.render({ canvas: paper as unknown as HTMLCanvasElement, viewport }).promise.catch(damaged)
  return ocr.read(paper)
}
