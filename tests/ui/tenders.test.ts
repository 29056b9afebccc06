/*
 * Covers the logic behind the tender screens: reading amounts, choosing the next step, offering
 * papers, filling in forms and summing the pipeline. Nearly every case starts from one won and
 * fully delivered tender in dollars and overrides a few of its fields, so the case shows just what
 * matters to it. Forms are tested as a cycle in which a draft is suggested, edited, spent once
 * sent, and suggested again from the tender's new state. The draft must remember which fields a
 * person touched, or the next suggestion would overwrite them.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { UserRole } from '../../src/shared/roles.ts'
import { tenderAccessV24 } from '../../src/shared/tenders/access.ts'
import type { TenderDashboard, TenderListRow } from '../../src/shared/tenders/overviews.ts'
import type { TenderDetail } from '../../src/shared/tenders/records.ts'
import {
  isBilledInPart,
  isRejectedUnbilled,
  parseFxRateScaled,
  parseTenderAmountMinor,
} from '../../src/ui/trading/tenders/amounts.ts'
import { tenderNextStep } from '../../src/ui/trading/tenders/nextStep.ts'
import { summarizeTenderPipeline, upcomingTenderDeadlines } from '../../src/ui/trading/tenders/pipeline.ts'
import { availableTenderDocuments } from '../../src/ui/trading/tenders/printable.ts'
import { blankLine, withProduct } from '../../src/ui/trading/tenders/sections/lineForm.ts'
import {
  type DeliveryValues,
  type Draft,
  edited,
  freed,
  spent,
  suggestCollection,
  suggestDelivery,
  suggested,
  suggestInvoice,
} from '../../src/ui/trading/tenders/suggestions.ts'

/**
 * Tenders are switched on here for everyone, so differences between the cases come from the role.
 */
const accessOf = (role: string) => tenderAccessV24({ tendersEnabled: true }, role)
const line = { id: 1, quantity: 10, deliveredQuantity: 0, quotedUnitPriceMinor: 500, readiness: 'awaiting_supplier' }
const service = { ...line, lineKind: 'service' }
/**
 * It has been reviewed, but its reason is a blank, which must count as no reason at all.
 */
const unpriced = { ...line, quotedUnitPriceMinor: 0, zeroPriceReason: ' ', priceReviewedBy: 1, priceReviewedAt: 'then' }
/**
 * The quantity falls short of 10 by less than a millionth and must still count as fully delivered.
 * The line carries the tender's whole price, 250.50 dollars.
 */
const delivered = { ...line, deliveredQuantity: 9.9999995, quotedGrossMinor: 25_050 }
/**
 * It bills 100 of the 250.50 dollars at a rate of 1465, which differs from the tender's own 1300.
 * What is still owed is kept in the base currency.
 */
const invoice = {
  ...{ id: 7, status: 'unpaid', currency_code: 'USD', exchange_rate_scaled: 1_465_000_000 },
  ...{ gross_minor: 10_000, net_gross_minor: 10_000, outstanding_base: 78_000 },
}
const settled = { ...invoice, status: 'paid', outstanding_base: 0 }

/** Won, in dollars, and all delivered. */
const tender = (changes: object) =>
  ({
    ...{ status: 'won', currencyCode: 'USD', currencyPrecision: 2, baseCurrency: 'RWF', basePrecision: 0 },
    ...{ quotedGrossMinor: 25_050, quotedGrossBase: 325_650, exchangeRateScaled: 1_300_000_000 },
    ...{ lines: [delivered], documents: [], deliveries: [], deliveryLines: [], invoices: [], collections: [] },
    ...changes,
  }) as unknown as TenderDetail

