import type { KeyboardEvent } from 'react'

/**
 * To the next control of the wanted kind behind this one. Its text is selected, as by Tab: the browser alone would set the
 * cursor behind “pcs”, and a typed “kg” make “pcskg” of it. Answers whether there is one.
 */
export function goToNext(control: Element, wanted = 'input, select, textarea'): boolean {
  const scope = control.closest('form, .dialog, .page') ?? document.body
  const next = [...scope.querySelectorAll<HTMLElement>(wanted)].find(
    (other) =>
      control.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING &&
      other.matches(':enabled') &&
      other.checkVisibility(),
  )
  next?.focus()
  if (next instanceof HTMLInputElement) next.select()
  return next !== undefined
}

/** To the same column's field in the row below, as in a spreadsheet. Answers whether there is one. */
export function goDown(field: Element): boolean {
  const cell = field.closest('td')
  const below = cell?.parentElement?.nextElementSibling?.children[cell.cellIndex]?.querySelector('input')
  below?.focus()
  return Boolean(below)
}

/** To the figure behind a product: it says how many. */
export const goToFigure = (productField: Element) => goToNext(productField, '[inputmode="decimal"]')

/** What is typed anew. A day or a time usually stands there already, and figures meant for another field would change it. */
const typedFields = '.input:is(input, textarea):not([role="combobox"], [inputmode="numeric"])'

/**
 * For a field that another one follows: whoever types on behind Enter, without a look, is in that one. Only where the next
 * typed field is always the one that is meant. In a whole form, this sent what was half changed and changed what was chosen.
 */
export function goOnByEnter(event: KeyboardEvent<HTMLInputElement>): void {
  if (event.key !== 'Enter') return
  event.preventDefault()
  goToNext(event.currentTarget, typedFields)
}
