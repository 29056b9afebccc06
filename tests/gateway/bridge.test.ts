import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ReadyJson } from '../../src/gateway/wire.ts'
import { SESSION_EXPIRED } from '../../src/shared/session.ts'
import { openWindow } from '../support/window.ts'

test('requests, answers and ended sessions cross the bridge', async (t) => {
  const received: unknown[][] = []
  const rows = Array.from({ length: 20_000 }, (_, id) => ({
    id,
    name: `Ikawa n’amata ${id} 漢`,
    none: null,
    units: ['box', 'crate'].slice(id % 3).map((name) => ({ name, tags: [id] })),
  }))
  const window = await openWindow({
    async call(group, method, ...args) {
      received.push([`${group}.${method}`, ...args])
      if (args[0] === 'ended' || method === 'login') throw new Error(SESSION_EXPIRED)
      if (group === 'audit') return new ReadyJson(Buffer.from(JSON.stringify(args[0] === 'long' ? rows : rows[0])))
      return method === 'list' ? rows : undefined
    },
  })
  t.after(() => window.close())

  const opened = window.page.context().waitForEvent('page')
  await window.page.evaluate(() => void open('about:blank'))
  const other = await opened
  if (!other.isClosed()) await other.waitForEvent('close')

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
  assert.deepEqual(received.slice(-3), expected)

  const ready = await window.page.evaluate(() =>
    Promise.all(['long', 'short'].map((token) => globalThis.window.quillMart.audit.list(token))),
  )
  assert.deepEqual(ready, [rows, rows[0]])

  const heard = await window.page.evaluate(async () => {
    const heard: string[] = []
    const listen = globalThis.window.quillMart.auth.onSessionExpired as (listener: unknown) => () => void
    const first = (token: string) => heard.push(`first: ${token}`)
    const stop = listen(first)
    listen(first)
    listen(() => {
      throw new Error('A fault of the page')
    })
    listen((token: string) => heard.push(`last: ${token}`))
    const fails = async (request: Promise<unknown>) => {
      heard.push(await request.then(String, (error: Error) => error.message))
    }
    await fails(globalThis.window.quillMart.settings.get('ended'))
    await fails(globalThis.window.quillMart.auth.login({ username: 'a', password: 'b' }))
    await fails(globalThis.window.quillMart.auth.logout('ended'))
    stop()
    stop()
    await fails(globalThis.window.quillMart.settings.get('ended'))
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
