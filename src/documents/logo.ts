import { LONGEST_LOGO, storedLogoPattern } from '../shared/logo.ts'

/** A logo as an office file holds it. Its size is in pixels. */
export interface Logo {
  readonly bytes: Buffer
  readonly extension: 'png' | 'jpg'
  readonly mediaType: string
  readonly width: number
  readonly height: number
}

const LARGEST_CONVERTED = 2_000_000
const BOX = { width: 110, height: 60 }
const pngSignature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])

function partsOf(dataUrl: string | null | undefined): readonly [type: string, base64: string] {
  const [, type = '', base64 = ''] = storedLogoPattern.exec(dataUrl ?? '') ?? []
  return [type, base64]
}

/** The stored logo if a page may show it, else the empty text. */
export function acceptedLogo(dataUrl: string | null | undefined): string {
  return dataUrl && dataUrl.length <= LONGEST_LOGO && partsOf(dataUrl)[0] ? dataUrl : ''
}

/** Office files take PNG and JPEG only. Whatever else is stored, or only claims to be one of them, is left out. */
export function logoFor(dataUrl: string | null | undefined): Logo | undefined {
  const [type, base64] = partsOf(dataUrl)
  if (type === 'webp' || base64.length > LONGEST_LOGO) return undefined
  const bytes = Buffer.from(base64, 'base64')
  const isPng = bytes.length >= 24 && pngSignature.equals(bytes.subarray(0, 8))
  if (!isPng && !(bytes[0] === 0xff && bytes[1] === 0xd8)) return undefined
  const ratio = isPng ? bytes.readUInt32BE(16) / Math.max(1, bytes.readUInt32BE(20)) : 2
  return {
    bytes,
    extension: isPng ? 'png' : 'jpg',
    mediaType: isPng ? 'image/png' : 'image/jpeg',
    width: Math.max(1, Math.min(BOX.width, BOX.height * ratio)),
    height: Math.max(1, Math.min(BOX.height, BOX.width / ratio)),
  }
}

/**
 * The company with a WebP logo turned into PNG. One that can't be turned stays, and the office file goes without, unless
 * there is a refusal for one that is no picture.
 */
export async function withOfficeLogo<Company extends { readonly logoDataUrl: string }>(
  company: Company,
  unreadable?: string,
): Promise<Company> {
  const [type, base64] = partsOf(company.logoDataUrl)
  const png = type === 'webp' ? await pngOf(Buffer.from(base64, 'base64')) : undefined
  if (unreadable && type === 'webp' && !png?.length) throw new Error(unreadable)
  if (!png?.length || png.length > LARGEST_CONVERTED) return company
  return { ...company, logoDataUrl: `data:image/png;base64,${png.toString('base64')}` }
}

async function pngOf(webp: Buffer): Promise<Buffer | undefined> {
  // The decoder goes by the content, and would draw SVG as well.
  if (webp.toString('latin1', 0, 4) !== 'RIFF' || webp.toString('latin1', 8, 12) !== 'WEBP') return undefined
  try {
    const { createCanvas, loadImage } = await import('@napi-rs/canvas')
    const image = await loadImage(webp)
    const canvas = createCanvas(image.width, image.height)
    canvas.getContext('2d').drawImage(image, 0, 0)
    return await canvas.encode('png')
  } catch {
    return undefined
  }
}
