/*
 * Turns a PDF into source lines, page by page. A page's own text is preferred; where
 * `writtenLines` gives undefined, the page is drawn on white paper and handed to OCR. Pages must
 * be read one after another, because the listener for oversized pictures blames whichever page the
 * shared counter `number` stands at.
 */
import { fileURLToPath } from 'node:url'
import type { PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { isWholePdf } from '../../shared/intake/files.ts'
import { refuseDamaged } from '../damaged.ts'
import type { TableCollector } from '../tables.ts'
import { refuseTooManyLines, type SourceLine } from './lines.ts'
import { MOST_PIXELS, type Ocr, whitePaper } from './ocr.ts'
import { writtenLines } from './pdfText.ts'

const MOST_PAGES = 50

const damaged = refuseDamaged('PDF')

/** The reader wants the closing slash on Windows too. */
const readersFolder = (name: string) =>
  `${fileURLToPath(new URL(name, import.meta.resolve('pdfjs-dist/package.json')))}/`

export async function readPdf(bytes: Buffer, ocr: Ocr, found: TableCollector): Promise<SourceLine[]> {
  if (!isWholePdf(bytes)) throw new Error('Invalid PDF signature')
  const { getDocument, PDFWorker } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  // Made here rather than by `getDocument`, so that its port can be listened to; in return it must
  // be destroyed here too.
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
    // A set, since one page may hold several oversized pictures.
    const tooLarge = new Set<number>()
    // The page is then drawn without its picture, and nothing else tells of it.
    reader.port.addEventListener('message', ({ data }) => {
      if (data.reason?.message?.startsWith('Image exceeded maximum allowed size')) tooLarge.add(number)
    })
    for (; number <= document.numPages; number++) {
      const page = await document.getPage(number).catch(damaged)
      lines = lines.concat((await writtenLines(page)) ?? (await scannedLines(page, ocr)))
      // Checked after each page, so that a long file stops early instead of being read to its end
      // first.
      refuseTooManyLines(lines)
      page.cleanup()
    }
    if (tooLarge.size > 0) {
      const pages = [...tooLarge].join(', ')
      const advice = `Not read: PDF page ${pages}. The scan exceeds 12 megapixels; scan again at 300 dpi or less.`
      // With no lines at all the advice becomes the error; otherwise the pages that were read are
      // kept and it is a warning.
      if (lines.length === 0) throw new Error(advice)
      found.warn(advice)
    }
    return lines
  } finally {
    // The document goes first, as closing it still needs the worker.
    await opening.destroy()
    reader.destroy()
  }
}

async function scannedLines(page: PDFPageProxy, ocr: Ocr): Promise<SourceLine[]> {
  // Twice the page's size in points: A4, 595 by 842, becomes 1190 by 1684, about 2 million pixels.
  // OCR divides by this scale again, which brings its places back to points.
  const viewport = page.getViewport({ scale: 2 })
  if (viewport.width * viewport.height > MOST_PIXELS) throw new Error('Scanned PDF page exceeds 12 megapixels')
  const paper = await whitePaper(Math.ceil(viewport.width), Math.ceil(viewport.height))
  await page.render({ canvas: paper as unknown as HTMLCanvasElement, viewport }).promise.catch(damaged)
  return ocr.read(paper, page.pageNumber, viewport.scale)
}
