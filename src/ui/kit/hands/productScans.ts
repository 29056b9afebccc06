import { type KeyboardEvent, type RefObject, useRef } from 'react'
import { flushSync } from 'react-dom'
import type { Coded } from '../productSearch.ts'
import { goToFigure, goToNext } from './nextField.ts'
import { isFigureField, useScans } from './scannerKeys.ts'

type Elements = readonly (Element | null)[]

/**
 * For a form with product fields and a figure behind each: the cursor goes to the figure of what was scanned, before a
 * hand can type on. `take` gets the code and the number of the product field that has the cursor, -1 for none. It
 * answers which one holds the code now, or nothing where it refuses the scan: the cursor then stands nowhere, so that
 * what is typed next joins no figure. Give what comes back as `ref` to any element in the form.
 */
export function useProductScans(
  products: readonly Coded[],
  take: (code: string, at: number) => number | undefined,
): RefObject<HTMLDivElement | null> {
  const inForm = useRef<HTMLDivElement>(null)
  const pickers = (): Elements => [...(inForm.current?.closest('form')?.querySelectorAll('[role="combobox"]') ?? [])]
  useScans(products, (code, field) => {
    const at = pickers().indexOf(field)
    const filled = flushSync(() => take(code, at))
    const picker = filled === undefined ? undefined : pickers()[filled]
    if (picker) goToFigure(picker)
    else (document.activeElement as HTMLElement).blur()
  })
  return inForm
}

/**
 * For a form that is sent by its button alone: Enter sends nothing. Behind a figure it goes on, as Tab does. Behind a text
 * the cursor then stands nowhere, or the text would keep the next scan.
 */
export function endField(event: KeyboardEvent<HTMLElement>): void {
  const { key, target } = event
  if (key !== 'Enter' || event.defaultPrevented || !(target instanceof HTMLInputElement)) return
  event.preventDefault()
  target.blur()
  if (isFigureField(target)) goToNext(target, '.input, .button')
}

/** What a form holds of a product field. */
export interface ProductChoice {
  readonly productId: string
  /** What was typed or scanned for a product and found none. */
  readonly sought: string
}

/**
 * For a form of many lines: a scan fills the one whose product field has the cursor, else the first without a product,
 * else a new one.
 */
export function useLineScans<Line extends ProductChoice>(
  products: readonly Coded[],
  lines: readonly Line[],
  onChange: (lines: readonly Line[]) => void,
  newLine: () => Line,
): RefObject<HTMLDivElement | null> {
  return useProductScans(products, (code, at) => {
    const free = at < 0 ? lines.findIndex(({ productId, sought }) => !productId && !sought) : at
    const place = free < 0 ? lines.length : free
    onChange(lines.toSpliced(place, 1, { ...(lines[place] ?? newLine()), productId: '', sought: code }))
    return place
  })
}