test('amounts are rounded to the currency, and what is no plain number is refused', () => {
  // An empty field reads as zero, and a third decimal is rounded: 12.345 becomes 1235 cents.
  const read = [' ', ' 7 ', '1e3', '.5', '12.345'].map((typed) => parseTenderAmountMinor(typed, 2))
  assert.deepEqual(read, [0, 700, 100_000, 50, 1235])
  // JavaScript's own Number would take -1 and 0x10, and would turn 1e999 into Infinity. The comma
  // is refused rather than guessed at.
  for (const typed of ['-1', '1,000', '0x10', '1e999'])
    assert.throws(() => parseTenderAmountMinor(typed, 0), { message: 'Enter a valid amount' }, typed)
  // A rate is kept in millionths. Unlike an amount, it may be neither empty nor zero.
  assert.equal(parseFxRateScaled('1300.5'), 1_300_500_000)
  for (const typed of ['', '0', '-2']) assert.throws(() => parseFxRateScaled(typed), /valid exchange rate/, typed)
})

test('choosing a product changes no unit that the buyer asked for, where the product is sold in it, and leaves no other’s name', () => {
  // The factor tells how many of the product's own unit one of the other holds: a crate is 24
  // bottles of soda, while a bottle of beer is 0.05 of a crate.
  const product = (id: number, name: string, unit: string, displayUnit: string, factorToBase: number) => {
    return { id, name, sku: null, stockQuantity: 0, unit, unitOptions: [{ displayUnit, factorToBase }] }
  }
  const soda = product(1, 'Soda', 'bottle', 'crate', 24)
  const beer = product(2, 'Beer', 'crate', 'bottle', 0.05)
  const hens = product(3, 'Hens', 'kg', 'pcs', 1.8)
  const rice = product(4, 'Rice', 'kg', 'tonne', 1000)
  const packets = product(5, 'Rice 1 kg', 'pcs', 'carton', 24)
  // The line's id matters. With one, "pcs" stays for hens, which are sold by the piece as well;
  // without one it gives way to their kg. "Crates" matches "crate", and "ctn" becomes "bottle"
  // because soda has no carton.
  const cases: [lineId: string, unit: string, before: typeof soda | undefined, chosen: typeof soda, outcome: string][] =
    [
      ['7', 'Crates', undefined, soda, 'Crates'],
      ['7', 'pcs', undefined, hens, 'pcs'],
      ['7', 'ctn', undefined, soda, 'bottle'],
      ['', 'crate', undefined, soda, 'crate'],
      ['7', 'Bags', undefined, rice, 'Bags'],
      ['', 'dozen', undefined, packets, 'dozen'],
      ['7', 'kg', undefined, packets, 'pcs'],
      ['7', 'pcs', undefined, rice, 'pcs'],
      // Nobody typed these.
      ['', 'pcs', undefined, hens, 'kg'],
      ['', 'bottle', soda, beer, 'crate'],
    ]
  for (const [lineId, unit, before, chosen, outcome] of cases) {
    // The form is first filled as the earlier product would have left it. The line and unit go on
    // last, so that they win over what that product wrote.
    const values = { ...blankLine, ...withProduct(blankLine, undefined, before), lineId, unit }
    assert.equal(withProduct(values, before, chosen).unit, outcome, `${unit}, ${chosen.name}`)
  }
  // Nor does the name or unit of a product stay that was taken away before the next was chosen.
  const emptied = { ...blankLine, ...withProduct(blankLine, undefined, soda), ...withProduct(blankLine, soda) }
  // Taking the product away leaves its name in the form, which is why the next choice has to
  // replace a text that no chosen product accounts for any more.
  assert.equal(emptied.description, 'Soda')
  assert.partialDeepStrictEqual(withProduct(emptied, undefined, rice), { description: 'Rice', unit: 'kg' })
})

