/*
 * Follows sale notices from the outbox table to a local mail server, with a clock that the tests
 * move by hand. `noticingShop` prepares a shop with a confirmed address, `sell` queues a notice,
 * and `check` runs the job once and tells which sales were mailed. Many tests change rows or
 * settings by SQL between these steps to stage a crash, an outage or a second worker. They then
 * read the outbox again, because what a row remembers decides whether it is sent later.
 */
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { type TestContext, test } from 'node:test'
import { openShop, password } from '../support/business.ts'
import { confirmOwnerAddress, provisionMailer, startMailServer } from '../support/mailServer.ts'

// The sale made at 08:00 UTC has to show 10:00 in its mail.
process.env.TZ = 'Africa/Kigali'

/**
 * Counts from the moment at which each shop opens, so `minute(5)` is 08:05 UTC; counts beyond an
 * hour or a day work as well.
 */
const minute = (count: number) => new Date(Date.parse('2026-05-04T08:00:00Z') + count * 60_000)

/** A shop whose owner wants to hear of every sale. */
async function noticingShop(t: TestContext, setup?: Record<string, unknown>) {
  // The server comes first because the shop is opened with its certificate as trusted.
  const server = await startMailServer()
  const shop = await openShop({ trust: server.cert, now: minute(0), setup })
  t.after(() => Promise.all([shop.stop(), server.stop()]))
  await provisionMailer(shop, server)
  await confirmOwnerAddress(shop, server)
  // Only sales are switched on, so creating the product queues nothing and the outbox ids equal
  // the running numbers of the sales.
  const transactionEmailPolicy = { saleCompleted: true }
  await shop.asOwner('online', 'setPolicy', { transactionEmailsEnabled: true, transactionEmailPolicy })
  // The markup in the name lets a test see it escaped in the mail, and the stock of 100 is enough
  // for every sale made here.
  const tea = { name: '<b>Tea</b>', category: 'Drinks', costPrice: 600, sellingPrice: 1000, openingStock: 100 }
  const { id: productId } = await shop.asOwner('products', 'create', tea)
  return {
    shop,
    server,
    sell: (quantity = 1, sale = {}) => shop.asOwner('sales', 'complete', { items: [{ productId, quantity }], ...sale }),
    outbox: (columns: string) =>
      shop.sql(`SELECT ${columns} FROM transaction_email_outbox ORDER BY id`).map(Object.values),
    /** Runs one check, and answers the running numbers of the sales that it mailed. */
    async check(): Promise<number[]> {
      await shop.runJob('notices')
      // `splice(0)` empties the list, so each check reports only its own mails. The subject ends
      // with the sale number: the last six characters of `S-20260504-000001` give 1.
      return server.mails.splice(0).map(({ subject }) => Number(subject?.slice(-6)))
    },
  }
}

test('a sale is mailed as the business was at that moment, and its logo is stored once', async (t) => {
  const { shop, server, sell, outbox } = await noticingShop(t, { language: 'rw' })
  // 300,000 bytes become 400,000 characters of base64, so a payload below 5,000 characters cannot
  // contain the logo.
  const logo = randomBytes(300_000)
  const logoDataUrl = `data:image/jpeg;base64,${logo.toString('base64')}`
  shop.sql('UPDATE business_settings SET business_logo_data_url = ?', logoDataUrl)
  const { id: taxProfileId } = await shop.asOwner('tenders', 'saveTaxProfile', { name: 'VAT', ratePercent: 18 })
  // 3 × 1,000 plus 18 percent tax of 540 makes the 3,540 of the subject.
  const { saleNumber } = await sell(3, { taxProfileId })
  await sell()
  assert.deepEqual(outbox('LENGTH(payload_json) < 5000'), [[1], [1]])
  // The second row as older versions wrote it.
  shop.sql(
    `UPDATE transaction_email_outbox SET payload_json = json_set(json_remove(payload_json, '$.logoSha256'), '$.logoDataUrl', ?)
     WHERE id = 2`,
    logoDataUrl,
  )
  // From here on name, language, logo, address and policy all differ from the moment of the sales.
  // The mails must still show the old ones, go to the old address and be sent although notices are
  // now switched off.
  shop.sql("UPDATE business_settings SET shop_name = 'Other', language = 'en', business_logo_data_url = NULL")
  await confirmOwnerAddress(shop, server, 'new@shop.rw')
  await shop.asOwner('online', 'setPolicy', { transactionEmailsEnabled: false })

  await shop.runJob('notices')
  const [mail] = server.mails
  assert.deepEqual(
    [mail?.envelope.to, mail?.from?.name, mail?.subject],
    ['owner@shop.rw', 'Kigali Corner Shop', `Kigali Corner Shop • Igurisha ryarangiye • 3,540 RWF • ${saleNumber}`],
  )
  for (const shown of ['>3,000 RWF<', '>540 RWF<', '&lt;b&gt;Tea&lt;/b&gt;', 'cid:quillmart-business-logo', '10:00<'])
    assert.ok(mail?.html?.includes(shown), shown)
  assert.match(mail?.text ?? '', /\nTotal: 3,540 RWF\n.*\nPowered by ORVANTA$/s)
  // Both rows give the same bytes, the first by way of the stored hash and the second from the
  // logo inside its payload.
  assert.deepEqual(
    server.mails.map(({ attachments: [part] }) => [
      part?.filename,
      logo.equals(Buffer.from(part?.content as ArrayBuffer)),
    ]),
    Array(2).fill(['business-logo.jpg', true]),
  )
  // The job writes this entry without a user. `sourceAuditId` ties it to the sale that caused the
  // mail.
  const [entry] = shop.sql("SELECT user_id, entity_id, details FROM audit_logs WHERE action = 'TRANSACTION_EMAIL_SENT'")
  const [{ id: sourceAuditId }] = shop.sql("SELECT id FROM audit_logs WHERE action = 'SALE_COMPLETED' ORDER BY id")
  assert.deepEqual(
    [entry.user_id, entry.entity_id, JSON.parse(entry.details)],
    [null, '1', { recipient: 'owner@shop.rw', sourceAuditId, sourceAction: 'SALE_COMPLETED' }],
  )
})

