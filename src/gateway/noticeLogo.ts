/** The name by which the HTML of a mail finds the logo among its parts. */
export const LOGO_CONTENT_ID = 'quillmart-business-logo'

/** The business logo as it travels inside a mail. */
export interface LogoPart {
  readonly contentType: string
  readonly content: Buffer
  readonly fileName: string
}

/** A logo that every mail program shows. */
export const logoPattern = /^data:image\/(png|jpeg|webp);base64,([a-z0-9+/=\s]+)$/i

/** Decodes such a logo, however large; anything else gives nothing. */
export function anyLogoPart(dataUrl: unknown): LogoPart | undefined {
  const [, subtype = '', text = ''] = logoPattern.exec(typeof dataUrl === 'string' ? dataUrl : '') ?? []
  const content = Buffer.from(text.replace(/\s/g, ''), 'base64')
  if (content.length === 0) return undefined
  const type = subtype.toLowerCase()
  return { contentType: `image/${type}`, content, fileName: `business-logo.${type === 'jpeg' ? 'jpg' : type}` }
}

/** The same, as long as it keeps a mail small. */
export function businessLogoPart(dataUrl: unknown): LogoPart | undefined {
  if (typeof dataUrl !== 'string' || dataUrl.length - dataUrl.indexOf(',') - 1 > 440_000) return undefined
  const logo = anyLogoPart(dataUrl)
  return logo && logo.content.length <= 320_000 ? logo : undefined
}