test('the next step follows the tender and what the person may do', () => {
  // The delivery rows matter beside the quantity on the line: they tell whether the goods were
  // accepted, and only accepted ones are to be billed.
  const supplied = {
    deliveryLines: [{ tender_line_id: 1, delivery_status: 'accepted', quantity: 10 }],
  }
  const refused = { deliveryLines: [{ tender_line_id: 1, delivery_status: 'rejected', quantity: 10 }] }
  // Each label follows from the changes laid over the won tender. With 100 dollars billed and
  // paid, 150.50 are left to invoice; a second invoice of 15,050 cents makes up the 25,050, and
  // the tender can be closed. Goods that were all rejected leave nothing to bill, so that tender
  // goes straight to closing.
  const cases: [role: UserRole, changes: object, label: string | undefined][] = [
    ['housekeeper', { status: 'draft', lines: [] }, 'View requirements'],
    ['owner', { status: 'draft', lines: [line, unpriced] }, 'Review prices'],
    ['owner', { status: 'draft', lines: [{ ...unpriced, zeroPriceReason: 'Sample' }] }, 'Review & submit'],
    ['owner', { status: 'draft', documents: [{ is_required: 0, is_complete: 0 }] }, 'Review & submit'],
    ['salesperson', { status: 'evaluation' }, 'View result'],
    ['owner', { deliveries: [{ status: 'dispatched' }] }, 'Confirm delivery'],
    ['owner', { lines: [{ ...delivered, readiness: 'fully_available' }, line] }, 'Review sourcing'],
    // Its readiness never changes where it has no expected cost.
    ['owner', { lines: [delivered, service] }, 'Record delivery'],
    ['owner', { lines: [line, service] }, 'Review sourcing'],
    ['housekeeper', { invoices: [invoice] }, 'View payment progress'],
    ['owner', { invoices: [invoice], financials: { refundDueBase: 1 } }, 'Settle refund'],
    // Staff get no financials.
    ['salesperson', { invoices: [invoice] }, 'Record payment'],
    ['owner', { invoices: [{ status: 'cancelled', outstanding_base: 0 }] }, 'Create invoice'],
    ['salesperson', { quotedGrossBase: 0 }, 'Review completion'],
    ['owner', { ...supplied, invoices: [settled] }, 'Create invoice'],
    ['owner', { ...supplied, invoices: [settled, { ...settled, gross_minor: 15_050 }] }, 'Review & close'],
    // A discount bills nothing anew, an invoice that was taken back as a whole does.
    ['owner', { ...supplied, invoices: [{ ...settled, gross_minor: 25_050 }] }, 'Review & close'],
    ['owner', { ...supplied, invoices: [{ ...settled, gross_minor: 25_050, net_gross_minor: 0 }] }, 'Create invoice'],
    ['owner', refused, 'Review & close'],
    ['owner', { ...refused, invoices: [{ ...settled, gross_minor: 25_050, net_gross_minor: 0 }] }, 'Review & close'],
    ['owner', { ...supplied, invoices: [{ ...settled, currency_code: 'RWF' }] }, 'Review & close'],
    ['owner', { status: 'lost' }, undefined],
  ]
  // An undefined label means that no step is offered at all, as for a lost tender.
  for (const [role, changes, label] of cases)
    assert.equal(tenderNextStep(tender(changes), accessOf(role), role)?.label[0], label, JSON.stringify(changes))

  // Whatever salespeople may do for a tender, they have no supplier deliveries.
  const lacking = tender({ lines: [line] })
  // Both rounds pass the owner's access, so the role alone decides the wording. A missing sentence
  // would give undefined, which equals neither true nor false, and the test would fail.
  for (const role of ['owner', 'salesperson'] as const) {
    const { sentence } = tenderNextStep(lacking, accessOf('owner'), role) ?? {}
    assert.equal(sentence?.[0].includes('Supplier deliveries'), role === 'owner')
  }
})

