/*
 * Plays the application's outer screens in a window of fixed size: first setup, sign-in and its
 * refusals, help for a locked-out owner, the end of a session, a failing start and the choice
 * between businesses. The tests work through the page as a user would, while the window object
 * steers the answers behind it by area and method: an answer can be made to fail, be delayed or be
 * held back. A failure stays set until the same call without a message lifts it, so tests set it
 * before the action and lift it before the retry. Most tests share one helper that closes window
 * and shop; the setup test starts from an application without a business and cleans up itself.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import { startApp } from '../support/app.ts'
import { openShop, password, type TestShop } from '../support/business.ts'
import { faultsInSight } from '../support/look.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow, type TestWindow } from '../support/window.ts'

/**
 * Takes over the shop it is given: the window is closed first and the shop stopped after it, also
 * when the work throws, so a failed assertion leaves neither running. Callers must not stop the
 * shop themselves.
 */
async function inWindow(shop: TestShop, work: (window: TestWindow) => Promise<void>): Promise<void> {
  const window = await openWindow(shop, { width: 1100, height: 700 })
  try {
    await work(window)
  } finally {
    await window.close()
    await shop.stop()
  }
}

test('a new installation leads by keyboard from the device choice through the setup in Kinyarwanda to the dashboard', async () => {
  const app = await startApp()
  const window = await openWindow(app, { width: 1100, height: 700 })
  const { page } = window
  const { keyboard } = page
  // Collects console messages of every level and uncaught page errors from here on. The list must
  // still be empty at the end, so a single stray log line fails the test.
  const noise: string[] = []
  page.on('console', (message) => noise.push(message.text()))
  page.on('pageerror', (error) => noise.push(error.message))
  // The screen's name serves as the assertion's message, so a failure tells at which step it
  // arose.
  const sound = async (screen: string) => assert.deepEqual(await faultsInSight(page), [], screen)
  const heading = (name: string) => page.getByRole('heading', { name, exact: true, level: 1 }).waitFor()
  try {
    await heading('Set up this device')
    await sound('device choice')
    await page.getByRole('button', { name: /Start a new business/ }).press('Enter')

    await heading('Set up your business')
    // Typed in odd case, yet recognised as a known category: after the change of language the
    // field reads “Amaduka & supermarket”. The subcategory is known to nobody and must stay as it
    // was typed.
    await page.getByLabel('Business category').fill('retail & SUPERMARKET')
    await page.getByLabel('Business subcategory').fill('My own trade')
    // The browser sends such a one, without a key, when one of the field's suggestions is chosen.
    await page.evaluate(() => document.activeElement?.dispatchEvent(new Event('keydown', { bubbles: true })))
    await page.getByLabel('Language').selectOption('rw')
    const category = page.getByLabel('Icyiciro cy’ubucuruzi')
    assert.equal(await category.inputValue(), 'Amaduka & supermarket')
    assert.equal(await page.getByLabel('Icyiciro cyihariye').inputValue(), 'My own trade')
    await page.getByRole('button', { name: 'Komeza' }).press('Enter')
    // The button is pressed once, before this loop. Changing the language afterwards must reword
    // the objection already shown, without another press.
    for (const [language, objection] of [
      ['en', 'Business name / Business category is required'],
      ['rw', 'Izina ry’ubucuruzi / Icyiciro cy’ubucuruzi birakenewe'],
    ] as const) {
      await page.locator('.setup-head select').selectOption(language)
      assert.equal(await page.getByRole('alert').textContent(), objection)
    }
    await sound('business step')
    await page.getByLabel('Izina ry’ubucuruzi').fill('  Iduka rya Aline ')
    // A name of the business is typed before anything else is decided: Enter must not run ahead.
    await keyboard.press('Enter')
    // The second click may land on the step that follows. It must not submit that step while it is
    // still empty, which would show an alert at once.
    await page.getByRole('button', { name: 'Komeza' }).dblclick()
    assert.equal(await page.getByRole('alert').count(), 0, 'nothing is amiss in a step that has just come')

    // No field is named here: the step must focus its first field, and Enter must lead to the next
    // one. An empty string types nothing, so Enter leaves that field as it stands. “seven 7” has 7
    // characters, one short of the 8 demanded, hence the objection below.
    for (const typed of ['Aline Uwase', '', 'seven 7', '']) {
      await keyboard.type(typed)
      await keyboard.press('Enter')
    }
    assert.equal(await page.getByRole('alert').textContent(), 'Inyuguti 8–256')
    // This label has a straight apostrophe, unlike the curly ones above, and the lookup compares
    // the characters exactly.
    await page.getByLabel("Ijambo ry'ibanga", { exact: true }).fill(password)
    await sound('owner step')
    await page.getByRole('button', { name: 'Komeza' }).press('Enter')
    await sound('appearance step')
    // A switch, too, would send the form: nobody creates a business unread.
    for (const choice of await page.getByRole('switch').all()) await choice.press('Enter')

    // The refusal must leave the form standing with its button usable, because the same button is
    // pressed again once the failure is lifted.
    window.fail('setup', 'createOwner', 'Full name is required')
    await page.getByRole('button', { name: 'Tangiza ubucuruzi' }).press('Enter')
    await page.getByText('Full name is required').waitFor()
    window.fail('setup', 'createOwner')
    await page.getByRole('button', { name: 'Tangiza ubucuruzi' }).press('Enter')
    await heading('ORVANTA iriteguye')
    await sound('completion')
    await page.getByText('Aline Uwase · owner').waitFor()
    // Pressed on no particular element, so the completion screen must itself have focused the
    // control that leads on.
    await keyboard.press('Enter')

    await heading('Iduka rya Aline')
    assert.equal(await page.evaluate(() => document.documentElement.lang), 'rw')
    await page.getByRole('button', { name: 'Ukeneye ubufasha bwo kwinjira?' }).press('Enter')
    await page.getByText('ORVA-').waitFor()
    // Its buttons lie below the fold of a small screen.
    await page.waitForFunction(
      () => (document.querySelector('.access-help')?.getBoundingClientRect().bottom ?? 0) <= innerHeight + 1,
    )
    await sound('sign-in with its help')
    await signIn(page, 'owner')
    await heading('Incamake')
    await sound('dashboard')
    // The refused attempt to create the owner counts as well: a failure shown to the user may not
    // be logged besides.
    assert.deepEqual(noise, [])
  } finally {
    await window.close()
    await app.stop()
  }
})

