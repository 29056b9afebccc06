/*
 * Checks the arithmetic under all amounts: decimal text to whole minor units and back, exchange
 * rates as whole numbers scaled by a million, and conversions between an original currency and the
 * base. Tables of cases hold inputs beside results worked out by hand, with the limits and
 * refusals among them.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { baseAmountMinorV24, originalAmountMinor } from '../../src/business/money/exact.ts'
import {
  decimalToMinorV24,
  fxRateScaledV24,
  minorToDecimalStringV24,
  normalizeCurrencyCodeV24,
  rateText,
} from '../../src/shared/money.ts'

/**
 * The largest whole number up to which a double keeps neighbouring integers apart; anything above
 * has to be refused, not rounded.
 */
const most = Number.MAX_SAFE_INTEGER

test('decimal text becomes minor units exactly, or is refused', () => {
  // A number in the last place is the expected result, a text the message of the refusal. Decimals
  // are counted as written, so '1.50' is too long for one place although its zero adds nothing.
  // The number 19.99 must give 1999, where multiplying by 100 in floating point falls just short.
  // The largest integer with '.0' is refused because one decimal place makes it ten times as
  // large.
  const cases: [text: unknown, precision: number, minor: number | string][] = [
    ['12.5', 2, 1250],
    ['0012', 0, 12],
    ['007.50', 2, 750],
    [' 42 ', 0, 42],
    [19.99, 2, 1999],
    ['1.5', 1, 15],
    ['0.000000', 6, 0],
    [String(most), 0, most],
    ['12.345', 2, 'Amount supports at most 2 decimal place(s)'],
    ['1.50', 1, 'Amount supports at most 1 decimal place(s)'],
    ['9007199254740992', 0, 'Amount is too large'],
    [`${most}.0`, 1, 'Amount is too large'],
    ['1', 7, 'Currency precision must be between 0 and 6'],
    ['x', 2.5, 'Currency precision must be between 0 and 6'],
    ...['1,000', '-1', '1.', '.5', '1e3', '', '4 2', undefined, null, {}, 1e21].map(
      (text): [unknown, number, string] => [text, 2, 'Amount must be a non-negative decimal amount'],
    ),
  ]
  for (const [text, precision, expected] of cases) {
    if (typeof expected === 'number') assert.equal(decimalToMinorV24(text, precision), expected, String(text))
    else assert.throws(() => decimalToMinorV24(text, precision), { message: expected }, String(text))
  }
})

test('rates and amounts are printed so that reading them back gives the same number', () => {
  // Six decimals are kept: 1300.5 becomes 1300500000, and 0.000001 becomes 1, the smallest rate
  // there is. The last line is the largest that still fits.
  for (const [text, scaled] of [
    ['1300.5', 1_300_500_000],
    ['0.000001', 1],
    ['9007199254.740991', most],
  ] as const) {
    assert.equal(fxRateScaledV24(text), scaled)
    assert.equal(fxRateScaledV24(rateText(scaled)), scaled)
  }
  // Well-formed text, but a rate of zero would turn any amount into nothing.
  assert.throws(() => fxRateScaledV24('0.000000'), { message: 'Exchange rate must be greater than zero' })
  assert.throws(() => fxRateScaledV24('0.0000001'), { message: 'Exchange rate supports at most 6 decimal place(s)' })

  // Amounts are padded to their full precision: 5 with two places needs zeros in front, and
  // 1300.500000 keeps those at its end.
  for (const [minor, precision, text] of [
    [1_300_500_000, 6, '1300.500000'],
    [5, 2, '0.05'],
    [0, 2, '0.00'],
    [123456, 3, '123.456'],
    [7, 0, '7'],
  ] as const)
    assert.equal(minorToDecimalStringV24(minor, precision), text)
  for (const invalid of [-1, 0.5, most + 1, Number.NaN])
    assert.throws(() => minorToDecimalStringV24(invalid, 9), { message: 'Minor-unit amount is invalid' })
  assert.equal(normalizeCurrencyCodeV24(' usd '), 'USD')
  for (const invalid of ['US', 'USDT', 'U$D', undefined])
    assert.throws(() => normalizeCurrencyCodeV24(invalid), { message: 'Currency must be a three-letter ISO code' })
})

test('conversions are exact, and one half goes up', () => {
  // Original amount and its precision, rate, precision of the base currency, base amount.
  const toBase: [number, number, string, number, number][] = [
    [1999, 2, '1437.25', 0, 28_731],
    [1234, 2, '1300.5', 0, 16_048],
    [1, 2, '50', 0, 1],
    [3, 2, '50', 0, 2],
    [5, 2, '50', 0, 3],
    [1000, 0, '0.000769', 2, 77],
    [most, 6, '1', 6, most],
    [0, 2, '1300.5', 0, 0],
  ]
  for (const [amount, precision, rate, basePrecision, expected] of toBase)
    assert.equal(
      baseAmountMinorV24({
        originalAmountMinor: amount,
        originalPrecision: precision,
        exchangeRateScaled: fxRateScaledV24(rate),
        basePrecision,
      }),
      expected,
    )

  // The way back divides: 16048 / 1300.5 is about 12.3399, so 1234. One franc at 1300.5 is less
  // than a tenth of a minor unit and becomes 0, while at 200 it is exactly half a unit and goes up
  // to 1. A fraction in the base amount is cut off first: 12.9 counts as 12.
  const toOriginal: [number, string, number][] = [
    [16_048, '1300.5', 1234],
    [1, '1300.5', 0],
    [1, '200', 1],
    [12.9, '1', 1200],
  ]
  for (const [amount, rate, expected] of toOriginal)
    assert.equal(
      originalAmountMinor({
        baseAmountMinor: amount,
        basePrecision: 0,
        exchangeRateScaled: fxRateScaledV24(rate),
        originalPrecision: 2,
      }),
      expected,
    )

  // Valid as it stands, so each change below is the one reason for its refusal.
  const input = { originalAmountMinor: 1, originalPrecision: 0, exchangeRateScaled: 1_000_000, basePrecision: 0 }
  for (const [change, message] of [
    [{ originalAmountMinor: -1 }, 'Original amount minor units are invalid'],
    [{ exchangeRateScaled: 0 }, 'Exchange-rate snapshot is invalid'],
    [{ basePrecision: 7 }, 'Currency precision must be between 0 and 6'],
    [{ originalAmountMinor: most, basePrecision: 1 }, 'Base amount is too large'],
  ] as const)
    assert.throws(() => baseAmountMinorV24({ ...input, ...change }), { message })
  // At a rate of 1, two decimals make the largest integer a hundred times as large, which no
  // longer fits.
  const back = { baseAmountMinor: most, basePrecision: 0, exchangeRateScaled: 1_000_000, originalPrecision: 2 }
  assert.throws(() => originalAmountMinor(back), { message: 'Original amount is too large' })
  assert.throws(() => originalAmountMinor({ ...back, baseAmountMinor: -1 }), { message: 'Base amount is invalid' })
})
