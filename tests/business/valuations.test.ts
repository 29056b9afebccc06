/*
 * Checks how money in two currencies is frozen, shared out and paid off. Snapshots come first,
 * since they hold an amount with the rate of its moment, then the valuation of a delivery, which
 * is prepared in full before it is stored, and last the payment of a supplier. Amounts are whole
 * numbers of the smallest unit, cents for dollars and francs for RWF, so most expected figures
 * turn on where rounding happens. A new database with three currencies is set up before each test.
 */
import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { configureBusinessCurrenciesV24 } from '../../src/business/money/currencies.ts'
import {
  allocateLandedCostsV24,
  persistPurchaseValuationV24,
  preparePurchaseValuationV24,
} from '../../src/business/money/purchases.ts'
import {
  baseAnchoredOriginalAmountV24,
  baseAnchoredSnapshots,
  recordMoneySnapshotV24,
} from '../../src/business/money/snapshots.ts'
import { prepareSupplierPaymentV24 } from '../../src/business/money/supplierPayments.ts'
import { all, type Db, run, value } from '../../src/db/sql.ts'
import { memoryDatabase } from '../support/database.ts'

let db: Db
beforeEach(() => {
  db = memoryDatabase()
  // EUR is left out, so the cases below can use it as a currency that is not enabled.
  configureBusinessCurrenciesV24(db, { baseCurrency: 'RWF', enabledCurrencies: [{ code: 'USD' }, { code: 'CNY' }] })
})

const time = '2025-03-14T09:30:00.000Z'

test('a snapshot freezes an amount in both currencies', () => {
  const owner = { ownerType: 'stock_receipt', ownerId: 7 }
  // 25.95 × 1300.5 is 33,747.975, frozen as 33,748 francs. The rate is kept as a whole number of
  // millionths, so 1300.5 becomes 1,300,500,000. A blank component key becomes 'total', and the
  // codes are stored in capitals.
  const input = {
    ...owner,
    componentKey: '  ',
    originalCurrency: 'usd',
    originalAmount: '25.95',
    exchangeRate: '1300.500000',
    rateEffectiveAt: '2025-03-14',
    rateSource: 'bank',
  }
  const snapshot = recordMoneySnapshotV24(db, input)
  assert.deepEqual(snapshot, {
    id: 1,
    ownerType: 'stock_receipt',
    ownerId: '7',
    componentKey: 'total',
    originalCurrency: 'USD',
    originalAmountMinor: 2595,
    originalPrecision: 2,
    exchangeRateScaled: 1_300_500_000,
    exchangeRateScale: 1_000_000,
    baseCurrency: 'RWF',
    baseAmountMinor: 33_748,
    basePrecision: 0,
    rateEffectiveAt: '2025-03-14',
    rateSource: 'BANK',
  })
  // The unchanged input fails because this owner already has a snapshot of this component. The
  // other cases are refused for the field they change. 30 February has the form of a date but is
  // not a day.
  for (const [change, message] of [
    [{}, /UNIQUE/],
    [{ ownerId: ' ' }, 'Money snapshot owner is invalid'],
    [{ componentKey: 'x'.repeat(81) }, 'Money snapshot owner is invalid'],
    [{ originalCurrency: 'EUR' }, 'Currency EUR is not enabled'],
    [{ originalAmount: '1.005' }, 'Original amount supports at most 2 decimal place(s)'],
    [{ exchangeRate: undefined }, 'Exchange rate must be a non-negative decimal amount'],
    [{ rateSource: undefined }, 'Unsupported exchange-rate source'],
    [{ rateEffectiveAt: 'yesterday' }, 'Exchange-rate effective time is required'],
    [{ rateEffectiveAt: '2025-02-30' }, 'Exchange-rate effective time is required'],
    [{ originalCurrency: undefined }, 'Currency must be a three-letter ISO code'],
  ] as const)
    assert.throws(() => recordMoneySnapshotV24(db, { ...input, ...change }), { message })
  // These statements go straight to the database, so the refusal holds for code that does not use
  // the functions above as well.
  for (const change of [
    'UPDATE transaction_money_snapshots SET base_amount_minor = 1',
    'DELETE FROM transaction_money_snapshots',
  ])
    assert.throws(() => db.exec(change), { message: 'Historical money snapshots are immutable' })
})

