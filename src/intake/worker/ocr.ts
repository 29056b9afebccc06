import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Canvas } from '@napi-rs/canvas'
import type { Bbox, Line, Word, Worker } from 'tesseract.js'
import type { TableCollector } from '../tables.ts'
import { type LinePart, lineOf, middleOf, type SourceLine } from './lines.ts'
import { eraseRules } from './rules.ts'

/** Pictures lie outside the heap and its ceiling: this is what bounds them. */
export const MOST_PIXELS = 12_000_000

/** In percent. What lies below is shadow and dirt taken for letters, and must not become a row of a table. */
const LEAST_CONFIDENCE = 30

/** What is transparent in a picture would otherwise count as black. */
export async function whitePaper(width: number, height: number): Promise<Canvas> {
  const { createCanvas } = await import('@napi-rs/canvas')
  const paper = createCanvas(width, height)
  const pen = paper.getContext('2d')
  pen.fillStyle = '#fff'
  pen.fillRect(0, 0, width, height)
  return paper
}

/** Reads the words in pictures. Its engine starts with the first one. */
export class Ocr {
  readonly #languagePath: string
  readonly #found: TableCollector
  #engine: Worker | undefined

  constructor(languagePath: string, found: TableCollector) {
    this.#languagePath = languagePath
    this.#found = found
  }

  /** `scale` is the paper's, against the size of the other pages. */
  async read(paper: Canvas, page: number, scale = 1): Promise<SourceLine[]> {
    this.#engine ??= await startEngine(this.#languagePath)
    const pen = paper.getContext('2d')
    const picture = pen.getImageData(0, 0, paper.width, paper.height)
    eraseRules(picture)
    pen.putImageData(picture, 0, 0)
    const { blocks, confidence } = (await this.#engine.recognize(await paper.encode('png'), {}, { blocks: true })).data
    this.#found.warn(
      `OCR result requires review; confidence ${Math.round(confidence)}%. No quantity or price is assumed.`,
    )
    const lines = (blocks ?? []).flatMap(({ paragraphs }) => paragraphs).flatMap((paragraph) => paragraph.lines)
    // A page never lies quite straight, and its columns would wander off from under their headings.
    const lean = middleOf(lines.map(({ baseline: { x0, y0, x1, y1 } }) => (y1 - y0) / Math.max(1, x1 - x0)))
    const across = (x: number, { y0 }: Bbox) => (x + y0 * lean) / scale
    return lines.map((line) => lineOf(partsOf(line, across), page)).filter(({ text }) => text)
  }

  async stop(): Promise<void> {
    await this.#engine?.terminate()
  }
}

/** The wide gaps are all that tells the columns apart, and the engine's own text closes that of a narrow column. */
function partsOf({ words: found, confidence }: Line, across: (x: number, box: Bbox) => number): LinePart[] {
  // The engine sees these signs in some gaps.
  const words = found.filter(({ text }) => text !== '~~')
  const height = middleOf(words.map(({ bbox }) => bbox.y1 - bbox.y0))
  const isWideBefore = ({ bbox, symbols: [first] }: Word, index: number) => {
    const gap = bbox.x0 - (words[index - 1]?.bbox.x1 ?? bbox.x0)
    // The engine may lose the place of a lone figure: of "5 m" it then sees the "m" alone.
    const isLost = first && first.bbox.x1 - first.bbox.x0 <= 1
    return gap > height * (isLost ? 2 : 1)
  }
  const hasColumns = confidence >= LEAST_CONFIDENCE
  return words.map((word, index) => ({
    text: word.text.trim(),
    from: across(word.bbox.x0, word.bbox),
    to: across(word.bbox.x1, word.bbox),
    blanks: hasColumns && isWideBefore(word, index) ? '  ' : ' ',
  }))
}

async function startEngine(langPath: string): Promise<Worker> {
  // The engine would wait for a missing model for ever; without a path it would download one.
  if (!existsSync(join(langPath, 'eng.traineddata.gz'))) throw new Error('Offline OCR language asset is missing')
  const { createWorker, OEM } = (await import('tesseract.js')).default
  return createWorker('eng', OEM.LSTM_ONLY, { langPath, cacheMethod: 'none', errorHandler() {} })
}
