/**
 * What every printed document is made of. The office files are read from the same page (blocks.ts), so the markup stays
 * strict XML, a line break in it is one in a cell, and every text stands in an element of its own.
 */
import { escapeHtml } from '../shared/format/html.ts'
import { xmlCharacters } from '../shared/format/ooxml.ts'
import { type Company, type Contact, contactLine } from './company.ts'
import { pageStyle } from './pageStyle.ts'

export interface Markup {
  readonly html: string
}

/** A text or number is escaped, markup stays as it is, and what is absent leaves nothing. */
export type Content = Markup | string | number | false | null | undefined | readonly Content[]

function htmlOf(content: Content): string {
  if (content === false || content === null || content === undefined) return ''
  if (typeof content !== 'object') return escapeHtml(xmlCharacters(String(content)))
  return 'html' in content ? content.html : content.map(htmlOf).join('')
}

/** markup`<p>${name}</p>`: no stored text can become part of the page's structure. */
export function markup(pieces: TemplateStringsArray, ...contents: readonly Content[]): Markup {
  return { html: pieces.map((piece, at) => piece + htmlOf(contents[at])).join('') }
}

interface Page {
  readonly title?: string
  readonly lang?: 'en' | 'rw'
  readonly landscape?: boolean
  readonly company: Company
  /** Which of them stand under the company's name, in this order. */
  readonly contacts?: readonly Contact[]
  /** Opposite the letterhead: the document's title, and whatever stands under it. */
  readonly heading: string
  readonly underHeading?: readonly Content[]
  readonly body: Content
}

const policy = "default-src 'none'; style-src 'unsafe-inline'; img-src data:"

/** A complete A4 page under the company's letterhead. */
export function documentPage(page: Page): string {
  const { title, company } = page
  const head = [
    { html: `<meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${policy}">` },
    title && markup`<title>${title}</title>`,
    { html: `<style>${pageStyle(page.landscape === true, company.primaryColor)}</style>` },
  ]
  const body = [letterhead(page), page.body]
  return markup`<!doctype html><html lang="${page.lang ?? 'en'}"><head>${head}</head><body>${body}</body></html>`.html
}

function letterhead({ company, contacts, heading, underHeading = [] }: Page): Markup {
  const logo = company.logoDataUrl && markup`<img src="${company.logoDataUrl}" alt="Company logo">`
  const name = markup`<div class="company"><h1>${company.name}</h1><p>${contactLine(company, ' · ', contacts)}</p></div>`
  const lines = underHeading.map((line) => markup`<p>${line}</p>`)
  return markup`<header>${logo}${name}<div class="heading"><h2>${heading}</h2>${lines}</div></header>`
}

/** "grand" is the one sum that the reader looks for. */
export type Pair = readonly [label: string, value: Content, stress?: 'grand']

/**
 * Facts stand side by side under their labels, a grid likewise in two columns, figures in boxes, totals one under another
 * at the right.
 */
type Look = 'facts' | 'grid' | 'figures' | 'totals'

/** Labels with their values; in an office file each pair is a paragraph. */
export function pairs(look: Look, all: readonly Pair[]): Markup {
  const each = all.map(
    ([label, value, stress]) => markup`<div class="pair ${stress}"><span>${label}</span><b>${value}</b></div>`,
  )
  return markup`<div class="${look}">${each}</div>`
}

/** The same to the eye, but one paragraph of running text in an office file: "Net: 900 · Tax: 0", line by line. */
export function labelled(look: Look, lines: readonly (readonly Pair[])[]): Markup {
  const pair = ([label, value, stress]: Pair, at: number) => [
    at > 0 && markup`<i>·</i>`,
    markup`<span class="pair ${stress}"><span>${label}:</span><b>${value}</b></span>`,
  ]
  return markup`<p class="${look}">${lines.map((line, at) => [at > 0 && markup`<br>`, line.map(pair)])}</p>`
}

/**
 * "num" and "amount" both stand at the right, but only a "num" becomes a number in a workbook. A "code", such as a date
 * or a sale's number, is never broken.
 */
export type Column = readonly [title: string, kind?: 'num' | 'amount' | 'code' | undefined]

/** `empty` stands across a table without rows; `total` closes it, once, however many sheets it takes. */
export function table(
  columns: readonly Column[],
  rows: readonly (readonly Content[])[],
  { empty, total }: { readonly empty?: string; readonly total?: readonly Content[] } = {},
): Markup {
  const cells = (row: readonly Content[]) => row.map((cell, at) => markup`<td class="${columns[at]?.[1]}">${cell}</td>`)
  const head = columns.map(([title, kind]) => markup`<th class="${kind}">${title}</th>`)
  const body = [
    rows.map((row) => markup`<tr>${cells(row)}</tr>`),
    rows.length === 0 && empty && markup`<tr><td class="muted" colspan="${columns.length}">${empty}</td></tr>`,
  ]
  const foot = total && markup`<tfoot><tr>${cells(total)}</tr></tfoot>`
  return markup`<table><thead><tr>${head}</tr></thead><tbody>${body}</tbody>${foot}</table>`
}

/** "10 pcs". A long unit stands small under its number: beside it, it would take the room of the item's name. */
export function measured(quantity: number, unit: string): Content {
  return unit.length > 24 ? [quantity, markup`<small class="unit">${unit}</small>`] : `${quantity} ${unit}`
}

/** What the reader must not miss, such as that the sale was voided. */
export function banner(content: Content): Markup {
  return markup`<p class="banner">${content}</p>`
}

export function note(content: Content): Markup {
  return markup`<p class="muted">${content}</p>`
}

/** The small print under a rule. */
export function footer(...paragraphs: readonly Content[]): Markup {
  return markup`<section class="footer">${paragraphs.map((text) => text && markup`<p>${text}</p>`)}</section>`
}
