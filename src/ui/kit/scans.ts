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
/** Between the keys of a slow scanner. A busy computer hears a hand like that, too. */
const QUICK_MS = 70
/** Wireless scanners and busy computers stop within a code: no longer than this, and no more often. */
const PAUSE_MS = 250
const MOST_PAUSES = 2
/** Within a typed figure, a busy computer stands still no longer. */
const STANDSTILL_MS = 1200

/** Like 10000000 or 12,500.75. Nobody types a sum of twelve digits. */
const isSum = (code: string) => /^\d{1,9}00$|^\d+[., ][\d., ]*$/.test(code)

/** A word has none. */
const hasDigit = (code: string) => /^\S*\d\S*$/.test(code)

/** Whether the last digit proves the others, as on all printed goods. */
function isPrinted(code: string): boolean {
  const digits = [...code].reverse().map(Number)
  const sum = digits.reduce((sum, digit, place) => sum + digit * (place % 2 ? 3 : 1), 0)
  return /^([1-9]\d{12}|\d{12}|\d{8})$/.test(code) && sum % 10 === 0
}

function barcodeBehind(products: readonly Coded[], typed: string): string | undefined {
  let longest = ''
  for (const { barcode } of products)
    if (barcode && barcode.length > longest.length && typed.endsWith(barcode)) longest = barcode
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
  const isFigure = place === 'figure'
  const typed = keys.map(({ key }) => key).join('')
  const scanFrom = (start: number): Scan => ({ code: typed.slice(start), start })
  const last = keys.at(-1)
  // Later, it was pressed by hand.
  const isEnded = endedAt - (last?.at ?? 0) <= PAUSE_MS
  const times = [...keys.map(({ at }) => at), ...(isEnded ? [endedAt] : [])]
  const gapBefore = (index: number) => (times[index] ?? 0) - (times[index - 1] ?? Number.NEGATIVE_INFINITY)

  // What a scanner may have sent, the longest first: it begins behind a pause, and holds no more of them than it makes.
  const starts = [...times.keys()].filter((index) => gapBefore(index) > QUICK_MS)
  const begun = starts.findLastIndex((index) => gapBefore(index) > PAUSE_MS)
  const scans = starts
    .slice(begun)
    .slice(-1 - MOST_PAUSES)
    .map(scanFrom)
  const [longest] = scans
  const shortest = scans.at(-1)
  if (!last || !longest || !shortest) return undefined

  // A product's barcode is no figure at any pace, unless it could be a sum. Elsewhere a hand may look for it, and goes on.
  const barcode = barcodeBehind(products, typed)
  let start = typed.length - (barcode?.length ?? 0)
  if (barcode && (start >= longest.start || (isFigure && !isSum(barcode)))) {
    // The scanner may put a sign in front, or a zero that the product list has dropped: it would make 30 of a typed 3.
    while (gapBefore(start) <= QUICK_MS && /[^1-9]/.test(typed[start - 1] ?? '')) start--
    return { code: barcode, start }
  }
  // Nor is what has so many digits. If a slow scanner typed it behind a figure, that is lost, but in sight.
  const tooLong = isFigure && /^\d{11,}$/.test(typed) && !isSum(typed) ? scanFrom(0) : undefined
  if (isFigure && last.isOnKeypad) return tooLong

  // An unknown code of that length. By its last digit or first letter it is told from a figure before it.
  const isWhole = ({ code }: Scan) => isPrinted(code) || (isFigure && /^[a-z]/i.test(code))
  const scan = scans.find(isWhole) ?? longest
  const isCode = isFigure ? !isSum(scan.code) : place === 'text' ? isPrinted(scan.code) : hasDigit(scan.code)
  if (isCode && scan.code.length >= BARCODE_LENGTH) return scan
  if (!isEnded) return tooLong

  // A shorter one takes an ending and a product. The 5000 of a typed 25000 may have both, but not long after the 2.
  const isOwn = shortest.code.length >= OWN_LENGTH && findByCode(products, shortest.code) !== undefined
  const isApart = gapBefore(shortest.start) > STANDSTILL_MS || !isSum(shortest.code)
  if (isOwn && isApart && (place !== 'text' || hasDigit(shortest.code))) return shortest
  if (isFigure || place === 'text') return tooLong
  // Where nobody means a figure, it needs no product.
  return longest.start === 0 && typed.length >= OWN_LENGTH && hasDigit(typed) ? longest : undefined
}
