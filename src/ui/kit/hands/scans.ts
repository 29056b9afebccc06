/**
 * Tells what a scanner has typed from what a hand has. Each rule is there because something went wrong without it: those
 * cases stand in `tests/ui/scans.test.ts`.
 */
import { withoutBlanks } from '../../../shared/productCode.ts'
import { type Coded, findByCode } from '../productSearch.ts'

/** A typed character, and when its key went down, in milliseconds. */
export interface Keystroke {
  readonly key: string
  readonly at: number
  readonly isOnKeypad?: boolean
}

/** Where the keys went: into a figure, a text, a search, or nowhere, as on a button. */
export type Place = 'figure' | 'text' | 'search' | 'nowhere'

export interface Scan {
  readonly code: string
  /** The index of its first key among all that were typed. */
  readonly start: number
}

/** The shortest barcode printed on goods has so many digits. */
const BARCODE_LENGTH = 8
/** A code that a shop gives its goods itself must have so many characters, or a typed 12 would be a product. */
const OWN_LENGTH = 4
/** So many are enough where no figure is typed, as in a search. */
const SOUGHT_LENGTH = 3
/** Even a slow scanner is as quick as this from key to key. A hand isn't, but a busy computer may hear it so. */
const QUICK_MS = 70
/** A wireless scanner or a busy computer may pause within a code, but no longer than this, and no more often. */
const PAUSE_MS = 250
const MOST_PAUSES = 2

/** Like 12 500 or 12,500.75: no scanner sends that. */
const isPunctuated = (code: string) => /^\d+[., ][\d., ]*$/.test(code)

/** A round figure, such as 10000000, may have as many digits as a barcode. But nobody types a sum of twelve. */
const isSum = (code: string) => /^\d{1,9}00$/.test(code) || isPunctuated(code)

/** A code has a digit and no blank. A word has none, and a name may have both. */
export const mayBeCode = (text: string) => /^\S*\d\S*$/.test(text)

/** Whether the last digit is the check digit of the others, as in all barcodes printed on goods. */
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
  // An Enter or Tab that comes later was pressed by hand.
  const isEnded = endedAt - last.at <= PAUSE_MS
  const times = [...keys.map(({ at }) => at), ...(isEnded ? [endedAt] : [])]
  const gapBefore = (index: number) => (times[index] ?? 0) - (times[index - 1] ?? Number.NEGATIVE_INFINITY)

  // A scan begins behind a pause, and has few and short ones within. What a hand types is full of them.
  const starts = [...times.keys()].filter((index) => gapBefore(index) > QUICK_MS)
  const begun = starts.findLast((index) => gapBefore(index) > PAUSE_MS) ?? 0
  const isAtPace = (start: number) => start >= begun && starts.filter((pause) => pause > start).length <= MOST_PAUSES
  // The scanner may leave out the zeros that begin a code. Those of a typed 800 are no part of it.
  const isTypedZero = (start: number) => /^0+$/.test(typed.slice(start, begun))

  // A product's barcode counts at any pace, except where a hand may have typed it: in a search, or as a round sum.
  const barcode = barcodeBehind(products, typed)
  if (barcode) {
    let start = typed.length - barcode.length
    if (isTypedZero(start)) start = begun
    const mayBeTyped = place === 'search' || (isFigure && isSum(barcode))
    if (mayBeTyped && !isAtPace(start)) return undefined
    // The scanner may put a sign in front, or a zero that the product list has dropped: it would make 30 of a typed 3.
    while (gapBefore(start) <= QUICK_MS && /[^1-9]/.test(typed[start - 1] ?? '')) start--
    return { code: barcode, start }
  }
  // No figure has so many digits, or letters. So this is an unknown code, at any pace.
  const isNoFigure = isFigure && /^\d{12,}$|[a-z].{7}/i.test(typed) && mayBeCode(typed)
  if (isFigure && last.isOnKeypad && !isNoFigure) return undefined

  // An unknown code may stand behind a figure. It begins where the rest has a right check digit, or with a letter.
  const scans = starts.filter((start) => (isNoFigure || isAtPace(start)) && !isTypedZero(start)).map(scanFrom)
  const isWhole = ({ code }: Scan) => isPrinted(code) || (isFigure && /^[a-z]/i.test(code))
  const { code, start } = scans.find(isWhole) ?? scans.find(({ start }) => start === begun) ?? scanFrom(typed.length)
  const isCode = place === 'text' ? isPrinted(code) : mayBeCode(code) && !(isFigure && isSum(code))
  if (isCode && code.length >= BARCODE_LENGTH) return { code, start }
  // A code, but nothing tells where it begins. A figure before it is taken out with it, which the user sees.
  if (isNoFigure) return scanFrom(0)

  // A shorter code needs a product and an ending. Outside figures and texts, pauses around it will do for the ending,
  // but only if it has a digit: a quickly typed “rice” sold ice.
  const isSought = !isFigure && place !== 'text'
  const own = scanFrom(starts.at(-1) ?? 0)
  if (!isEnded && !(isSought && own.start === begun && mayBeCode(own.code))) return undefined
  const isLong = own.code.length >= (isSought ? SOUGHT_LENGTH : OWN_LENGTH)
  const isOwn = isLong && !isPunctuated(own.code) && findByCode(products, own.code) !== undefined
  if (isOwn && (place !== 'text' || mayBeCode(own.code))) return own
  // Outside figures and texts, an ended code needs no product.
  return isEnded && isSought && isAtPace(0) && typed.length >= OWN_LENGTH && mayBeCode(typed) ? scanFrom(0) : undefined
}
