/**
 * How everything is found by what somebody types: goods, people, suppliers, entries. A text is found where it holds what
 * was typed as it stands, or else each typed word at the beginning of another one of its words. Whoever has no accents on
 * the keyboard finds names with them.
 */
import { asTyped } from './asTyped.ts'
import { withoutBlanks } from './productCode.ts'

/** Without capitals, accents and curved apostrophes: two texts that come out alike are the same to who reads them. */
export function folded(text: string): string {
  const small = text.toLowerCase()
  if (/^[ -~]*$/.test(small)) return small
  const plain = asTyped(small)
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
  return plain.replace(/[‘’ʼ´`]/g, "'").replaceAll('œ', 'oe').replaceAll('æ', 'ae')
}
