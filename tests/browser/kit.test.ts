/*
 * Serves the gallery page with Vite and works it with a real mouse, real keys and, where timing
 * matters, raw input events of the browser's DevTools protocol. One server, one browser and one
 * page are shared, and the tests run in order: many rely on the tab, the window size or the field
 * values that an earlier one left behind, which is why they tidy up at their end. The two tests on
 * when a press counts open pages of their own, with a clock that they move by hand.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { type Browser, chromium, type Locator, type Page } from 'playwright-core'
import { createServer, type ViteDevServer } from 'vite'
import { findBrowser } from '../../src/platform/browsers.ts'
import { temporaryFolder } from '../support/folder.ts'
import { faultsInSight } from '../support/look.ts'
import { standStill } from '../support/still.ts'

// The gallery shows all of the kit without a back end.
let server: ViteDevServer
let browser: Browser
let page: Page

before(async () => {
  // Port 0 lets the system pick a free one, and the cache folder is temporary, so a run doesn't
  // get in the way of another server. Without hot reloading, a file saved meanwhile doesn't change
  // the page in the middle of a test.
  server = await createServer({
    cacheDir: temporaryFolder(),
    logLevel: 'error',
    server: { port: 0, strictPort: false, hmr: false },
  })
  // Vite knows its `resolvedUrls`, used below, only once it listens.
  await server.listen()
  browser = await chromium.launch({ executablePath: findBrowser() })
  page = await browser.newPage({ viewport: { width: 1100, height: 700 } })
  // The server builds it only now, which takes a busy machine long.
  await page.goto(`${server.resolvedUrls?.local[0]}gallery.html`, { timeout: 100_000 })
})

after(async () => {
  // If `before` failed halfway, one or both of these were not set. The question marks keep a
  // second error from hiding the first.
  await browser?.close()
  await server?.close()
})

const button = (name: string) => page.getByRole('button', { name, exact: true })
const tab = (name: string) => page.getByRole('tab', { name }).click()
const focused = () => page.locator(':focus')
/**
 * Counts at once, without waiting. An expected 0 or 1 thus means that the dialog is already gone
 * or already there.
 */
const dialogs = () => page.locator('[aria-modal]').count()

test('the whole kit is readable and whole in a small window', async () => {
  for (const name of ['Controls', 'Lists', 'Overlays', 'Icons']) {
    await tab(name)
    assert.deepEqual(await faultsInSight(page), [], name)
  }
})

test('with a contrast theme of the system the chosen one still differs from the others', async () => {
  await tab('Controls')
  // A switch would still be changing its colour.
  await page.emulateMedia({ forcedColors: 'active', reducedMotion: 'reduce' })
  const looks = (choice: string) =>
    page.locator(choice).evaluateAll((all) => all.map((one) => getComputedStyle(one).backgroundColor))
  for (const [chosen, others] of [
    ['[aria-pressed="true"]', '[aria-pressed="false"]'],
    ['[aria-selected="true"]', '[aria-selected="false"]'],
    ['.switch :checked', '.switch :not(:checked)'],
  ] as const) {
    const plain = await looks(others)
    const marked = await looks(chosen)
    // Both groups must have members, or the comparison would pass without having compared
    // anything.
    assert.ok(plain.length > 0 && marked.length > 0 && !marked.some((look) => plain.includes(look)), chosen)
  }
  // The page is shared, so the next tests need the ordinary colours and movements back.
  await page.emulateMedia({ forcedColors: 'none', reducedMotion: 'no-preference' })
})

test('a list starts on its first page after every search, also one that was made before', async () => {
  await tab('Lists')
  const list = page.locator('.sample-page').first()
  const shownPage = () => list.locator('[aria-current="page"]').textContent()
  await list.getByRole('button', { name: 'Next' }).click()
  assert.equal(await shownPage(), '2')
  // Typing and deleting a letter leads back to the empty search, in which page 2 was last open. A
  // page remembered for that search would bring the 2 back.
  await list.getByRole('searchbox').fill('a')
  await list.getByRole('searchbox').fill('')
  assert.equal(await shownPage(), '1')
})

