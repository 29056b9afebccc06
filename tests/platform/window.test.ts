import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { choosePage, isOwnAddress, type Sender } from '../../src/platform/page.ts'
import { openWindow as openAppWindow, takeProfile } from '../../src/platform/window.ts'
import { SESSION_EXPIRED } from '../../src/shared/session.ts'
import { temporaryFolder } from '../support/folder.ts'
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

test('the window stays on its page, alone, and answers the document that spoke', async (t) => {
  const folder = temporaryFolder()
  const address = (name: string) => pathToFileURL(join(folder, name)).href
  writeFileSync(join(folder, 'own.html'), '<iframe srcdoc="<p>Inside</p>"></iframe>')
  writeFileSync(join(folder, 'other.html'), 'Elsewhere')
  const other = JSON.stringify(address('other.html'))
  /** The page does what it is answered. */
  const script = `
    const say = sendToHost
    addEventListener('hostmessage', ({ detail }) => eval(detail))
    say(window === top ? 'here' : 'frame')`
  const late = Promise.withResolvers<string>()
  const inside = Promise.withResolvers<Sender>()
  const steps = [
    `open(${other}); location = ${other}; setTimeout(say, 500, "still \\"here\\"")`,
    `say('late'); location = 'about:blank'`,
    late.promise,
    `say('back')`,
    `location.hash = 'route'; location.reload()`,
    `say('end')`,
  ]
  const said: [text: string, sender: Sender][] = []
  const window = await openAppWindow({ profile: takeProfile(join(folder, 'profile')), headless: true })
  t.after(() => window.close())
  const page = { address: address('own.html'), byOrigin: false }
  await new Promise<void>((resolve, reject) => {
    window.closed.then(() => reject(new Error('The window closed')))
    const receive = async (text: string, sender: Sender) => {
      if (text === 'frame') inside.resolve(sender)
      // Nor does what the window shows before the page, or for a moment in its place, take a step.
      if (text === 'frame' || !isOwnAddress(page, sender.address)) return ''
      said.push([text, sender])
      if (text === 'back') late.resolve(`say('An answer to the page before')`)
      if (text === 'end') resolve()
      return (await steps.shift()) ?? ''
    }
    window.show({ page, script, receive }).catch(reject)
  })
  const own = { window: true, mainFrame: true, address: page.address, pageAddress: page.address }
  const route = { ...own, address: `${page.address}#route`, pageAddress: `${page.address}#route` }
  assert.deepEqual(said, [
    ['here', own],
    ['still "here"', own],
    ['late', own],
    ['here', own],
    ['back', own],
    ['here', route],
    ['end', route],
  ])
  assert.equal((await inside.promise).mainFrame, false)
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
