/*
 * Renders notices from payloads made by hand, without a shop or a mail server, and compares
 * subject, HTML and plain text with what a reader should see. `notice` fills in a default payload
 * and calls `render`, and `shown` reduces the HTML to its texts so that the expectations do not
 * depend on markup. The cases cover rounding, fallbacks and left-out fields, then unusable
 * details, then currency, time and contacts. The last test leaves `render` aside and checks the
 * colours and the logo or monogram of the mail frame directly.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TransactionEmailPayload } from '../../src/gateway/noticeQueue.ts'
import { type MailBrand, mailHeaderPalette, signatureMail } from '../../src/services/mail/frame.ts'
import { layouts } from '../../src/services/notices/layouts.ts'
import { render } from '../../src/services/notices/render.ts'

// Needed by the test of local time below, where 22:30 UTC has to appear as 00:30 of the next day.
process.env.TZ = 'Africa/Kigali'

/**
 * Values in `more` win over the defaults. `details` is `unknown` and the payload is cast, so that
 * tests can pass shapes which the type forbids. The `entityId` of 7 shows up where a document has
 * no number, as in `Sale #7`.
 */
function notice(action: string, details: unknown, more: Partial<TransactionEmailPayload> = {}, currency = 'RWF') {
  const payload = { action, details, entityId: '7', shopName: 'Shop', actorName: 'Aline', actorRole: 'owner', ...more }
  return render(payload as TransactionEmailPayload, currency)
}

/** The texts of a mail in the order in which they are read. */
const shown = (html: string) => html.replace(/.*<body.*?>/s, '').replace(/\s*(<[^>]*>\s*)+/g, '|')