test('a menu and a list of products open at their control and stay there, above it where the window ends', async () => {
  // The last entry is the side on which the list is expected once its control has been scrolled
  // towards the lower end of the window.
  for (const [place, control, list, side] of [
    ['Controls', page.getByRole('combobox', { name: 'In a table cell' }), page.locator('.picker-list'), 'above'],
    ['Lists', page.getByRole('button', { name: 'More' }).first(), page.locator('.menu:popover-open'), 'below'],
  ] as const) {
    await tab(place)
    /** From edge to edge. */
    const gaps = async () => {
      // The list follows its control with the next picture, so measuring waits for a frame.
      await page.evaluate(() => new Promise(requestAnimationFrame))
      const [at, box] = [await control.boundingBox(), await list.boundingBox()]
      assert.ok(at && box)
      // A positive number is the free space on that side. For a control at 600 and a list that
      // starts at 200 and is 396 high, `above` is 600 - 200 - 396 = 4.
      return { above: at.y - box.y - box.height, below: box.y - at.y - at.height }
    }
    await control.evaluate((element) => element.scrollIntoView({ block: 'end' }))
    await control.click()
    assert.equal((await gaps())[side], 4, place)
    // The list is still open while the page scrolls. It has to move along with the control and now
    // stand below it.
    await control.evaluate((element) => element.scrollIntoView({ block: 'start' }))
    assert.equal((await gaps()).below, 4, place)
    // The window's edge cuts the control in two.
    const { y = 0 } = (await control.boundingBox()) ?? {}
    // Only about the top 8 pixels of the control remain in the window. The list must stay visible
    // even so.
    await page.setViewportSize({ width: 1100, height: Math.ceil(y) + 8 })
    await gaps()
    assert.ok(await list.isVisible(), place)
    await page.setViewportSize({ width: 1100, height: 700 })
    await page.keyboard.press('Escape')
  }
})

test('fields keep what was typed: no wheel, no scanner and no half-typed figure changes more', async () => {
  await tab('Controls')
  const price = page.getByLabel('Selling price')
  await price.click()
  await page.mouse.wheel(0, 200)
  // That nothing happens can't be waited for, so a wheel that does change the figure gets a moment
  // to do it.
  await page.waitForTimeout(100)
  assert.equal(await price.inputValue(), '1200')
  // Nor does the press into a field that had the focus already set the cursor: the new price takes the old one's place.
  // What is no whole price yet stays in sight too.
  for (const typed of ['900', '30.000']) {
    await price.blur()
    await price.focus()
    await price.click()
    await page.keyboard.type(typed)
    assert.equal(await price.inputValue(), typed)
  }

  await page.getByLabel('Barcode', { exact: true }).fill('6001234567')
  await page.keyboard.press('Enter')
  // The date is the field behind the barcode. Its value shows that the scanner's Enter has moved
  // on there instead of sending the form.
  assert.equal(await focused().inputValue(), '05/11/2026')

  const quantity = page.getByLabel('Quantity')
  await quantity.fill('12')
  await button('+').click()
  assert.equal(await quantity.inputValue(), '13')
})

test('a trembling hand that double-clicks everything replaces a figure, and switches once', async () => {
  /** The mouse moves while its button is down. */
  const press = async (control: Locator, presses = 2) => {
    await control.scrollIntoViewIfNeeded()
    const { x, y, height } = (await control.boundingBox()) ?? assert.fail('The control is away')
    for (let clickCount = 1; clickCount <= presses; clickCount++) {
      await page.mouse.move(x + 16, y + height / 2)
      await page.mouse.down({ clickCount })
      await page.mouse.move(x + 19, y + height / 2)
      await page.mouse.up({ clickCount })
      // Sooner, it would be the spring of a worn mouse.
      await page.waitForTimeout(50)
    }
  }
  const price = page.getByLabel('Selling price')
  // `fill` leaves the focus in the field, so the first round presses into a focused field and the
  // second into one that has to gain the focus by the press.
  for (const hasFocus of [true, false]) {
    await price.fill('9600')
    if (!hasFocus) await price.blur()
    await press(price)
    await page.keyboard.type('9700')
    assert.equal(await price.inputValue(), '9700')
  }

  const split = page.getByRole('switch', { name: 'Split payment' })
  // The switch starts on. One press turns it off, and a double click then turns it on again. If
  // both halves counted, it would end up off.
  for (const [presses, isOn] of [
    [1, false],
    [2, true],
  ] as const) {
    await press(page.getByText('Split payment'), presses)
    assert.equal(await split.isChecked(), isOn, `${presses} presses`)
  }

  // Three pixels further on, the browser counts anew.
  const { x, y } = (await split.boundingBox()) ?? assert.fail('The switch is away')
  const driver = await page.context().newCDPSession(page)
  // The protocol takes seconds, hence the division. Giving the times explicitly makes the presses
  // 0.2 seconds apart however slowly the test runs.
  const start = Date.now() / 1000
  for (const [time, way] of [
    [0, 0],
    [0.2, 3],
  ] as const)
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      const at = { x: x + 8 + way, y: y + 8, timestamp: start + time }
      // Both presses are sent as first clicks, so the click count doesn't give them away as a
      // pair. The switch goes from on to off; a second change would turn it on again.
      await driver.send('Input.dispatchMouseEvent', { type, ...at, button: 'left', clickCount: 1 })
    }
  assert.equal(await split.isChecked(), false, 'a double click is one press')
  // Puts the switch back to where the gallery had it.
  await split.check()
})

