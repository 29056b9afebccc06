/*
 * Names the backup intervals offered, in both languages, for the select and the card.
 */
import type { Bilingual } from '../../text/texts.ts'

const daily: Bilingual = ['Daily', 'Buri munsi']

/** By the hours between two backups. */
export const backupFrequencies: ReadonlyMap<number, Bilingual> = new Map([
  [24, daily],
  [168, ['Weekly', 'Buri cyumweru']],
  [336, ['Biweekly', 'Buri byumweru 2']],
  [720, ['Monthly', 'Buri kwezi']],
])

/**
 * 48 isn't listed, so it reads "Daily".
 */
export function backupFrequencyLabel(hours: number): Bilingual {
  return backupFrequencies.get(hours) ?? daily
}
