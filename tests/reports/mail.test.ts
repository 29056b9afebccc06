/*
 * Checks when reports are mailed to the owner, how often, and what they contain. Each test opens a
 * shop with a mail server of its own, moves the shop's clock, runs the reports job and looks at
 * what the server received. The first tests follow the schedule through closings, failures, a
 * second window and clocks that jump; the later ones cover refused requests and the contents of
 * the mail. Reading the arrived subjects empties the mailbox, so each expectation covers only what
 * came since the last look.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { startApp } from '../support/app.ts'
import { refuses } from '../support/business.ts'
import { confirmOwnerAddress, provisionMailer, startMailServer } from '../support/mailServer.ts'
import { at, openTradingShop, tradeForADay } from '../support/tradingDay.ts'

process.env.TZ = 'Africa/Kigali'

/**
 * The mailer is set up before the owner's address is confirmed, and the policy is set last. Daily
 * reports are off unless a test asks for them, so that no unexpected mail mixes with the expected
 * ones.
 */
async function openMailingShop(t: TestContext, policy: object = {}) {
  const server = await startMailServer()
  const shop = await openTradingShop({ trust: server.cert })
  // Registered before the rest of the setup, so that both are stopped even when a later step
  // fails.
  t.after(() => Promise.all([shop.stop(), server.stop()]))
  await provisionMailer(shop, server)
  await confirmOwnerAddress(shop, server)
  await shop.asOwner('online', 'setPolicy', { reportsEnabled: true, reportDailyEnabled: false, ...policy })
  /** The subjects, without the shop's name, that have arrived since the last look. */
  const arrived = () => server.mails.splice(0).map(({ subject }) => subject?.split(' — ').slice(1).join(' '))
  return {
    server,
    shop,
    arrived,
    log: () => shop.sql('SELECT business_date, reason, status FROM report_delivery_log').map(Object.values),
    // Runs the job once at the given time. The result also holds mails that came before the job,
    // for instance from a closing, if nobody has looked since.
    async checkAt(time: string) {
      await shop.later(at(time))
      await shop.runJob('reports')
      return arrived()
    },
  }
}

const daily = (day: string) => `Daily Business Report 2026-${day}`

test('a closing mails its day once, and a closing whose mail failed is made up for', async (t) => {
  const { server, shop, arrived, log, checkAt } = await openMailingShop(t, {
    reportDailyEnabled: true,
    reportSendOnClosing: true,
  })
  // A minute before the hour today's report is not due, but yesterday's never went out and is made
  // up for.
  assert.deepEqual(await checkAt('05-15 19:59'), [daily('05-14')])
  await shop.later(at('05-15 20:00'))
  // The closing and the job both want to send the same day at the same moment. The check ten
  // minutes later must find one mail from all three attempts together.
  await Promise.all([shop.asOwner('control', 'closeDay', {}), shop.runJob('reports')])
  assert.deepEqual(await checkAt('05-15 20:10'), [daily('05-15')])

  await shop.later(at('05-16 18:00'))
  server.refusal = 'Out of order'
  // The closing itself succeeds although its mail is refused; the failure shows in the status and
  // the log only.
  await shop.asOwner('control', 'closeDay', {})
  // Deliveries take turns: when this one has failed, the closing's has too.
  await refuses(shop.asOwner('online', 'sendReportNow'), /Out of order/)
  assert.match((await shop.asOwner('online', 'status')).reportLastError, /Out of order/)
  assert.deepEqual(arrived(), [])
  server.refusal = undefined
  // The failed closing is retried at the next check, two hours before the daily report would be
  // due. That mail then stands for the day, so 20:00 brings nothing.
  assert.deepEqual(await checkAt('05-16 18:10'), [daily('05-16')])
  assert.deepEqual(await checkAt('05-16 20:00'), [])
  // The first two rows belong to the 14th and 15th. A retry adds a row and leaves the failed one
  // as it was, and the failed manual report gets no retry of its own.
  assert.deepEqual(log().slice(2), [
    ['2026-05-16', 'closing', 'failed'],
    ['2026-05-16', 'manual', 'failed'],
    ['2026-05-16', 'closing', 'sent'],
  ])
  // A delivery that succeeds clears the error of the one before.
  assert.partialDeepStrictEqual(await shop.asOwner('online', 'status'), {
    reportLastError: '',
    reportLastBusinessDate: '2026-05-16',
  })
  // What the job or a closing sends is logged without a user; a manual report carries the owner's
  // id.
  const told = shop.sql("SELECT action, user_id FROM audit_logs WHERE entity_type = 'business_report' ORDER BY id")
  assert.deepEqual(told.slice(2).flatMap(Object.values), [
    ...['AUTOMATED_REPORT_FAILED', null],
    ...['OWNER_REPORT_MANUAL_FAILED', 1],
    ...['AUTOMATED_REPORT_SENT', null],
  ])

  const papers = shop.platform.printed.length
  // Nothing listens on port 1, so the connection is refused at once. The count of printed papers
  // shows that the server is reached before the PDF is made.
  shop.sql('UPDATE online_services SET smtp_port = 1')
  await refuses(shop.asOwner('online', 'sendReportNow'), /ECONNREFUSED/)
  assert.equal(shop.platform.printed.length, papers, 'no paper is made for a server that is away')
})

