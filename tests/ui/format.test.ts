/*
 * Pins down the small shared formatters for figures, money, dates, units, labels, exports and the
 * settings search. Most checks are rows of an expected value and a call, which one helper turns
 * into a test per topic. Expected times depend on the time zone set at the top, and one test also
 * replaces the clock.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { csvCell, csvText } from '../../src/shared/format/csv.ts'
import { escapeHtml, htmlTable } from '../../src/shared/format/html.ts'
import { formatFxRate, formatMinorExact, formatMoney, formatQuantity } from '../../src/shared/format/numbers.ts'
import { columnLetter, sheetName } from '../../src/shared/format/workbook.ts'
import { emptyExpenseForm } from '../../src/ui/backoffice/finance/forms.ts'
import { emptyTaxProfile } from '../../src/ui/backoffice/settings/panels/taxProfileForm.ts'
import { matchingSections, settingsSections } from '../../src/ui/backoffice/settings/sections.ts'
import {
  formatDateTime,
  formatDayHeading,
  sampleIndices,
  shortDate,
  todayOrLater,
} from '../../src/ui/kit/format/dates.ts'
import { readFigure } from '../../src/ui/kit/format/figures.ts'
import { reportFileName } from '../../src/ui/kit/format/fileName.ts'
import {
  formatBaseAmount,
  formatBytes,
  formatCompact,
  formatCurrencyMinor,
  formatPlainNumber,
} from '../../src/ui/kit/format/numbers.ts'
import { isFractionalCountQuantity, unitLabel } from '../../src/ui/kit/format/units.ts'
import { auditActionLabel, humanizeCode, maskEmail, paymentMethodLabel } from '../../src/ui/kit/format/words.ts'
import { translator } from '../../src/ui/text/index.ts'

// Set before any test runs; the expected local times below are two hours ahead of UTC.
process.env.TZ = 'Africa/Kigali'

/** One rule, many cases: each row is what is expected and how it is asked for. */
function cases(name: string, rows: readonly (readonly [expected: unknown, actual: () => unknown])[]) {
  test(name, () => {
    // The source text of the call serves as the message, so a failing row names itself.
    for (const [expected, actual] of rows) assert.deepEqual(actual(), expected, String(actual))
  })
}

test('a figure is read as its writer meant it, on every computer, or refused', () => {
  // Without decimals, commas, apostrophes and narrow spaces can only group thousands. An empty
  // field stays empty and doesn't become 0.
  const whole = { '30,000': '30000', "1'250'000": '1250000', '12\u202f500': '12500', '5.': '5', ' 007 ': '7', '': '' }
  for (const [typed, number] of Object.entries(whole)) assert.equal(readFigure(typed, 0).number, number, typed)
  // With decimals allowed, a comma may be the decimal sign. In 0,250 it must be, since no group of
  // thousands follows a lone zero.
  const weights = { '2,5': '2.5', '0,250': '0.25', '1 250,5': '1250.5', '1,250,000.50': '1250000.5', '-.5': '-0.5' }
  for (const [typed, number] of Object.entries(weights)) assert.equal(readFigure(typed, 3).number, number, typed)
  // Wrong grouping, units and exponents give NaN rather than a guess, because a misread figure
  // would be off by a factor of a thousand.
  for (const typed of ['5.000', '2,5', '45 000 F', '1,25,000', '1,250,5', '1 250 00', '1e5', '-'])
    assert.equal(readFigure(typed, 0).number, 'NaN', typed)
  // Where both readings are possible, the message offers both spellings. Where decimals aren't
  // allowed, only the whole number is left to suggest.
  assert.equal(readFigure('12,500', 3).problem?.[0], 'Write 12500 or 12.500.')
  assert.equal(readFigure('30.000', 0).problem?.[0], 'Write 30000.')
  assert.equal(readFigure('1.450', 3).number, '1.45')
  const rates = { '1450.25': '1450.25', '0.385': '0.385', '11.235': '11.235', '1,450.50': '1450.5', '1.0850': '1.085' }
  for (const [typed, number] of Object.entries(rates)) assert.equal(readFigure(typed, 6).number, number, typed)
  // At six decimals the dot is as doubtful as the comma, although 1.450 was read without question
  // at three. A fourth decimal, as in 1.0850 above, settles it.
  for (const typed of ['1.450', '1,450']) assert.equal(readFigure(typed, 6).problem?.[0], 'Write 1450 or 1.4500.')
})