test('Tab goes past what a hand on the keys doesn’t mean, and to the main button before Cancel', async () => {
  for (const [field, next] of [
    ['Effective from', 'Send at'],
    ['Password', 'Primary colour'],
  ] as const) {
    await page.getByLabel(field, { exact: true }).focus()
    await page.keyboard.press('Tab')
    // The comparison runs inside the page, because only there can the element and the focused
    // element be held against each other.
    assert.equal(await page.getByLabel(next).evaluate((control) => control === document.activeElement), true, next)
  }
  await tab('Overlays')
  await button('Dialog').click()
  await page.getByRole('combobox', { name: 'Made from' }).focus()
  const stops = []
  // From the last field, Tab reaches the main button first and Cancel only after it.
  for (let press = 0; press < 2; press++) {
    await page.keyboard.press('Tab')
    stops.push(await focused().textContent())
  }
  assert.deepEqual(stops, ['Save changes', 'Cancel'])
  await page.keyboard.press('Escape')
  // The tests that follow look for their fields on this tab.
  await tab('Controls')
})

test('a choice is made by arrow and Tab without a look, and nothing changes before', async () => {
  const unit = page.getByLabel('Unit')
  const isNext = (field: Locator) => field.evaluate((element) => element === document.activeElement)
  // The arrows only move a mark: from pcs one step leads to box, two lead to kg. Tab takes the
  // marked entry and goes to the next field, Shift+Tab takes it and goes back, and Escape drops
  // the mark so that pcs remains.
  for (const [keys, chosen, next] of [
    [['ArrowDown', 'Tab'], 'box', page.getByLabel('Barcode', { exact: true })],
    [['ArrowDown', 'ArrowDown', 'Shift+Tab'], 'kg', page.getByLabel('Selling price')],
    [['ArrowDown', 'Escape', 'Tab'], 'pcs', page.getByLabel('Barcode', { exact: true })],
  ] as const) {
    await unit.selectOption('pcs')
    await unit.focus()
    for (const key of keys) {
      // Checked before each key, so an arrow that already changed the value would be caught.
      assert.equal(await unit.inputValue(), 'pcs')
      await page.keyboard.press(key)
    }
    assert.equal(await unit.inputValue(), chosen)
    assert.ok(await isNext(next), keys.join())
  }

  // The mouse rests on the list, and the choice itself leads to a field.
  await unit.click()
  await page.getByRole('option', { name: 'Kilogram' }).hover()
  await unit.evaluate((select) => {
    // This stands for a form that moves the focus itself when a choice is made. Tab must then stay
    // on the note instead of going one field further. With `once`, later choices are not affected.
    select.addEventListener('change', () => document.querySelector('textarea')?.focus(), { once: true })
  })
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Tab')
  assert.ok(await isNext(page.getByLabel('Note')))
  await unit.click()
  await page.getByRole('option', { name: 'Kilogram' }).click()
  assert.equal(await unit.inputValue(), 'kg')
})

