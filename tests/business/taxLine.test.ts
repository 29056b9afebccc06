/*
 * Checks the tax arithmetic as plain functions, without a shop. The structured calculation takes
 * an amount and a rule and gives net, tax, gross and a tax per component; its result then feeds
 * the digest lines, whose hash is compared with one made here from hand-written JSON. The
 * flat-rate split is tested separately. The expected numbers are written out and not computed, so
 * a change in rounding shows up as a failing row.
 */
import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { test } from 'node:test'
import { calculateTaxLineV24, previewDigestTaxV24, taxDigestLine } from '../../src/business/tax/taxLine.ts'
import { taxPartsV24 } from '../../src/shared/tax/flat.ts'
import type {
  AssignedTaxPolicy,
  TaxCalculationBase,
  TaxComponentRef,
  TaxPriceMode,
} from '../../src/shared/tax/policy.ts'

const component = (rateBps: number, base: TaxCalculationBase = 'NET', id = ''): TaxComponentRef => ({
  id,
  revision: 1,
  name: 'Tax',
  rateBps,
  base,
})

/** "1800" is a share of the net, "+500" one of the net with the taxes before it. */
function standard(priceMode: TaxPriceMode, rates: string) {
  // '1000 +500' gives c0 with 1000 on NET and c1 with 500 on NET_PLUS_PRIOR, as Number reads
  // '+500' as 500. The ids differ by position because a repeated id is refused.
  const components = rates
    .split(' ')
    .map((rate, index) => component(Number(rate), rate.startsWith('+') ? 'NET_PLUS_PRIOR' : 'NET', `c${index}`))
  return { treatment: 'STANDARD_RATED', priceMode, components }
}

test('a line under the structured policy is taxed to the last unit', () => {
  const most = Number.MAX_SAFE_INTEGER
  // Exclusive taxes are rounded one by one, halves up: 999 at 10% is 99.9, so 100, then 5% of 1099
  // is 54.95, so 55. Inclusive amounts round the net first and share out the rest: 1001 / 1.1 is
  // 910, leaving 91, and of two equal shares of 45.5 the first gets the odd unit. For 9999 the
  // shares of 1837 are 1469.6, 244.93 and 122.47; the two units left after rounding down go to the
  // largest fractions. The last row is too large to multiply by its rate in exact doubles.
  const cases: [TaxPriceMode, string, amount: number, net: number, taxes: number[], gross: number][] = [
    ['exclusive', '1800', 25, 25, [5], 30],
    ['exclusive', '1000 +500', 999, 999, [100, 55], 1154],
    ['exclusive', '300 +1800 50', 1337, 1337, [40, 248, 7], 1632],
    ['exclusive', '1800 0', 0, 0, [0, 0], 0],
    ['inclusive', '1800 200', 1000, 833, [150, 17], 1000],
    ['inclusive', '500 500', 1001, 910, [46, 45], 1001],
    ['inclusive', '1000 0 1000', 1000, 833, [84, 0, 83], 1000],
    ['inclusive', '1800', 1180, 1000, [180], 1180],
    ['inclusive', '1800 300 150', 9999, 8162, [1470, 245, 122], 9999],
    ['inclusive', '10000', most, 4503599627370496, [4503599627370495], most],
  ]
  for (const [mode, rates, amount, net, taxes, gross] of cases) {
    const line = calculateTaxLineV24(amount, standard(mode, rates))
    // The line's tax has to equal the sum of its component taxes, so no unit is lost or added by
    // rounding.
    const tax = taxes.reduce((sum, part) => sum + part, 0)
    assert.deepEqual(
      { ...line, components: line.components.map((part) => part.tax) },
      { net, tax, gross, components: taxes },
      `${amount} ${mode} ${rates}`,
    )
  }
  // A rule without a components field is accepted when the treatment is EXEMPT.
  const exempt = { treatment: 'EXEMPT', priceMode: 'exclusive' }
  assert.deepEqual(calculateTaxLineV24(1000, exempt), { net: 1000, tax: 0, gross: 1000, components: [] })
})

