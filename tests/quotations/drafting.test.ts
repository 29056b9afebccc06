/*
 * Checks how quotations are drafted, priced, moved through their statuses, listed and numbered, by
 * calling the business as an owner or a salesperson and then reading its tables. Every test opens
 * a firm of its own, takes helpers such as draft, move and asOwner from it, and shares no rows
 * with the next. Refusals are compared by their exact wording, and several tests read the tables
 * afterwards to see that a refused call left nothing behind. Customers are covered too, since
 * drafting can create them.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { refuses } from '../support/business.ts'
import { amountsOf, openQuotingFirm } from '../support/quotations.ts'

// Kigali is two hours ahead of UTC all year. The expected quotation numbers below depend on it,
// because their date is the local one.
process.env.TZ = 'Africa/Kigali'

/**
 * A line without a product. Its price of 7 francs is small on purpose: at 1300 francs to the
 * dollar it is about half a cent, which brings out the rounding checked below.
 */
const service = { kind: 'service', description: 'Delivery', unit: 'trip', quantity: 1, unitPrice: 7 }

test('a draft is priced in the base currency, shown in the customer’s, and priced anew at every save', async () => {
  // 22:30 UTC on 1 March is already 00:30 on 2 March in the shop. So the number says 20260302
  // while createdAt keeps the UTC time of 1 March.
  const { shop, draft, asOwner, tenPaper, customerId, setVat } = await openQuotingFirm(new Date('2026-03-01T22:30:00Z'))
  // A date written day first does not stop the save; it is stored as null, as the expected
  // valid_until shows.
  const first = await draft({ validUntil: '30/06/2026' })
  // The amounts are net, tax and gross: ten papers at 5000 make 50,000, and 18% on top adds 9000.
  assert.deepEqual(
    [first.quoteNumber, first.createdAt, first.editable, first.payload.valid_until, amountsOf(first.payload)],
    ['Q-20260302-000001', '2026-03-01 22:30:00', true, null, [50_000, 9000, 59_000]],
  )

  // The rate changes between two saves of the same draft. The second save must use the new one:
  // 10% of 50,000 is 5000.
  await setVat(10)
  shop.at(new Date('2026-03-01T23:45:00Z'))
  // The customer is sent along each time, and the given fields come later in the object, so a test
  // can still replace it, as the emptied draft does.
  const save = (fields: object) => asOwner('updateDraft', { quotationId: first.id, customerId, ...fields })
  const { payload, revision } = await save({ lines: [tenPaper] })
  assert.deepEqual(
    [revision, payload.quote_number, payload.created_at, amountsOf(payload)],
    [2, first.quoteNumber, first.payload.created_at, [50_000, 5000, 55_000]],
  )
  // Lines get new ids at a save, even when the goods are the same. Nothing may hold on to the line
  // id of a draft from one save to the next.
  assert.notEqual(payload.lines[0].line_id, first.payload.lines[0].line_id)

  // The currency code is trimmed and put in capitals, and so is the source of the rate. A tax
  // profile of 0 means no tax, hence the null tax name.
  const dollars = { customerCurrency: ' usd ', exchangeRate: '1300', rateSource: 'bank', taxProfileId: 0 }
  const small = (await save({ ...dollars, lines: [service, service, service] })).payload
  // One line is 7 / 1300 dollars, or 0.54 cents, and rounds to 1 cent. The total is converted from
  // the sum in francs: 21 / 1300 is 1.6 cents and rounds to 2, where adding up the rounded lines
  // would give 3.
  assert.deepEqual([amountsOf(small.lines[0]), amountsOf(small), small.tax_name], [[1, 0, 1], [2, 0, 2], null])
  // The snapshot keeps both amounts in whole minor units beside the rate, so the conversion can be
  // followed later without today's settings. The rate is held as an integer: 1300 times 1,000,000.
  // As no effective time was sent, it is the moment of the save.
  assert.deepEqual(small.gross_money_snapshot, {
    original_currency: 'USD',
    original_amount_minor: 2,
    original_precision: 2,
    exchange_rate_scaled: 1_300_000_000,
    exchange_rate_scale: 1_000_000,
    base_currency: 'RWF',
    base_amount_minor: 21,
    base_precision: 0,
    rate_effective_at: '2026-03-01T23:45:00.000Z',
    rate_source: 'BANK',
  })
  // An existing draft may be emptied of its lines, while a new one without lines or file is
  // refused in the next test. An empty customer is stored as null.
  const emptied = await save({ customerId: '', lines: [] })
  assert.deepEqual([emptied.customerId, emptied.payload.customer_id, emptied.payload.lines], [null, null, []])
})