test('an amount of the own books is frozen as the customer saw it', () => {
  const owner = { ownerType: 'sale', ownerId: 1 }
  const dollars = { originalCurrency: 'USD', exchangeRate: '1300.5' }
  // The first call fixes currency and rate, the second records one amount for one owner. Here the
  // francs are given and the dollars worked out: 16,048 / 1300.5 is 12.3399, so 1234 cents. Source
  // and time are left out and filled in.
  const sale = baseAnchoredSnapshots(db, dollars)(owner, 16_048)
  assert.deepEqual(
    [sale.originalAmountMinor, sale.rateSource, Number.isNaN(Date.parse(sale.rateEffectiveAt))],
    [1234, 'MANUAL', false],
  )
  // Without a currency the amount is in francs and the rate is 1, so the unreadable 'x' is not
  // looked at.
  const own = baseAnchoredSnapshots(db, { exchangeRate: 'x' })({ ...owner, ownerId: 2 }, 5000)
  assert.deepEqual([own.originalCurrency, own.originalAmountMinor, own.exchangeRateScaled], ['RWF', 5000, 1_000_000])

  // Only a preview may use a currency that the business does not sell in.
  assert.equal(baseAnchoredOriginalAmountV24(db, { ...dollars, baseAmountMinor: 1 }).originalAmountMinor, 0)
  // Without a list of currencies USD is no longer enabled but stays configured, so the preview
  // still works while recording is refused. EUR was not configured before either, and there even
  // the preview fails.
  configureBusinessCurrenciesV24(db, { baseCurrency: 'RWF' })
  assert.equal(baseAnchoredOriginalAmountV24(db, { ...dollars, baseAmountMinor: 16_048 }).originalAmountMinor, 1234)
  assert.throws(() => baseAnchoredSnapshots(db, dollars)(owner, 1), {
    message: 'Currency USD is not enabled',
  })
  assert.throws(() => baseAnchoredOriginalAmountV24(db, { originalCurrency: 'EUR', baseAmountMinor: 1 }), {
    message: 'Currency EUR is not configured',
  })
})

test('extra costs are shared out whole', () => {
  // Base amount and quantity of each line, the total to share, the shares.
  const cases: [[number, number][], number, number[]][] = [
    [
      [
        [1000, 3],
        [2500, 2.5],
        [1, 1],
      ],
      777,
      [221, 554, 2],
    ],
    [
      [
        [7, 1],
        [3, 1],
      ],
      90,
      [62, 28],
    ],
    [
      [
        [0, 2],
        [0, 1],
      ],
      100,
      [66, 34],
    ],
    [[[5, 1]], 12, [12]],
    [
      [
        [5, 1],
        [0, 1],
      ],
      0,
      [0, 0],
    ],
  ]
  // The last line takes what rounding down leaves over, so the shares add up to the total: 777 ×
  // 1000 / 3501 is 221.9, so 221, and the third line gets 777 − 221 − 554 = 2. Lines that are
  // worth nothing share by quantity: two thirds of 100 is 66, and 34 is left.
  for (const [lines, total, shares] of cases) {
    const given = lines.map(([baseAmountMinor, baseQuantity], index) => ({
      key: `${index}`,
      baseAmountMinor,
      baseQuantity,
    }))
    assert.deepEqual(
      allocateLandedCostsV24(given, total).map((line) => line.acquisitionCostAllocatedMinor),
      shares,
    )
  }
})

/**
 * Unit costs are in dollars for one display unit, the extra costs in francs. Line b is 2 display
 * units that hold 24 base units together, so a mix-up of the two quantities shows in the results.
 */