test('what is sold after the day’s report reaches the owner with the closing, where he wants it', async (t) => {
  // 15 May 2026 is a Friday, day 5, so the weekly report falls on the same evening as the daily
  // one.
  const { server, shop, arrived, checkAt } = await openMailingShop(t, {
    reportDailyEnabled: true,
    reportWeeklyEnabled: true,
    reportWeeklyDay: 5,
    reportSendOnClosing: true,
  })
  assert.deepEqual(await checkAt('05-15 20:00'), [daily('05-15'), 'Weekly Performance Report 2026-05-15'])
  await shop.later(at('05-15 21:05'))
  // Sold after the 20:00 report, so the mail for this closing is the first to carry the 3,000 RWF.
  await shop.sell(shop.oil, 1)
  server.refusal = 'Out of order'
  await shop.asOwner('control', 'closeDay', {})
  assert.deepEqual(await checkAt('05-15 21:10'), [])
  server.refusal = undefined
  await shop.later(at('05-15 21:20'))
  await shop.runJob('reports')
  // The text is read before the subjects are, since that look empties the mailbox.
  assert.match(server.mails[0]?.text ?? '', /Net sales: 3,000 RWF/)
  assert.deepEqual(arrived(), [daily('05-15')])
  assert.deepEqual(await checkAt('05-15 21:30'), [])

  // With the switch off, a closing after the day's report brings no second mail.
  shop.sql('UPDATE online_services SET report_send_on_closing = 0')
  assert.deepEqual(await checkAt('05-16 20:00'), [daily('05-16')])
  await shop.later(at('05-16 21:05'))
  await shop.asOwner('control', 'closeDay', {})
  assert.deepEqual(await checkAt('05-16 21:10'), [])
})

test('two windows mail a report once, and the one that is left makes up for a killed one', async (t) => {
  const { server, shop, arrived, log, checkAt } = await openMailingShop(t, { reportDailyEnabled: true })
  // A second app on the same folder shares the shop's data, as a second window would.
  const second = await startApp({ folder: shop.folder, now: at('05-15 20:00'), trust: server.cert })
  t.after(second.stop)
  // Runs the second window's job while the first still waits for the server's answer, the moment
  // at which a report could go out twice. The hook removes itself first, so that it cannot set
  // itself off again.
  server.beforeAnswer = () => {
    server.beforeAnswer = undefined
    return second.runJob('reports')
  }
  assert.deepEqual(await checkAt('05-15 20:00'), [daily('05-15')])
  // Leaves the log as a window killed during sending would. At 20:00 the pending row still counts
  // as a delivery under way; by 20:10 it is given up and the report is sent again under a second
  // row.
  shop.sql("UPDATE report_delivery_log SET status = 'pending'")
  await second.runJob('reports')
  assert.deepEqual(arrived(), [])
  assert.deepEqual(await checkAt('05-15 20:10'), [daily('05-15')])
  assert.equal(log().length, 2)
})

