/*
 * Checks how a raw audit entry, an action code with loosely shaped details, becomes text for the
 * activity page. The same function gives a one-line summary, labelled rows, a tone and a status,
 * and each test looks at one of these. The last test feeds broken details to every known action,
 * because stored details can't be relied on to have a fixed shape.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { auditActionLabels } from '../../src/shared/auditActions.ts'
import { describeActivity } from '../../src/ui/backoffice/activity/describeActivity.ts'

const view = (action: string, details: unknown, language = 'en') =>
  describeActivity({ action, details }, language, 'RWF')
/**
 * Turns the rows into an object keyed by label; of two rows with the same label only the last
 * would remain.
 */
const rows = (action: string, details: unknown) =>
  Object.fromEntries(view(action, details).detailRows.map(({ label, value }) => [label, value]))

const line = { description: 'Paper', quantity: 1500, unit: 'pcs', currencyCode: 'USD', currencyPrecision: 2 }

test('an entry is summed up in one line', () => {
  // Known actions have a wording of their own. Others list up to three details by name, so the
  // last case stops before its fourth, and its cost price is left out. An amount in minor units is
  // formatted as money only in the shop's own currency. In a corrected expense the new amount
  // counts even when it is 0, and in a changed order a price appears only if it differs.
  const cases: [action: string, details: unknown, summary: string][] = [
    ['SALE_COMPLETED', { total: 7000, paymentMethod: 'credit' }, '# · 7,000 RWF · Customer credit'],
    ['CUSTOMER_COLLECTION_RECEIPT_EXPORTED', { batchId: 4, fileName: 'a.b.docx' }, 'Payment receipt · CP-4 · DOCX'],
    ['TENDER_DOCUMENT_EXPORTED', { tenderNumber: 'T-1' }, 'Tender document saved · T-1 · PDF'],
    ['TENDER_LINE_CREATED', { ...line, quotedUnitPriceMinor: 5 }, 'Paper · 1500 pcs · USD 0.05'],
    ['TENDER_LINE_CREATED', { ...line, quotedUnitPriceMinor: '150' }, 'Paper · 1500 pcs'],
    ['TRANSACTION_EMAIL_SENT', { sourceAction: 'SALE_VOIDED', recipient: 'uwase@x.rw' }, 'Sale voided · uw•••@x.rw'],
    ['INVENTORY_ADJUSTED', { productName: 'Oil', type: 'DAMAGE', delta: -2 }, 'Oil · DAMAGE · -2'],
    ['EXPENSE_CORRECTED', { amount: 1, after: { category: 'Rent', amount: 0 }, reason: 'Typo' }, 'Rent · 0 RWF · Typo'],
    ['SHIFT_CLOSED', { expectedCash: 500 }, 'Expected 500 RWF · Counted 0 RWF · Variance 0 RWF'],
    ['PAID', { amountMinor: 150, currency: 'USD' }, 'Amountminor: 150 · Currency: USD'],
    ['PAID', { amountMinor: 1500, currency: 'RWF' }, 'Amountminor: 1,500 RWF · Currency: RWF'],
    ['TENDER_INVOICE_CREDIT', { amountMinor: 4700, reason: 'Late' }, 'Amountminor: 4700 · Reason: Late'],
    ['USER_UPDATED', { userId: 3, before: {}, after: {} }, 'Recorded in ORVANTA.'],
    [
      'SERVICE_ORDER_UPDATED',
      {
        orderNumber: 'CMD-1',
        reason: 'Asked',
        removed: [{ productName: 'Cake', quantity: 2 }],
        changed: [
          { productName: 'Milkshake', fromQuantity: 3, toQuantity: 1 },
          { productName: 'Tea', fromQuantity: 1, toQuantity: 1, toNote: 'No sugar' },
          { productName: 'Juice', fromQuantity: 3, toQuantity: 3, fromPrice: 2500, toPrice: 500 },
          { productName: 'Soda', fromQuantity: 1, toQuantity: 2, fromPrice: 700, toPrice: 700 },
        ],
        added: [{ productName: 'Milk', quantity: 0.5 }],
      },
      'CMD-1 · Cake × 2 → 0, Milkshake × 3 → 1, Tea × 1, Juice × 3 (2,500 RWF → 500 RWF), Soda × 1 → 2, Milk × 0 → 0.5 · Asked',
    ],
    [
      'PRICE_UPDATED',
      { costPrice: 900, price: '1500', priceLocked: true, status: 'part_paid', fourth: 1 },
      'Price: 1,500 RWF · Pricelocked: true · Status: Part paid',
    ],
  ]
  for (const [action, details, summary] of cases) assert.equal(view(action, details).summary, summary, action)
  // The currency comes from the caller, not from the entry.
  assert.equal(describeActivity({ action: 'SALE_VOIDED', details: { total: 5 } }, 'en', 'USD').summary, 'Total: 5 USD')
})

test('what failed or was taken back asks for attention', () => {
  // Tone and status are separate: a voided sale is coloured as a warning although the action
  // itself was completed. Only the failed backup changes the status too.
  const cases = {
    OFFSITE_BACKUP_FAILED: ['attention', 'Attention'],
    SALE_VOIDED: ['attention', 'Completed'],
    EXPENSE_VOIDED: ['success', 'Completed'],
    BACKUP_CREATED: ['info', 'Completed'],
    SUPPLIER_CREATED: ['neutral', 'Completed'],
  }
  for (const [action, expected] of Object.entries(cases)) {
    const { tone, status } = view(action, {})
    assert.deepEqual([tone, status], expected, action)
  }
})

test('the rows name a long sale’s first items, and of a changed line what it was before', () => {
  const items = [...'ABCDEFG'].map((name) => ({ name, quantity: 1 }))
  // Seven items go in and six are named; the ellipsis stands for the rest.
  assert.equal(rows('SALE_COMPLETED', { items }).Items, 'A × 1, B × 1, C × 1, D × 1, E × 1, F × 1…')
  const before = { description: 'Paper', quantity: 10, quotedUnitPriceMinor: 150 }
  // The earlier price carries no currency of its own and is shown in that of the line, so 150 at
  // two decimals becomes USD 1.50. The line has no new price, hence no row for one.
  assert.deepEqual(rows('TENDER_LINE_UPDATED', { ...line, before }), {
    Requirement: 'Paper',
    'Previous quantity': '10',
    Quantity: '1500',
    Unit: 'pcs',
    'Previous unit price': 'USD 1.50',
  })
})

test('missing or malformed details never show as such', () => {
  const broken = { items: [null], ingredients: [null], before: null, after: 5, stations: 'bar' }
  // Besides all known codes, an empty one and one that every JavaScript object inherits as a
  // property: a careless lookup in the label table would return a function for it.
  for (const action of [...Object.keys(auditActionLabels), '', 'constructor']) {
    for (const details of [null, 'text', broken])
      assert.doesNotMatch(JSON.stringify(view(action, details, 'rw')), /undefined|null|NaN|object Object/, action)
  }
})