test('a press elsewhere takes what the arrow points at, and a button does no more before anybody has seen it', async () => {
  const unit = page.getByLabel('Unit')
  const quantity = page.getByLabel('Quantity')
  // Marks entries by key without taking them, then presses elsewhere with the mouse. The returned
  // value tells whether that press took the marked entry.
  const chooseAndPress = async (control: Locator, ...keys: readonly string[]) => {
    await unit.selectOption('pcs')
    await unit.focus()
    for (const key of keys) await page.keyboard.press(key)
    await control.hover()
    // `click()` would press once more where the first press has changed the page.
    await page.mouse.down()
    await page.mouse.up()
    return unit.inputValue()
  }
  await quantity.fill('7')
  assert.equal(await chooseAndPress(quantity, 'ArrowDown'), 'box')
  await page.keyboard.type('8')
  // The press has also selected the 7, so the 8 replaces it.
  assert.equal(await quantity.inputValue(), '8')
  assert.equal(await chooseAndPress(button('+'), 'ArrowDown', 'ArrowDown'), 'kg')
  // The plus button did both: the unit became kg, and the quantity went from 8 to 9.
  assert.equal(await quantity.inputValue(), '9')
  assert.equal(await chooseAndPress(button('Retail items'), 'ArrowDown'), 'box')
  assert.equal(await button('Retail items').getAttribute('aria-pressed'), 'true')

  const send = button('Send it as it is')
  const refusals = page.getByText('Fill this in.')
  // Here the press takes the choice but doesn't send the form, so no field complains yet.
  assert.equal(await chooseAndPress(send, 'ArrowDown'), 'box')
  assert.equal(await refusals.count(), 0)
  assert.ok(await unit.evaluate((select) => select === document.activeElement), 'the next Enter presses no button')
  const hint = page.getByText('Nothing else was done yet: press the button again.')
  await chooseAndPress(send, 'ArrowDown')
  assert.equal(await hint.count(), 1, 'said once, however often')
  // Escape has dropped the mark, so there is no choice left to take. The same press now sends the
  // form, the empty field is refused and the hint disappears.
  assert.equal(await chooseAndPress(send, 'ArrowDown', 'Escape'), 'pcs')
  await refusals.waitFor()
  assert.equal(await hint.count(), 0, 'nobody is to press once more')
})

test('a day is written day first on every computer, and a field says itself what it refuses', async () => {
  const date = page.getByLabel('Effective from')
  // 7/1 is read as the seventh of January. Eight digits without separators and the order with the
  // year first are understood too, and all are rewritten on leaving the field.
  for (const [typed, shown] of [
    ['7/1/2027', '07/01/2027'],
    ['31122026', '31/12/2026'],
    ['2026-02-28', '28/02/2026'],
  ] as const) {
    await date.fill(typed)
    await date.blur()
    assert.equal(await date.inputValue(), shown)
  }
  // 2026 is no leap year, so this day doesn't exist.
  await date.fill('29/2/2026')
  await date.blur()
  await page.getByText('Day/month/year, such as 05/11/2026.').waitFor()

  await page.getByLabel('Selling price').fill('-5')
  await button('Send it as it is').click()
  await page.getByText('At least 0.').waitFor()
  // The price is refused as well, but the focus goes to the product name. Its message disappears
  // as soon as something is filled in, without another sending.
  const name = page.getByLabel('Product name')
  assert.equal(await name.getAttribute('aria-invalid'), 'true')
  assert.equal(await name.evaluate((field) => field === document.activeElement), true)
  await name.fill('Honey')
  assert.equal(await page.getByText('Fill this in.').count(), 0)
})

test('a dialog keeps the keyboard, repeats the page’s error and gives the focus back', async () => {
  await tab('Overlays')
  await button('Dialog').press('Enter')
  // The dialog has put the keyboard into its first text field, so the next Enter comes from there
  // and sends the form.
  assert.equal(await focused().inputValue(), 'Honey 500 g')
  await page.keyboard.press('Enter')
  // Busy: neither Escape nor a second Enter does anything.
  await page.keyboard.press('Escape')
  await page.keyboard.press('Enter')
  await page.getByRole('dialog').getByText('SKU or barcode already exists').waitFor()
  assert.equal(await dialogs(), 1)
  // Twelve presses go round more than once or out of the page, and none may land in `#root`, which
  // holds the page below.
  for (let press = 0; press < 12; press++) {
    await page.keyboard.press('Tab')
    assert.ok(await page.evaluate(() => !document.activeElement?.closest('#root')), 'the page below is asleep')
  }
  // Tab has also gone beyond the page. Without this press, a slow browser gives the focus to the first tab afterwards.
  await page.getByRole('dialog').getByLabel('Product name').click()
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  assert.equal(await focused().textContent(), 'Dialog')
  // The error was also an error of the page. Closing the dialog must not leave it standing there.
  assert.equal(await page.locator('.page > .notice').count(), 0)
})

