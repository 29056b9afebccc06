/*
 * Names a backup interval given in hours, in English or Kinyarwanda; any number not listed, such
 * as 24, reads as daily.
 */
import type { Bilingual } from '../../text/texts.ts'

const frequencies: ReadonlyMap<number, Bilingual> = new Map([
  [168, ['Weekly', 'Buri cyumweru']],
  [336, ['Biweekly', 'Buri byumweru 2']],
  [720, ['Monthly', 'Buri kwezi']],
])

export function backupFrequencyLabel(hours: number, kinyarwanda: boolean): string {
  return (frequencies.get(hours) ?? ['Daily', 'Buri munsi'])[kinyarwanda ? 1 : 0]
}