test('a faulty draft is refused whole', async () => {
  const { shop, draft, tenPaper, assignTax, paper } = await openQuotingFirm()
  // The faulty line stands second, behind a good one. That gives the messages a line number to get
  // right, and shows that a good line does not carry the rest through.
  const line = (fields: object, base: object = tenPaper) => ({ lines: [service, { ...base, ...fields }] })
  // Each row changes a few fields of an acceptable draft. Some rows fix the order of the checks: a
  // rate of 0 together with no lines is refused for the rate. A quantity of 0.0000001 is above
  // zero as typed but is still refused as not greater than zero, and 1e15 papers at 5000 go beyond
  // the integers a number holds exactly.
  const cases: [object, string][] = [
    [{ customerId: 'x' }, 'Selected customer is invalid'],
    [{ customerId: 99 }, 'Selected customer is unavailable'],
    [{ currency: 'EUR' }, 'Currency EUR is not enabled'],
    [{ rateSource: 'GUESS' }, 'Unsupported quotation exchange-rate source'],
    [{ rateEffectiveAt: '2026-02-30' }, 'Exchange-rate effective time is invalid'],
    [{ currency: 'USD' }, 'Exchange rate is required'],
    [{ currency: 'USD', exchangeRate: '0', lines: [] }, 'Exchange rate must be greater than zero'],
    [{ taxProfileId: 99 }, 'Selected tax profile is inactive or outside its effective period'],
    [{ lines: [] }, 'Add a quotation line or upload the customer original'],
    [{ notes: 'n'.repeat(1201) }, 'Text is too long'],
    [line({ kind: 'gift' }), 'Select catalog goods, non-catalog goods or services'],
    [line({ kind: 'catalog', productId: 0 }), 'Select a catalog item'],
    [line({ kind: 'service' }), 'A non-catalog line must not carry an inventory product'],
    [line({ productId: 1.5 }), 'Quotation product is invalid'],
    [line({ productId: 99 }), 'Quotation line 2: product is not an active retail item'],
    [line({ description: ' ' }, service), 'Line 2 description is required'],
    [line({ unit: 'u'.repeat(41) }, service), 'Line 2 unit is required'],
    [line({ quantity: 0.0000001 }), 'Paper quantity must be greater than zero'],
    [line({ unitPrice: '' }, service), 'Delivery: enter a verified unit price'],
    [line({ unitPrice: -1 }), 'Paper unit price must be zero or greater'],
    [line({ quantity: 1e15 }), 'Paper: quotation amount is too large'],
    [line({ unitPrice: 4000 }), 'Paper price override reason is required'],
  ]
  for (const [fields, message] of cases) await refuses(draft(fields), message, message)
  // Once the paper has a tax treatment, a line without one is no longer accepted. The refusal
  // names the delivery, not the paper.
  await assignTax(paper)
  await refuses(draft(line({})), 'Delivery: approved business/product tax treatment required before quotation')
  // Looking once at the end is enough, because any refused draft that had been stored would still
  // be here.
  assert.deepEqual(shop.sql('SELECT 1 FROM quotations_v24'), [])
})

test('a salesperson quotes only the prices that the business trusts her with', async () => {
  const { shop, asGrace, tenPaper, product } = await openQuotingFirm()
  shop.sql('UPDATE products SET min_sell_price = 4500')
  // Paper sells at 5000 and may go down to 4500. The rows stand on both sides of each bound: under
  // within_range 4500 passes and 4499 does not, and 5001 is refused as well, so the list price is
  // also the ceiling. Under none the list price itself remains allowed.
  const cases: [policy: string, price: number, refusal?: string][] = [
    ['none', 5000],
    ['none', 4999, 'Paper: price override is not allowed for salespeople'],
    ['owner_approval', 4999, 'Paper: Owner approval is required before this price can be quoted'],
    ['within_range', 4500],
    ['within_range', 4499, 'Paper: quoted price must be between 4500 and 5000'],
    ['within_range', 5001, 'Paper: quoted price must be between 4500 and 5000'],
  ]
  for (const [policy, unitPrice, refusal] of cases) {
    shop.sql('UPDATE business_settings SET salesperson_price_override_policy = ?', policy)
    // A reason is given in each row, so a refusal can come from the policy and not from a missing
    // reason.
    const saving = asGrace('create', { lines: [{ ...tenPaper, unitPrice, priceOverrideReason: 'Volume' }] })
    // Where no refusal is expected the saving is simply awaited, and a rejection would fail the
    // test.
    await (refusal ? refuses(saving, refusal) : saving)
  }
  // Nobody has entered its price. Only a typed 0 gives it away.
  const tent = { productId: await product('Tent', { costPrice: 30_000, sellingPrice: 0 }), quantity: 1 }
  // A stored selling price of 0 counts as unknown, not as free, so a line that brings no price of
  // its own is refused.
  await refuses(asGrace('create', { lines: [tent] }), 'Tent: enter a verified unit price')
  await asGrace('create', { lines: [{ ...tent, unitPrice: 0 }] })
})

