/** What workbooks and Word files have in common: a ZIP archive of XML texts that name one another. */
import type { ZipEntry } from './zip.ts'

export const SCHEMAS = 'http://schemas.openxmlformats.org'
export const RELATIONSHIPS = `${SCHEMAS}/officeDocument/2006/relationships`
export const OFFICE_TYPE = 'application/vnd.openxmlformats-officedocument'

const entities: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
}

/** XML has no way to write these characters, and a scanner puts some of them into names and references. */
export function xmlCharacters(text: string): string {
  return text.replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g, '').toWellFormed()
}

export function escapeXml(value: unknown): string {
  return xmlCharacters(String(value ?? '')).replace(/[&<>"']/g, (sign) => entities[sign] as string)
}

export function xmlPart(name: string, xml: string, standalone = false): ZipEntry {
  return { name, data: `<?xml version="1.0" encoding="UTF-8"${standalone ? ' standalone="yes"' : ''}?>${xml}` }
}

export type Relationship = readonly [id: string, type: string, target: string]

/** What a part refers to. The package itself is the part without a name. */
export function relationshipsOf(part: string, relationships: readonly Relationship[]): ZipEntry {
  const lines = relationships.map(
    ([id, type, target]) => `<Relationship Id="${id}" Type="${type}" Target="${target}"/>`,
  )
  return xmlPart(
    part.replace(/[^/]*$/, '_rels/$&.rels'),
    `<Relationships xmlns="${SCHEMAS}/package/2006/relationships">${lines.join('')}</Relationships>`,
  )
}

/** The media type of each part: by its name where the key begins with a slash, else by its extension. */
export function contentTypes(types: Readonly<Record<string, string>>): ZipEntry {
  const all = { rels: 'application/vnd.openxmlformats-package.relationships+xml', xml: 'application/xml', ...types }
  const entries = Object.entries(all)
  const defaults = entries
    .filter(([key]) => !key.startsWith('/'))
    .map(([extension, type]) => `<Default Extension="${extension}" ContentType="${type}"/>`)
  const overrides = entries
    .filter(([key]) => key.startsWith('/'))
    .map(([part, type]) => `<Override PartName="${part}" ContentType="${type}"/>`)
  return xmlPart(
    '[Content_Types].xml',
    `<Types xmlns="${SCHEMAS}/package/2006/content-types">${defaults.join('')}${overrides.join('')}</Types>`,
  )
}