const delivery = {
  currency: 'USD',
  exchangeRate: '1300.5',
  rateEffectiveAt: time,
  acquisitionCosts: [
    { type: 'freight', amount: '5000', note: ' Kigali ' },
    { type: 'OTHER', amount: '0' },
    { type: 'BANK_FEE', amount: 1250 },
  ],
  lines: [
    { key: 'a', displayQuantity: 3, baseQuantity: 3, unitCost: '1.15' },
    { key: 'b', displayQuantity: 2, baseQuantity: 24, unitCost: '10.00' },
    { key: 'c', displayQuantity: 0.5, baseQuantity: 0.5, unitCost: '4.99' },
  ],
}

test('a delivery in another currency is valued line by line and kept', () => {
  // Line a is 3 × 1.15 = 3.45 dollars, and × 1300.5 that is 4487 francs. Its share of the 6250 is
  // 6250 × 4487 / 33,748 = 830.97, cut to 830, and 5317 / 3 gives a landed cost of 1772. The last
  // column leaves the extra costs out and divides by the display quantity. Line b shows the
  // difference: 30,826 / 24 = 1284, but 26,010 / 2 = 13,005.
  const valuation = preparePurchaseValuationV24(db, delivery)
  assert.deepEqual(
    valuation.lines.map((line) => [
      line.originalLineAmountMinor,
      line.purchaseBaseAmountMinor,
      line.acquisitionCostAllocatedMinor,
      line.landedBaseAmountMinor,
      line.landedUnitCostBase,
      line.purchaseDisplayUnitCostBase,
    ]),
    [
      [345, 4487, 830, 5317, 1772, 1496],
      [2000, 26_010, 4816, 30_826, 1284, 13_005],
      [250, 3251, 604, 3855, 7710, 6502],
    ],
  )

  const { id: product } = run(db, "INSERT INTO products (name, selling_price, created_by) VALUES ('P', 1, 1)")
  const { id: receiptId } = run(db, 'INSERT INTO stock_receipts (received_by) VALUES (1)')
  // The item ids exist only once the rows are inserted, so the key of a line ties its valuation to
  // its row.
  const items = valuation.lines.map((line): [string, number] => [
    line.key,
    run(
      db,
      'INSERT INTO stock_receipt_items (receipt_id, product_id, quantity, unit_cost, line_total) VALUES (?, ?, 1, 0, 0)',
      receiptId,
      product,
    ).id,
  ])
  const kept = persistPurchaseValuationV24(db, {
    receiptId,
    receiptItemIds: new Map(items),
    valuation,
    createdBy: 1,
  })
  assert.deepEqual(kept, {
    receiptId,
    originalCurrency: 'USD',
    baseCurrency: 'RWF',
    supplierTotalOriginalMinor: 2595,
    supplierTotalBaseMinor: 33_748,
    acquisitionTotalBaseMinor: 6250,
    landedTotalBaseMinor: 39_998,
  })
  // There is one snapshot for the whole and one for each line, and here the lines add up to the
  // whole: 4487 + 26,010 + 3251 = 33,748.
  assert.deepEqual(
    all(db, 'SELECT component_key, base_amount_minor FROM transaction_money_snapshots ORDER BY id').map(Object.values),
    [
      ['supplier_total', 33_748],
      ['supplier_line', 4487],
      ['supplier_line', 26_010],
      ['supplier_line', 3251],
    ],
  )
  // The cost of zero is not stored. The note loses its outer spaces, and a missing one becomes
  // NULL.
  assert.deepEqual(
    all(db, 'SELECT cost_type, amount_minor, note FROM purchase_acquisition_costs ORDER BY id').map(Object.values),
    [
      ['FREIGHT', 5000, 'Kigali'],
      ['BANK_FEE', 1250, null],
    ],
  )
  // The stored lines add up to 33,748 + 6250, so rounding has lost no franc on the way.
  assert.equal(value(db, 'SELECT SUM(landed_base_amount_minor) FROM stock_receipt_landed_costs'), 39_998)
  assert.throws(() => db.exec('DELETE FROM stock_receipt_landed_costs'), {
    message: 'Historical landed costs are immutable',
  })
})

