/*
 * Runs the settings and payments methods of a shop opened for this run and compares their answers,
 * refusal messages and table rows with what is expected. One shop serves the four tests, so what
 * one test saves is still there for the next. The settings tests send a complete valid page with a
 * few fields changed, because a save covers the whole page and not just the changed fields. Debts
 * are set up by writing ledger rows directly through shop.sql, which gives exact sums to check the
 * refusal against.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { openShop, password, refuses, type TestShop } from '../support/business.ts'

let shop: TestShop
before(async () => {
  shop = await openShop()
})
after(() => shop.stop())

/**
 * The spaces around the name are there to be trimmed; the first test expects 'Kigali Market' back.
 */
const valid = { shopName: ' Kigali Market ', primaryColor: '#1d4ED8', secondaryColor: '#0F172A' }
/**
 * The change is spread last, so it wins over the valid page; a field found in neither is absent
 * from the call.
 */
const update = (change: Record<string, unknown>, token = shop.owner) =>
  shop.call('settings', 'update', token, { ...valid, ...change })

test('a saved page of settings is read field by field', async () => {
  const saved = await update({
    language: 'fr',
    businessType: 'cafe',
    backgroundTheme: 'pink',
    businessSubcategory: ' ',
    salespersonPriceOverridePolicy: 'within_range',
    contactEmail: ' shop@example.com ',
    requireShiftBeforeSale: 1,
    cashVarianceTolerance: '750.9',
    refundApprovalThreshold: -50,
    showSkuField: false,
    askCustomerNameOnReceipt: 'yes',
    closingReportSections: ['cash', 'cash', 'weather'],
    currency: 'USD',
    tendersEnabled: true,
  })
  // tenderPolicy only has to be present. The rest must match exactly, so an added or missing field
  // fails the test.
  const { tenderPolicy, ...record } = saved
  assert.ok(tenderPolicy)
  // Unusable values fall back instead of refusing the page: 'pink' becomes 'neutral', -50 becomes
  // 0 and '750.9' loses its fraction. For a switch, 1 counts as true but 'yes' does not. The
  // sections lose the repeated 'cash' and the unknown 'weather', and gain 'performance', which was
  // not sent. 'fr', 'USD' and tendersEnabled have no effect here.
  assert.deepEqual(record, {
    shopName: 'Kigali Market',
    language: 'en',
    primaryColor: '#1d4ED8',
    secondaryColor: '#0F172A',
    backgroundTheme: 'neutral',
    businessType: 'cafe',
    businessCategory: 'General',
    businessSubcategory: null,
    workspacePreset: 'standard',
    starterDataProfile: 'none',
    salespersonShowStock: true,
    salespersonPriceOverridePolicy: 'within_range',
    currency: 'RWF',
    contactPhone: null,
    contactEmail: 'shop@example.com',
    tin: null,
    address: null,
    requireShiftBeforeSale: true,
    cashVarianceTolerance: 750,
    refundApprovalThreshold: 0,
    stockVarianceApprovalThreshold: 0,
    autoGenerateSku: true,
    showSkuField: false,
    showBarcodeField: true,
    debtsEnabled: false,
    businessLogoDataUrl: null,
    receiptLogoEnabled: false,
    askCustomerNameOnReceipt: false,
    closingReportSections: ['performance', 'cash'],
    quotationsEnabled: false,
    tendersEnabled: false,
    quotationsCreateEnabled: false,
    tendersCreateEnabled: false,
    cloudSettingsNotice: null,
  })

  // The prefix has 22 characters, so the whole URL has exactly 2,800,000 and is accepted; the next
  // test refuses one more. The space sent in front is trimmed.
  const logo = `data:image/png;base64,${'A'.repeat(2_800_000 - 22)}`
  assert.equal((await update({ businessLogoDataUrl: ` ${logo}` })).businessLogoDataUrl, logo)
  const [entry] = shop.sql("SELECT details FROM audit_logs WHERE action = 'SETTINGS_UPDATED' ORDER BY id DESC LIMIT 1")
  const details = JSON.parse(entry.details)
  assert.equal(details.hasBusinessLogo, true)
  assert.equal('businessLogoDataUrl' in details, false)
  // The second save left these two fields out, so they went back to their defaults instead of
  // keeping false and ['performance', 'cash'] from the first.
  assert.deepEqual([details.showSkuField, details.closingReportSections], [true, ['performance']])
})

