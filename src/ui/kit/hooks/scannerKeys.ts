import { useContext, useEffect, useEffectEvent, useRef } from 'react'
import { type Coded, findByCode } from '../productSearch.ts'
import { BARCODE_LENGTH, type Keystroke, SCANNER_GAP_MS, SHORTEST_CODE } from '../scans.ts'
import { toast } from '../toast.ts'
import { isOnTop, type Layer, LayerContext } from './layers.ts'
import { useText } from './text.tsx'

interface UndoableKeystroke extends Keystroke {
  readonly place: EventTarget | null
  /** Makes the field what it was before this key. */
  readonly undo: () => void
}

/** The end of a scan may be heard late. Nobody's hand is back at the keys as soon. */
const SCAN_REST_MS = 300

export function isFigureField(target: EventTarget | null): target is HTMLInputElement {
  return target instanceof HTMLInputElement && target.inputMode === 'decimal'
}

export function writesCharacter({ key, repeat, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  return key.length === 1 && !repeat && !ctrlKey && !altKey && !metaKey
}

/** Hears every key of the window first, with all that was written up to it since the last key that wrote nothing. */
export function useKeystrokes(hear: (event: KeyboardEvent, written: readonly UndoableKeystroke[]) => void): void {
  const latest = useRef(hear)
  latest.current = hear
  useEffect(() => {
    let written: readonly UndoableKeystroke[] = []
    const listen = (event: KeyboardEvent) => {
      const { key, timeStamp, target } = event
      // A scanner sends it before a capital.
      if (key === 'Shift') return
      const writes = writesCharacter(event)
      if (writes) written = [...written.slice(-99), { key, at: timeStamp, place: target, undo: undoFor(target) }]
      latest.current(event, written)
      if (!writes) written = []
    }
    window.addEventListener('keydown', listen, true)
    return () => window.removeEventListener('keydown', listen, true)
  }, [])
}

/** A form that takes goods by their codes. */
interface GoodsForm {
  readonly layer: Layer | undefined
  readonly knows: (code: string) => boolean
  readonly take: (code: string, place: Element | null) => void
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
  const knows = useEffectEvent((code: string) => findByCode(products, code) !== undefined)
  const take = useEffectEvent(onScan)
  useEffect(() => {
    const form: GoodsForm = { layer, knows: (code) => knows(code), take: (code, place) => take(code, place) }
    goodsForms.push(form)
    return () => void goodsForms.splice(goodsForms.indexOf(form), 1)
  }, [layer])
}

interface GuardedKey extends UndoableKeystroke {
  readonly place: Element | null
  /** It was typed behind a figure that stood there. */
  readonly joins: boolean
}

/** Keys that came at a scanner's pace, where a scan may not stay. */
interface Run {
  readonly keys: readonly GuardedKey[]
  /** It is a scan: nothing more of it reaches the page. */
  readonly isScan?: boolean
  /** What gets the code. Without one it counts for nothing. */
  readonly form?: GoodsForm | undefined
}

const codeOf = ({ keys }: Run) => keys.map(({ key }) => key).join('')

/** Whether these keys are a code. `isEnded` says that the scanner's Enter or Tab came behind them. */
function isCode(run: Run, isEnded: boolean): boolean {
  const { keys, form } = run
  const [first] = keys
  if (!first || keys.length < SHORTEST_CODE) return false
  const code = codeOf(run)
  // Where people type names, some of them are as quick.
  if (first.place?.matches('[type="search"], [role="combobox"]') && !/^\S*\d\S*$/.test(code)) return false
  if (keys.length >= BARCODE_LENGTH) return true
  // Elsewhere it may be a figure, though not on the button of a question.
  if (!form) return isEnded && first.place instanceof HTMLButtonElement
  // A scale, too, sends its figure at this pace, but with decimals, and not behind another one.
  return form.knows(code) || first.joins || (isEnded && !/^\d+[.,]/.test(code))
}

/**
 * Takes scans out of the fields that they were typed into. The form that takes goods gets the code. Elsewhere it counts
 * for nothing: the code of a can opened the till with 96,385,074 francs. Its ending doesn't matter, since the eighth key
 * already tells it. Shorter figures may come from a scale or a key that writes three zeros.
 */
export function useFigureGuard(isOn: boolean): void {
  const { l } = useText()
  const run = useRef<Run>({ keys: [] })
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  /** Until then, what no hand would press belongs to the last scan. */
  const restUntil = useRef(0)

  /** Ends the run, and answers whether it was a scan. */
  const end = (isEnded: boolean): boolean => {
    const ended = run.current
    const [first] = ended.keys
    run.current = { keys: [] }
    clearTimeout(timer.current)
    if (!first || !(ended.isScan || isCode(ended, isEnded))) return false
    if (!ended.isScan) first.undo()
    if (ended.form) ended.form.take(codeOf(ended), first.place)
    else
      toast.error(
        l(
          'That was a scanned barcode, not a figure. Nothing has changed.',
          'Iyo ni barcode yasomwe, si umubare. Nta cyahindutse.',
        ),
      )
    return true
  }
  useKeystrokes((event) => {
    if (!isOn) return
    const { key, timeStamp: at } = event
    const writes = writesCharacter(event)
    const drop = () => {
      restUntil.current = at + SCAN_REST_MS
      event.preventDefault()
      event.stopPropagation()
    }
    const last = run.current.keys.at(-1)
    const goesOn = last !== undefined && at - last.at <= SCANNER_GAP_MS
    // Some scanners end with nothing: then it is the next key, or the timer, that ends their code.
    if (last && !(goesOn && writes) && end(goesOn && (key === 'Enter' || key === 'Tab')))
      restUntil.current = last.at + SCAN_REST_MS
    const form = goodsForms.findLast(({ layer }) => isOnTop(layer))
    // The figure of what was scanned may follow a tenth of a second later.
    if (at <= restUntil.current && !(writes && form)) return drop()
    restUntil.current = 0
    // Not the event's: the end of the last scan has moved the cursor.
    const place = document.activeElement
    if (!writes || !isGuarded(place, form)) return

    const joins = isFigureField(place) && Boolean(place.selectionStart)
    const keys = [...run.current.keys, { key, at, place, joins, undo: undoFor(place) }]
    const wasScan = run.current.isScan
    const isScan = wasScan || (keys.length >= BARCODE_LENGTH && isCode({ keys }, false))
    run.current = { keys, form, isScan }
    clearTimeout(timer.current)
    timer.current = setTimeout(end, SCAN_REST_MS, false)
    if (!isScan) return
    drop()
    if (!wasScan) keys[0]?.undo()
  })
}

/** Whether a scan may not stay where the cursor stands. The Enter behind it would answer a question above a form of goods. */
function isGuarded(place: Element | null, form: GoodsForm | undefined): boolean {
  if (!form) return isFigureField(place) || (goodsForms.length > 0 && place instanceof HTMLButtonElement)
  return !place?.matches('textarea, input:not([type="search"], [type="checkbox"], [inputmode], [role="combobox"])')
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