test('each role signs in to its own pages, in the business’s colours', async () => {
  const shop = await openShop({ setup: { businessType: 'cafe', secondaryColor: '#FFFFFF', backgroundTheme: 'warm' } })
  await shop.staff('salesperson')
  await shop.staff('housekeeper')
  await inWindow(shop, async ({ page }) => {
    const current = page.locator('.sidebar [aria-current="page"]')
    // The order matters: the owner comes first and collapses the sidebar, and the others must find
    // it so after a logout and a new sign-in. An empty list of groups means that no group heading
    // may be shown at all.
    for (const [username, home, groups] of [
      ['owner', 'Dashboard', ['Overview', 'Operations', 'Administration']],
      ['salesperson', 'Point of Sale', []],
      ['housekeeper', 'Inventory', []],
    ] as const) {
      await signIn(page, username)
      assert.equal(await current.textContent(), home)
      const shown = await page.locator('.sidebar nav h2').allTextContents()
      for (const group of groups) assert.ok(shown.includes(group), group)
      if (username !== 'owner') assert.deepEqual(shown, [])
      assert.deepEqual(await faultsInSight(page), [], home)
      // The next user of this computer finds the sidebar as the last one left it.
      if (username === 'owner') await page.getByRole('button', { name: 'Collapse sidebar' }).click()
      else await page.getByRole('button', { name: 'Expand sidebar' }).waitFor()
      await page.getByRole('button', { name: 'Logout' }).click()
      await page.getByRole('heading', { name: 'Kigali Corner Shop' }).waitFor()
      // A logout by choice must not be reported as an expired session.
      assert.equal(await page.getByText('Your session has expired').count(), 0)
    }
    assert.equal(await page.evaluate(() => getComputedStyle(document.body).backgroundColor), 'rgb(251, 248, 242)')
  })
})

test('refusals at sign-in are said in the chosen language, and the next try is typed at once', async () => {
  const shop = await openShop()
  await inWindow(shop, async (window) => {
    const { page } = window
    // Types wherever the focus is and names no field. Each use therefore also proves that the
    // screen has put the focus in the right place.
    const enter = async (text: string) => {
      await page.keyboard.type(text)
      await page.keyboard.press('Enter')
    }
    // Sets the answer of the sign-in before trying, so the message shown depends on it and not on
    // the password typed.
    const refusal = async (message: string) => {
      window.fail('auth', 'login', message)
      await enter('wrong password')
      await page.getByRole('alert').waitFor()
      return page.getByRole('alert').textContent()
    }
    await page.getByLabel('Username').waitFor()
    // Enter after the username must move on to the password, because the next text is typed
    // without a click.
    await enter('owner')
    assert.equal(await refusal('Invalid username or password'), 'Invalid username or password')
    await page.getByRole('button', { name: 'RW' }).click()
    // Pressing RW took the focus away, so the field is clicked once; after each refusal below the
    // focus must return by itself. The autocomplete attribute finds the field in either language.
    await page.locator('input[autocomplete="current-password"]').click()
    // The number of seconds must be carried over into the translated sentence, here 42. A message
    // without a translation is shown as it came.
    for (const [message, text] of [
      ['Invalid username or password', 'Izina ryo kwinjira cyangwa ijambo ry’ibanga si byo'],
      [
        'Too many sign-in attempts. Try again in 42 seconds.',
        'Kugerageza kwinjira byabaye byinshi. Ongera ugerageze nyuma y’amasegonda 42.',
      ],
      ['The database is busy', 'The database is busy'],
    ] as const) {
      assert.equal(await refusal(message), text)
    }
    // Each try took the place of the last one.
    window.fail('auth', 'login')
    await enter(password)
    await page.locator('.sidebar').waitFor()
  })
})

