/*
 * Follows expenses through one long day of work: an employee asks, the owner approves or rejects,
 * and the owner then keeps categories, an advance, corrections and voids. It is a single test
 * because each step needs the records of those before it, and the amounts at the end add up from
 * all of them. The page's clock is moved to let requests expire, while the shop is also called
 * directly where another window or person would act.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openShop, password } from '../support/business.ts'
import { allowStaffExpenses } from '../support/finance.ts'
import { faultsInSight } from '../support/look.ts'
import { rowsOf } from '../support/purchases.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow } from '../support/window.ts'

test('an employee asks for an expense; the owner approves it and keeps expenses, categories and advances', async () => {
  const now = new Date(2026, 4, 14, 10)
  const shop = await openShop({ now })
  const eric = await shop.staff('housekeeper', 'eric')
  // Approval mode makes the employee's button ask instead of record, and with mobile money as the
  // only method no till is needed for it.
  await allowStaffExpenses(shop, { housekeeperEnabled: true, mode: 'approval', allowedPaymentMethods: ['momo'] })
  const { page, delay, close } = await openWindow(shop, { width: 1100, height: 700 })
  const dialog = page.getByRole('dialog')
  const question = page.getByRole('alertdialog')
  // Looks through the whole page unless a part of it is given. Playwright fails when two buttons
  // match, so names such as "Void" or "Delete" need the row or dialog they belong to.
  const press = (name: string, within = page.locator('body')) =>
    within.getByRole('button', { name, exact: true }).click()
  const row = (name: string | RegExp) => page.getByRole('row', { name })
  // The screen's name is the message of the assertion, which tells the calls apart when one fails.
  const sound = async (screen: string) => assert.deepEqual(await faultsInSight(page), [], screen)
  try {
    await page.clock.setFixedTime(now)
    await signIn(page, 'eric')
    await press('Control', page.getByRole('navigation'))
    await page.getByRole('tab', { name: 'Expenses' }).waitFor()
    // The last tab is reached by keyboard. The form must open, and the focus must remain on the
    // tab and not jump into a field.
    await page.getByRole('tab').first().press('End')
    await page.getByLabel('Amount (RWF) *').waitFor()
    await page.locator('[role=tab]:focus', { hasText: 'Expenses' }).waitFor()
    await page.getByLabel('Amount (RWF) *').fill('900')
    // No category is chosen yet, so Enter may only point at the empty field. A request sent here
    // would add a row for 900.
    await page.keyboard.press('Enter')
    await page.getByText('Fill this in.').waitFor()
    await page.getByLabel('Expense category *').selectOption({ label: 'Transport' })
    // Two requests are needed: one will be approved and the other rejected.
    for (const amount of ['900', '700']) {
      await page.getByLabel('Amount (RWF) *').fill(amount)
      await press('Request Owner approval')
      await row(`${amount} RWF Awaiting approval`).waitFor()
    }
    await sound('staff expenses')
    const onDay = (day: number) => page.clock.setFixedTime(new Date(2026, 4, day, 10))
    const refresh = () => press('Refresh', page.locator('.staff-expenses'))
    // Eight days after asking, the requests have expired. Seven days after, further down, they can
    // still be approved, so the two dates stand on either side of the limit.
    await onDay(22)
    await refresh()
    await row('700 RWF Awaiting approval Expired: request again').waitFor()
    await page.locator('.sidebar-user').getByRole('button').click()

    await signIn(page, 'owner')
    await press('Finance', page.getByRole('navigation'))
    // The second half of a double click finds the next request under the pointer.
    const approve = page.getByRole('button', { name: 'Approve' })
    await row('700 RWF — Expired: request again Reject').waitFor()
    // An expired request can be rejected but no longer approved.
    assert.equal(await approve.count(), 0)
    await onDay(21)
    await refresh()
    await approve.first().click()
    await row('700 RWF Approved, not yet paid').waitFor()
    // Waits for the remaining button to be enabled, then sends a click that is marked as the
    // second of a pair. It must be ignored: the 900 request can still be rejected afterwards.
    await approve.and(page.locator(':enabled')).dispatchEvent('click', { detail: 2 })
    await press('Reject')
    // The question is found by its amount, which proves that it asks about the intended request.
    await press('Reject', question.filter({ hasText: '900 RWF' }))
    await row('900 RWF Rejected').waitFor()

    await page.clock.setFixedTime(now)
    // Another screen in between makes Finance open anew under the clock that was set back. The
    // expense recorded later carries that day.
    for (const name of ['Reports', 'Finance']) await press(name, page.getByRole('navigation'))
    const utilities = page.getByRole('listitem').filter({ hasText: 'Utilities' })
    await press('Disable', utilities)
    // What takes the place of a command waits for the mouse.
    await page.mouse.move(0, 0)
    await press('Enable', utilities)
    await utilities.getByText('Active').waitFor()
    const marketing = page.getByRole('listitem').filter({ hasText: 'Marketing' })
    await press('Delete', marketing)
    await press('Delete', question.filter({ hasText: 'Marketing' }))
    await marketing.waitFor({ state: 'detached' })

    await press('Issue advance')
    await dialog.getByLabel('Employee', { exact: true }).selectOption({ label: 'eric' })
    // Written with a decimal point on purpose. The missing transfer method is reported first, and
    // this is refused once the other fields are complete.
    await dialog.getByLabel('Amount (RWF)').fill('3000.0')
    await dialog.getByLabel('Purpose').fill('Water bill')
    await dialog.getByLabel('Transfer reference').fill('T-1')
    await dialog.getByRole('checkbox').check()
    // The till would miss money that is taken for the bank's.
    await press('Record advance')
    await dialog.getByText('Fill this in.').waitFor()
    // A till that another window opens is there at the next look.
    await dialog.getByLabel('Transfer method').selectOption('till')
    const till = dialog.getByLabel('Open cashier till')
    // Waits for "attached" because the options of a closed select don't count as visible.
    await till.getByText('No open cashier till').waitFor({ state: 'attached' })
    await shop.asOwner('control', 'openShift', { openingFloat: 0 })
    // Moving away from the till and back makes the dialog look for open tills again. The new one
    // can then be selected.
    for (const method of ['momo', 'till']) await dialog.getByLabel('Transfer method').selectOption(method)
    await till.selectOption('Aline Uwase · #1')
    await dialog.getByLabel('Transfer method').selectOption('bank')
    await press('Record advance')
    await dialog.getByText('Whole numbers only.').waitFor()
    // A comma between thousands is accepted where the decimal point was not.
    await dialog.getByLabel('Amount (RWF)').fill('3,000')
    await press('Record advance')
    await dialog.waitFor({ state: 'detached' })

    await page.getByLabel('Expense category', { exact: true }).selectOption({ label: 'Utilities' })
    await page.getByLabel('Amount', { exact: true }).fill('2500')
    // The answer takes 300 ms, so the second half of the double click falls while the first is
    // under way. Only one expense may come of it, which the list of stored expenses confirms at
    // the end.
    delay('finance', 'createExpense', 300)
    await page.getByRole('button', { name: 'Record expense' }).dblclick()
    await page.getByText('Expense recorded · 14/05/2026').waitFor()
    await row(/Utilities.*Posted/).waitFor()

    await press('Reconcile advance')
    // Index 0 is the entry that stands for no choice, so 1 is the first real one. The same holds
    // for the expense below.
    await dialog.getByLabel('Advance', { exact: true }).selectOption({ index: 1 })
    await dialog.getByLabel('Evidence', { exact: true }).selectOption('expense')
    await dialog.getByLabel('Posted operating expense').selectOption({ index: 1 })
    await dialog.getByLabel('Amount (RWF)').fill('2500')
    await dialog.getByLabel('Evidence reference').fill('Bill')
    await dialog.getByRole('checkbox').check()
    await press('Record reconciliation')
    // 3,000 less 2,500 leaves 500. The space before the figure keeps the pattern from matching the
    // end of "2,500 RWF".
    await row(/ 500 RWF unsettled/).waitFor()

    await press('Correct')
    await dialog.getByLabel('Amount').fill('2000')
    await dialog.getByLabel('Correction reason').fill('Typo')
    await press('Save correction')
    // A correction voids the old expense and posts a new one. The evidence for the advance was the
    // old one, so the whole 3,000 is open again and not 500 or 1,000.
    await row(/3,000 RWF unsettled purchase \(expense reversed\)/).waitFor()
    // Only the corrected 2,000 counts. The 700 is approved but not yet paid, and so no expense so
    // far.
    await page.locator('.profit-lines').getByText('-2,000 RWF').waitFor()

    const [{ id: requestId }] = shop.sql("SELECT id FROM staff_operating_requests_v24 WHERE status = 'approved'")
    // Pays the approved request as the employee would, by a direct call, which turns it into a
    // posted expense of 700.
    await shop.call('staffOperating', 'finalize', eric, { requestId })
    await press('Void', row(/2,000 RWF/))
    await dialog.getByLabel('Reason').fill('Paid by the landlord')
    await dialog.getByLabel('Owner password').fill('wrong')
    await press('Void', dialog)
    // The dialog stays open after the refusal and keeps the reason, so only the password is filled
    // in again.
    await dialog.getByText('Owner password is incorrect').waitFor()
    await dialog.getByLabel('Owner password').fill(password)
    await press('Void', dialog)
    await row('Paid by the landlord').waitFor()
    await press('Void', row(/Transport 700 RWF .*Posted/))
    await dialog.getByLabel('Reason').fill('Paid twice')
    await dialog.getByLabel('Owner password').fill(password)
    await press('Void', dialog)
    // Voiding the expense also shows on the request it came from, together with the reason.
    await row('eric Transport 700 RWF Voided Paid twice').waitFor()
    // The 2,500 was voided by the correction, the others by hand. Nothing is deleted, so all three
    // rows remain.
    assert.deepEqual(rowsOf(shop, 'SELECT amount, status FROM expenses'), [
      [2500, 'voided'],
      [2000, 'voided'],
      [700, 'voided'],
    ])

    // The heading stays with the figures under it, whatever is typed or refused.
    await page.getByLabel('From', { exact: true }).fill('20/05/2026')
    await page.getByText('Report period: 01/05/2026 → 14/05/2026').waitFor()
    // The start now lies after the end of the period and is refused. The heading must go on naming
    // the period that the figures belong to, and the mark for outdated figures must go.
    await press('Apply')
    await page.getByText('Start date cannot be after end date').waitFor()
    await page.getByRole('heading', { name: '01/05/2026 → 14/05/2026' }).waitFor()
    await page.locator('[data-outdated]').waitFor({ state: 'detached' })
    await sound('finance')
  } finally {
    // Runs after a failure too. The window is closed first, so that no page is left calling a
    // stopped shop.
    await close()
    await shop.stop()
  }
})