test('a product among 50,000 is chosen by keys or by scanner, and neither sends or closes the form', async () => {
  await button('Dialog').click()
  const picker = page.getByRole('combobox', { name: 'Made from' })
  const options = page.getByRole('listbox').getByRole('option')
  await picker.click()
  // Of the 50,000 products, only 40 are put into the list at a time.
  assert.equal(await options.count(), 40)
  await page.keyboard.type('soap 4999')
  await page.keyboard.press('ArrowDown')
  assert.deepEqual(await faultsInSight(page), [])
  await page.keyboard.press('Enter')
  assert.equal(await picker.inputValue(), 'Blue soap 49998')

  for (const [scanned, shown] of [
    ['6001000000007', 'Cooking oil 7'],
    ['orva-000010', 'Sugar 10'],
    ['0000000000000', '0000000000000'],
  ] as const) {
    // Each code is typed onto the previous choice and has to replace it. The last one belongs to
    // no product, so it stays in sight as typed, and its Enter sends nothing.
    await page.keyboard.type(`${scanned}\n`)
    assert.equal(await picker.inputValue(), shown)
  }
  // The first Escape belongs to the picker: it brings back the last real choice and leaves the
  // dialog open.
  await page.keyboard.press('Escape')
  assert.deepEqual([await picker.inputValue(), await dialogs()], ['Sugar 10', 1])
  assert.equal(await page.getByRole('dialog').locator('[aria-busy="true"], .notice').count(), 0)
  await picker.click()
  await options.first().click()
  assert.equal(await picker.inputValue(), 'Rice 1')
  // Left, it goes by the words typed over the old choice.
  for (const [typed, shown] of [
    ['sugar 10', 'Sugar 10'],
    ['suger', ''],
  ] as const) {
    // Leaving with "sugar 10" finds the product despite the small letter. "suger" fits none, and
    // the field is emptied rather than keeping the old choice under other words.
    await picker.click()
    await page.keyboard.type(typed)
    await page.keyboard.press('Tab')
    assert.equal(await picker.inputValue(), shown)
  }
  await page.keyboard.press('Escape')
  assert.equal(await dialogs(), 0)
})

test('a dangerous question starts on cancel, and a press beside it cancels', async () => {
  await button('Dangerous').click()
  assert.equal(await focused().textContent(), 'Cancel')
  // A press inside the question does nothing, unlike the one in the corner of the window further
  // down.
  await page.getByRole('heading', { name: 'Delete this product?' }).click()
  assert.equal(await dialogs(), 1)
  await page.mouse.click(5, 5)
  assert.equal(await dialogs(), 0)
  assert.equal(await focused().textContent(), 'Dangerous')
  // Of a double click there, the second half doesn't hit what lay below.
  const { x, y } = (await button('Dialog').boundingBox()) ?? assert.fail('The button is away')
  await button('Dangerous').click()
  await page.getByRole('heading', { name: 'Delete this product?' }).click()
  // The place was measured while no question was open. The first click there closes the question;
  // if the second counted, it would open the dialog whose button lies underneath.
  await page.mouse.dblclick(x + 5, y + 5, { delay: 60 })
  assert.equal(await dialogs(), 0)

  await button('Ask for a text').click()
  await page.keyboard.type('  Wrong item ')
  await page.keyboard.press('Enter')
  await page.locator('.toast', { hasText: /^Wrong item$/ }).waitFor()
  // Toasts stay alive above a dialog.
  await button('Confirm').click()
  await page.locator('.toast').getByRole('button', { name: 'Close' }).click()
  assert.equal(await page.locator('.toast').count(), 0)
  await page.keyboard.press('Escape')
})