test('an owner who is locked out saves the request for support from the sign-in screen', async () => {
  const shop = await openShop()
  await inWindow(shop, async ({ page }) => {
    await page.getByRole('button', { name: 'Need help signing in?' }).click()
    // Closing the file dialog changes nothing.
    shop.platform.chooseFile()
    const save = page.getByRole('button', { name: 'Export access recovery request' })
    await save.click()
    // The button is enabled again only when the attempt is over. Without this wait the count below
    // could be zero merely because the message had not come yet.
    await save.and(page.locator(':enabled')).waitFor()
    assert.equal(await page.getByText('Access recovery request saved').count(), 0)
    const path = join(shop.folder, 'request.json')
    shop.platform.chooseFile(path)
    await save.click()
    await page.getByText(`Access recovery request saved: ${path}`).waitFor()
  })
})

test('a session that ends under an open dialog leads to a sign-in screen that works', async () => {
  const now = new Date('2026-03-02T08:00:00Z')
  const shop = await openShop({ now })
  await inWindow(shop, async ({ page }) => {
    await signIn(page, 'owner')
    // A reading that was still under way would find the session ended, and close the dialog before it is sent.
    await page.getByText('Operating expense watch').waitFor()
    await page.getByRole('button', { name: 'Staff' }).first().click()
    await page.getByRole('button', { name: 'Add staff member' }).click()
    const dialog = page.getByRole('dialog')
    await dialog.getByLabel('Full name').fill('Eric')
    await dialog.getByLabel('Username').fill('eric')
    await dialog
      .getByLabel(/password/i)
      .first()
      .fill(password)
    // The clock goes from 08:00 to 21:00 while the dialog is open. Nothing on the page notices
    // until the form is sent, so that call is the one that finds the session ended.
    shop.at(new Date(now.getTime() + 13 * 3600_000))
    await dialog.locator('button[type="submit"]').click()
    await page.getByText('Your session has expired. Sign in again to continue.').waitFor()
    // It holds a password.
    await page.locator('.dialog').waitFor({ state: 'detached' })
    await signIn(page, 'owner')
    // The new sign-in returns to the page that was open when the session ended, but without its
    // dialog.
    assert.equal(await page.locator('.sidebar [aria-current="page"]').textContent(), 'Staff')
    assert.equal(await dialog.count(), 0)
  })
})

test('a late answer of an earlier session does not sign out the present one', async () => {
  const shop = await openShop()
  await inWindow(shop, async (window) => {
    const { page } = window
    await signIn(page, 'owner')
    // The list takes 1.5 seconds, long enough for the logout and the second sign-in to come before
    // its answer.
    window.delay('users', 'list', 1500)
    await page.getByRole('button', { name: 'Staff' }).first().click()
    // Deliberately not awaited here: the listener has to be in place before the logout, or the
    // notice about the first session could be missed.
    const late = page.evaluate(
      () => new Promise((resolve) => globalThis.window.quillMart.auth.onSessionExpired((token) => resolve(token))),
    )
    await page.getByRole('button', { name: 'Logout' }).click()
    await signIn(page, 'owner')
    await late
    // The notice has arrived by now; this short pause gives the page time to act on it wrongly
    // before the sidebar is counted.
    await page.waitForTimeout(100)
    assert.equal(await page.locator('.sidebar').count(), 1)
  })
})

