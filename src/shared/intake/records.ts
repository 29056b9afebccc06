import { headingKeyOf, isTableHeading } from './headings.ts'

export interface TextRecord {
  readonly cells: readonly string[]
  /** Where it begins in the text, from 1. */
  readonly line: number
  /** Its row in the table, from 0. Blank records count; a line break inside a cell does not. */
  readonly place: number
}

const lineBreak = /\r\n|\r|\n/

/** The records that hold anything. `sourceType` is "paste" or the extension of a text file. */
export function recordsOf(text: string, sourceType: string): { records: TextRecord[]; delimited: boolean } {
  const delimiter = delimiterOf(text, sourceType)
  if (delimiter) return { records: readQuoted(text, delimiter), delimited: true }
  return { records: (sourceType === 'csv' && oneQuotedColumn(text)) || plainLines(text), delimited: false }
}

function delimiterOf(text: string, sourceType: string): string | undefined {
  // A greeting may stand above a table that was copied from a sheet.
  if (sourceType === 'tsv' || text.split(lineBreak).some((line) => isTableHeading(line.split('\t')))) return '\t'
  const delimiter = mostFrequentInFirstRecord(text)
  if (sourceType === 'paste' && delimiter === ',' && isMessage(text)) return undefined
  if (sourceType !== 'txt' || !delimiter || delimiter === '\t') return delimiter
  // Sentences have commas too.
  const [firstLine = ''] = text.split(lineBreak, 1)
  return firstLine.split(delimiter).filter(headingKeyOf).length >= 2 ? delimiter : undefined
}

/** As in "at 5,500". In "Envelope A4,500" and "Pipe 1/2,500", a quantity stands behind the comma. */
const price = /(?<=^|[\s(@:=\p{Sc}]|frw|rwf)[1-9]\d{0,2}(?:,\d{3})+(?!,?\d)/giu

/** Quoted for the commas in it. In `"Best" soap`, the quotes are the buyer's. */
const quotedCell = /(?<=^|,)"(?:[^"]|"")*" *(?=,|$)/gm

/** Whether it has commas in its prices, and none that parts a heading or a figure, such as "20 reams", from the goods. */
function isMessage(text: string): boolean {
  const plain = text.replace(price, (figure) => figure.replaceAll(',', ''))
  const isColumn = (cell: string) =>
    /^\d[\d.]*(\p{L}[\p{L}.²³]*)?$/u.test(cell.replace(/[\s"]/g, '')) || headingKeyOf(cell)
  const rows = plain.split(lineBreak).map((line) => line.split(','))
  return (
    text.replace(quotedCell, '').search(price) >= 0 && !rows.some((cells) => cells.length > 1 && cells.some(isColumn))
  )
}

function mostFrequentInFirstRecord(text: string): string | undefined {
  const counts = new Map(['\t', ';', ','].map((sign) => [sign, 0]))
  let inQuotes = false
  for (const sign of text) {
    if (sign === '"') inQuotes = !inQuotes
    else if (sign === '\t') inQuotes = false
    if (inQuotes) continue
    if (sign === '\n' || sign === '\r') break
    const count = counts.get(sign)
    if (count !== undefined) counts.set(sign, count + 1)
  }
  const most = Math.max(1, ...counts.values())
  return [...counts].find(([, count]) => count === most)?.[0]
}

function plainLines(text: string): TextRecord[] {
  return text
    .split(lineBreak)
    .map((cell, index) => ({ cells: [cell], line: index + 1, place: index }))
    .filter(({ cells: [cell] }) => cell?.trim())
}

/** A table of one column shows no delimiter, yet its quotes are no part of its words. */
function oneQuotedColumn(text: string): TextRecord[] | undefined {
  try {
    const records = readQuoted(text)
    const lines = text.split(lineBreak)
    return records.every(({ line }) => lines[line - 1]?.startsWith('"')) ? records : undefined
  } catch {
    return undefined
  }
}

const wholeCell = /"(?!\n)(?:[^"\t]|"")*" *(?=[\t\n]|$)/y

/**
 * Spreadsheets copy a cell as it is, with its inches and its marks for "the same". They quote only one of several lines,
 * and that as a whole.
 */
function opensCopiedCell(signs: string, at: number): boolean {
  wholeCell.lastIndex = at
  return wholeCell.test(signs)
}

export function readQuoted(text: string, delimiter?: string): TextRecord[] {
  const signs = text.replace(/\r\n?/g, '\n')
  const records: TextRecord[] = []
  let record = { cells: [] as string[], line: 1, place: 0 }
  let cell = ''
  let line = 1
  let quotes: 'none' | 'open' | 'closed' = 'none'
  // The end of the text ends a record as a line break does.
  for (let at = 0; at <= signs.length; at++) {
    const sign = signs[at] ?? '\n'
    if (sign === '\n') line++
    if (quotes === 'open') {
      if (sign !== '"') cell += sign
      else if (signs[at + 1] === '"') cell += signs[at++]
      else quotes = 'closed'
    } else if (sign === delimiter || sign === '\n') {
      record.cells.push(cell)
      cell = ''
      quotes = 'none'
      if (sign === delimiter) continue
      if (record.cells.some((text) => text.trim())) records.push(record)
      record = { cells: [], line, place: record.place + 1 }
    } else if (sign === '"' && quotes === 'none' && /\p{N}/u.test(signs[at - 1] ?? '')) {
      // Inches, as in 1/2" and ½".
      cell += sign
    } else if (sign === '"' && (delimiter !== '\t' || (!cell && opensCopiedCell(signs, at)))) {
      if (cell || quotes === 'closed') throw new Error(`Malformed quotation mark near source line ${line}`)
      quotes = 'open'
    } else if (quotes === 'none') cell += sign
    else if (sign !== ' ' && sign !== '\t')
      throw new Error(`Unexpected text after quoted field near source line ${line}`)
  }
  if (quotes === 'open') throw new Error(`Unterminated quoted field at source line ${record.line}`)
  return records
}
