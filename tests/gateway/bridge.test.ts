import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PLAIN_LIMIT, ReadyJson, writeReady } from '../../src/gateway/wire.ts'
import { SESSION_EXPIRED } from '../../src/shared/session.ts'
import { openWindow } from '../support/window.ts'

/** A report whose lists are laid out in every way, and each of them as an answer of its own. */
const lists: Readonly<Record<string, unknown[]>> = {
  alike: [
    { id: 1, none: null, same: 'x' },
    { id: 2, none: null, same: 'x' },
  ],
  absent: [{ id: 1, none: null }, { id: 2, none: undefined }, { id: 3 }],
  unlike: [{ id: 1, name: 'a' }, { name: 'a', id: 1 }, 7],
  dates: [new Date(0), new Date(1)],
  dated: [{ at: new Date(0) }, { at: new Date(1) }],
  plain: [undefined, Number.NaN, null, '', '\ud800'],
  holding: [{ list: [] }, { list: [{ id: 1 }, { id: 2 }] }, { list: [{ id: 3 }] }],
  nested: [[{ id: 1 }], [[]]],
  odd: JSON.parse('[{ "__proto__": 1, "2": 0, "1": 0 }, { "__proto__": { "id": 1 }, "2": 0, "1": 0 }]'),
  empty: [],
}
const report = { from: new Date(0), ...lists, none: null, summary: { id: undefined, list: [{}, {}] } }
/**
 * As long as the limit by itself, so the reports that also hold it are certain to go beyond it.
 */
const text = '漢'.repeat(PLAIN_LIMIT)
/**
 * Each list is tried as it is and repeated up to 5000 entries. For the empty list the index is
 * `place % 0`, which is NaN, so its long form is 5000 times undefined.
 */
const answers = [
  ...[report, { ...report, text }, { ...report, text, absent: undefined }, text, '', null, undefined],
  ...Object.values(lists).flatMap((list) => [
    list,
    Array.from({ length: 5000 }, (_, place) => list[place % list.length]),
  ]),
]

test('requests, answers and ended sessions cross the bridge', async (t) => {
  const received: unknown[][] = []
  // The number of units varies with the id: id 0 has both, id 1 has the crate alone and id 2 has
  // an empty list.
  const rows = Array.from({ length: 20_000 }, (_, id) => ({
    id,
    name: `Ikawa n’amata ${id} 漢`,
    none: null,
    units: ['box', 'crate'].slice(id % 3).map((name) => ({ name, tags: [id] })),
  }))
  // The first argument is the token, except for `audit`, where it chooses the way of answering and
  // the second one is the place in `answers`.
  const window = await openWindow({
    async call(group, method, ...args) {
      received.push([`${group}.${method}`, ...args])
      if (args[0] === 'ended' || method === 'login') throw new Error(SESSION_EXPIRED)
      const answer = answers[Number(args[1])]
      if (group === 'audit') return args[0] === 'ready' ? new ReadyJson(writeReady(answer)) : answer
      return method === 'list' ? rows : undefined
    },
  })
  t.after(() => window.close())

  // The wait begins before the window is opened, or the event could pass unheard.
  const opened = window.page.context().waitForEvent('page')
  await window.page.evaluate(() => void open('about:blank'))
  const other = await opened
  // A window opened by the page has to close again. It may already be gone here, and then no
  // further event would come.
  if (!other.isClosed()) await other.waitForEvent('close')

  // This function runs inside the page, so it sees none of the test's variables and can only hand
  // back values that can be copied.
  const sent = await window.page.evaluate(async () => {
    const list = globalThis.window.quillMart.products.list as (...args: unknown[]) => Promise<unknown[]>
    const rows = await list('token')
    await list('token', { rows, price: Number.NaN, missing: undefined })
    return { rows, settings: await globalThis.window.quillMart.settings.get('token') }
  })
  assert.deepEqual(sent, { rows, settings: undefined })
  // A figure that is none must not arrive as nothing, which would count as 0.
  const expected = [
    ['products.list', 'token'],
    ['products.list', 'token', { rows, price: 'NaN' }],
    ['settings.get', 'token'],
  ]
  // Only the last three are compared, so calls received earlier make no difference.
  assert.deepEqual(received.slice(-3), expected)

  const arrived = await window.page.evaluate((count) => {
    const list = globalThis.window.quillMart.audit.list as (...args: unknown[]) => Promise<unknown>
    // Wrapping the answer lets undefined be compared too, as `{}`. Comparing text also catches
    // keys that arrive in another order.
    const ask = async (way: string, place: number) => JSON.stringify({ answer: await list(way, place) })
    return Promise.all(Array.from({ length: count }, (_, place) => Promise.all([ask('ready', place), ask('', place)])))
  }, answers.length)
  for (const [place, answer] of answers.entries()) {
    const written = JSON.stringify({ answer })
    assert.deepEqual(arrived[place], [written, written])
  }

  const heard = await window.page.evaluate(async () => {
    const heard: string[] = []
    const listen = globalThis.window.quillMart.auth.onSessionExpired as (listener: unknown) => () => void
    // Registered twice below but heard once for each ended session, and one `stop` is enough to
    // silence it.
    const first = (token: string) => heard.push(`first: ${token}`)
    const stop = listen(first)
    listen(first)
    // A listener that throws must not keep the one after it from being told.
    listen(() => {
      throw new Error('A fault of the page')
    })
    listen((token: string) => heard.push(`last: ${token}`))
    // Notes the outcome in the same list as the listeners do, which shows that they are told
    // before the request itself fails.
    const fails = async (request: Promise<unknown>) => {
      heard.push(await request.then(String, (error: Error) => error.message))
    }
    await fails(globalThis.window.quillMart.settings.get('ended'))
    // Login and logout fail with the same message, yet no listener is told, so each adds just its
    // message.
    await fails(globalThis.window.quillMart.auth.login({ username: 'a', password: 'b' }))
    await fails(globalThis.window.quillMart.auth.logout('ended'))
    stop()
    stop()
    await fails(globalThis.window.quillMart.settings.get('ended'))
    // `listen` throws at once here; the async wrapper turns that into a failed promise that
    // `fails` can note.
    await fails((async () => listen('no function'))())
    return heard
  })
  const once = ['last: ended', SESSION_EXPIRED]
  assert.deepEqual(heard, [
    'first: ended',
    ...once,
    SESSION_EXPIRED,
    SESSION_EXPIRED,
    ...once,
    'Invalid session listener',
  ])
})
