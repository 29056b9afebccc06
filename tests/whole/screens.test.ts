/*
 * Drives the whole app through its page and gathers whatever looks wrong on the way. The tests
 * take turns on one shop and one tour: signing in yields the sidebar's pages, the tour opens each
 * page, tab or dialog, and a callback collects the faults seen there. Faults are compared with an
 * empty list only at the end, so one run names them all. The second group replaces the shop while
 * the tour stays open.
 */
import assert from 'node:assert/strict'
import { after, before, describe, test } from 'node:test'
import { openShop, type TestShop } from '../support/business.ts'
import { faultsInSight } from '../support/look.ts'
import { filledBusiness } from './fortnight.ts'
import { openTour } from './tour.ts'

const now = new Date(2026, 5, 7, 12)
const wide = { language: 'en', width: 1440, height: 900 }
/** The longest words in the smallest window. */
const narrow = { language: 'rw', width: 1100, height: 700 }

/** What shows where a value was not there. */
const programmersWords = /\b(undefined|NaN|null|Invalid Date)\b|\[object /

let shop: TestShop
let tour: Awaited<ReturnType<typeof openTour>>

async function faultsAt(place: string, selector: string): Promise<string[]> {
  // Reading the text below fails if the selector matches several elements, so a place has to show
  // exactly one.
  const shown = tour.page.locator(selector)
  const found = [
    ...(await faultsInSight(tour.page)),
    ...(await shown.locator('.notice.error').allInnerTexts()),
    ...((await shown.innerText()).match(programmersWords)?.slice(0, 1) ?? []),
    ...tour.complaints.splice(0),
  ]
  return found.map((fault) => `${place}: ${fault}`)
}

function enter(username: string, { language, ...size }: typeof wide) {
  // Written before the tour enters, because the page takes up the language when it reloads there.
  shop.sql('UPDATE business_settings SET language = ?', language)
  return tour.enter({ username, ...size })
}

async function walk(username: string, pageCount: number, screen: typeof wide): Promise<void> {
  const pages = await enter(username, screen)
  // Without this count, an empty sidebar would pass as a walk without faults.
  assert.equal(pages.length, pageCount)
  const faults: string[] = []
  for (const item of pages)
    await tour.visit(item, async (place) => void faults.push(...(await faultsAt(place, 'main'))))
  assert.deepEqual(faults, [])
}

before(async () => {
  shop = await openShop({
    now,
    setup: {
      businessType: 'hybrid',
      businessCategory: 'Trading & Distribution',
      businessSubcategory: 'Supplies and tenders',
    },
  })
  // The arrow looks up shop at each call, so requests reach the filled business once it takes the
  // empty one's place. A bound method would keep calling the first shop.
  tour = await openTour({ call: (...request) => shop.call(...request) })
  await tour.page.clock.setFixedTime(now)
})
after(async () => {
  await tour.close()
  await shop.stop()
})

describe('a new business', () => {
  before(() => void shop.sql('UPDATE business_settings SET debts_enabled = 1'))

  test('shows its owner every page and tab without a fault', () => walk('owner', 14, narrow))
})

describe('a business after two weeks', () => {
  before(async () => {
    const empty = shop
    shop = await filledBusiness({ lastDay: now })
    await empty.stop()
  })

  for (const [username, pageCount, screen] of [
    ['owner', 14, wide],
    ['owner', 14, narrow],
    ['grace', 5, narrow],
    ['eric', 3, narrow],
  ] as const)
    test(`shows ${username} every page and tab without a fault, in ${screen.language} at ${screen.width} px`, () =>
      walk(username, pageCount, screen))

  // Signing in writes the language, so it comes before the database turns read-only. Nothing here
  // lifts that again: a test that writes to this shop belongs above this one.
  test('opens the dialogs that its buttons offer, each without a fault and with the focus inside', async () => {
    // The dashboard's buttons only lead to the other pages.
    const [, ...pages] = await enter('owner', narrow)
    // Every button is pressed, commands too. None may take away what the next one needs.
    shop.sql('PRAGMA query_only = ON')
    const opened: string[] = []
    const faults: string[] = []
    for (const item of pages)
      await tour.visitDialogs(item, async (place) => {
        opened.push(place)
        faults.push(...(await faultsAt(place, '.dialog')))
        // Checked inside the callback, since the tour presses Escape as soon as it returns.
        if ((await tour.page.locator('.dialog:focus-within').count()) === 0) faults.push(`${place}: no focus`)
      })
    assert.deepEqual([...faults, ...tour.complaints], [])
    assert.ok(opened.length >= 25, `Only these were opened:\n${opened.join('\n')}`)
  })
})