test('ten notices a check, the newest first, and none while the address is unconfirmed', async (t) => {
  const { shop, server, sell, outbox, check } = await noticingShop(t)
  for (let sale = 0; sale < 25; sale++) await sell()
  const from = (first: number, length: number) => Array.from({ length }, (_, index) => first + index)
  // Of 25 waiting notices the check picks the ten newest, 16 to 25, but sends them in ascending
  // order.
  assert.deepEqual(await check(), from(16, 10))

  // Asking for a new verification makes the address unconfirmed again. Its own mail is taken off
  // the list so that it is not mistaken for a notice.
  await shop.asOwner('online', 'sendVerification', { email: 'owner@shop.rw' })
  server.mails.pop()
  assert.deepEqual(await check(), [])
  await confirmOwnerAddress(shop, server)
  // The checks run one after another, from left to right: 6 to 15, then 1 to 5, then nothing.
  assert.deepEqual([await check(), await check(), await check()], [from(6, 10), from(1, 5), []])
  assert.deepEqual(outbox('status, attempts'), Array(25).fill(['sent', 0]))

  await sell()
  server.refusal = 'Certificate expired'
  // The refusal happens while the clock is ten years ahead. Once the clock is right again, a retry
  // time set in 2036 must not hold the notice back.
  shop.at(new Date('2036-05-04T08:00:00Z'))
  assert.deepEqual(await check(), [])
  server.refusal = undefined
  shop.at(minute(5))
  assert.deepEqual(await check(), [26], 'it waited for the year that the clock had shown')
})

// At 08:00 row 1 has been in sending for 11 minutes and is taken up again; row 2, at 9 minutes,
// may still be in work and is left. Row 6 carries a time in the future, which cannot be true, and
// is sent too. The empty payload of row 3 fails alone.
test('an interrupted send is repeated, a taken row is passed over, a broken one holds up no other', async (t) => {
  const { shop, server, sell, outbox, check } = await noticingShop(t)
  for (let sale = 0; sale < 6; sale++) await sell()
  const set = (id: number, change: string) => shop.sql(`UPDATE transaction_email_outbox SET ${change} WHERE id = ?`, id)
  set(1, "status = 'sending', last_attempt_at = '2026-05-04 07:49:00'")
  set(2, "status = 'sending', last_attempt_at = '2026-05-04 07:51:00'")
  set(3, "payload_json = ''")
  set(6, "status = 'sending', last_attempt_at = '2027-05-04 08:00:00'")
  // Runs while the server is about to answer the first mail, as if another worker took row 4 after
  // this check had chosen its rows. Each row therefore has to be claimed again just before it is
  // sent.
  server.beforeAnswer = () => set(4, "status = 'sending'")
  assert.deepEqual(await check(), [1, 5, 6])
  assert.deepEqual(outbox('status, attempts'), [
    ['sent', 0],
    ['sending', 0],
    ['failed', 1],
    ['sending', 0],
    ['sent', 0],
    ['sent', 0],
  ])
  assert.equal((await shop.asOwner('online', 'status')).transactionLastError, '')
})

