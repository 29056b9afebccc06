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
