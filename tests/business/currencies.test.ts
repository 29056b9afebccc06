/*
 * Checks how a business gets its currencies: taken over from an older database, chosen by the
 * owner, and preferred for a supplier. The first two tests call the functions directly on a
 * database in memory; the last goes through a shop's calls, where roles, settings and the audit
 * log take part.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chain } from '../../src/app/migrations.ts'
import {
  businessCurrenciesV24,
  clearSupplierPreferredCurrencyV24,
  configureBusinessCurrenciesV24,
  setSupplierPreferredCurrencyV24,
} from '../../src/business/money/currencies.ts'
import { migrateTradingMoneyV24 } from '../../src/business/money/tables.ts'
import { openDatabase } from '../../src/db/open.ts'
import { run, value } from '../../src/db/sql.ts'
import { openShop, refuses } from '../support/business.ts'

test('the currency of an older database becomes its base', () => {
  // Stored text is trimmed and put in capitals, so 'usd ' becomes USD. Three letters are enough
  // for XOF to be accepted, while 'francs' is no code and falls back to RWF, which has no
  // decimals.
  for (const [stored, base, precision] of [
    ['usd ', 'USD', 2],
    ['XOF', 'XOF', 2],
    ['francs', 'RWF', 0],
  ] as const) {
    const db = openDatabase(':memory:', chain)
    // Opening the database has already run the whole chain. The currencies are emptied and the
    // settings filled in before the step runs again by hand, so that it meets a shop with a stored
    // currency.
    run(db, 'DELETE FROM business_currencies')
    run(db, "INSERT INTO business_settings (id, shop_name, currency) VALUES (1, 'Shop', ?)", stored)
    migrateTradingMoneyV24(db)
    const [first, ...others] = businessCurrenciesV24(db)
    assert.deepEqual(
      [first?.code, first?.decimalPrecision, first?.isBase, first?.isEnabled],
      [base, precision, true, true],
    )
    assert.ok(others.every((currency) => !currency.isEnabled))
    db.close()
  }
})

test('the chosen currencies keep their order, and the base is always among them', () => {
  const db = openDatabase(':memory:', chain)
  const codes = (only: 'isBase' | 'isEnabled') =>
    businessCurrenciesV24(db)
      .filter((currency) => currency[only])
      .map((currency) => currency.code)

  // USD is given twice: it keeps its first place, but the precision 3 of the second entry counts.
  // KES has its name trimmed, and takes its code as symbol and 2 as precision. The base CNY is
  // missing from the list and is added at the end.
  const mixed = configureBusinessCurrenciesV24(db, {
    baseCurrency: 'cny',
    enabledCurrencies: [{ code: 'USD' }, { code: 'KES', name: ' Shilling ' }, { code: 'usd', decimalPrecision: 3 }],
  })
  assert.deepEqual(mixed.enabledCurrencies, ['USD', 'KES', 'CNY'])
  // The full list has another order than the enabled codes: the base first, then the other enabled
  // ones, and last RWF, which is no longer enabled.
  assert.deepEqual(
    mixed.currencies.map(({ code, name, symbol, decimalPrecision }) => [code, name, symbol, decimalPrecision]),
    [
      ['CNY', 'Chinese Yuan', '¥', 2],
      ['KES', 'Shilling', 'KES', 2],
      ['USD', 'US Dollar', '$', 3],
      ['RWF', 'Rwandan Franc', 'RWF', 0],
    ],
  )
  for (const [choice, message] of [
    [{ code: 'US' }, 'Currency must be a three-letter ISO code'],
    [{ code: 'EUR', decimalPrecision: 7 }, 'Currency precision must be between 0 and 6'],
  ] as const)
    assert.throws(() => configureBusinessCurrenciesV24(db, { baseCurrency: 'USD', enabledCurrencies: [choice] }), {
      message,
    })
  // Both refused choices asked for USD as base. CNY is still the base, so a refusal leaves it
  // unchanged.
  assert.deepEqual(codes('isBase'), ['CNY'])
  // Without a list, the base alone stays enabled; USD takes over, and CNY and KES are switched
  // off.
  configureBusinessCurrenciesV24(db, { baseCurrency: 'USD' })
  assert.deepEqual(codes('isEnabled'), ['USD'])

  const { id } = run(db, "INSERT INTO suppliers (name) VALUES ('Far East')")
  const preferred = () => value(db, 'SELECT currency_code FROM supplier_currency_preferences WHERE supplier_id = ?', id)
  // CNY is still known from the first choice, but being known is not enough: it has to be enabled.
  assert.throws(() => setSupplierPreferredCurrencyV24(db, id, 'CNY', null), { message: 'Currency CNY is not enabled' })
  assert.throws(() => setSupplierPreferredCurrencyV24(db, 99, 'USD', null), { message: 'Supplier not found' })
  assert.equal(setSupplierPreferredCurrencyV24(db, id, 'usd', null), 'USD')
  assert.equal(preferred(), 'USD')
  clearSupplierPreferredCurrencyV24(db, id)
  // Clearing removes the row; a row with an empty value would give null here.
  assert.equal(preferred(), undefined)
  db.close()
})

test('the owner chooses the currencies, and the settings follow in the same step', async () => {
  const shop = await openShop()
  const cashier = await shop.staff('salesperson')
  await refuses(shop.call('trading', 'configureCurrencies', cashier, { baseCurrency: 'USD' }), 'Access denied')
  // Something that is not a list counts as no further currencies, so the base is enabled alone, as
  // the audit entry shows.
  await shop.asOwner('trading', 'configureCurrencies', { baseCurrency: 'USD', enabledCurrencies: 'none' })
  assert.equal((await shop.call('settings', 'get', cashier)).currency, 'USD')
  assert.equal((await shop.call('trading', 'currencies', cashier))[0].code, 'USD')
  // One entry for two attempts: the cashier's refused call left none.
  assert.deepEqual(shop.sql("SELECT entity_id, details FROM audit_logs WHERE action = 'BUSINESS_CURRENCIES_UPDATED'"), [
    { entity_id: 'USD', details: '{"baseCurrency":"USD","enabledCurrencies":["USD"]}' },
  ])
  await shop.stop()
})