// Halves round upwards, so 12.5 becomes 13 but -12.5 becomes -12, and what rounds to zero loses
// its minus sign. The sixteen-digit amount is passed as text because a number can't hold it
// exactly. A precision of 9 is treated as 6, rates are stored in millionths, and up to exactly 10
// × 1024 × 1024 bytes a decimal is shown.
cases('money and numbers', [
  ['1,235 RWF', () => formatMoney(1234.5, 'RWF')],
  ['13 USD', () => formatMoney(12.5, 'USD')],
  ['-12 RWF', () => formatMoney(-12.5, 'RWF')],
  ['0 RWF', () => formatMoney(-0.4, 'RWF')],
  ['0 RWF', () => formatMoney(undefined, 'RWF')],
  ['0 RWF', () => formatMoney('abc', 'RWF')],
  ['1,200', () => formatQuantity(1200)],
  ['0.333', () => formatQuantity(1 / 3)],
  ['0', () => formatQuantity(-0.0001)],
  ['12345', () => formatPlainNumber('12345')],
  ['12,345.5', () => formatPlainNumber(12345.5)],
  ['0', () => formatPlainNumber('abc')],
  ['1.5K', () => formatCompact(1500)],
  ['2M', () => formatCompact(2_000_000)],
  ['1,234,567.89 USD', () => formatMinorExact(123456789, 'USD', 2)],
  ['-0.005 USD', () => formatMinorExact(-5, 'USD', 3)],
  ['9,007,199,254,740,993 RWF', () => formatMinorExact('9007199254740993', 'RWF', 0)],
  ['USD 1,500.00', () => formatCurrencyMinor(150_000, 2, ' usd ')],
  ['USD 0.000005', () => formatCurrencyMinor(5, 9, 'USD')],
  ['—', () => formatCurrencyMinor(150_000, 2, '')],
  ['—', () => formatCurrencyMinor(null, 2, 'USD')],
  ['USD 1.05', () => formatBaseAmount({ baseAmountMinor: 105, baseCurrency: 'USD ', basePrecision: 2 })],
  [undefined, () => formatBaseAmount(null)],
  ['1,300.5', () => formatFxRate(1_300_500_000)],
  ['0.000769', () => formatFxRate(769)],
  ['—', () => formatFxRate(0)],
  ['10.0 MB', () => formatBytes(10_485_760)],
  ['10 MB', () => formatBytes(10_485_761)],
  ['0.0 MB', () => formatBytes(undefined)],
])

// A timestamp without a zone is read as UTC, so both spellings give the same local time. The
// samples include the first and last index and spread evenly between: 29 / 3 is about 9.67, which
// rounds to 10, 19 and 29.
cases('dates', [
  ['05/11/2026, 14:05:09', () => formatDateTime('2026-11-05 12:05:09')],
  ['05/11/2026, 14:05:09', () => formatDateTime('2026-11-05T12:05:09.000Z')],
  ['—', () => formatDateTime('')],
  ['—', () => formatDateTime('soon')],
  ['Ku Cyumweru, 1 Gashyantare', () => formatDayHeading(new Date(2026, 1, 1), 'rw')],
  ['09/03', () => shortDate('2026-03-09')],
  ['Week 3', () => shortDate('Week 3')],
  [[0], () => sampleIndices(1, 4)],
  [[0, 1], () => sampleIndices(2, 4)],
  [[0, 10, 19, 29], () => sampleIndices(30, 4)],
])

test('just after midnight, an expense and a debt are of the new day, and a tax profile still of the UTC day', (context) => {
  // In Kigali it is already 00:30 on 1 April. Only the date is replaced, so other timers run as
  // usual, and the context restores it after the test.
  context.mock.timers.enable({ apis: ['Date'], now: new Date('2026-03-31T22:30:00Z') })
  assert.equal(emptyExpenseForm().expenseDate, '2026-04-01')
  assert.deepEqual([todayOrLater(''), todayOrLater('2026-04-02')], ['2026-04-01', '2026-04-02'])
  assert.equal(emptyTaxProfile().effectiveFrom, '2026-03-31')
})