// Amounts are rounded to whole francs with halves going up: 997.5 becomes 998 and −2.5 becomes −2.
// Quantities keep three decimals, so a third is 0.333 while its subtotal is still 900 / 3 = 300.
// An amount that is no number counts as 0 and stays out of the subject. The return lists its
// details generically: ids, lists, unit costs and empty texts are skipped, `false` and 0 are kept,
// and the list ends after eight entries, before `ninth`. A reference is put on one line and cut to
// 90 characters, here `a`, a space and 88 letters.
test('each kind of notice shows the facts of its event', () => {
  const cases: [action: string, details: object, subject: string, html: string, lines: string][] = [
    [
      'SALE_COMPLETED',
      {
        total: 12500.4,
        paymentMethod: 'credit',
        settlementStatus: 'credit',
        receiptCustomerName: 'Eric',
        taxNetTotal: 12500,
        taxAmount: 0,
        items: [{ quantity: 1 / 3, actualUnitPrice: 900 }],
      },
      'Sale completed • 12,500 RWF',
      'Customer credit|Payment status|On credit|Customer|Eric|Total|12,500 RWF|Products sold|Item|Qty|Unit price|Line subtotal|Item|0.333|900 RWF|300 RWF',
      'Sale: Sale #7|Total: 12,500 RWF|Processed by: Aline · Owner|Payment method: Customer credit|Payment status: On credit',
    ],
    [
      'SALE_RETURNED',
      {
        saleId: 3,
        saleNumber: 'S-1',
        items: [],
        lastUnitCost: 9,
        note: '',
        restock: false,
        a: 0,
        b: 2,
        c: 3,
        d: 4,
        e: 5,
        totalRefund: 1000,
        ninth: 9,
      },
      'Return / refund recorded • S-1',
      'Details|Performed by|Aline · Owner|Sale Number|S-1|Restock|false',
      'Performed by: Aline · Owner|Sale Number: S-1|Restock: false|A: 0|B: 2|C: 3|D: 4|E: 5|Total Refund: 1000',
    ],
    [
      'STOCK_RECEIPT_CREATED',
      { receiptNumber: 'R-1', total: 9000, paidNow: 4000, outstanding: 5000 },
      'Supplier delivery received • 9,000 RWF • R-1',
      'R-1|Supplier credit|9,000 RWF|Details|Paid now|4,000 RWF|Outstanding|5,000 RWF',
      'Receipt: R-1|Total: 9,000 RWF|Paid now: 4,000 RWF|Outstanding: 5,000 RWF',
    ],
    [
      'STOCK_RECEIPT_CREATED',
      { total: 'many', outstanding: 0 },
      'Supplier delivery received',
      'Supplier delivery|Paid|0 RWF|Details|Paid now|0 RWF|This notification',
      'Total: 0 RWF|Paid now: 0 RWF',
    ],
    [
      'SUPPLIER_CREDIT_PAYMENT_RECORDED',
      { supplier: 'Mill', amount: 5000, outstandingAfter: 0, reference: ` a\r\n${'b'.repeat(120)}` },
      `Supplier payment recorded • 5,000 RWF • a ${'b'.repeat(88)}`,
      'Payment recorded|5,000 RWF|Details|Supplier|Mill|Outstanding after payment|0 RWF',
      'Account: Mill|Payment: 5,000 RWF|Outstanding after payment: 0 RWF|Recorded by: Aline · Owner',
    ],
    [
      'EXPENSE_CORRECTED',
      { before: { amount: 100 }, after: { amount: 700, paymentMethod: 'cash' }, reason: 'Typo' },
      'Expense corrected • 700 RWF',
      'Expense corrected|Recorded|700 RWF|Details',
      'Amount: 700 RWF|Payment method: cash|Reason: Typo|Recorded by: Aline · Owner',
    ],
    [
      'EXPENSE_VOIDED',
      { category: 'Rent', amount: 700 },
      'Expense voided • 700 RWF',
      'Rent|Voided|700 RWF',
      'Category: Rent|Amount: 700 RWF|Recorded by: Aline · Owner',
    ],
    [
      'INVENTORY_ADJUSTED',
      { productName: 'Rice', type: 'CUSTOMER_RETURN', delta: 2.5 },
      'Inventory adjustment',
      'CUSTOMER RETURN|Rice · +2.5',
      'Product: Rice|Adjustment: CUSTOMER_RETURN|Quantity change: 2.5|Recorded by: Aline · Owner',
    ],
    [
      'SERVICE_ORDER_SENT',
      { orderNumber: 'C-1', items: [{ productName: 'Tea', quantity: 12000 }] },
      'Commande sent to preparation • C-1',
      'Aline · Owner|Commande items|Item|Qty|Station|Tea|12000|—',
      'Commande: C-1|Taken by: Aline · Owner',
    ],
    [
      'SHIFT_CLOSED',
      { expectedCash: 1000, countedCash: 997.5, variance: -2.5 },
      'Cashier shift closed',
      'Expected|1,000 RWF|Counted|998 RWF|Variance|-2 RWF',
      'Cashier: Aline · Owner|Expected cash: 1,000 RWF|Counted cash: 998 RWF|Variance: -2 RWF',
    ],
  ]
  for (const [action, details, subject, html, lines] of cases) {
    const mail = notice(action, details)
    // The slice leaves out the three opening lines and the closing one, which are not particular
    // to the event.
    assert.deepEqual([mail.subject, mail.text.split('\n').slice(3, -1).join('|')], [`Shop • ${subject}`, lines])
    // The bar in front makes the expected part start at the beginning of a text; its end is open,
    // so a case may stop early.
    assert.ok(shown(mail.html).includes(`|${html}`), shown(mail.html))
  }
})

