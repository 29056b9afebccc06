import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { choosePage, isOwnAddress, type Sender } from '../../src/platform/page.ts'
import { openWindow as openAppWindow, takeProfile } from '../../src/platform/window.ts'
import { SESSION_EXPIRED } from '../../src/shared/session.ts'
import { openWindow } from '../support/window.ts'

test('requests, answers and ended sessions cross the bridge', async () => {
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
      return method === 'list' ? rows : undefined
    },
  })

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
  await window.close()
})

test('the window stays on its page, alone, and tells who speaks', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvanta-page-'))
  const address = (name: string) => pathToFileURL(join(folder, name)).href
  writeFileSync(join(folder, 'own.html'), '<iframe srcdoc="<p>Inside</p>"></iframe>')
  writeFileSync(join(folder, 'other.html'), 'Elsewhere')
  const said: [text: string, sender: Sender][] = []
  const window = await openAppWindow({ profile: takeProfile(join(folder, 'profile')), headless: true })
  const script = `
    const say = sendToHost
    if (window !== top) say('frame')
    else if (!location.hash) {
      addEventListener('hostmessage', ({ detail }) => {
        say('heard ' + detail)
        open(${JSON.stringify(address('other.html'))})
        location = ${JSON.stringify(address('other.html'))}
        setTimeout(() => { location.hash = 'route'; location.reload() }, 500)
      })
    } else say('reloaded')`
  await new Promise<void>((resolve, reject) => {
    window.closed.then(() => reject(new Error('The window closed')))
    const receive = (text: string, sender: Sender) => {
      said.push([text, sender])
      if (text === 'reloaded') resolve()
    }
    const page = { address: address('own.html'), byOrigin: false }
    window.show({ page, script, receive }).then(() => window.post('a "quoted" text'), reject)
  })
  const main = { window: true, mainFrame: true, address: address('own.html'), pageAddress: address('own.html') }
  const route = `${address('own.html')}#route`
  assert.deepEqual(said.slice(0, 3), [
    ['frame', { ...main, mainFrame: false, address: 'about:srcdoc' }],
    ['heard a "quoted" text', main],
    ['reloaded', { ...main, address: route, pageAddress: route }],
  ])
  await window.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

test('only the built page or a development server of this computer is the own page', () => {
  const built = choosePage(false, '  ')
  assert.match(built.address, /^file:.*\/dist\/index\.html$/)
  assert.deepEqual(choosePage(true, 'http://localhost:5173/'), built)
  const server = choosePage(false, ' http://LOCALHOST:5173/x ')
  assert.equal(choosePage(false, 'https://[::1]:5173').byOrigin, true)
  assert.throws(() => choosePage(false, 'file:///x'), /must use http\(s\)/)
  assert.throws(() => choosePage(false, 'http://localhost.example/'), /must use a loopback origin/)
  for (const [page, address, own] of [
    [built, `${built.address}?a#b`, true],
    [built, built.address.replace('index', 'other'), false],
    [built, 'no address', false],
    [server, 'http://localhost:5173/deep', true],
    [server, 'http://localhost:5174/', false],
    [server, built.address, false],
  ] as const)
    assert.equal(isOwnAddress(page, address), own, address)
})
