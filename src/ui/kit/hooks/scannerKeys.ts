import { useContext, useEffect, useEffectEvent, useRef } from 'react'
import type { Coded } from '../productSearch.ts'
import { type Keystroke, type Place, scannedBehind } from '../scans.ts'
import { toast } from '../toast.ts'
import { isOnTop, type Layer, LayerContext } from './layers.ts'
import { useText } from './text.tsx'

interface WrittenKey extends Keystroke {
  readonly field: Element | null
  /** Makes the field what it was before this key. */
  readonly undo: () => void
}

/** Longer than a scanner stops within a code. Nobody's hand is back at the keys as soon. */
const REST_MS = 300

export function isFigureField(target: EventTarget | null): target is HTMLInputElement {
  return target instanceof HTMLInputElement && target.inputMode === 'decimal'
}

export function placeOf(field: Element | null): Place {
  if (isFigureField(field)) return 'figure'
  if (field?.matches('[type="search"], [role="combobox"]')) return 'search'
  return field?.matches('textarea, input:not([type="checkbox"])') ? 'text' : 'nowhere'
}

export function writesCharacter({ key, repeat, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  return key.length === 1 && !repeat && !ctrlKey && !altKey && !metaKey
}

/**
 * Hears every key of the window first, with all that was written before it since the last key that wrote nothing, or the
 * last press of the mouse. A rest is heard without a key. The answer says whether a scan was found, which then is over.
 */
export function useKeystrokes(hear: (written: readonly WrittenKey[], event?: KeyboardEvent) => boolean): void {
  const latest = useRef(hear)
  latest.current = hear
  useEffect(() => {
    let written: readonly WrittenKey[] = []
    let timer: ReturnType<typeof setTimeout>
    const rest = () => {
      if (latest.current(written)) written = []
    }
    const listen = (event: KeyboardEvent) => {
      const { key, timeStamp: at, location } = event
      // A scanner sends it before a capital.
      if (key === 'Shift') return
      clearTimeout(timer)
      if (at - (written.at(-1)?.at ?? at) > REST_MS) rest()
      if (latest.current(written, event) || !writesCharacter(event)) written = []
      if (!writesCharacter(event)) return
      // Not the event's: the end of the last scan has moved the cursor.
      const field = document.activeElement
      const isOnKeypad = location === KeyboardEvent.DOM_KEY_LOCATION_NUMPAD
      written = [...written.slice(-99), { key, at, isOnKeypad, field, undo: undoFor(field) }]
      timer = setTimeout(rest, REST_MS)
    }
    const press = () => {
      rest()
      written = []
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

/** A form that takes goods by their codes. */
interface GoodsForm {
  readonly layer: Layer | undefined
  readonly products: () => readonly Coded[]
  readonly take: (code: string, field: Element | null) => void
}

/** Those in sight. */
const goodsForms: GoodsForm[] = []

/**
 * For a form that takes goods: it gets each scanned code, with the field that the cursor stood in. Only a text, such as a
 * note, keeps what is scanned into it. `products` are all whose codes may come, archived ones too: by them a code that is
 * as short as a figure is told from one.
 */
export function useScans(products: readonly Coded[], onScan: GoodsForm['take']): void {
  const layer = useContext(LayerContext)
  const known = useEffectEvent(() => products)
  const take = useEffectEvent(onScan)
  useEffect(() => {
    const form: GoodsForm = { layer, products: () => known(), take: (code, field) => take(code, field) }
    goodsForms.push(form)
    return () => void goodsForms.splice(goodsForms.indexOf(form), 1)
  }, [layer])
}

/**
 * Takes scans out of the fields that they were typed into. The form that takes goods gets the code. Elsewhere it counts
 * for nothing: the code of a can opened the till with 96,385,074 francs.
 */
export function useFigureGuard(isOn: boolean): void {
  const { l } = useText()
  /** A scanner may send two endings, and the second one would press what the first has led to. */
  const endsUntil = useRef(0)
  useKeystrokes((written, event) => {
    // One of them ends a scan, or a rest does: some scanners send neither.
    if (!isOn || (event && event.key !== 'Enter' && event.key !== 'Tab')) return false
    const form = goodsForms.findLast(({ layer }) => isOnTop(layer))
    const field = document.activeElement
    const place = guardedPlace(field, form)
    const scan = place && scannedBehind(form?.products() ?? [], written, place, event?.timeStamp)
    if (event && (scan || (written.length === 0 && event.timeStamp <= endsUntil.current))) {
      event.preventDefault()
      event.stopPropagation()
    }
    if (!scan) return false
    endsUntil.current = (event?.timeStamp ?? written.at(-1)?.at ?? 0) + REST_MS
    written[scan.start]?.undo()
    if (form) form.take(scan.code, field)
    else
      toast.error(
        l(
          'That was a scanned barcode, not a figure. Nothing has changed.',
          'Iyo ni barcode yasomwe, si umubare. Nta cyahindutse.',
        ),
      )
    return true
  })
}

/** Where a scan may not stay. The Enter behind it would answer a question above a form of goods. */
function guardedPlace(field: Element | null, form: GoodsForm | undefined): Place | undefined {
  const place = placeOf(field)
  const isGuarded = form
    ? place !== 'text' || field?.matches('[inputmode]')
    : place === 'figure' || (goodsForms.length > 0 && field instanceof HTMLButtonElement)
  return isGuarded ? place : undefined
}

/** Makes the field what it is now. */
function undoFor(field: EventTarget | null): () => void {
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
