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

/** Some scanners send neither. */
export const endsScan = ({ key }: { readonly key: string }) => key === 'Enter' || key === 'Tab'

/** Like 10,000,000. Nobody types a sum of twelve digits. */
const isRoundSum = (code: string) => /^\d{1,9}00$/.test(code)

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

type GapBefore = (index: number) => number

/** What a scanner may have sent, the longest first. It begins behind a pause, or is all that was typed. */
function possibleScans(typed: string, gapBefore: GapBefore, isFigure: boolean): readonly Scan[] {
  const starts = [...typed].map((_, index) => index).filter((index) => gapBefore(index) > QUICK_MS)
  const begun = starts.findLastIndex((index) => gapBefore(index) > PAUSE_MS)
  const toScan = (start: number) => ({ code: typed.slice(start), start })
  const scans = starts.slice(Math.max(begun, starts.length - MOST_PAUSES - 1)).map(toScan)
  const [longest] = scans
  if (!isFigure || !longest) return scans
  // At any pace: no figure has twelve digits.
  if (longest.code.length < BARCODE_LENGTH && /\d{12}$/.test(typed)) return starts.map(toScan)
  // What was typed before a code with letters is a figure, and has none.
  const isBehindFigure = ({ start }: Scan) => /^[\d.,]*$/.test(typed.slice(longest.start, start))
  return /^[\d.,]*$/.test(longest.code) ? scans : scans.filter(isBehindFigure).slice(-1)
}

/**
 * The code that a scanner has typed, alone or behind something else. `next` is the key that came behind it; without one,
 * nothing came for a while. What may be a figure or a word stays one. The pace alone can't tell: a busy computer hears a
 * whole figure at once, and a code in pieces.
 */
export function scannedBehind(
  products: readonly Coded[],
  keys: readonly Keystroke[],
  place: Place,
  next?: Keystroke,
): Scan | undefined {
  const typed = keys.map(({ key }) => key).join('')
  const times = [...keys, next ?? keys.at(-1)].map((key) => key?.at ?? 0)
  const gapBefore = (index: number) => (times[index] ?? 0) - (times[index - 1] ?? Number.NEGATIVE_INFINITY)
  const lastGap = gapBefore(keys.length)
  const isFigure = place === 'figure'
  const hasEnding = next !== undefined && endsScan(next)
  // Where no ending comes, the next figure may: by hand, and so not at once.
  const goesOn = next !== undefined && !hasEnding
  if (goesOn && lastGap <= QUICK_MS) return undefined

  // Whoever types what she looks for goes on from there, and the cursor must stay.
  const isSought = (start: number) => {
    const pauses = times.filter((_, index) => index > start && gapBefore(index) > QUICK_MS)
    return place === 'search' && pauses.length > (keys.length - start) / 4
  }

  const barcode = barcodeBehind(products, typed)
  let start = typed.length - (barcode?.length ?? 0)
  if (barcode && !isSought(start) && !(isFigure && isRoundSum(barcode))) {
    // The scanner may put a sign in front, or a zero that the product list has dropped: it would make 30 of a typed 3.
    while (gapBefore(start) <= QUICK_MS && /[^1-9]/.test(typed[start - 1] ?? '')) start--
    return { code: barcode, start }
  }
  const scans = goesOn ? [] : possibleScans(typed, gapBefore, isFigure)
  const [longest] = scans
  const shortest = scans.at(-1)
  if (!longest || !shortest) return undefined
  const isByHand = keys.slice(shortest.start).some(({ isOnKeypad }) => isOnKeypad) && !/\d{12}$/.test(typed)
  if (isFigure && isByHand) return undefined

  const isLong = ({ code }: Scan) => code.length >= BARCODE_LENGTH && !(isFigure && isRoundSum(code))
  const printed = scans.find((scan) => isLong(scan) && isPrinted(scan.code))
  if (printed) return printed
  const isKnown = ({ code }: Scan) => code.length >= OWN_LENGTH && findByCode(products, code) !== undefined
  const hasDigit = ({ code }: Scan) => /^\S*\d\S*$/.test(code)
  const isEnded = hasEnding && lastGap <= PAUSE_MS
  const isQuick = lastGap <= QUICK_MS
  // Also the 5,000 of a typed 25,000 may be a product's code.
  const isApart = shortest.start === 0 || !isRoundSum(shortest.code)
  if (isEnded && isQuick && isApart && (place !== 'text' || hasDigit(shortest)) && isKnown(shortest)) return shortest
  if (isFigure) return isLong(longest) ? longest : undefined

  // Nobody means a figure here, but people look for words.
  if (place === 'text' || isSought(longest.start) || !hasDigit(longest)) return undefined
  const isShort = (isEnded || isKnown(longest)) && (place === 'nowhere' || longest.start === 0)
  return longest.code.length >= (isShort ? OWN_LENGTH : BARCODE_LENGTH) ? longest : undefined
}
