/** What is typed into an order's forms, as whole minor units. Nothing is rounded: the customer's paper says it exactly. */
import { decimalToMinorV24 } from '../../../shared/money.ts'

type Refusals = readonly [malformed: string, tooFine: string, tooLarge: string]

function parseMinor(text: string, precision: number, [malformed, tooFine, tooLarge]: Refusals): number {
  try {
    return decimalToMinorV24(text.trim(), precision)
  } catch (cause) {
    const { message } = cause as Error
    throw new Error(/too large/.test(message) ? tooLarge : /at most/.test(message) ? tooFine : malformed, { cause })
  }
}

/** `place` says where it stands, since an empty one may be on another page of the lines. */
export function parseOrderUnitPriceMinor(text: string, precision: number, place = ''): number {
  return parseMinor(text, precision, [
    `Enter a valid unit price${place}`,
    'Unit price has too many decimal places',
    'Unit price is too large',
  ])
}

export function parseInvoiceAmountMinor(text: string, precision: number): number {
  const malformed = 'Enter a valid amount in invoice currency'
  const outOfRange = 'Enter a positive safe amount'
  const amount = parseMinor(text, precision, [malformed, malformed, outOfRange])
  if (amount === 0) throw new Error(outOfRange)
  return amount
}
