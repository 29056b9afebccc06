import { hasSignature } from '../../shared/intake/files.ts'
import { refuseDamaged } from '../damaged.ts'
import type { SourceLine } from './lines.ts'
import { MOST_PIXELS, type Ocr, whitePaper } from './ocr.ts'

interface Size {
  readonly width: number
  readonly height: number
}

export async function readImage(bytes: Buffer, kind: 'png' | 'jpeg', ocr: Ocr): Promise<SourceLine[]> {
  // The decoder goes by the content, and would draw SVG as well.
  if (!hasSignature(bytes, kind)) throw new Error('Invalid image signature')
  // Before decoding: a file of some kilobytes can ask for gigabytes.
  refuseTooLarge(kind === 'png' ? pngSize(bytes) : jpegSize(bytes))
  const { loadImage } = await import('@napi-rs/canvas')
  const image = await loadImage(bytes).catch(refuseDamaged('picture'))
  refuseTooLarge(image)
  const paper = await whitePaper(image.width, image.height)
  paper.getContext('2d').drawImage(image, 0, 0)
  return ocr.read(paper, 1)
}

function refuseTooLarge({ width, height }: Size): void {
  if (width < 1 || height < 1 || width * height > MOST_PIXELS) throw new Error('Image limit is 12 megapixels')
}

function pngSize(bytes: Buffer): Size {
  if (bytes.length < 24) throw new Error('Invalid PNG dimensions')
  return { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) }
}

/** The markers from C0 to CF begin a frame, but for three that begin tables. */
const isFrame = (marker: number) => marker >> 4 === 0xc && ![0xc4, 0xc8, 0xcc].includes(marker)

function jpegSize(bytes: Buffer): Size {
  for (let at = 2; at + 9 < bytes.length; ) {
    if (bytes[at++] !== 0xff) continue
    const marker = bytes.readUInt8(at++)
    if (marker === 0xd8 || marker === 0xd9) continue
    const length = bytes.readUInt16BE(at)
    if (length < 2 || at + length > bytes.length) throw new Error('Invalid JPEG segment')
    if (isFrame(marker)) return { width: bytes.readUInt16BE(at + 5), height: bytes.readUInt16BE(at + 3) }
    at += length
  }
  return { width: 0, height: 0 }
}
