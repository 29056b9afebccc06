/**
 * Takes scans out of the fields that they were typed into. The form that takes goods gets the code. Elsewhere it counts
 * for nothing: the code of a can opened the till with 96,385,074 francs. Which keys are a scan, `scans.ts` tells.
 */
import { type RefObject, useContext, useEffect, useEffectEvent } from 'react'
import { isOnTop, type Layer, LayerContext } from '../hooks/layers.ts'
import { useText } from '../hooks/text.tsx'
import type { Coded } from '../productSearch.ts'
import { toast } from '../toast.ts'
import { closeWith } from './chooseByKey.ts'
import { goToFigure } from './nextField.ts'
import { type Keystroke, type Place, scannedBehind } from './scans.ts'

interface WrittenKey extends Keystroke {
  readonly field: Element | null
  /** The cursor rested behind a product that was just chosen. */
  readonly isBehindChoice: boolean
  /** Makes the field what it was before this key. */
  readonly undo: () => void
}

/** A pause of this length ends a scan: no scanner makes one within a code, and no hand types so soon behind it. */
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

/** A form that takes goods by their codes, as `useScans` got it. */
interface GoodsForm {
  readonly layer: Layer | undefined
  readonly products: () => readonly Coded[]
  readonly take: (code: string, field: Element | null) => void
  readonly search: RefObject<HTMLInputElement | null> | undefined
}

/** Those on the page that is shown, and in its dialogs. */
const goodsForms: GoodsForm[] = []

/**
 * For a form that takes goods: it gets each scanned code, with the field that the cursor stood in. Only a text, such as a
 * note, keeps what is scanned into it. `products` are all whose codes may come, archived ones too: a code as short as a
 * figure is known by them alone.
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
    /** Until then, another Enter or Tab comes from the scanner, too. It would press the button that the first has led to. */
    let endsUntil = 0

    /** Answers whether a scan was typed. Without `endedAt`, neither Enter nor Tab has followed it. */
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
      // A scan must not replace a product chosen by hand.
      if (form) form.take(scan.code, first?.isBehindChoice ? null : field)
      else refuse()
      return true
    }
    const listen = (event: KeyboardEvent) => {
      const { key, shiftKey, timeStamp: at, location } = event
      // A scanner sends it before a capital.
      if (key === 'Shift') return
      clearTimeout(timer)
      const writes = writesCharacter(event)
      const isEnding = key === 'Enter' || (key === 'Tab' && !shiftKey)
      // Any other key comes from a hand, and the scan before it is over.
      if (!(writes || isEnding) || at - (written.at(-1)?.at ?? at) > REST_MS) takeScan()
      if (!isEnding) endsUntil = 0
      else if (takeScan(at) || (written.length === 0 && at <= endsUntil)) {
        event.preventDefault()
        event.stopPropagation()
      }
      if (!writes) written = []
      else {
        leadOn(key)
        // Not the event's target: the scan that was just taken, or `leadOn`, may have moved the cursor.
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

/** The form that gets what is scanned now: the one on top, or the till, which sells also what is scanned into its dialogs. */
const formOfGoods = () => goodsForms.findLast(({ layer, search }) => search || isOnTop(layer))

/** In a product field whose product was just chosen. */
const restsBehindChoice = (field: Element | null) => field?.matches('[data-rests]') === true

/** To where the character belongs: on a button of the till it would be lost, and a figure behind a choice says how many. */
function leadOn(key: string): void {
  const field = document.activeElement
  const search = formOfGoods()?.search?.current
  if (field && restsBehindChoice(field)) /[\d.,]/.test(key) && goToFigure(field)
  else if (key !== ' ' && search && !search.closest('[inert]') && !field?.closest(typesItself)) {
    search.focus()
    search.select()
  }
}

/**
 * Where the cursor stands, if a scan may not stay there. Nor may it on a button of a question above a form of goods: the
 * scanner's Enter would press that button.
 */
function guardedPlace(field: Element | null, form: GoodsForm | undefined): Place | undefined {
  const place = placeOf(field)
  const isGuarded = form
    ? form.search || place !== 'text' || field?.matches('[inputmode]')
    : place === 'figure' || (goodsForms.length > 0 && field instanceof HTMLButtonElement)
  return isGuarded ? place : undefined
}

/** Notes what the field holds now. What it answers puts that back. */
export function undoFor(field: EventTarget | null): () => void {
  // An open list. What it pointed at before the scan is taken, as by a press elsewhere.
  if (field instanceof HTMLOptionElement) return () => void closeWith(field)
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
    // Not by `value`: React would take that for its own change, and not tell the form.
    field.setRangeText(value, 0, field.value.length)
    field.dispatchEvent(new Event('input', { bubbles: true }))
    field.setSelectionRange(selectionStart, selectionEnd)
  }
}