test('a rule that can give no sound tax is refused', () => {
  const good = standard('exclusive', '1800')
  // Several rows sit just past a limit: 10001 where 10000 passes above, 17 components where 16
  // pass below, and two zero rates where '1800 0' passes. In the last row the amount alone is
  // allowed, but amount plus tax leaves the safe integers.
  const cases: [amount: number, rule: Parameters<typeof calculateTaxLineV24>[1], message: string][] = [
    [1.5, good, 'Amounts must be safe, nonnegative minor units'],
    [-1, good, 'Amounts must be safe, nonnegative minor units'],
    [1, { ...good, treatment: 'REDUCED' }, 'Invalid tax treatment'],
    [1, { ...good, priceMode: 'both' }, 'Invalid tax price mode'],
    [1, { ...good, treatment: 'EXEMPT' }, 'Nonstandard tax treatment cannot add components'],
    [1, { ...good, components: [] }, 'Invalid tax component count'],
    [1, standard('exclusive', Array(17).fill('100').join(' ')), 'Invalid tax component count'],
    [1, { ...good, components: [component(1, 'NET', 'a'), component(2, 'NET', 'a')] }, 'Invalid tax component'],
    [1, standard('exclusive', '10001'), 'Invalid tax component'],
    [1, standard('exclusive', '0 0'), 'Use explicit zero-rated treatment'],
    [1, standard('inclusive', '100 +100'), 'Inclusive compound taxation is unsupported'],
    [Number.MAX_SAFE_INTEGER, standard('exclusive', '1'), 'Tax amount exceeds supported monetary limits'],
  ]
  for (const [amount, rule, message] of cases) assert.throws(() => calculateTaxLineV24(amount, rule), { message })
  calculateTaxLineV24(1, standard('exclusive', Array(16).fill('100').join(' ')))
})

test('the digest covers every line in order', () => {
  // The group id holds a non-ASCII letter and a quote, so the hash depends on UTF-8 encoding and
  // on JSON escaping.
  const policy: AssignedTaxPolicy = {
    status: 'assigned',
    source: 'business',
    scopeId: 0,
    groupId: 'é"',
    groupRevision: 2,
    name: 'VAT',
    treatment: 'STANDARD_RATED',
    priceMode: 'exclusive',
    components: standard('exclusive', '1800').components,
    reason: null,
  }
  const lines = [7, 8].map((id) => taxDigestLine(id, 25, policy, calculateTaxLineV24(25, policy)))
  // The hashed text is compact JSON, so the order of the keys matters as much as the values.
  // Renaming or moving a key changes each digest. The tax of 5 is 18% of 25, which is 4.5, rounded
  // up.
  const text = (id: number) =>
    `{"productId":${id},"amountMinor":25,"groupId":"é\\"","revision":2,"treatment":"STANDARD_RATED","priceMode":"exclusive",` +
    `"components":[{"id":"c0","revision":1,"name":"Tax","rateBps":1800,"base":"NET","tax":5}],"tax":5,"gross":30}`
  const expected = createHash('sha256')
    .update(`[${text(7)},${text(8)}]`)
    .digest('hex')
  assert.equal(previewDigestTaxV24(lines), expected)
  // toReversed returns a copy, so the same two lines are hashed in the other order.
  assert.notEqual(previewDigestTaxV24(lines.toReversed()), expected)
})

test('a flat rate splits an amount as the till shows it', () => {
  // Inclusive 1000 / 1.18 is 847.46, so the net is 847 and the tax takes the remaining 153.
  // Without a mode the amount is treated as inclusive: 999 / 1.18 is 846.61, giving 847 and 152.
  const cases: [amount: number, rate: number, mode: TaxPriceMode | undefined, net: number, tax: number][] = [
    [1000, 1800, 'inclusive', 847, 153],
    [999, 1800, undefined, 847, 152],
    [1180, 1800, 'inclusive', 1000, 180],
    [1000, 1800, 'exclusive', 1000, 180],
    [25, 1800, 'exclusive', 25, 5],
    [1000, 0, 'exclusive', 1000, 0],
  ]
  for (const [amount, rate, mode, net, tax] of cases)
    assert.deepEqual(taxPartsV24(amount, rate, mode), { net, tax, gross: net + tax }, `${amount} ${rate} ${mode}`)
  assert.throws(() => taxPartsV24(1, 10001), { message: 'Tax rate is outside the supported range' })
  // The amount is checked even when the rate is zero.
  assert.throws(() => taxPartsV24(1.5, 0), { message: 'Tax amount must be a non-negative integer' })
  assert.throws(() => taxPartsV24(1, -1), { message: 'Tax rate must be a non-negative integer' })
})