test('a refused page of settings changes nothing', async () => {
  const before = await shop.asOwner('settings', 'get')
  const type = 'Business logo must be a PNG, JPG or WebP image'
  // The first two changes carry two faults each, and the message tells which is checked first: the
  // name before the colors, the colors before the text length.
  for (const [change, message] of [
    [{ shopName: ' ', primaryColor: 'red' }, 'Shop name is required'],
    [{ secondaryColor: '#12345', contactPhone: 'x'.repeat(61) }, 'Invalid theme color'],
    [{ contactPhone: 'x'.repeat(61) }, 'Text is too long'],
    [{ businessLogoDataUrl: 'data:image/gif;base64,AAAA' }, type],
    [{ businessLogoDataUrl: 'data:image/jpeg;base64,AA\nAA' }, type],
    [
      { businessLogoDataUrl: `data:image/png;base64,${'A'.repeat(2_800_000 - 21)}` },
      'Business logo is too large. Use an image smaller than 2 MB.',
    ],
  ] as const)
    await refuses(update(change), message)
  // The page itself is valid, so this refusal comes from the role.
  await refuses(update({}, await shop.staff('housekeeper')), 'Access denied')
  assert.deepEqual(await shop.asOwner('settings', 'get'), before)
})

test('debts stay on until nobody owes anything', async () => {
  await update({ debtsEnabled: true })
  const sale = (total: number, customer: string | null, status = 'completed') =>
    shop.sql(
      `INSERT INTO sales (salesperson_id, subtotal, total, payment_method, credit_customer_name, status)
       VALUES (1, ?1, ?1, 'cash', ?2, ?3) RETURNING id`,
      total,
      customer,
      status,
    )[0].id
  // Jean owes 1000 - 600 paid - 399 credited for the return = 1, and even that blocks the switch.
  const owed = sale(1000, 'Jean')
  const pay = (amount: number, id: number) =>
    shop.sql(
      `INSERT INTO customer_credit_payments (sale_id, amount, payment_method, payment_method_label, received_by)
       VALUES (?, ?, 'cash', 'Cash', 1)`,
      id,
      amount,
    )
  pay(600, owed)
  shop.sql(
    `INSERT INTO sale_returns (sale_id, created_by, refund_method, total_refund, credit_adjustment_amount, reason)
     VALUES (?, 1, 'cash', 399, 399, 'Broken')`,
    owed,
  )
  // Neither sale may count as debt: the first names no credit customer, the second is voided.
  sale(5000, null)
  sale(5000, 'Jean', 'voided')
  // One customer's overpayment does not settle another's debt.
  pay(900, sale(800, 'Marie'))
  shop.sql('INSERT INTO stock_receipts (received_by, total_purchase_value, credit_opened) VALUES (1, 70, 1)')

  // The ledger's whole amounts, as every screen writes them, whatever decimals the base currency has.
  for (const baseCurrency of ['USD', 'RWF']) {
    await shop.asOwner('trading', 'configureCurrencies', { baseCurrency, enabledCurrencies: [] })
    const message = `Settle outstanding debts before disabling Amadeni. Customers: 1 ${baseCurrency}; suppliers: 70 ${baseCurrency}`
    await refuses(update({ debtsEnabled: false }), message)
  }
  await update({ debtsEnabled: true })
  // 600 + 399 + 1 clears the 1000, and the insert below pays the 70 of the one receipt.
  pay(1, owed)
  shop.sql(
    `INSERT INTO supplier_credit_payments (receipt_id, amount, payment_method, payment_method_label, paid_by)
     SELECT id, 70, 'cash', 'Cash', 1 FROM stock_receipts`,
  )
  assert.equal((await update({ debtsEnabled: false })).debtsEnabled, false)
})

test('payment methods can be renamed and switched off, all but the last', async () => {
  const edit = (code: string, label: string, isActive: boolean) =>
    shop.asOwner('payments', 'update', { code, label, isActive })
  const codes = async (all?: boolean) =>
    (await shop.asOwner('payments', 'list', all)).map((method: { code: string }) => method.code).join(' ')

  await edit('card', 'Card', false)
  assert.equal(await codes(), 'cash momo other')
  assert.equal(await codes(true), 'cash momo card other')
  await edit('momo', 'MoMo', false)
  await edit('other', 'Other', false)
  await refuses(edit('cash', 'Cash', false), 'At least one payment method must remain enabled')
  // A method that is off can still be renamed, even while just one other is active.
  await edit('momo', 'MTN MoMo', false)
  // The code is unknown too, but the blank label is reported first.
  await refuses(edit('cheque', ' ', true), 'Payment method label is required')
  await refuses(edit('cheque', 'Cheque', true), 'Invalid payment method')
  // momo has to come back before cash goes off, or cash would again be the last one.
  await edit('momo', 'MTN MoMo', true)
  await edit('cash', 'Cash', false)
  // Listing after a restart, with a new login, shows that labels and switches are stored and not
  // just held in memory.
  await shop.restart()
  const token = (await shop.call('auth', 'login', { username: 'owner', password })).token
  assert.deepEqual(await shop.call('payments', 'list', token), [{ code: 'momo', label: 'MTN MoMo', isActive: 1 }])
})
