/** How the mailed reports and the insights write their figures. */
import { formatMoney, toNumber } from '../shared/format/numbers.ts'

export type ReportLanguage = 'en' | 'rw'

/** A text in English and in Kinyarwanda. */
export type TextPair = readonly [en: string, rw: string]

export const inLanguage = (language: ReportLanguage, [en, rw]: TextPair) => (language === 'rw' ? rw : en)

/** Halves go away from zero, so a loss reads as large as the same gain. */
export function reportMoney(amount: number, currency: string): string {
  return formatMoney(Math.sign(amount) * Math.round(Math.abs(amount)), currency)
}

const upToTwo = new Intl.NumberFormat('en-RW', { maximumFractionDigits: 2, signDisplay: 'negative' })

export const quantity = (value: number) => upToTwo.format(toNumber(value))

export const oneDecimal = (value: number) =>
  toNumber(value)
    .toFixed(1)
    .replace(/^-0\.0$/, '0.0')

/** "+12.5%", "0.0%", "-4.0%". */
export const percent = (value: number) => `${toNumber(value) > 0 ? '+' : ''}${oneDecimal(value)}%`