test('a quotation moves only along its statuses, on its own device, and every step reaches the journal', async () => {
  const { shop, draft, move, asOwner, asGrace, customerId } = await openQuotingFirm()
  const { id: quotationId, entityId } = await draft({ customerId: null })
  // The status is checked before the quotation is looked up, and capitals matter: quotation 99
  // does not exist, yet the first complaint is about the word.
  await refuses(move(99, 'Presented'), 'Invalid quotation status')
  await refuses(move(99, 'presented'), 'Quotation not found')
  await refuses(move(quotationId, 'converted'), 'Quotation cannot move from draft to converted')
  await refuses(move(quotationId, 'presented'), 'Link a customer before presenting a quotation')
  // No lines are sent here, and a save replaces the whole draft. It therefore loses the lines it
  // had, which is why the next move is refused for want of goods.
  await asOwner('updateDraft', { quotationId, customerId })
  await refuses(move(quotationId, 'presented'), 'Add priced goods or services before presenting this quotation')

  // A business that no longer quotes still finishes what it has begun.
  shop.sql("UPDATE business_settings SET business_category = 'Retail'")
  await refuses(draft(), 'New quotations are not enabled for this business profile')
  await asOwner('updateDraft', { quotationId, customerId, lines: [service] })
  await asGrace('transition', { quotationId, status: 'presented' })
  await refuses(asOwner('updateDraft', { quotationId }), 'Only a Draft quotation can be edited')
  await move(quotationId, 'accepted')
  // The status converted cannot be set by hand, even from accepted; it belongs to the sale that is
  // made from the quotation.
  await refuses(move(quotationId, 'converted'), 'Use Convert to Sale for an accepted quotation')
  await refuses(shop.call('quotations', 'list', await shop.staff('housekeeper')), 'Access denied')
  // The join on the payload text demands that a queued event carries exactly what was stored as
  // that revision. The outbox row order is the order in which the steps were queued.
  const told = shop.sql(
    `SELECT o.entity_version AS revision FROM v2_sync_outbox o JOIN quotation_revisions_v24 r USING (payload_json)
     WHERE o.entity_id = ? AND r.revision = o.entity_version ORDER BY o.rowid`,
    entityId,
  )
  // One for the draft, two for the updates, one for presenting and one for accepting. The refused
  // attempts in between used up no revision.
  assert.equal(told.map(({ revision }) => revision).join(), '1,2,3,4,5')

  // Putting the status back to draft leaves the foreign device as the one obstacle, so the
  // refusals below cannot be about the status.
  shop.sql("UPDATE quotations_v24 SET status = 'draft', authority_device_id = 'former'")
  assert.equal((await asOwner('get', { quotationId })).editable, false)
  await refuses(asOwner('updateDraft', { quotationId }), 'This quotation can only be edited on its authority device')
  await refuses(move(quotationId, 'cancelled'), 'This quotation can only be changed on its authority device')
})

test('a quotation whose event cannot be queued is not saved, so a second press makes no twin', async () => {
  const { shop, draft } = await openQuotingFirm()
  // A temporary trigger is visible to the connection that made it and to no other, so this works
  // because the business saves through the same connection. It fails the outbox insert, and the
  // quotation must be undone along with it.
  shop.sql("CREATE TEMP TRIGGER full BEFORE INSERT ON v2_sync_outbox BEGIN SELECT RAISE(ABORT, 'Disk full'); END")
  await refuses(draft(), /Disk full/)
  assert.deepEqual(shop.sql('SELECT 1 FROM quotations_v24'), [])
})