test('a report that went out while the clock stood ahead does not stand for the day', async (t) => {
  const { shop, checkAt } = await openMailingShop(t, { reportDailyEnabled: true, reportSendOnClosing: true })
  assert.deepEqual(await checkAt('05-15 21:05'), [daily('05-15')])
  // At 08:10 the report sent at 21:05 lies in the future. It does not count, so the day's report
  // goes out again once 20:00 has passed.
  assert.deepEqual(await checkAt('05-15 08:10'), [daily('05-14')])
  assert.deepEqual(await checkAt('05-15 20:30'), [daily('05-15')])
  await shop.asOwner('control', 'closeDay', {})
  // By a clock that has lost its battery every report is of the future, and none is sent again.
  assert.deepEqual(await checkAt('01-10 09:00'), [daily('01-09')])
  // With the clock right again, the earlier deliveries are in the past and count once more.
  assert.deepEqual(await checkAt('05-15 21:10'), [])
})

test('weeks and months fall due at their hour, and a week’s missed closings three at a time', async (t) => {
  const { shop, arrived, checkAt } = await openMailingShop(t, {
    reportWeeklyEnabled: true,
    reportWeeklyDay: 1,
    reportWeeklyTime: '08:00',
    reportMonthlyEnabled: true,
  })
  const weekly = (day: string) => `Weekly Performance Report 2026-${day}`
  // The weekly report is due on Monday at 08:00, the monthly one on the month's last day at 20:00.
  // A minute before, the check makes up for the period before: 05-11 and April on 18 May, 05-25 on
  // 31 May. On 1 June at 07:00 nothing is missing and the new week is not yet due.
  const checks: [time: string, ...subjects: string[]][] = [
    ['05-18 07:59', weekly('05-11'), 'Monthly Business Review 2026-04'],
    ['05-18 08:00', weekly('05-18')],
    ['05-31 19:59', weekly('05-25')],
    ['05-31 20:00', 'Monthly Business Review 2026-05'],
    ['06-01 07:00'],
  ]
  for (const [time, ...subjects] of checks) {
    assert.deepEqual(await checkAt(time), subjects, time)
    // A look at both before they are due stands for neither.
    for (const kind of ['weekly', 'monthly']) await shop.asOwner('online', 'sendPeriodReport', { kind })
    assert.equal(arrived().length, 2)
  }

  // Sending on closing is still off, so these closings mail nothing. The update asked for on the
  // 26th does not stand for that day's report either, which is still sent below.
  for (const day of ['24', '26', '27', '28', '29'])
    await shop.asOwner('control', 'closeDay', { date: `2026-05-${day}` })
  await shop.asOwner('online', 'sendReportNow', { date: '2026-05-26' })
  assert.deepEqual(arrived(), ['Business Update 2026-05-26 07:00'])
  shop.sql('UPDATE online_services SET report_send_on_closing = 1')
  assert.deepEqual(await checkAt('05-19 07:00'), [], 'the clock fell back to before all these closings')
  // On 1 June the 24th is eight days back and is left out. Of the four other days the three oldest
  // go first, and the 29th follows at the next check.
  assert.deepEqual(await checkAt('06-01 07:10'), ['05-26', '05-27', '05-28'].map(daily))
  assert.deepEqual(await checkAt('06-01 07:20'), [daily('05-29')])
  // The main switch stops everything, even the weekly report due on this Monday.
  shop.sql('UPDATE online_services SET report_enabled = 0')
  assert.deepEqual(await checkAt('06-08 09:00'), [])
})

