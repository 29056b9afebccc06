/** The name by which the HTML of a mail finds the logo among its parts. */
export const LOGO_CONTENT_ID = 'quillmart-business-logo'

/** The business logo as it travels inside a mail. */
export interface LogoPart {
  readonly contentType: string
  readonly content: Buffer
  readonly fileName: string
}

/** Decodes a logo that every mail program shows and that keeps a mail small; anything else gives nothing. */
export function businessLogoPart(dataUrl: unknown): LogoPart | undefined {
  const [, subtype = '', text = ''] =
    /^data:image\/(png|jpeg|webp);base64,([a-z0-9+/=\s]+)$/i.exec(typeof dataUrl === 'string' ? dataUrl : '') ?? []
  if (!text || text.length > 440_000) return undefined
  const content = Buffer.from(text.replace(/\s/g, ''), 'base64')
  if (content.length === 0 || content.length > 320_000) return undefined
  const type = subtype.toLowerCase()
  return { contentType: `image/${type}`, content, fileName: `business-logo.${type === 'jpeg' ? 'jpg' : type}` }
}