test('a delivery that cannot be valued is refused before anything is written', () => {
  const [line] = delivery.lines
  // The large unit cost is 9,007,199,254,740,900 cents, which JavaScript still holds exactly.
  // Three times that is beyond the exact integers, so it is the line amount that is refused and
  // not the price.
  for (const [change, message] of [
    [{ exchangeRate: '' }, 'Exchange rate must be a non-negative decimal amount'],
    [{ currency: 'EUR' }, 'Currency EUR is not enabled'],
    [{ lines: [] }, 'At least one purchase line is required'],
    [{ lines: [{ ...line, baseQuantity: 0 }] }, 'Purchase line quantity is invalid'],
    [{ lines: [{ ...line, unitCost: '1.155' }] }, 'Purchase unit cost supports at most 2 decimal place(s)'],
    [{ lines: [{ ...line, unitCost: '90071992547409' }] }, 'Purchase line amount is too large'],
    [{ acquisitionCosts: [{ type: 'BRIBE', amount: '1' }] }, 'Unsupported acquisition cost type'],
    [{ acquisitionCosts: [{ type: 'OTHER', amount: '12.5' }] }, 'Acquisition cost supports at most 0 decimal place(s)'],
  ] as const)
    assert.throws(() => preparePurchaseValuationV24(db, { ...delivery, ...change } as typeof delivery), { message })

  // A delivery without a currency is in francs at a rate of 1, and a line without a key is known
  // by its position.
  const own = preparePurchaseValuationV24(db, { lines: [{ displayQuantity: 2, baseQuantity: 2, unitCost: '100' }] })
  assert.deepEqual([own.lines[0]?.key, own.supplierTotalBaseMinor, own.exchangeRateScaled], ['0', 200, 1_000_000])
  // Valuation requires a base currency without decimals, so the delivery that passed under RWF is
  // refused under USD.
  configureBusinessCurrenciesV24(db, { baseCurrency: 'USD' })
  assert.throws(() => preparePurchaseValuationV24(db, delivery), { message: /zero-decimal base currency/ })
})