test('a request is refused before anything is written, and writes nothing into another business', async (t) => {
  const { server, shop, log } = await openMailingShop(t)
  const send = (method: string, input?: object) => shop.asOwner('online', method, input)
  const cashier = await shop.staff('salesperson')
  await refuses(shop.call('online', 'sendTestReport', cashier), 'Access denied')
  await refuses(send('sendPeriodReport', { kind: 'yearly' }), 'Unsupported report period')
  await refuses(send('sendReportNow', { date: '2026-3-5' }), 'Invalid business date')
  // A cashier may not send a test, but may ask for an update, which goes to the owner's confirmed
  // address.
  assert.partialDeepStrictEqual(await shop.call('online', 'sendReportToOwner', cashier), {
    ok: true,
    reportKind: 'update',
    recipient: 'owner@shop.rw',
  })
  // The data changes to another epoch while the mail is under way. The result is then not written,
  // which is why the test's row below stays pending.
  server.beforeAnswer = () => shop.sql('UPDATE business_identity SET data_epoch = 2')
  await send('sendTestReport')

  // The changes add up, which also shows the order of the checks: 'other' is called invalid before
  // it is called unconfirmed, and the missing sender is reported while the recipient is still
  // invalid.
  const faults = [
    ["report_recipient = 'other@shop.rw'", 'The Owner report email must be confirmed first'],
    ["report_recipient = 'other'", 'A valid Owner report recipient email is required'],
    ["sender_email = ''", 'Online report delivery is not provisioned'],
  ] as const
  for (const [change, message] of faults) {
    shop.sql(`UPDATE online_services SET ${change}`)
    await refuses(send('sendTestReport'), message)
  }
  // Only the two mails that were sent have rows; the refused requests left none.
  assert.deepEqual(log(), [
    ['2026-05-15', 'staff_request', 'sent'],
    ['2026-05-15', 'test', 'pending'],
  ])
})

