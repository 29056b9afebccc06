import { checkPrecision, FX_RATE_SCALE_V24, isMinorAmount } from '../../shared/money.ts'

/**
 * The one division that rounds money: to the nearest whole number, exactly one half upwards. Both numbers are whole,
 * the first not negative and the second above zero.
 */
function divideHalfUp(numerator: bigint, denominator: bigint): bigint {
  return (numerator + denominator / 2n) / denominator
}

/** The same share of whole numbers: amount × part ÷ whole, half up. */
export function shareHalfUp(amount: number, part: number, whole: number): number {
  return Number(divideHalfUp(BigInt(amount) * BigInt(part), BigInt(whole)))
}

/** Back to a plain number, or the refusal when it is beyond what one holds exactly. */
function exactNumber(result: bigint, refusal: string): number {
  if (result > BigInt(Number.MAX_SAFE_INTEGER)) throw new Error(refusal)
  return Number(result)
}

function powerOfTen(precision: number): bigint {
  return 10n ** BigInt(precision)
}

/** What an amount in its original currency is worth in the base currency. */
export function baseAmountMinorV24(input: {
  readonly originalAmountMinor: number
  readonly originalPrecision: number
  readonly exchangeRateScaled: number
  readonly basePrecision: number
}): number {
  if (!isMinorAmount(input.originalAmountMinor)) throw new Error('Original amount minor units are invalid')
  checkRate(input.exchangeRateScaled)
  checkPrecision(input.basePrecision)
  checkPrecision(input.originalPrecision)
  const base = divideHalfUp(
    BigInt(input.originalAmountMinor) * BigInt(input.exchangeRateScaled) * powerOfTen(input.basePrecision),
    powerOfTen(input.originalPrecision) * BigInt(FX_RATE_SCALE_V24),
  )
  return exactNumber(base, 'Base amount is too large')
}

/** The other way round: what a base amount is in the original currency. */
export function originalAmountMinor(input: {
  readonly baseAmountMinor: number
  readonly basePrecision: number
  readonly exchangeRateScaled: number
  readonly originalPrecision: number
}): number {
  const baseAmount = wholeBaseAmount(input.baseAmountMinor)
  checkRate(input.exchangeRateScaled)
  checkPrecision(input.originalPrecision)
  checkPrecision(input.basePrecision)
  const original = divideHalfUp(
    BigInt(baseAmount) * powerOfTen(input.originalPrecision) * BigInt(FX_RATE_SCALE_V24),
    BigInt(input.exchangeRateScaled) * powerOfTen(input.basePrecision),
  )
  return exactNumber(original, 'Original amount is too large')
}

export function wholeBaseAmount(value: number): number {
  const amount = Math.trunc(value)
  if (!isMinorAmount(amount)) throw new Error('Base amount is invalid')
  // A small negative fraction is cut to minus zero.
  return amount + 0
}

function checkRate(scaled: number): void {
  if (!isMinorAmount(scaled) || scaled === 0) throw new Error('Exchange-rate snapshot is invalid')
}