test('what fails after its page was left is told to whoever asked for it, and to nobody else', async () => {
  const shop = await openShop()
  await inWindow(shop, async (window) => {
    const { page } = window
    const button = (name: string) => page.getByRole('button', { name, exact: true })
    // Sends a save that will be refused for its empty name, then leaves the page while the answer
    // is still held back.
    const saveAndLeave = async () => {
      await signIn(page, 'owner')
      await button('Settings').click()
      await page.getByLabel('Business name').fill('')
      // In sight, the field itself would hold up the save.
      await page.getByText('Business & appearance').click()
      await button('Save').click()
      await button('Inventory').click()
    }
    // Both saves below are sent under this hold, the first in a session that is logged out before
    // the answer comes. When they are released, exactly one message may appear, that of the
    // present session.
    const answer = window.hold('settings', 'update')
    await saveAndLeave()
    await button('Logout').click()
    await saveAndLeave()
    // Held before the category is sent, so that its dialog can be left with the answer
    // outstanding.
    const answerCategory = window.hold('categories', 'create')
    await page.getByRole('tab', { name: 'Categories' }).click()
    answer()
    await page.locator('.toast').waitFor()
    // The first save was refused before, because its session had ended.
    assert.deepEqual(await page.locator('.toast').allTextContents(), ['Shop name is required'])
    // The first message is cleared away, so the count of zero at the end speaks of the category
    // alone.
    await button('Close').click()

    await button('Manage business categories').click()
    await page.getByLabel('New category name').fill('Food')
    window.fail('categories', 'create', 'Category name already exists')
    await page.keyboard.press('Enter')
    // Done is pressed while the answer is held, so the refusal has to show as an alert on the page
    // even though the dialog was left.
    await button('Done').click()
    answerCategory()
    await page.getByRole('alert').getByText('Category name already exists').waitFor()
    assert.equal(await page.locator('.toast').count(), 0)
  })
})

test('a start that fails says why and can be tried again', async () => {
  const shop = await openShop()
  await inWindow(shop, async (window) => {
    const { page } = window
    // The window has already started once without trouble, so the failure takes effect with the
    // reload.
    window.fail('bootstrap', 'get', 'The workspace registry cannot be read')
    await page.reload()
    await page.getByText('The workspace registry cannot be read').waitFor()
    window.fail('bootstrap', 'get')
    await page.getByRole('button', { name: 'Try again' }).click()
    await page.getByRole('heading', { name: 'Kigali Corner Shop' }).waitFor()
  })
})

test('the sign-in names a date that cannot be right, until the clock is set', async () => {
  await inWindow(await openShop(), async ({ page }) => {
    // Found by its date, which reads the same in both languages, so one locator serves before and
    // after the change to RW.
    const warning = page.getByText('01/01/2015')
    const signInShows = () => page.getByLabel('Username').waitFor()
    await signInShows()
    // Counted only once the sign-in is shown; on a page still loading, zero would prove nothing.
    assert.equal(await warning.count(), 0)
    // As a computer begins whose clock has no battery.
    await page.clock.install({ time: new Date(2015, 0, 1, 8) })
    await page.reload()
    await signInShows()
    assert.match(await warning.innerText(), /date is wrong/)
    await page.getByText('RW', { exact: true }).click()
    assert.match(await warning.innerText(), /^Itariki/)
    assert.deepEqual(await faultsInSight(page), [])
    // Setting the time fires no timers. Running the clock on for 5 seconds does, so the page must
    // notice the right date by itself, without a reload.
    await page.clock.setSystemTime(Date.now())
    await page.clock.runFor(5000)
    await warning.waitFor({ state: 'detached' })
  })
})

test('a computer with two businesses starts with the choice, one action at a time', async () => {
  const shop = await openShop()
  await inWindow(shop, async (window) => {
    const { page } = window
    // Adds a second business whose setup is not done and makes it the current one. The page learns
    // of it only through the reload.
    await shop.call('workspace', 'create', { mode: 'start' })
    await page.reload()
    await page.getByRole('heading', { name: 'Choose a business' }).waitFor()
    assert.deepEqual(await faultsInSight(page), [])
    // The s flag lets the dot match line breaks, since the parts of a button's name may stand on
    // separate lines.
    const current = page.getByRole('button', { name: /Setup not completed.*Current/s })
    const other = page.getByRole('button', { name: /Kigali Corner Shop.*Ready on this device.*Open/s })
    window.fail('workspace', 'switch', 'Selected Orvanta business workspace does not exist')
    await other.click()
    await page.getByRole('alert').waitFor()

    // The refused switch must leave the choice usable: the same button is pressed again.
    window.fail('workspace', 'switch')
    await other.click()
    await page.getByText('…', { exact: true }).waitFor()
    // The application starts anew: nothing else may be pressed until then.
    assert.ok(await current.isDisabled())
    // Stands in for the application's new start. Kigali Corner Shop is now marked as current,
    // which shows that the switch was carried out.
    await page.reload()
    await page.getByRole('button', { name: /Kigali Corner Shop.*Current/s }).click()
    await page.getByRole('heading', { name: 'Kigali Corner Shop' }).waitFor()
  })
})