test('a double click or a held Enter that opens a question does not answer it', async () => {
  await tab('Overlays')
  await button('Confirm').click()
  // Whatever comes to lie under the pointer gets the second half.
  for (const under of [button('Close day'), button('Cancel'), page.locator('.overlay')]) {
    await under.hover({ position: { x: 5, y: 5 } })
    await page.mouse.down({ clickCount: 2 })
    await page.mouse.up({ clickCount: 2 })
    assert.equal(await dialogs(), 1, String(under))
  }
  await page.keyboard.press('Escape')

  // A slow computer stands still before it hears the first press, or behind it, while somebody presses on and on, or calmly
  // once more.
  const { x, y } = (await button('Confirm').boundingBox()) ?? assert.fail('The button is away')
  const driver = await page.context().newCDPSession(page)
  // Five presses a quarter of a second apart are one hurried series. Two presses 0.7 seconds apart
  // arrive as single clicks, and the page has to tell by their times that nobody has seen the
  // question in between.
  for (const [times, isQuick] of [
    [[0, 0.25, 0.5, 0.75, 1], true],
    [[0, 0.7], false],
  ] as const)
    for (const heardInTime of [0, 1]) {
      const start = Date.now() / 1000
      // `flatMap` passes the index as `before`, so a quick series carries the click counts 1 to 5.
      const press = (time: number, before: number) =>
        (['mousePressed', 'mouseReleased'] as const).map((type) => {
          const at = { x: x + 8, y: y + 8, timestamp: start + time }
          const clickCount = isQuick ? before + 1 : 1
          return driver.send('Input.dispatchMouseEvent', { type, ...at, button: 'left', clickCount })
        })
      if (heardInTime)
        await page.evaluate(() => {
          const standStill = () => {
            // The empty loop blocks the page for one and a half seconds, so the presses sent
            // meanwhile pile up and are heard late, all at once.
            for (const end = performance.now() + 1500; performance.now() < end; );
          }
          addEventListener('click', standStill, { once: true })
        })
      const goesOn = heardInTime ? undefined : await standStill(page, 1500)
      // The presses are sent without waiting for each other. A blocked page answers none of them,
      // so waiting for one would hold back the rest.
      await Promise.all([goesOn?.(), ...times.flatMap(press)])
      assert.equal(await dialogs(), 1, `${times.length} presses, ${heardInTime} heard in time`)
      await page.keyboard.press('Escape')
    }

  await button('Confirm').focus()
  await page.keyboard.down('Enter')
  await button('Close day').waitFor()
  // A second `down` without an `up` is what a held key sends: a repetition. Only the Enter pressed
  // after letting go may answer the question.
  await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  assert.equal(await dialogs(), 1)
  await page.keyboard.press('Enter')
  await page.locator('.toast', { hasText: 'Day closed' }).getByRole('button', { name: 'Close' }).click()
})

test('what moves under a resting mouse or finger gets no press before it can have been seen', async () => {
  const other = await browser.newPage({ hasTouch: true })
  await other.clock.install()
  await other.goto(page.url())
  // From here on, time in this page moves only by `runFor` and `fastForward`, so the waiting times
  // are exact on a slow machine too.
  await other.clock.pauseAt(Date.now() + 60_000)
  await other.evaluate(() => {
    document.body.innerHTML = [...'ABCDEFGHIJKL']
      .map((name) => {
        return `<button ${/[A-DJ-L]/.test(name) ? 'data-press="waits"' : ''}>${name}</button><br>`
      })
      .join('')
    document.body.addEventListener('click', ({ target }) => {
      document.title += (target as Element).textContent
      ;(target as Element).nextElementSibling?.remove()
      ;(target as Element).remove()
    })
    document.title = ''
  })
  /** What a press has changed is in sight with the next picture. */
  const picture = () => other.clock.runFor(20)
  const press = async (clickCount = 1) => {
    await other.mouse.down({ clickCount })
    await other.mouse.up({ clickCount })
    await picture()
    return other.title()
  }
  await other.getByText('A').hover()
  assert.equal(await press(), 'A')
  // B now lies under the mouse, but no time has passed since it came there, so the press is
  // dropped.
  assert.equal(await press(), 'A')
  await other.clock.fastForward(2000)
  assert.equal(await press(), 'AB', 'a second look is enough')
  await other.mouse.move(300, 300)
  await other.getByText('C').hover()
  assert.equal(await press(), 'ABC', 'and so is a move')
  await other.mouse.wheel(0, 100)
  assert.equal(await press(), 'ABCD', 'or a turn of the wheel, which looks for something')
  // E doesn't ask for the waiting. It is spared because this press is the second half of a double
  // click.
  assert.equal(await press(2), 'ABCD', 'a double click is one press')
  await other.keyboard.press('Enter')
  assert.equal(await other.title(), 'ABCD', 'and moves no focus')
  await other.clock.fastForward(2000)
  assert.equal(await press(3), 'ABCDE', 'and who presses on and on gets through')
  await other.getByText('F').press('Enter')
  await picture()
  assert.equal(await other.title(), 'ABCDEF', 'keys always count')
  await other.getByText('G').hover()
  await press()
  // G was taken by the press before, whose result wasn't looked at. This second half must not take
  // H as well.
  assert.equal(await press(2), 'ABCDEFG')
  assert.equal(await press(), 'ABCDEFGH', 'whoever knows the next step need not wait for it')
  await other.clock.fastForward(2000)
  assert.equal(await press(3), 'ABCDEFGHI')

  // Measured once, for J. K and L move up to the same place after each tap that counts.
  const { x, y, width, height } = (await other.getByText('J').boundingBox()) ?? assert.fail('J is away')
  const engine = await other.context().newCDPSession(other)
  let timestamp = Date.now() / 1000
  let aside = 4
  const tap = async () => {
    // So far apart that the engine takes no two for a double tap.
    timestamp += 10
    aside = -aside
    const touchPoints = [{ x: x + width / 2 + aside, y: y + height / 2 }]
    await engine.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints, timestamp })
    await engine.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [], timestamp })
  }
  await other.mouse.move(300, 300)
  for (const name of ['J', 'K']) {
    await tap()
    // An unhurried tap counts, also where something else has come to lie meanwhile.
    await other.getByText(name).waitFor({ state: 'detached' })
    await picture()
    // K has had two seconds in sight when it is tapped, which is enough. L gets only one, so the
    // tap after the loop is dropped.
    await other.clock.fastForward(name === 'J' ? 2000 : 1000)
  }
  await tap()
  assert.equal(await other.title(), 'ABCDEFGHIJK', 'a hasty one doesn’t')
  await other.evaluate(() => {
    document.body.style.height = '3000px'
  })
  // Several points could be given, but each call here passes one or, for the end, none: the
  // protocol wants an empty list there.
  const swipe = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...ys: number[]) =>
    engine.send('Input.dispatchTouchEvent', { type, touchPoints: ys.map((way) => ({ x: x + 50, y: y + way })) })
  await swipe('touchStart', 0)
  // The finger goes 100 pixels up and returns to where it began, so L is back under the same spot.
  // No time is let pass before the tap: the scrolling alone makes it count.
  for (const way of [-50, -100, -50, 0]) await swipe('touchMove', way)
  await swipe('touchEnd')
  await tap()
  assert.equal(await other.title(), 'ABCDEFGHIJKL', 'but where the finger has scrolled')
  await other.close()
})