test('the register joins own and other devices’ quotations, whole or by pages', async () => {
  const { shop, draft, move, asOwner } = await openQuotingFirm(new Date('2026-03-01T08:00:00Z'))
  const own = []
  for (let count = 0; count < 10; count++) own.push(await draft())
  // Writes a snapshot as if a peer had sent it, with an empty payload and the status accepted.
  const arrives = (entityId: string, number: string, at: string) =>
    shop.sql(
      "INSERT INTO v2_quotation_snapshots VALUES (?, 'b', 1, 'peer', 'accepted', ?, '{}', 'e', ?)",
      entityId,
      number,
      at,
    )
  // This one has the same time as the ten drafts, to show that on a tie the peer's quotation comes
  // after the own ones.
  arrives('as-old', 'Peer 1', own[0].updatedAt)
  arrives('newer', 'Peer 2', '2026-03-01T09:00:00.000Z')
  // The entity is the fourth own quotation. Its own row wins even over a later snapshot, so Echo
  // appears nowhere in the list.
  arrives(own[3].entityId, 'Echo', '2026-03-09T00:00:00.000Z')
  shop.at(new Date('2026-03-01T10:00:00Z'))
  // Cancelling is a change, so quotation 1 goes from the oldest place among the own ones to the
  // top.
  await move(1, 'cancelled')

  const whole: { id: number | null; quoteNumber: string }[] = await asOwner('list')
  // Quotations of other devices have no local id and are shown here by number. The order is latest
  // change first, then the higher id.
  assert.deepEqual(
    whole.map(({ id, quoteNumber }) => id ?? quoteNumber),
    [1, 'Peer 2', 10, 9, 8, 7, 6, 5, 4, 3, 2, 'Peer 1'],
  )
  assert.partialDeepStrictEqual(whole[1], { local: false, editable: false, payload: {} })
  // The total and the counts describe the whole register, not the page: 9, 1 and 2 make the 12.
  assert.deepEqual(await asOwner('list', { page: 2, pageSize: 10 }), {
    rows: whole.slice(10),
    total: 12,
    page: 2,
    pageSize: 10,
    counts: { draft: 9, cancelled: 1, accepted: 2 },
  })

  // Two customers must not get the same number, though both desktops count from 1.
  arrives('met', 'Q-20260301-000011', '2026-03-01T09:00:00.000Z')
  // With ten own quotations the next count is 11, which the peer already holds, so a hyphen and
  // six hexadecimal digits are added.
  assert.match((await draft()).quoteNumber, /^Q-20260301-000011-[\da-f]{6}$/)
})

test('a customer who is evidently known already is offered instead of made again', async () => {
  const { shop, asGrace, customerId } = await openQuotingFirm()
  const create = (name: string, phone?: string) => asGrace('createCustomer', { name, phone })
  // The name holds an invisible direction mark, a non-breaking space and doubled blanks. All are
  // cleaned away before it is stored.
  const acme = await create('\u200e  Acme \u00a0 Trading Ltd ')
  assert.partialDeepStrictEqual(acme, { created: true, name: 'Acme Trading Ltd', phone: null })
  // Capitals, accents, hyphens and company endings such as Ltd make no difference to a name, but a
  // further word like Supplies does. Phones decide between equal names: Umucyo School with another
  // number is somebody else, while Acme, stored without a phone, contradicts none.
  const cases: [name: string, phone: string, offered?: number][] = [
    ['ACME TRADING LIMITED', '', acme.id],
    ['Acme-Trading Company Limited', '0788000000', acme.id],
    ['Acme Trading Supplies', ''],
    ['umucyó school', '+250 788 123 456', customerId],
    ['Umucyo School', '0722999999'],
  ]
  // Rows that offer nobody do create their customer, and the steps below build on that.
  for (const [name, phone, offered] of cases) assert.equal((await create(name, phone)).duplicateOf?.id, offered, name)

  for (const id of [acme.id, customerId]) await shop.asOwner('customers', 'setActive', { id, isActive: false })
  // The namesake made in the loop is still active, so it is offered although the older one is
  // archived. Acme has no active namesake left and is refused.
  assert.equal((await create('Umucyo School')).duplicateOf.phone, '0722999999')
  await refuses(create('Acme Trading'), 'A similar archived customer exists. Ask the Owner to reactivate it.')
  await refuses(create('n'.repeat(161)), 'Customer name is required (maximum 160 characters)')
  await refuses(create('New', '1'.repeat(81)), 'Customer contact detail is too long')
})
