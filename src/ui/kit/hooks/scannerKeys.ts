import { type RefObject, useContext, useEffect, useEffectEvent } from 'react'
import type { Coded } from '../productSearch.ts'
import { type Keystroke, type Place, scannedBehind } from '../scans.ts'
import { toast } from '../toast.ts'
import { isOnTop, type Layer, LayerContext } from './layers.ts'
import { goToFigure } from './nextField.ts'
import { useText } from './text.tsx'

interface WrittenKey extends Keystroke {
  readonly field: Element | null
  /** The cursor rested behind a product that was just chosen. */
  readonly isBehindChoice: boolean
  /** Makes the field what it was before this key. */
  readonly undo: () => void
}

/** Longer than a scanner stops within a code. Nobody's hand is back at the keys as soon. */
const REST_MS = 300

export function isFigureField(target: EventTarget | null): target is HTMLInputElement {
  return target instanceof HTMLInputElement && target.inputMode === 'decimal'
}

function placeOf(field: Element | null): Place {
  if (isFigureField(field)) return 'figure'
  if (field?.matches('[type="search"], [role="combobox"]')) return 'search'
  return field?.matches('textarea, input:not([type="checkbox"])') ? 'text' : 'nowhere'
}

export function writesCharacter({ key, repeat, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  return key.length === 1 && !repeat && !ctrlKey && !altKey && !metaKey
}

/** A form that takes goods by their codes. */
interface GoodsForm {
  readonly layer: Layer | undefined
  readonly products: () => readonly Coded[]
  readonly take: (code: string, field: Element | null) => void
  readonly search: RefObject<HTMLInputElement | null> | undefined
}

/** Those in sight. */
const goodsForms: GoodsForm[] = []

/**
 * For a form that takes goods: it gets each scanned code, with the field that the cursor stood in. Only a text, such as a
 * note, keeps what is scanned into it. `products` are all whose codes may come, archived ones too: by them a code that is
 * as short as a figure is told from one.
 *
 * The till gives its `search` field too. It then gets every scan, from texts and dialogs as well, and what is typed outside
 * any field goes to the search. There a code stays in sight until the till has sold it.
 */
export function useScans(
  products: readonly Coded[],
  onScan: GoodsForm['take'],
  search?: RefObject<HTMLInputElement | null>,
): void {
  const layer = useContext(LayerContext)
  const known = useEffectEvent(() => products)
  const take = useEffectEvent(onScan)
  useEffect(() => {
    const form: GoodsForm = { layer, products: () => known(), take: (code, field) => take(code, field), search }
    goodsForms.push(form)
    return () => void goodsForms.splice(goodsForms.indexOf(form), 1)
  }, [layer, search])
}

const typesItself = 'input:not([type="checkbox"]), select, textarea'

/**
 * Takes scans out of the fields that they were typed into. The form that takes goods gets the code. Elsewhere it counts
 * for nothing: the code of a can opened the till with 96,385,074 francs.
 */
export function useScanner(): void {
  const { l } = useText()
  const refuse = useEffectEvent(() =>
    toast.error(
      l(
        'That was a scanned barcode, not a figure. Nothing has changed.',
        'Iyo ni barcode yasomwe, si umubare. Nta cyahindutse.',
      ),
    ),
  )
  useEffect(() => {
    /** The characters since the last other key or press of the mouse. */
    let written: readonly WrittenKey[] = []
    let timer: ReturnType<typeof setTimeout>
    /** A scanner may send two endings, and the second one would press what the first has led to. */
    let endsUntil = 0

    /** Some scanners send no ending: then a pause, the mouse or Shift+Tab has ended the scan. */
    const takeScan = (endedAt?: number): boolean => {
      const form = formOfGoods()
      const field = document.activeElement
      const place = guardedPlace(field, form)
      const scan = place && scannedBehind(form?.products() ?? [], written, place, endedAt)
      if (!scan) return false
      endsUntil = (endedAt ?? written.at(-1)?.at ?? 0) + REST_MS
      const first = written[scan.start]
      written = []
      if (!form?.search || first?.field !== form.search.current) first?.undo()
      // It takes the place of no product that was found by hand.
      if (form) form.take(scan.code, first?.isBehindChoice ? null : field)
      else refuse()
      return true
    }
    const listen = (event: KeyboardEvent) => {
      const { key, shiftKey, timeStamp: at, location } = event
      // A scanner sends it before a capital.
      if (key === 'Shift') return
      clearTimeout(timer)
      // No scanner sends it.
      const isShiftTab = key === 'Tab' && shiftKey
      const isEnding = key === 'Enter' || (key === 'Tab' && !shiftKey)
      if (isShiftTab || at - (written.at(-1)?.at ?? at) > REST_MS) takeScan()
      if (!isEnding) endsUntil = 0
      else if (takeScan(at) || (written.length === 0 && at <= endsUntil)) {
        event.preventDefault()
        event.stopPropagation()
      }
      if (!writesCharacter(event)) written = []
      else {
        leadOn(key)
        // Not the event's: the end of the last scan has moved the cursor.
        const field = document.activeElement
        const isBehindChoice = restsBehindChoice(field)
        const isOnKeypad = location === KeyboardEvent.DOM_KEY_LOCATION_NUMPAD
        written = [...written.slice(-99), { key, at, isOnKeypad, field, isBehindChoice, undo: undoFor(field) }]
        timer = setTimeout(takeScan, REST_MS)
      }
    }
    const press = () => {
      takeScan()
      written = []
      endsUntil = 0
    }
    window.addEventListener('keydown', listen, true)
    window.addEventListener('pointerdown', press, true)
    return () => {
      clearTimeout(timer)
      window.removeEventListener('keydown', listen, true)
      window.removeEventListener('pointerdown', press, true)
    }
  }, [])
}

/** The one that gets what is scanned now. The till sells also what is scanned into a dialog above it. */
const formOfGoods = () => goodsForms.findLast(({ layer, search }) => search || isOnTop(layer))

/** In a product field whose product was just chosen. */
const restsBehindChoice = (field: Element | null) => field?.matches('[data-rests]') === true

/** To where the character belongs: on a button of the till it would be lost, and a figure behind a choice says how many. */
function leadOn(key: string): void {
  const field = document.activeElement
  const search = formOfGoods()?.search?.current
  if (field && restsBehindChoice(field)) /[\d.,]/.test(key) && goToFigure(field)
  else if (key !== ' ' && search && !search.closest('[inert]') && !field?.matches(typesItself)) {
    search.focus()
    search.select()
  }
}

/** Where a scan may not stay. The Enter behind it would answer a question above a form of goods. */
function guardedPlace(field: Element | null, form: GoodsForm | undefined): Place | undefined {
  const place = placeOf(field)
  const isGuarded = form
    ? form.search || place !== 'text' || field?.matches('[inputmode]')
    : place === 'figure' || (goodsForms.length > 0 && field instanceof HTMLButtonElement)
  return isGuarded ? place : undefined
}

/** Makes the field what it is now. */
export function undoFor(field: EventTarget | null): () => void {
  if (field instanceof HTMLSelectElement) {
    const { value } = field
    return () => {
      if (field.value === value) return
      field.value = value
      field.dispatchEvent(new Event('change', { bubbles: true }))
    }
  }
  const isText = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
  // A checkbox has no text.
  if (!isText || field.selectionStart === null) return () => {}
  const { value, selectionStart, selectionEnd } = field
  return () => {
    // React takes a value that is set for its own, and would tell nobody.
    field.setRangeText(value, 0, field.value.length)
    field.dispatchEvent(new Event('input', { bubbles: true }))
    field.setSelectionRange(selectionStart, selectionEnd)
  }
}
