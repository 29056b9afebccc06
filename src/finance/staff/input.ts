import { asNumber, asText, hasControlCharacter } from '../../gateway/input.ts'

/* Staff expenses read their input more strictly than the owner's ledger does: 12.9 is refused, not cut. */

export function positiveWhole(value: unknown, name: string): number {
  const number = asNumber(value)
  if (!Number.isSafeInteger(number) || number <= 0) throw new Error(`${name} must be a positive whole amount`)
  return number
}

/** A text as it is stored; an empty one is none. */
export function normalized(value: unknown): string | null {
  return asText(value).normalize('NFKC').trim() || null
}

export function checkedText(value: unknown, name: string, max: number): string | null {
  const text = normalized(value)
  if (text && (text.length > max || hasControlCharacter(text))) throw new Error(`Invalid ${name}`)
  return text
}
