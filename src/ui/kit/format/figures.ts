import { groupedByPoints } from '../../../shared/format/numbers.ts'
import { RATE_DECIMALS } from '../../../shared/money.ts'
import type { Bilingual } from '../../text/texts.ts'

interface Figure {
  /** Plain digits as `Number` reads them; empty for an empty text, and "NaN" for what is refused: never a wrong number. */
  readonly number: string
  readonly problem?: Bilingual
}

const refused = (english: string, kinyarwanda: string): Figure => ({
  number: 'NaN',
  problem: [english, kinyarwanda],
})

/** Thousands in threes behind the same sign, and a decimal sign that is another one. */
const grouped = /^[1-9]\d{0,2}([,\s'’])\d{3}(?:\1\d{3})*(?:(?!\1)[.,]\d*)?$/
/** One comma that may be either sign: 1,250 is as good as 1.250. Nobody groups 0,250. */
const eitherWay = /^[1-9]\d{0,2},\d{3}$/
/** In a rate, a point may be either too: a dollar costs 1.450 francs in many a bank's list, and a euro 1.085 dollars. */
const eitherRate = /^[1-9]\.\d{3}$/

/** A figure as the page fills it into a field, where it can be read again once a hand has been there: 1.085 as 1.0850. */
export function writeFigure(number: string, decimals: number): string {
  return decimals === RATE_DECIMALS && eitherRate.test(number) ? `${number}0` : number
}

/**
 * The figure that somebody typed, in the way of any country. Thousands may be grouped by commas, as the page writes
 * them, by blanks or by apostrophes; any other single comma is a decimal sign, and so is a point. What may be either is
 * refused. A field with the decimals of a rate holds one.
 */
export function readFigure(typed: string, decimals: number): Figure {
  const text = typed.trim()
  const sign = text.startsWith('-') ? '-' : ''
  let digits = text.slice(sign.length)
  if (digits === '') return sign ? refused('Enter a number.', 'Andika umubare.') : { number: '' }
  if ((eitherWay.test(digits) && decimals >= 3) || (eitherRate.test(digits) && decimals === RATE_DECIMALS)) {
    const whole = digits.replace(/[.,]/, '')
    const point = writeFigure(digits.replace(',', '.'), decimals)
    return refused(`Write ${whole} or ${point}.`, `Andika ${whole} cyangwa ${point}.`)
  }
  if (groupedByPoints.test(digits) && decimals === 0) {
    const whole = digits.replaceAll('.', '')
    return refused(`Write ${whole}.`, `Andika ${whole}.`)
  }
  const separator = grouped.exec(digits)?.[1]
  if (separator) digits = digits.replaceAll(separator, '')
  const [, whole, fraction = ''] = /^(\d*)(?:[.,](\d*))?$/.exec(digits) ?? []
  if (whole === undefined || whole + fraction === '') return refused('Enter a number.', 'Andika umubare.')
  if (fraction.length > decimals) {
    return decimals === 0
      ? refused('Whole numbers only.', 'Umubare wuzuye gusa.')
      : refused('Too many decimals.', 'Imibare iri nyuma y’akitso ni myinshi.')
  }
  const rest = fraction.replace(/0+$/, '')
  return { number: `${sign}${whole.replace(/^0+(?=\d)/, '') || '0'}${rest && `.${rest}`}` }
}
