import { type Coded, findByCode } from './productSearch.ts'

/** A key that wrote a character, and the time of it in milliseconds. */
export interface Keystroke {
  readonly key: string
  readonly at: number
}

/** The shortest barcode that goods carry by themselves. */
export const BARCODE_LENGTH = 8
/** Of a code that a shop gives its goods itself. */
export const SHORTEST_CODE = 4
/** Between the keys of a slow scanner. Nobody's fingers keep this up, least of all to the Enter. */
export const SCANNER_GAP_MS = 70

/** Where a scan begins among the keys: all from there on came at a scanner's pace, and so does what happens now. */
export function scanStart(keys: readonly Keystroke[], now: number): number {
  return keys.findLastIndex(({ at }, place) => (keys[place + 1]?.at ?? now) - at > SCANNER_GAP_MS) + 1
}

export interface Scan {
  readonly code: string
  /** The first of its keys. */
  readonly start: number
}

/**
 * The code that a scanner has typed behind anything else, told by the keys before its Enter. The barcode of a product
 * needs no haste: a slow computer hears its keys at any pace. Other codes are told by theirs. Where people write, a word
 * never is one, so that no fast typist loses a name, nor is a telephone number. Anywhere else, as in a field for a figure
 * or on the receipt, only a scanner sends such things.
 * All that came at a scanner's pace right before the code belongs to the scan: it may send a zero more than the product
 * has.
 */
export function scannedBehind(
  catalogue: readonly Coded[],
  keys: readonly Keystroke[],
  enteredAt: number,
  intoText = true,
): Scan | undefined {
  const typed = keys.map(({ key }) => key).join('')
  let longest = ''
  for (const { barcode } of catalogue)
    if (barcode && barcode.length > longest.length && typed.endsWith(barcode)) longest = barcode
  if (longest.length >= BARCODE_LENGTH) {
    const first = typed.length - longest.length
    return { code: longest, start: scanStart(keys.slice(0, first), keys[first]?.at ?? enteredAt) }
  }
  const start = scanStart(keys, enteredAt)
  const code = typed.slice(start)
  const isKnown = code.length >= 4 && (!intoText || /\d/.test(code)) && findByCode(catalogue, code)
  const isBarcode = intoText ? /^(\d{8}|\d{12,14})$/.test(code) : code.length >= BARCODE_LENGTH
  return isKnown || isBarcode ? { code, start } : undefined
}