test('a tender counts as rejected and unbilled only as a whole, and as billed in part only with an invoice', () => {
  // The default of 10 is the whole line; smaller quantities make a delivery that was refused only
  // in part.
  const sent = (status: string, quantity = 10) => ({ tender_line_id: 1, delivery_status: status, quantity })
  const refused = { deliveryLines: [sent('rejected')] }
  const replaced = { deliveryLines: [sent('rejected'), sent('accepted')] }
  // Billed in full and not reduced. The cases lower only the net amount, which is what a credit
  // note changes.
  const whole = { ...settled, gross_minor: 25_050, net_gross_minor: 25_050 }
  // Without an outcome, both questions must be answered with no. A net of 24,000 after an accepted
  // delivery is a mere discount, whereas 10,000 after a rejected and replaced one leaves something
  // to bill.
  const cases: [changes: object, outcome?: 'rejected' | 'in part'][] = [
    [refused, 'rejected'],
    [{ ...refused, invoices: [settled] }],
    // Taken back by a credit note.
    [{ ...refused, invoices: [{ ...settled, net_gross_minor: 0 }] }, 'rejected'],
    [{ ...replaced, invoices: [{ ...whole, net_gross_minor: 0 }] }, 'in part'],
    [{ ...replaced, invoices: [{ ...whole, net_gross_minor: 10_000 }] }, 'in part'],
    [{ ...replaced, invoices: [whole] }],
    // A discount, or a tax that the buyer has kept back.
    [{ deliveryLines: [sent('accepted')], invoices: [{ ...whole, net_gross_minor: 24_000 }] }],
    [{ deliveryLines: [sent('rejected', 4), sent('accepted', 6)] }],
    // It came back, and is still to be delivered.
    [{ ...refused, lines: [{ ...delivered, deliveredQuantity: 0 }] }],
    [{ ...refused, quotedGrossMinor: 0, lines: [{ ...delivered, quotedGrossMinor: 0 }] }],
  ]
  // Both functions run on every case, which also shows that the two answers do not occur together
  // here.
  for (const [changes, outcome] of cases) {
    const outcomes = [isRejectedUnbilled(tender(changes)), isBilledInPart(tender(changes))]
    assert.deepEqual(outcomes, [outcome === 'rejected', outcome === 'in part'], JSON.stringify(changes))
  }
})

test('papers are offered by right, and the offer only while it is whole and unbilled', () => {
  const supplied = { deliveries: [{ id: 1 }], invoices: [invoice], collections: [{ id: 1 }] }
  // The kinds are compared as one text, so their order counts too. Once there is an invoice, the
  // quotation and proforma disappear; the salesperson then gets the papers about money and the
  // housekeeper the delivery note.
  const cases: [role: string, changes: object, kinds: string][] = [
    ['owner', { status: 'draft', lines: [unpriced] }, 'tender_summary'],
    ['salesperson', {}, 'quotation proforma tender_summary'],
    ['salesperson', supplied, 'invoice payment_acknowledgment customer_statement tender_summary'],
    ['housekeeper', supplied, 'delivery_note tender_summary'],
  ]
  for (const [role, changes, kinds] of cases) {
    const papers = availableTenderDocuments(tender(changes), accessOf(role))
    assert.equal(papers.map(({ kind }) => kind).join(' '), kinds)
  }
})

test('a suggestion spares what was typed, until that was meant for another line', () => {
  // In floating point 0.3 − 0.1 is 0.19999999999999998, so the suggestion has to round to show
  // 0.2.
  const second = { ...line, id: 2, quantity: 0.3, deliveredQuantity: 0.1 }
  const open = tender({ lines: [line, second] })
  // A draft begins with nothing marked as edited. Passing the changes through edited marks the
  // quantity and notes as typed, which is what protects them afterwards.
  const typed = edited({ ...suggestDelivery(open), edited: [] }, { quantity: '4', notes: 'By road' })
  const after = (lines: object[]) => {
    const { lineId, quantity, notes } = suggested(typed, suggestDelivery(tender({ lines }), typed)).values
    return [lineId, quantity, notes]
  }
  // Nine of the first line are still open, so the 4 that was typed stands and the suggested 9 does
  // not replace it.
  assert.deepEqual(after([{ ...line, deliveredQuantity: 1 }, second]), ['1', '4', 'By road'])
  // The first line is done and the form moves on to the second. The 4 was meant for the first and
  // is dropped, while the notes belong to no line and stay.
  assert.deepEqual(after([{ ...line, deliveredQuantity: 10 }, second]), ['2', '0.2', 'By road'])
})