// Only 1 and -1 are singular; 0.5 takes the plural. A unit without a translation stays as it is.
// Half a crate is reported as a fraction of something counted, 1.5 kg is not.
cases('units behind a quantity', [
  ['ibikombe', () => unitLabel('Cup', 2, 'rw')],
  ['cup', () => unitLabel('cup', -1)],
  ['pcs', () => unitLabel('pcs', 3)],
  ['boxes', () => unitLabel('box', 2)],
  ['kgs', () => unitLabel('kg', 0.5)],
  ['kg', () => unitLabel('kg', 1)],
  ['box', () => unitLabel('box', 2, 'rw')],
  ['', () => unitLabel('  ', 2)],
  [true, () => isFractionalCountQuantity(1.5, 'pcs')],
  [true, () => isFractionalCountQuantity(0.5, 'crate')],
  [false, () => isFractionalCountQuantity(1.5, 'kg')],
])

// A language without texts falls back to English, and a code without a label is made readable from
// its own words. The mask keeps two letters and shows two to five dots, so their number doesn't
// give away the length of a very short or long name.
cases('words for codes, people and payments', [
  ['Igurisha ryarangiye', () => auditActionLabel('SALE_COMPLETED', 'rw')],
  ['Sale completed', () => auditActionLabel('SALE_COMPLETED', 'fr')],
  ['Supplier Created', () => auditActionLabel('SUPPLIER_CREATED', 'rw')],
  ['Sale Completed', () => auditActionLabel('sale_completed', 'en')],
  ['Constructor', () => auditActionLabel('constructor', 'en')],
  ['Activity', () => humanizeCode('')],
  ['Receiptnumber', () => humanizeCode('receiptNumber')],
  ['uw•••••@shop.rw', () => maskEmail('uwase.marie@shop.rw')],
  ['ab••@shop.rw', () => maskEmail('abc@shop.rw')],
  ['a@shop.rw', () => maskEmail('a@shop.rw')],
  ['Ideni ry’umukiriya', () => paymentMethodLabel({ paymentMethod: 'credit' }, [], translator('rw'))],
  ['Tigo', () => paymentMethodLabel({ paymentMethod: 'momo' }, [{ code: 'momo', label: 'Tigo' }], translator('en'))],
  ['cheque', () => paymentMethodLabel({ paymentMethod: 'cheque' }, [], translator('en'))],
])

// Text that a spreadsheet would take for a formula gets a leading apostrophe, even behind blanks,
// while a real negative number stays as it is. Sheet names lose forbidden characters and end at
// 31. Columns count from 0: 26 single letters and 676 pairs make 701 the last pair, ZZ.
cases('exports', [
  ['""', () => csvCell(null)],
  ['"5"" pipe"', () => csvCell('5" pipe')],
  ['"-12.5"', () => csvCell(-12.5)],
  [`"'=HYPERLINK(""x"")"`, () => csvCell('=HYPERLINK("x")')],
  [`"'@SUM(A1)"`, () => csvCell('@SUM(A1)')],
  [`"' \t-5"`, () => csvCell(' \t-5')],
  [
    '"a","1"\r\n"b","2"',
    () =>
      csvText([
        ['a', 1],
        ['b', 2],
      ]),
  ],
  ['Salt &amp; Pepper&#039;s &lt;b&gt;', () => escapeHtml("Salt & Pepper's <b>")],
  ['<table><thead><tr><th>A</th></tr></thead><tbody></tbody></table>', () => htmlTable([['A']])],
  ['', () => htmlTable([])],
  ['Sales Returns  Q1  copy ', () => sheetName('Sales/Returns: Q1 [copy]')],
  ['Report', () => sheetName('')],
  [31, () => sheetName('x'.repeat(40)).length],
  [['A', 'Z', 'AA', 'AB', 'ZZ', 'AAA'], () => [0, 25, 26, 27, 701, 702].map(columnLetter)],
  [
    'Caf_Ndoli_Sons_sales_2026-03-01_to_2026-03-31',
    () => reportFileName({ shopName: 'Café  Ndoli & Sons!' }, { from: '2026-03-01', to: '2026-03-31' }, 'sales'),
  ],
  ['Orvanta_overview_a_to_b', () => reportFileName({ shopName: '!!!' }, { from: 'a', to: 'b' })],
])

// Part of a word is enough to find a section, and a blank search gives all sections in their own
// order.
cases('the search of the settings', [
  [['taxes'], () => matchingSections('Taxes & VAT')],
  [['pos', 'printing', 'tenders'], () => matchingSections('pri')],
  [[...settingsSections], () => matchingSections('  ')],
])