test('a worn mouse that springs back presses once, and a quick hand as often as it does, but on a menu', async () => {
  const other = await browser.newPage()
  await other.clock.install()
  await other.goto(page.url())
  await other.clock.pauseAt(Date.now() + 60_000)
  // The clock stands still except for `runFor`, so `pause` is the exact time between the two
  // presses.
  const pressTwice = async (pause: number) => {
    for (const clickCount of [1, 2]) {
      await other.mouse.down({ clickCount })
      await other.mouse.up({ clickCount })
      await other.clock.runFor(pause)
    }
  }
  const quantity = other.getByLabel('Quantity')
  await other.getByRole('button', { name: '+', exact: true }).hover()
  // Up to 35 ms, the second press is taken for the spring of the button; from 90 ms on, it is a
  // press of its own. The limit lies somewhere between.
  for (const [pause, presses] of [
    [5, 1],
    [20, 1],
    [35, 1],
    [90, 2],
    [150, 2],
  ] as const) {
    const before = Number(await quantity.inputValue())
    await pressTwice(pause)
    assert.equal(Number(await quantity.inputValue()) - before, presses, `${pause} ms`)
  }
  await other.getByRole('tab', { name: 'Lists' }).click()
  await other.getByRole('button', { name: 'Next' }).first().hover()
  await pressTwice(150)
  // Both presses counted here, from page 1 to 3.
  assert.equal(await other.locator('[aria-current="page"]').first().textContent(), '3')
  await other.getByRole('button', { name: 'More' }).first().hover()
  await pressTwice(150)
  // If the second press counted on the menu's button too, it would close the menu again.
  await other.locator('.menu:popover-open').waitFor()
  await other.close()
})

test('only what is to be printed reaches the paper', async () => {
  await page.evaluate(() => {
    // The real print window would stop the test. The replacement writes down what `#print` holds
    // at the moment of printing, since that element is gone again afterwards.
    window.print = () =>
      document.documentElement.setAttribute('data-paper', document.querySelector('#print')?.textContent ?? '')
  })
  await button('Print this box').click()
  await page.locator('[data-paper*="Toasts and paper"]').waitFor()
  assert.equal(await page.locator('#print').count(), 0)
})
