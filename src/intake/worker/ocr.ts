import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Canvas } from '@napi-rs/canvas'
import type { Worker } from 'tesseract.js'
import type { TableCollector } from '../tables.ts'
import { eraseRules } from './rules.ts'

/** Pictures lie outside the heap and its ceiling: this is what bounds them. */
export const MOST_PIXELS = 12_000_000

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

  async read(paper: Canvas): Promise<string> {
    this.#engine ??= await startEngine(this.#languagePath)
    const pen = paper.getContext('2d')
    const picture = pen.getImageData(0, 0, paper.width, paper.height)
    eraseRules(picture)
    pen.putImageData(picture, 0, 0)
    const { text, confidence } = (await this.#engine.recognize(await paper.encode('png'))).data
    this.#found.warn(
      `OCR result requires review; confidence ${Math.round(confidence)}%. No quantity or price is assumed.`,
    )
    return text
  }

  async stop(): Promise<void> {
    await this.#engine?.terminate()
  }
}

async function startEngine(langPath: string): Promise<Worker> {
  // The engine would wait for a missing model for ever; without a path it would download one.
  if (!existsSync(join(langPath, 'eng.traineddata.gz'))) throw new Error('Offline OCR language asset is missing')
  const { createWorker, OEM } = (await import('tesseract.js')).default
  const engine = await createWorker('eng', OEM.LSTM_ONLY, { langPath, cacheMethod: 'none', errorHandler() {} })
  // The wide gaps are all that tells the columns apart.
  await engine.setParameters({ preserve_interword_spaces: '1' })
  return engine
}