test('the mail, its plain text and its PDF follow the owner’s choices', async (t) => {
  const { server, shop } = await openMailingShop(t)
  await tradeForADay(shop)
  // The HTML does not refer to a logo of this size, but it is still attached. Its type is written
  // in capitals and must come out as image/jpeg with the ending .jpg.
  const tooLarge = `data:image/JPEG;base64,${Buffer.alloc(330_000).toString('base64')}`
  // The name needs escaping in HTML and the PDF, stays as it is in the plain text and the subject,
  // and is reduced to Caf-b-Sons in the file name.
  shop.sql("UPDATE business_settings SET shop_name = 'Café <b> & Sons', business_logo_data_url = ?", tooLarge)
  shop.sql(
    `INSERT INTO prepared_menu_reports (id, business_date, status, started_by) VALUES (1, '2026-05-15', 'submitted', 1)`,
  )
  // Chapati is put in first, but the report lists Samosa first, of which more was prepared.
  shop.sql(`INSERT INTO prepared_menu_report_lines (report_id, menu_item_id, menu_item_name, prepared_quantity,
    waste_quantity, updated_by) VALUES (1, 1, 'Chapati', 9, 0, 1), (1, 2, 'Samosa', 40, 2.5, 1)`)
  // Policies stay in force from one call to the next, so a later call sets only what it changes.
  // The pdf is the markup last handed to the printer, which can be searched like the mail.
  const send = async (kind: string, policy: object) => {
    await shop.asOwner('online', 'setPolicy', policy)
    await shop.asOwner('online', 'sendPeriodReport', { kind })
    const { html = '', text = '', ...mail } = server.mails.pop() ?? assert.fail('No mail came')
    return { html, text, pdf: shop.platform.printed.at(-1) ?? '', ...mail }
  }

  const usual = await send('daily', {})
  assert.equal(
    usual.text.trimEnd(),
    `Café <b> & Sons
Daily Business Report · 2026-05-15 · as of 12:00

Net sales: 13,000 RWF
Sales tax: 0 RWF
Customer total incl. tax: 13,000 RWF
Gross profit: 4,000 RWF
Operating expenses: 1,500 RWF
Net operating profit: 2,500 RWF
Transactions: 2
Customer receivables outstanding: 5,000 RWF
Customer collections this period: 2,000 RWF
Supplier payables outstanding: 0 RWF
Supplier payments this period: 0 RWF

NEEDS YOUR ATTENTION
- Customer credit remains outstanding: 5,000 RWF remains outstanding. Open receivables
- Refund activity needs review: Refunds are 18.8% of gross sales in this period. Review returns

PREPARED MENU CLOSING
- Samosa: prepared 40, sold 0, remaining 0, waste 2.5
- Chapati: prepared 9, sold 0, remaining 0, waste 0

STOCK REQUIRING ATTENTION
No stock alerts.

A detailed branded PDF is attached.
Powered by ORVANTA`,
  )
  for (const page of [usual.html, usual.pdf]) {
    assert.match(page, /Café &lt;b&gt; &amp; Sons.*18\.8%/s)
    assert.doesNotMatch(page, /Café <b>|Fast mover|undefined|NaN/)
  }
  assert.doesNotMatch(usual.html, /Sales tax|comparable|cid:/)
  assert.deepEqual(
    usual.attachments.map(({ filename, mimeType }) => [filename, mimeType]),
    [
      ['business-logo.jpg', 'image/jpeg'],
      ['Caf-b-Sons-Daily-Report-2026-05-15.pdf', 'application/pdf'],
    ],
  )
  assert.match(
    usual.raw,
    /^Date: .*\r\nMessage-ID: .*\r\nTo: .*\r\nFrom: .*\r\nSubject: .*\r\nMIME-Version: 1.0\r\n.*boundary="quillmart_m_\d+_\w+"/,
  )

  // Full mode with the PDF switched off: the good news is in the mail and not on the paper. The
  // next call turns this round, with full mode still in force.
  const full = await send('weekly', { businessPulseMode: 'full', businessPulsePdf: false })
  assert.match(full.html, /Sales vs comparable period.*\+100\.0%.*Performing well.*Fast mover: Oil/s)
  assert.doesNotMatch(full.pdf, /Zedarado|Fast mover/)

  const local = await send('weekly', { reportLanguage: 'rw', businessPulseEmail: false, businessPulsePdf: true })
  assert.equal(local.subject, "Café <b> & Sons — Raporo y'Icyumweru — 2026-05-15")
  assert.doesNotMatch(local.html + local.text, /ibikeneye kwitabwaho|18\.8%/i)
  assert.match(local.pdf, /18\.8%.*kugenda cyane: Oil.*>Ubwikorezi<.*>Amafaranga</s)

  const { id: taxProfileId } = await shop.asOwner('tenders', 'saveTaxProfile', { name: 'VAT', ratePercent: 18 })
  await shop.sell(shop.oil, 1, { taxProfileId })
  const month = await send('monthly', { reportLanguage: 'en' })
  // A monthly report names the month as its period, so the time needs its full date; the daily one
  // above gives the hour only.
  assert.match(month.text, /Review · 2026-05 · as of 2026-05-15 12:00\n/)
  assert.match(month.pdf, /Team activity.*>Sales without tax<.*Payment methods.*>Sales</s)

  shop.sql("UPDATE business_settings SET business_subcategory = 'Tenders'")
  for (const [kind, rest] of [
    ['daily', ''],
    ['monthly', ' Add them when you declare your taxes.'],
  ] as const) {
    // The character after the note must be a line break or a tag. A daily report that also carried
    // the sentence about taxes would therefore fail.
    const { html, text, pdf } = await send(kind, {})
    const note = RegExp(`Invoices of tenders and customer orders are not in these figures.${rest}[\\n<]`)
    for (const form of [html, text, pdf]) assert.match(form, note)
  }
})