test('what an entry was for is chosen no longer, unless there is nothing else, and a figure that was typed stays', () => {
  const second = { ...line, id: 2, quantity: 7 }
  // Models a person picking a line: the choice counts as edited, and the quantity is freed, so
  // that one left blank after sending is filled again.
  const choose = (draft: Draft<DeliveryValues>, lineId: string, lines: object[]) => {
    const chosen = freed(edited(draft, { lineId }), ['quantity'])
    return suggested(chosen, suggestDelivery(tender({ lines }), chosen))
  }
  const shown = ({ values }: Draft<DeliveryValues>) => [values.lineId, values.quantity, values.actualUnitCost]
  // Plays one whole entry: type into the form, send it, then let the tender as it stands
  // afterwards suggest anew. The order counts, since spent must see the draft as it was sent.
  const afterSending = (before: object[], after: object[]) => {
    const open = tender({ lines: before })
    const typed = edited({ ...suggestDelivery(open), edited: [] }, { quantity: '4', actualUnitCost: '500' })
    const sent = spent(typed, suggestDelivery(open, typed), 'quantity', ['notes'])
    return suggested(sent, suggestDelivery(tender({ lines: after }), sent))
  }
  const part = { ...line, deliveredQuantity: 4 }
  // A second Enter would deliver the rest.
  assert.deepEqual(shown(afterSending([line], [part])), ['1', '', '500'])
  // Only one line is left, so it is chosen without asking. Its quantity stays blank, and the cost
  // of 500 does not carry over from the line before.
  const last = afterSending([line, second], [second])
  assert.deepEqual(shown(last), ['2', '', '0'])
  // What came back is delivered anew, and it was the other line.
  assert.deepEqual(shown(suggested(last, suggestDelivery(tender({ lines: [line, second] }), last))), ['', '', '0'])
  // Two lines are open now, and neither may be guessed, not even the one that was just delivered
  // in part.
  const next = afterSending([line, second], [part, second])
  assert.deepEqual(shown(next), ['', '', '0'])
  // The blank was left by the sending and not typed, so choosing the line fills in its 7.
  assert.deepEqual(shown(choose(next, '2', [part, second])), ['2', '7', '0'])
  const typed = edited(next, { quantity: '4' })
  // Here the 4 was typed before the line was chosen, and choosing must not turn it into 7.
  assert.deepEqual(shown(choose(typed, '2', [part, second])), ['2', '4', '0'])
  // Another window has delivered one of them meanwhile.
  assert.deepEqual(shown(suggested(typed, suggestDelivery(tender({ lines: [second] }), typed))), ['2', '4', '0'])
})

test('no amount is suggested in a currency that it was not counted in', () => {
  // The cancelled invoice must not count. Only one takes 100 off the 250.50, which leaves 150.5.
  const billed = tender({ invoices: [invoice, { ...invoice, id: 6, status: 'cancelled' }] })
  assert.equal(suggestInvoice(billed).values.gross, '150.5')
  // 10,000 in another currency can't be taken off a price in dollars, so the field stays empty
  // rather than showing a wrong rest.
  assert.equal(suggestInvoice(tender({ invoices: [{ ...invoice, currency_code: 'RWF' }] })).values.gross, '')

  // What is owed is counted in RWF, so the collection is proposed in it, whatever the invoice was
  // written in.
  const { values } = suggestCollection(billed)
  assert.deepEqual([values.amount, values.currencyCode], ['78000', 'RWF'])
  // In its own currency, only its own rate settles an invoice that is paid exactly.
  for (const [currencyCode, fxRate] of Object.entries({ USD: '1465', EUR: '' })) {
    // Only the currency is changed, as a person would do in the form. The 78,000 must vanish,
    // since it would otherwise be read as dollars; USD brings the invoice's rate of 1465, and EUR
    // has none to offer.
    const inOther = suggestCollection(billed, { values: { ...values, currencyCode }, edited: [] }).values
    assert.deepEqual([inOther.amount, inOther.fxRate], ['', fxRate])
  }
})