test('no details stop a notice, and no recorded text becomes markup', () => {
  // Answers every field with markup, and the fields that hold lists with a null entry followed by
  // itself. It has no keys of its own to list, which is why the loop below also passes a plain
  // object whose key is markup. `String(key)` is there because a key can be a symbol.
  const hostile = new Proxy(
    {},
    { get: (_, key) => (/items|ingredients|topWaste|stations/.test(String(key)) ? [null, hostile] : '<script>') },
  ) as object
  const brand = {
    shopName: '<script>',
    address: '<script>',
    tin: '<script>',
    actorName: '<script>',
    primaryColor: '"><script>',
  }
  // Goes through the keys of `layouts`, so a new layout is tested with these details without a
  // change here.
  for (const action of Object.keys(layouts))
    for (const details of [undefined, [1], hostile, { '<script>': '<script>' }]) {
      const { subject, html, text } = notice(action, details, { ...brand, language: 'rw' })
      // Only the HTML has to be free of the tag; in the subject and the plain text it is harmless
      // and may stand as it was recorded.
      assert.doesNotMatch(html, /<script/i, action)
      assert.doesNotMatch(subject + html + text, /undefined|null|NaN|\[object/, action)
    }
})

// The recorded time has no zone and is read as UTC, which moves 1 March 22:30 to 2 March 00:30.
// The role `system` is not printed after the name.
test("a notice is in the business's currency and local time, and ends with its contacts", () => {
  const more = {
    eventAt: '2026-03-01 22:30:00',
    address: 'KN 5',
    contactEmail: 'a@b.rw',
    tin: '123',
    actorRole: 'system',
  }
  const { subject, html, text } = notice('EXPENSE_RECORDED', { amount: 1200 }, more, 'KES')
  assert.equal(subject, 'Shop • Expense recorded • 1,200 KES')
  assert.deepEqual(text.split('\n').slice(-4), [
    'Recorded by: Aline',
    'Recorded at: 2 Mar 2026, 00:30',
    'KN 5 · a@b.rw',
    'Powered by ORVANTA',
  ])
  // The tax number stands at the foot of the expense mail but not of the inventory mail below,
  // though both get the same contacts.
  assert.match(shown(html), /\|KN 5 • TIN 123\|.*\|KN 5 · a@b.rw · TIN: 123\|Powered by ORVANTA\|$/)
  assert.match(shown(notice('INVENTORY_ADJUSTED', {}, more).html), /\|KN 5 · a@b.rw\|Powered/)
})

// The rows sit on the edges of the rules. The first pair is too pale and gives way to a dark
// header, while the second, one step darker, is kept with dark text. White on #767676 has a
// contrast just above 4.5 to 1 and on #777777 just below, so the text colour flips. Spaces around
// a colour are dropped; a colour name, a short code or an empty text yields the default.
test('the header stays readable in any colours, with a monogram where no logo can be shown', () => {
  const palettes = [
    ['#F0F0F0', '#FAFAFA', '#17283E #FFFFFF #DDE7EE'],
    ['#EFEFEF', '#F9F9F9', '#EFEFEF #14263D #F9F9F9'],
    ['#767676', ' #12ab9F ', '#767676 #FFFFFF #12ab9F'],
    ['#777777', 'red', '#777777 #14263D #15243B'],
    ['#abc', '', '#176B53 #FFFFFF #15243B'],
  ]
  for (const [primaryColor, secondaryColor, palette] of palettes)
    assert.equal(Object.values(mailHeaderPalette({ primaryColor, secondaryColor })).join(' '), palette)

  // The first logo is declared as `image/jpg` and the second is too long, so both give a monogram,
  // from two words of the name or from the fallback for a blank one. The third is accepted in
  // capitals, and no monogram appears.
  const brands: [MailBrand, string][] = [
    [{ shopName: 'sunrise corner market', logoDataUrl: 'data:image/jpg;base64,AAAA' }, '|SC|sunrise corner market|'],
    [{ shopName: '  ', logoDataUrl: `data:image/png;base64,${'A'.repeat(430_000)}` }, '|B|Business|'],
    [{ shopName: 'Café', logoDataUrl: 'DATA:IMAGE/PNG;BASE64,AAAA' }, '|Café|'],
  ]
  for (const [brand, header] of brands) {
    const html = signatureMail({ brand, locale: 'en', category: '', title: 'Title', content: '' })
    // The title comes both before and after the header in the body, so the second piece of the
    // split is the header alone.
    assert.equal(shown(html).split('Title')[1], header)
  }
})
