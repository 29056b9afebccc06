/**
 * Dashboard, finance page, reports, closings and mails are held against a tally that is kept beside the system.
 * `SEEDS="7 8 9" ZONE=Asia/Tokyo node --test tests/whole/books.test.ts` tries other fortnights.
 */
import assert from 'node:assert/strict'
import { basename } from 'node:path'
import { test } from 'node:test'
import { password } from '../support/business.ts'
import { confirmOwnerAddress, provisionMailer, startMailServer, type TestMailServer } from '../support/mailServer.ts'
import { checkClosing, checkDebts, checkMail, checkReports, checkStock, checkTills } from './fortnight/checks.ts'
import { type Firm, openFirm } from './fortnight/firm.ts'
import { sell } from './fortnight/selling.ts'
import { receive } from './fortnight/stock.ts'
import { liveAFortnight } from './fortnight.ts'

// Set before any firm is opened, so that the days of the test are reckoned in this zone.
process.env.TZ = process.env.ZONE ?? 'Africa/Kigali'

/**
 * Numbers with one space between them: "7 8 9" gives three fortnights. Without the variable there
 * are two.
 */
const seeds = (process.env.SEEDS ?? '1 2').split(' ').map(Number)

/**
 * Checks the firm at every closing, then once more after a backup is restored, and again after
 * some further trade.
 */
async function proveTheBooks(firm: Firm, server: TestMailServer): Promise<void> {
  const { app, ask } = firm
  await provisionMailer(app, server)
  await confirmOwnerAddress(app, server)
  // With the daily report off, a closing is the one occasion for a mail, which is why exactly one
  // is expected below.
  await ask('owner', 'online.setPolicy', { reportsEnabled: true, reportDailyEnabled: false, reportSendOnClosing: true })
  // The figures of each closed day as they stood right after its closing, by date.
  const closings = new Map<string, unknown>()
  const closingOf = (date: string) => ask('owner', 'control.closingPreview', { date })

  async function checkAll(day: string): Promise<void> {
    await checkStock(firm)
    await checkTills(firm)
    await checkDebts(firm)
    await checkReports(firm, day)
    // Asks for every earlier closing again: later sales, returns and payments must not change a
    // day that is closed.
    for (const [date, closing] of closings) assert.deepEqual(await closingOf(date), closing)
  }

  await liveAFortnight(firm, {
    // Checked while the tills are still open, since the closing of the day comes after they are
    // closed.
    beforeClosing: () => checkTills(firm),
    async afterClosing(day) {
      // Deliveries take turns: once the check has ended, the closing's mail has gone.
      await app.runJob('reports')
      assert.equal(server.mails.length, 1)
      // Taking the mail out empties the box, so the next closing starts counting from zero.
      checkMail(firm, day, day, server.mails.pop())
      await checkAll(day)
      // Kept only after the checks, so today's closing is first compared with itself at a later
      // one.
      closings.set(day, await closingOf(day))
      checkClosing(firm, day, closings.get(day))
    },
  })

  const today = firm.day()
  await ask('owner', 'online.sendPeriodReport', { kind: 'weekly' })
  // Today and the six days before it make up the seven days of the week.
  checkMail(firm, firm.day(-6), today, server.mails.pop())

  // What happens after the backup is not written down: the restore takes it all back.
  const wholeReport = () => ask('owner', 'reports.get', { from: firm.firstDay, to: today })
  // Read before the backup, to be compared with what the restore brings back.
  const report = await wholeReport()
  const { path } = await ask('owner', 'backup.create')
  // Changes both stock and expenses, so a restore that left either behind would show in the report
  // or in the checks.
  await ask('eric', 'inventory.adjust', { productId: firm.paper.id, type: 'RECEIVE', quantity: 7 })
  await ask('owner', 'finance.createExpense', { categoryId: 1, amount: 90_000, expenseDate: today })
  // The restore asks for the bare file name and the password, while the backup answered with a
  // full path.
  await ask('owner', 'backup.restoreFile', { name: basename(path), password })
  assert.deepEqual(await wholeReport(), report)
  await checkAll(today)
  // The restored books must also take new business. Goods come in first, and the sales follow.
  for (const work of [receive, sell, sell]) await work(firm)
  await checkAll(today)
  // SQLite answers with a row for every broken reference, so an empty list means that there is
  // none.
  assert.deepEqual(app.sql('PRAGMA foreign_key_check'), [])
}

// The fortnights are started together, and at most two of them run at a time.
test('two weeks of business add up at every closing, and after a restore', { concurrency: 2 }, async (t) => {
  const fortnights = seeds.map((seed) =>
    t.test(`seed ${seed}`, async (t) => {
      // Each seed has its own mail server, or the mails of two fortnights would be counted
      // together.
      const server = await startMailServer()
      const firm = await openFirm({ seed, trust: server.cert })
      // Registered before the work begins, so that both are stopped even when a check fails.
      t.after(() => Promise.all([firm.app.stop(), server.stop()]))
      // Shows the last eight steps, which lead up to the failure, and throws the error on so that
      // the test still fails.
      await proveTheBooks(firm, server).catch((error) => {
        t.diagnostic(`The last steps of seed ${seed}:\n${firm.log.slice(-8).join('\n')}`)
        throw error
      })
    }),
  )
  await Promise.all(fortnights)
})
