import { withoutBlanks } from '../../shared/productCode.ts'
import { type Coded, findByCode } from './productSearch.ts'

/** A key, and the time of it in milliseconds. */
export interface Keystroke {
  readonly key: string
  readonly at: number
  readonly isOnKeypad?: boolean
}

/** Where the keys went: into a figure, a text, a search, or nowhere, as on a button. */
export type Place = 'figure' | 'text' | 'search' | 'nowhere'

export interface Scan {
  readonly code: string
  /** The first of its keys. */
  readonly start: number
}

/** Of the shortest barcode that goods carry by themselves. */
const BARCODE_LENGTH = 8
/** Of the shortest code that a shop gives its goods itself. */
const OWN_LENGTH = 4
/** The same where nobody means a figure. */
const SOUGHT_LENGTH = 3
/** Between the keys of a slow scanner. A busy computer hears a hand like that, too. */
const QUICK_MS = 70
/** Wireless scanners and busy computers stop within a code: no longer than this, and no more often. */
const PAUSE_MS = 250
const MOST_PAUSES = 2

/** Like 12 500 or 12,500.75, as only a hand writes it. */
const isPunctuated = (code: string) => /^\d+[., ][\d., ]*$/.test(code)

/** Or like 10000000. Nobody types a sum of twelve digits. */
const isSum = (code: string) => /^\d{1,9}00$/.test(code) || isPunctuated(code)

/** A code has a digit and no blank. A word has none, and a name may have both. */
export const mayBeCode = (text: string) => /^\S*\d\S*$/.test(text)

/** Whether the last digit proves the others, as on all printed goods. */
function isPrinted(code: string): boolean {
  const digits = [...code].reverse().map(Number)
  const sum = digits.reduce((sum, digit, place) => sum + digit * (place % 2 ? 3 : 1), 0)
  return /^([1-9]\d{12}|\d{12}|\d{8})$/.test(code) && sum % 10 === 0
}

function barcodeBehind(products: readonly Coded[], typed: string): string | undefined {
  let longest = ''
  for (const { barcode } of products) {
    const code = withoutBlanks(barcode ?? '')
    if (code.length > longest.length && typed.endsWith(code)) longest = code
  }
  return longest.length < BARCODE_LENGTH ? undefined : longest
}

/**
 * The code that a scanner has typed, alone or behind something else. It is asked for when Enter or Tab ends the keys, or
 * when nothing came for a while. What may be a figure or a word stays one. The pace alone can't tell: a busy computer hears
 * a whole figure at once, and a code in pieces.
 */
export function scannedBehind(
  products: readonly Coded[],
  keys: readonly Keystroke[],
  place: Place,
  endedAt = Number.POSITIVE_INFINITY,
): Scan | undefined {
  const last = keys.at(-1)
  if (!last) return undefined
  const isFigure = place === 'figure'
  const typed = keys.map(({ key }) => key).join('')
  const scanFrom = (start: number): Scan => ({ code: typed.slice(start), start })
  // Later, it was pressed by hand.
  const isEnded = endedAt - last.at <= PAUSE_MS
  const times = [...keys.map(({ at }) => at), ...(isEnded ? [endedAt] : [])]
  const gapBefore = (index: number) => (times[index] ?? 0) - (times[index - 1] ?? Number.NEGATIVE_INFINITY)

  // A scan begins behind a pause, and holds no more and no longer ones than a scanner makes. A hand makes more.
  const starts = [...times.keys()].filter((index) => gapBefore(index) > QUICK_MS)
  const begun = starts.findLast((index) => gapBefore(index) > PAUSE_MS) ?? 0
  const isAtPace = (start: number) => start >= begun && starts.filter((pause) => pause > start).length <= MOST_PAUSES

  // A product's barcode counts at any pace, unless a hand may have typed it as a sum, or to look for it.
  const barcode = barcodeBehind(products, typed)
  if (barcode) {
    let start = typed.length - barcode.length
    // The zeros that begin a stored code, and that the scanner leaves out, may be those of a typed 800.
    if (/^0+$/.test(typed.slice(start, begun))) start = begun
    const mayBeTyped = place === 'search' || (isFigure && isSum(barcode))
    if (mayBeTyped && !isAtPace(start)) return undefined
    // The scanner may put a sign in front, or a zero that the product list has dropped: it would make 30 of a typed 3.
    while (gapBefore(start) <= QUICK_MS && /[^1-9]/.test(typed[start - 1] ?? '')) start--
    return { code: barcode, start }
  }
  // No figure has so many digits or letters: this, too, counts at any pace.
  const isNoFigure = isFigure && /^\d{12,}$|[a-z].{7}/i.test(typed) && mayBeCode(typed)
  if (isFigure && last.isOnKeypad && !isNoFigure) return undefined

  // An unknown code of that length. By its last digit or first letter it is told from a figure before it.
  const scans = starts.filter((start) => isNoFigure || isAtPace(start)).map(scanFrom)
  const isWhole = ({ code }: Scan) => isPrinted(code) || (isFigure && /^[a-z]/i.test(code))
  const { code, start } = scans.find(isWhole) ?? scans.find(({ start }) => start === begun) ?? scanFrom(typed.length)
  const isCode = place === 'text' ? isPrinted(code) : mayBeCode(code) && !(isFigure && isSum(code))
  if (isCode && code.length >= BARCODE_LENGTH) return { code, start }
  // Where it began isn't known. The figure before it is lost, but in sight.
  if (isNoFigure) return scanFrom(0)

  // A shorter one takes a product and, where it may be a figure or a word, an ending.
  const isSought = !isFigure && place !== 'text'
  if (!isEnded && !isSought) return undefined
  const own = scanFrom(starts.at(-1) ?? 0)
  const isLong = own.code.length >= (isSought ? SOUGHT_LENGTH : OWN_LENGTH)
  const isOwn = isLong && !isPunctuated(own.code) && findByCode(products, own.code) !== undefined
  if (isOwn && (place !== 'text' || mayBeCode(own.code))) return own
  // With an ending, it needs no product there.
  return isEnded && isSought && isAtPace(0) && typed.length >= OWN_LENGTH && mayBeCode(typed) ? scanFrom(0) : undefined
}
