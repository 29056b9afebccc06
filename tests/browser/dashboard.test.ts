/*
 * Drives the dashboard in a real browser window against one shop that has traded for a day and a
 * mail server it trusts. The tests share that shop, the window and the signed-in user, so they
 * depend on their order: the first signs in as the owner, and the last logs out and goes on as a
 * salesperson. Calls are held back or made to fail through the window, while stored state is
 * changed directly by SQL. What is checked is what a user can read, press or find focused.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { faultsInSight } from '../support/look.ts'
import { confirmOwnerAddress, provisionMailer, startMailServer } from '../support/mailServer.ts'
import { signIn } from '../support/signIn.ts'
import { at, openTradingShop, tradeForADay } from '../support/tradingDay.ts'
import { openWindow } from '../support/window.ts'

// Imports run before this line, so the zone applies to dates that are made from here on. The shop
// and the browser window are both opened after it.
process.env.TZ = 'Africa/Kigali'

/**
 * Comes before the shop, which is given the server's certificate when it opens.
 */
const server = await startMailServer()
const shop = await openTradingShop({ trust: server.cert, setup: { workspacePreset: 'service_focus' } })
await shop.staff('salesperson', 'grace')
await tradeForADay(shop)
// The last mailed backup is set four days before the page's clock, which is what makes the
// dashboard warn about it. Without this row the first test would find other insights.
shop.sql("UPDATE online_services SET backup_enabled = 1, backup_last_success_at = '2026-05-11 08:00:00'")
const { page, fail, hold, close } = await openWindow(shop, { width: 1100, height: 700 })
after(() => Promise.all([close(), shop.stop(), server.stop()]))
await page.clock.setFixedTime(at('05-15 12:00'))

const button = (name: string) => page.getByRole('button', { name, exact: true })
const goTo = (name: string) => page.getByRole('navigation').getByRole('button', { name }).click()
const tiles = page.locator('.today-tiles strong')

test('the owner sees the day, asks why, dismisses one insight and goes on to the debts', async () => {
  await signIn(page, 'owner')
  await page.getByText('2 item(s) need attention').waitFor()
  await page.getByText('No mailed backup since 11/05/2026').waitFor()
  // The order counts here as well as the texts: the tiles are read as they stand on the page.
  assert.deepEqual(
    (await tiles.allInnerTexts()).map((text) => text.trim()),
    ['13,000 RWF', '4,000 RWF', '1,500 RWF', '2,500 RWF', '2', '0 RWF'],
  )
  assert.equal(await page.locator('.quick-actions button').first().innerText(), 'Operational control')
  await page.getByText('Largest current debtor: Jean · 5,000 RWF.').waitFor()
  await page.locator('.watches').getByText('Transport').waitFor()

  const [debts, refunds] = [page.locator('.insight').first(), page.locator('.insight').nth(1)]
  // The reasons are looked up within this one insight, as the other has a button of the same name.
  // The figures shown agree with each other: 3,000 of 16,000 is 18.75 percent.
  await refunds.getByRole('button', { name: 'See why' }).click()
  await refunds.getByText('Refund volume alone does not prove').waitFor()
  assert.deepEqual(await refunds.locator('dd').allInnerTexts(), ['16,000', '3,000', '18.75'])
  assert.deepEqual(await faultsInSight(page), [])

  // A double click, because the next insight may move up under the pointer after the first press.
  // One item must be left, and the heading shows that it is the refunds.
  await debts.getByRole('button', { name: 'Dismiss 7 days' }).dblclick()
  await page.getByText('1 item(s) need attention').waitFor()
  assert.deepEqual(await page.locator('.insight h3').allInnerTexts(), ['Refund activity needs review'])

  await button('Review returns').click()
  await page.getByRole('tab', { name: 'Returns & refunds', selected: true }).waitFor()
  await goTo('Dashboard')
  await button('Customer accounts').click()
  await page.getByRole('tab', { name: 'Customer credit', selected: true }).waitFor()
  assert.equal(await button('Send report to Owner').count(), 0)
})

