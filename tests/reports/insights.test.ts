/*
 * Checks which insights are raised from a shop's figures and how they are worded. The first test
 * works through a running shop, from a day's trading to the owner's pulse and his dismissals. The
 * second takes a shop's report figures as a quiet base, lays one change at a time over them and
 * calls the rules directly. The third fills a database of its own with stock counts. The expected
 * ids and dates rest on the clock standing at 15 May 2026.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setClock } from '../../src/db/clock.ts'
import { insert, run } from '../../src/db/sql.ts'
import type { ReportFigures } from '../../src/reports/data/figures.ts'
import type { StockAlert } from '../../src/reports/data/stock.ts'
import { physicalObservationInsightsV24 } from '../../src/reports/insights/observations.ts'
import { buildBusinessInsightsV24 } from '../../src/reports/insights/rules.ts'
import { refuses } from '../support/business.ts'
import { memoryDatabase } from '../support/database.ts'
import { at, openTradingShop, tradeForADay } from '../support/tradingDay.ts'

// Kigali is two hours ahead of UTC, so noon in the shop is the 10:00Z of the expiry times expected
// below.
process.env.TZ = 'Africa/Kigali'

test('the pulse tells what needs attention until it is dismissed', async () => {
  const shop = await openTradingShop()
  const pulse = () => shop.asOwner('online', 'pulse')
  const dismiss = (insightId: string, days?: unknown) => shop.asOwner('intelligence', 'dismiss', { insightId, days })
  await tradeForADay(shop)
  // The id ends in the first and last day of the period, so it names the finding of that period
  // and not refund pressure in general.
  const refunds = 'refund_pressure:business:2026-05-15:2026-05-15'
  assert.partialDeepStrictEqual(await pulse(), {
    asOf: '2026-05-15 12:00',
    headline: '2 item(s) need attention',
    attention: [
      { detail: '5,000 RWF remains outstanding.', recommendedActions: [{ workflow: 'control' }] },
      { insightId: refunds, severity: 'attention', detail: 'Refunds are 18.8% of gross sales in this period.' },
    ],
  })
  assert.deepEqual((await pulse()).positive, [])

  await refuses(dismiss('x'.repeat(241)), 'Invalid insight')
  // Counted from 15 May: 0 falls back to seven days, 45 is held to thirty, 2.5 is cut to two, and
  // -3 is raised to one.
  const lasts = [
    [0, '05-22'],
    [45, '06-14'],
    [2.5, '05-17'],
    [-3, '05-16'],
  ] as const
  // The id is sent with spaces around it. It must be trimmed before it is stored, or the dismissal
  // would not match the insight and the headline below would still count two.
  for (const [days, until] of lasts)
    assert.equal((await dismiss(` ${refunds} `, days)).expires_at, `2026-${until}T10:00:00.000Z`)
  assert.equal((await pulse()).headline, '1 item(s) need attention')
  // A dismissal hides the insight from the pulse only; the report data still carries it.
  assert.ok(shop.reportData().pulse.some(({ insightId }) => insightId === refunds))

  // Full mode adds the good news that was an empty list before. The count stays at one, so the
  // dismissal holds in the other language too.
  shop.sql("UPDATE online_services SET business_pulse_mode = 'full', report_language = 'rw'")
  assert.partialDeepStrictEqual(await pulse(), {
    headline: '1 bikeneye kwitabwaho',
    positive: [{ title: 'Igicuruzwa kiri kugenda cyane: Oil' }],
  })
  // Only the debt carries over to the next morning; the refunds and the fast-moving oil belonged
  // to the day before.
  await shop.later(at('05-16 07:00'))
  assert.deepEqual(
    (await pulse()).insights.map(({ type }: { type: string }) => type),
    ['overdue_receivables'],
  )
  shop.sql('UPDATE online_services SET business_pulse_dashboard = 0')
  assert.equal(await pulse(), null)
  await shop.stop()
})

test('each rule fires from its threshold on, with every figure filled in', async () => {
  const shop = await openTradingShop()
  // The figures are read before the tolerance is set to zero, so the cases below still work with
  // 500. A currency other than the shop's shows that the texts take it from the figures.
  const quiet: ReportFigures = { ...shop.reportData(), slowProducts: [], currency: 'KES' }
  // Zero is a tolerance of its own and must not be taken for a missing setting.
  shop.sql('UPDATE business_settings SET cash_variance_tolerance = 0')
  assert.equal(shop.reportData().cashTolerance, 0)
  await shop.stop()
  const alert = (stock: number, status: StockAlert['status'], daysCover: number | null, sku = ''): StockAlert => ({
    ...{ name: 'Tea <stock>', sku, unit: 'kg', threshold: 5, avgDailyUsage: 1 },
    ...{ stock, status, daysCover },
  })
  // With a previous cost of 100, the difference is also the percentage: 109 is a rise of 9%, 110
  // one of 10%.
  const cost = (currentCost: number) => ({
    ...{ product: 'Oil', supplier: 'Lake', changedAt: '', previousCost: 100 },
    ...{ currentCost, changePercent: currentCost - 100 },
  })
  // A margin of 30%, against which the cases below set 25.0% and 24.9%.
  const before = { ...quiet.previous, netSales: 1000, grossProfit: 300 }
  const rent = { name: 'Rent', amount: 1300, previousAmount: 1000, growth: 30 }
  const debtor = { accountId: 'a1', customerName: 'Jean', customerPhone: null, outstanding: 900, overdue: 400 }
  const slow = { name: 'Salt', sku: '', unit: 'kg', stock: 1200.456, sold28d: 1, lastSaleAt: null }
  // Each case changes only the figures it names; one without a text must raise nothing. Pairs
  // stand on either side of a limit: a cost rise of 9% is silent and 10% speaks, outflows of
  // 54,999 against 50,000 are silent and 55,000 speak, a margin down five points is silent and
  // 24.9% speaks. Stock cover of 14 days is told in days, while 14.1 falls back to the reorder
  // threshold. A cash variance equal to the tolerance is silent too.
  const cases: [figures: Partial<ReportFigures>, said?: string][] = [
    [{}],
    [{ stockAlerts: [alert(-2, 'out', 0)] }, 'critical Tea <stock>: negative stock: Recorded stock is -2 kg.'],
    [{ stockAlerts: [alert(0, 'out', 0)] }, 'out of stock: 0 kg remain; recent usage suggests about 0.0 day(s)'],
    [{ stockAlerts: [alert(3, 'low', null)] }, 'low soon: 3 kg remain; the configured reorder threshold is 5.'],
    [{ stockAlerts: [alert(5, 'low', 14)] }, 'recent usage suggests about 14.0 day(s)'],
    [{ stockAlerts: [alert(5, 'low', 14.1)] }, 'low soon: 5 kg remain; the configured reorder threshold is 5.'],
    [{ slowProducts: [slow] }, 'info Slow mover: Salt: 1,200.46 kg remain and only 1 sold'],
    [{ supplierPriceChanges: [cost(109)] }],
    [{ supplierPriceChanges: [cost(50), cost(110)] }, 'from 100 KES to 110 KES (+10.0%).'],
    [{ recordedOutflows: 999 }],
    [{ recordedInflows: 50_000, recordedOutflows: 54_999 }],
    [{ recordedInflows: 50_000, recordedOutflows: 55_000 }, 'outflows are 55,000 KES versus 50,000 KES'],
    [{ cashVariance: -500 }],
    [{ cashVariance: -1500.5 }, 'variance is -1,501 KES against a tolerance of 500 KES.'],
    [{ outstandingReceivables: 900, overdueReceivables: 2 }, 'critical Customer credit is overdue: 2 overdue'],
    [{ customerCreditFocus: { ...debtor, openDebts: 2 } }, 'Jean owes 900 KES across 2 sales; 400 KES is overdue.'],
    [{ outstandingPayables: 700 }, 'warning Supplier payables remain outstanding: 700 KES'],
    [{ outstandingPayables: 700, overduePayables: 1 }, 'critical Supplier payments are overdue: 1 overdue'],
    [{ expenseTrends: [{ ...rent, previousAmount: 0, growth: 100 }] }],
    [{ expenseTrends: [rent] }, 'Rent expense increased +30.0%: 1,300 KES this period versus 1,000 KES'],
    [{ previous: before, netSales: 1000, grossProfit: 250 }],
    [{ previous: before, netSales: 1000, grossProfit: 249 }, 'margin is 24.9% versus 30.0%'],
    [{ previous: before, netSales: 1100, grossProfit: 330 }, 'positive Sales are up +10.0%: 1,100 KES versus 1,000'],
    [{ netSales: 1100 }],
    [{ grossSales: 1000, refunds: 49 }],
    [{ lossValue: 80 }, '80 KES of damage/loss/expiry'],
  ]
  for (const [figures, said] of cases) {
    const [english = '', kinyarwanda] = (['en', 'rw'] as const).map((language) =>
      buildBusinessInsightsV24({ ...quiet, ...figures, language })
        .map((insight) => `${insight.severity} ${insight.title}: ${insight.plain_language_summary}`)
        .join(),
    )
    // No insights join to an empty string, so a quiet case fails on anything raised, not just on
    // the insight it is about.
    assert.ok(said ? english.includes(said) : english === '', `${JSON.stringify(figures)}: ${english}`)
    // Catches a text that was filled from a figure that is not there, in either language.
    assert.doesNotMatch(`${english}${kinyarwanda}`, /undefined/)
  }

  // The SKUs run down from É/9 to É/0, so that the order of the input differs from the order
  // expected.
  const stockAlerts = Array.from({ length: 10 }, (_, number) => alert(3, 'low', null, `É/${9 - number}`))
  const troubles = { stockAlerts, cashVariance: 900, lossValue: 1, outstandingPayables: 1, slowProducts: [slow] }
  const supplierPriceChanges = [cost(110)]
  // More findings than are returned: twelve come back, without the slow mover and the rise in
  // sales, though each of these is raised when it stands alone.
  const crowded = buildBusinessInsightsV24({
    ...quiet,
    ...troubles,
    supplierPriceChanges,
    previous: before,
    netSales: 2000,
    grossProfit: 600,
  })
  // The first eight alerts given, 9 down to 2, are kept and then put in ascending order. Sorting
  // before cutting would have kept 0 to 7 instead. The É and the slash do not survive in the id.
  assert.deepEqual(
    crowded.map(({ insight_id }) => insight_id.replace(':2026-05-15:2026-05-15', '')),
    [
      'cash_variance:business',
      'payables:business',
      'supplier_price_increase:oil-lake',
      'recorded_stock_loss:business',
      ...[2, 3, 4, 5, 6, 7, 8, 9].map((number) => `stock_cover:${number}`),
    ],
  )
})

test('of the counts made on other devices, each product’s latest of the last week is told', () => {
  const db = memoryDatabase()
  setClock(at('05-15 12:00'))
  // Every count is set against a recorded quantity of 10, so an observed 7 means 3 missing and 14
  // means 4 too many.
  const seen = (name: string, ...counts: [day: string, observed: number, confidence?: number][]) => {
    const { id } = run(db, 'INSERT INTO products (name, selling_price, created_by) VALUES (?, 100, 1)', name)
    for (const [day, observed_quantity, confidence = 0.9] of counts)
      insert(db, 'v2_stock_observations', {
        ...{ entity_id: name + day, event_id: name + day, product_gid: name, local_product_id: id, unit: 'pcs' },
        ...{ recorded_quantity: 10, observed_quantity, confidence, captured_at: `2026-05-${day}T08:00:00.000Z` },
        ...{
          source: 'camera',
          runtime: 'phone',
          model_version: '1',
          human_confirmed: 1,
          branch_id: 'b',
          device_id: 'd',
        },
      })
  }
  // Tea's later count replaces its earlier one. Salt's last count differs from 10 by a rounding
  // error only, and its older shortage must not come back in its place. Soap was counted eight
  // days ago, which is too old.
  seen('Tea', ['12', 1], ['14', 7])
  seen('Rice', ['13', 14, 0.6])
  seen('Salt', ['12', 2], ['13', 10.0000001])
  seen('Soap', ['07', 0])
  const insights = physicalObservationInsightsV24(db, 'en')
  assert.deepEqual(
    insights.map((one) => [one.insight_id, one.severity, one.confidence, one.plain_language_summary.split('. ')[1]]),
    [
      ['physical_stock_observation:rice13:2026-05-13:2026-05-13', 'info', 'low', 'The observation is 4 pcs higher.'],
      ['physical_stock_observation:tea14:2026-05-14:2026-05-14', 'warning', 'high', '3 pcs are unexplained.'],
    ],
  )
})