// Trouble with the connection or the login belongs to the mailer and not to a notice, so it must
// not use up the attempts of any row.
test('notices wait for the right password and for a server that is away, and none is given up', async (t) => {
  const { shop, server, sell, outbox, check } = await noticingShop(t)
  for (let sale = 0; sale < 12; sale++) await sell()
  const error = () => shop.sql('SELECT transaction_email_last_error AS error FROM online_services')[0].error
  await provisionMailer(shop, server, { appPassword: 'not the right one' })
  assert.deepEqual(await check(), [])
  assert.match(error(), /535/)
  await provisionMailer(shop, server)

  shop.sql('UPDATE online_services SET smtp_port = 1')
  // 24 checks over four days, twice the twelve tries after which a refused notice is left alone.
  for (let hour = 0; hour < 4 * 24; hour += 4) {
    shop.at(minute(hour * 60))
    assert.deepEqual(await check(), [])
  }
  assert.match(error(), /ECONNREFUSED/)
  // One knock a check is enough: services lock out whoever signs in wrongly too often.
  assert.deepEqual(outbox('last_error IS NULL').flat(), [1, 1, 0, ...Array(9).fill(1)])
  assert.deepEqual(outbox('attempts').flat(), Array(12).fill(0))

  shop.sql('UPDATE online_services SET smtp_port = ?', server.port)
  // The check that failed at row 3, the first of the ten newest, has not changed the order: 3 to
  // 12 go first, then 1 and 2.
  assert.deepEqual(
    [await check(), await check()],
    [
      [3, 4, 5, 6, 7, 8, 9, 10, 11, 12],
      [1, 2],
    ],
  )
  assert.equal(error(), null)
})

test('a mail tells when it was sent and has a name of its own, which a notice keeps when it is sent again', async (t) => {
  const { shop, server, sell } = await noticingShop(t)
  await sell()
  await sell()
  await shop.runJob('notices')
  // Puts a notice that has already arrived back in the queue, so the same row is sent a second
  // time.
  shop.sql("UPDATE transaction_email_outbox SET status = 'failed' WHERE id = 1")
  shop.at(minute(5))
  await shop.runJob('notices')
  for (const _ of [1, 2]) await shop.asOwner('online', 'sendTestReport')
  const [first, second, again, ...reports] = server.mails
  assert.equal(again?.messageId, first?.messageId)
  const names = [first, second, ...reports].map((mail) => mail?.messageId)
  // Two notices and two test reports make four different names; the repeated mail is left out
  // because it shares the first one's.
  assert.equal(new Set(names).size, 4)
  for (const name of names) assert.match(name ?? '', /^<[\da-f-]{36,}@example\.com>$/)
  // The date is that of the second sending, five minutes after the start, and not of the sale.
  assert.match(again?.raw ?? '', /^Date: Mon, 04 May 2026 08:05:00 \+0000\r\n/)
})

// The wait doubles from 5 minutes to 320 and then stays there: 5, 10, 20, 40, 80, 160, 320. The
// loop runs to minute 2,600, well beyond the 2,235 at which a thirteenth try would be due.
test('a refused notice is tried twelve times, ever more rarely, and stays in the count', async (t) => {
  const { shop, server, sell, check } = await noticingShop(t)
  await sell()
  server.refusal = 'Mailbox is full'
  const tried: number[] = []
  for (let at = 0; at <= 2600; at += 5) {
    shop.at(minute(at))
    // Set anew in each round so that it records the time of that round, and only if the server is
    // really reached.
    server.beforeAnswer = () => tried.push(at)
    await check()
  }
  assert.deepEqual(tried, [0, 5, 15, 35, 75, 155, 315, 635, 955, 1275, 1595, 1915])
  const { token } = await shop.call('auth', 'login', { username: 'owner', password })
  const { transactionOutboxPending, transactionLastError } = await shop.call('online', 'status', token)
  // The notice is no longer tried, yet it still counts as pending and its error stays visible.
  assert.deepEqual([transactionOutboxPending, transactionLastError], [1, 'SMTP rejected request: 550 Mailbox is full'])
})

// The epoch changes while the server is answering the first mail. Whether that mail is accepted or
// refused, its row stays in sending, and the check stops before it touches the second.
test('the outcome of a send is not written into a business that was replaced meanwhile', async (t) => {
  for (const refusal of [undefined, 'No']) {
    const { shop, server, sell, outbox, check } = await noticingShop(t)
    await sell()
    await sell()
    server.refusal = refusal
    server.beforeAnswer = () => shop.sql('UPDATE business_identity SET data_epoch = data_epoch + 1')
    await check()
    assert.deepEqual(outbox('status'), [['sending'], ['pending']])
  }
})