test('an expense is recorded where “Record expense” leads, also while the figures above it are late', async () => {
  // Checks that the focus is inside the form with the "Record expense" button, and returns how far
  // down the window the focused field stands.
  const isInForm = async () => {
    assert.equal(await page.locator('form:has(:focus)').getByRole('button', { name: 'Record expense' }).count(), 1)
    return (await page.locator(':focus').boundingBox())?.y
  }
  // The summary is withheld until answer() is called, so the form is reached before the figures
  // above it exist. When they arrive they take up room, yet the field must stay at the same height
  // in the window.
  const answer = hold('finance', 'summary')
  await goTo('Dashboard')
  await button('Record expense').click()
  const place = await isInForm()
  answer()
  await page.getByText('POS · Profit & Loss').waitFor()
  assert.equal(await isInForm(), place)

  // The figures lead to the page's beginning.
  await goTo('Dashboard')
  await page.locator('.today-tiles button', { hasText: 'Operating expenses' }).click()
  await page.locator('h1:focus', { hasText: 'Finance' }).waitFor()
})

test('whoever dismisses one insight after the other waits for no answer', async () => {
  // The first test dismissed an insight for days. Without this there would be no second one to
  // dismiss.
  shop.sql('DELETE FROM v2_insight_dismissals')
  await goTo('Dashboard')
  const dismissals = page.getByRole('button', { name: 'Dismiss 7 days' })
  await dismissals.nth(1).waitFor()
  const answer = hold('intelligence', 'dismiss')
  // The second press names no position, and Playwright refuses to click when several elements
  // match. It therefore succeeds only if the first insight has given up its button while the
  // answer is still held.
  await dismissals.first().click()
  await dismissals.click()
  answer()
  await page.locator('.insight').first().waitFor({ state: 'detached' })
  // Leaves the dashboard, so that the next test opens it anew and asks for its figures again.
  await goTo('Control')
})

test('only a failure of the day’s own figures is told, and they can be asked for again', async () => {
  // Only this first failure is lifted further down. The other two still hold when the page is
  // drawn again, and their parts must then be absent without any notice.
  fail('dashboard', 'get', 'The disk is busy')
  fail('online', 'pulse', 'No pulse')
  fail('finance', 'summary', 'No summary')
  await goTo('Dashboard')
  await page.getByRole('alert').getByText('The disk is busy').waitFor()

  fail('dashboard', 'get')
  await button('Try again').click()
  await tiles.first().waitFor()
  assert.equal(await page.locator('.pulse, .notice').count(), 0)
  assert.equal(await page.getByText('Operating expense watch').count(), 0)
})

test('the data are called protected only while copies leave', async () => {
  // With the mailed backup off, the badge depends on the continuity settings alone. The rows build
  // on each other, since each changes only the columns it names: the second switches copies on but
  // has no endpoint yet, the third adds one, and the fourth makes the last success too old. The
  // last row leaves the language English, which the next test needs for its button names.
  shop.sql('UPDATE online_services SET backup_enabled = 0')
  for (const [language, vault, words] of [
    ['rw', 'enabled = 0', 'Nta backup ifunguye'],
    ['en', 'enabled = 1', 'No backup is switched on'],
    [
      'en',
      "endpoint = 'https://vault.invalid', recovery_key_exported_at = '2026-05-12 08:00:00'",
      'Business data protected on this device',
    ],
    ['rw', "last_success_at = '2026-05-11 08:00:00'", 'Nta backup ya Business Continuity kuva 11/05/2026'],
    ['en', 'enabled = 1', 'No Business Continuity backup since 11/05/2026'],
  ]) {
    shop.sql('UPDATE business_settings SET language = ?', language)
    shop.sql(`UPDATE cloud_continuity SET ${vault}`)
    // Language and settings are read afresh after a reload, which also ends the session, hence the
    // new sign-in.
    await page.reload()
    await signIn(page, 'owner')
    assert.equal(await page.locator('.page-head .badge').innerText(), words)
    assert.deepEqual(await faultsInSight(page), [], words)
  }
})

test('a salesperson has the report mailed to the owner, and is told when that can’t be done', async () => {
  await button('Logout').click()
  await signIn(page, 'grace')
  await goTo('Control')
  await button('Send report to Owner').click()
  // Nothing is set up for mailing yet, so the first press has to end in an error. The mailer, the
  // confirmed address and the policy follow before the second press.
  await page.locator('.notice.error').waitFor()

  await provisionMailer(shop, server)
  await confirmOwnerAddress(shop, server)
  await shop.asOwner('online', 'setPolicy', { reportsEnabled: true })
  await button('Send report to Owner').click()
  await page.getByText('Current business report sent to Owner.').waitFor()
  // One row after two presses: the attempt that failed left none in this log.
  assert.deepEqual(shop.sql('SELECT reason, status FROM report_delivery_log').map(Object.values), [
    ['staff_request', 'sent'],
  ])
  assert.equal(await page.locator('.notice.error').count(), 0)
})
