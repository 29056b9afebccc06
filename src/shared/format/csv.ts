/** At the start of a file, it tells spreadsheets that the text is UTF-8. */
export const BYTE_ORDER_MARK = '\ufeff'

/**
 * One quoted cell. Spreadsheets run a text that begins with one of these signs as a formula, even between quotes and
 * after blanks; the apostrophe in front keeps a product named "=cmd|…" a text. Numbers are safe and stay numbers.
 */
export function csvCell(value: string | number | null | undefined): string {
  const text = String(value ?? '')
  const safe = typeof value === 'string' && /^[\s\u0000-\u001f]*[=+\-@]/.test(text) ? `'${text}` : text
  return `"${safe.replaceAll('"', '""')}"`
}

export function csvText(rows: readonly (readonly (string | number | null | undefined)[])[]): string {
  return rows.map((row) => row.map(csvCell).join(',')).join('\r\n')
}