test('the rest of a bill is proposed once its first part is paid, and in no other currency', () => {
  const unbilled = tender({})
  const typed = edited({ ...suggestInvoice(unbilled), edited: [] }, { gross: '100' })
  // Marks the 100 as used up, so the gross starts blank when the form is shown again.
  const sent = spent(typed, suggestInvoice(unbilled, typed), 'gross', [])
  const after = (invoices: object[], draft = sent) =>
    suggested(draft, suggestInvoice(tender({ invoices }), draft)).values.gross
  // A second Enter would bill it.
  assert.deepEqual([after([invoice]), after([settled])], ['', '150.5'])
  // An invoice that was credited as a whole frees its amount, and all 250.5 can be billed again.
  assert.equal(after([{ ...settled, net_gross_minor: 0 }]), '250.5')
  // Four of ten were rejected for good.
  const deliveryLines = [
    { tender_line_id: 1, delivery_status: 'accepted', quantity: 6 },
    { tender_line_id: 1, delivery_status: 'rejected', quantity: 4 },
  ]
  // Six of ten are accepted, so 250.50 × 6 / 10 = 150.30 can be billed, and 50.30 once the 100 are
  // invoiced.
  assert.equal(suggestInvoice(tender({ deliveryLines })).values.gross, '150.3')
  assert.equal(suggestInvoice(tender({ invoices: [settled], deliveryLines })).values.gross, '50.3')
  // Nothing is left: a 0 could be sent as an invoice.
  assert.equal(after([{ ...settled, gross_minor: 25_050 }]), '')
  // The rest is known in dollars only, so a change of currency empties the field; a gross that was
  // typed by hand survives the payment.
  assert.equal(after([settled], edited(sent, { currencyCode: 'RWF' })), '')
  assert.equal(after([settled], edited(sent, { gross: '50' })), '50')
})

test('the pipeline sums what every tender owes, and lists the deadlines that still count', () => {
  // Ids are the places in this list, from 0 to 10. Among the drafts are a day that does not exist,
  // a date with a time behind it and no date at all, none of which may be listed.
  const rows = [
    ['draft', '2026-03-09'],
    ['won', '2026-03-05'],
    ['evaluation', '2026-03-02'],
    ['submitted', '2026-03-01'],
    ['lost', '2026-03-03'],
    ['draft', '2026-02-30'],
    ['draft', '2026-03-04 10:00'],
    ['draft', null],
    ['closed', null],
    ['won', '2026-02-20'],
    ['draft', '2026-02-27'],
  ].map(([status, deadline], id) => ({ id, status, deadline, outstandingReceivableBase: 100_000 }) as TenderListRow)
  // The 2nd of March is today and not yet overdue. A draft whose date has passed is listed as
  // overdue, but the submitted bid and the won contract with past dates drop out, as does the lost
  // one.
  const listed = upcomingTenderDeadlines(rows, '2026-03-02').map(({ id, overdue }) => (overdue ? `${id} overdue` : id))
  // A bid that was sent can't be late: six old contracts would hide the next one.
  assert.deepEqual(listed, ['10 overdue', 2, 1, 0])
  const summary = summarizeTenderPipeline({ pipeline: [] } as unknown as TenderDashboard, rows, '2026-03-02')
  // All eleven rows count, even the lost and closed ones: 11 × 100,000. The summary's own list is
  // narrower than the one above, without the overdue draft and the won tender.
  assert.deepEqual([summary.receivableBase, summary.upcoming.map(({ id }) => id)], [1_100_000, [2, 0]])
})
