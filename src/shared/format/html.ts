const entities: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#039;',
}

export function escapeHtml(value: unknown): string {
  return String(value ?? '').replace(/[&<>"']/g, (sign) => entities[sign] as string)
}

/**
 * For every printed sheet: "2 / 5" at its foot, and one pixel at its right, where the engine drops the last part of a pixel
 * and with it the border of each box.
 */
export const SHEET_STYLE = `
@page { @bottom-right { content: counter(page) " / " counter(pages); font: 9px "Segoe UI", Arial, sans-serif; color: #5b6b82 } }
html { padding-right: 1px }`

/** A plain table whose first row is the head. A cell that is alone in its row has all the width. */
export function htmlTable(rows: readonly (readonly unknown[])[]): string {
  const [head, ...body] = rows
  if (!head) return ''
  const row = (cells: readonly unknown[], tag: 'th' | 'td') => {
    const start = tag === 'td' && cells.length === 1 && head.length > 1 ? `td colspan="${head.length}"` : tag
    return `<tr>${cells.map((cell) => `<${start}>${escapeHtml(cell)}</${tag}>`).join('')}</tr>`
  }
  return `<table><thead>${row(head, 'th')}</thead><tbody>${body.map((cells) => row(cells, 'td')).join('')}</tbody></table>`
}