test('a payment in the invoice currency lowers the debt at the invoice rate', () => {
  // The debt is 25.95 dollars at 1300.5. A payment of 12.34 costs 12.34 × 1350 = 16,659 francs but
  // takes only 12.34 × 1300.5 = 16,048 off the debt. A further 13.61 takes off the other 17,700,
  // so the two close the invoice exactly.
  const invoice = {
    invoiceOriginalCurrency: 'USD',
    invoiceExchangeRateScaled: 1_300_500_000,
    invoiceOriginalPrecision: 2,
    outstandingBaseMinor: 33_748,
    paymentExchangeRate: '1350',
  }
  // At a rate of 140 one cent is 1.4 francs, so rounding weighs heavily: 0.02 comes to 2.8, rounds
  // to 3 and is cut to the debt of 2.
  const cheap = { invoiceExchangeRateScaled: 140_000_000 }
  // With the totals of the invoice, the running sum is rounded and not the single payment: 500,
  // 1000, 1500 and 2000 cents make 6503, 13,005, 19,508 and 26,010, so the fourth instalment takes
  // off 6502. With 26,006 left, 19.99 would leave 9 francs open, so 20.00 may close the debt and
  // 20.01 is too much.
  const twentyDollars = { invoiceOriginalTotalMinor: 2000, invoiceBaseTotalMinor: 26_010 }
  // What differs from that invoice, and the actual amount with the reduction.
  const cases: [Partial<Parameters<typeof prepareSupplierPaymentV24>[1]>, [number, number] | string | RegExp][] = [
    [{ paymentAmount: '12.34' }, [16_659, 16_048]],
    [{ paymentAmount: '13.61', outstandingBaseMinor: 17_700 }, [18_374, 17_700]],
    [{ paymentAmount: '20000', paymentCurrency: 'RWF', paymentExchangeRate: '0' }, [20_000, 20_000]],
    [{ paymentAmount: '33749', paymentCurrency: 'RWF' }, [33_749, 33_748]],
    [{ paymentAmount: '33750', paymentCurrency: 'RWF' }, 'Payment exceeds the outstanding supplier balance'],
    [{ paymentAmount: '0.02', ...cheap, outstandingBaseMinor: 2 }, [27, 2]],
    // Five lines of one cent, each rounded down to 1: the debt is 5 although the whole is worth 7.
    [{ paymentAmount: '0.05', ...cheap, outstandingBaseMinor: 5 }, 'Payment exceeds the outstanding supplier balance'],
    [
      {
        paymentAmount: '0.05',
        ...cheap,
        outstandingBaseMinor: 5,
        invoiceOriginalTotalMinor: 5,
        invoiceBaseTotalMinor: 5,
      },
      [68, 5],
    ],
    // The last of four instalments of 5.00, after 6503, 6502 and 6503.
    [
      { paymentAmount: '5', outstandingBaseMinor: 6502, ...twentyDollars, invoicePaidOriginalMinor: 1500 },
      [6750, 6502],
    ],
    // After 4 in francs no sum of cents is the exact rest.
    [{ paymentAmount: '20', outstandingBaseMinor: 26_006, ...twentyDollars }, [27_000, 26_006]],
    [
      { paymentAmount: '20.01', outstandingBaseMinor: 26_006, ...twentyDollars },
      'Payment exceeds the outstanding supplier balance',
    ],
    [{ paymentAmount: '25.95', outstandingBaseMinor: 33_747 }, [35_033, 33_747]],
    [{ paymentAmount: '25.95', outstandingBaseMinor: 33_746 }, 'Payment exceeds the outstanding supplier balance'],
    [{ paymentAmount: '25.96' }, 'Payment exceeds the outstanding supplier balance'],
    [{ paymentAmount: '1', paymentCurrency: 'CNY' }, /must use the invoice currency or the business base currency/],
    [{ paymentAmount: '1', paymentCurrency: 'EUR' }, 'Currency EUR is not enabled'],
    [{ paymentAmount: '0' }, 'Payment amount must be greater than zero'],
    [{ paymentAmount: '0.01', invoiceExchangeRateScaled: 49_000_000 }, 'Payment amount must be greater than zero'],
    [{ paymentAmount: '1', outstandingBaseMinor: 0 }, 'Supplier outstanding balance is invalid'],
    [{ paymentAmount: '1', paymentExchangeRate: undefined }, 'Exchange rate must be a non-negative decimal amount'],
    [{ paymentAmount: '1', invoiceExchangeRateScaled: null }, /missing its historical exchange-rate snapshot/],
    [{ paymentAmount: '1', invoiceOriginalPrecision: 3 }, 'The supplier invoice currency precision is invalid'],
  ]
  // One franc too much is allowed for rounding and does not lower the debt below zero: 33,749
  // takes off 33,748, and 33,750 is refused. An amount that rounds to no franc, such as 0.01 at a
  // rate of 49, is refused as zero.
  for (const [change, expected] of cases) {
    const value = () => prepareSupplierPaymentV24(db, { ...invoice, paymentAmount: '', ...change })
    if (!Array.isArray(expected)) assert.throws(value, { message: expected })
    else {
      // The first figure is the money paid at the rate of the payment, the second what the debt
      // loses. They differ by the change of the rate, and in the base currency by the franc
      // allowed for rounding.
      const { actualBaseAmountMinor, payableReductionBaseMinor } = value()
      assert.deepEqual([actualBaseAmountMinor, payableReductionBaseMinor], expected, JSON.stringify(change))
    }
  }
})
