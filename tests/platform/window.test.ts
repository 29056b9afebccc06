import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { choosePage, fileAddress, isOwnAddress, type Sender } from '../../src/platform/page.ts'
import { openWindow, withinPatience } from '../../src/platform/window.ts'
import { temporaryFolder } from '../support/folder.ts'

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
  const window = await openWindow({ profile: join(folder, 'profile'), headless: true })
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

test('a window that stays blank fails after a minute and names the policies that cause it', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const blank = withinPatience(new Promise(() => {}))
  t.mock.timers.tick(60_000)
  await assert.rejects(blank, /RemoteDebuggingAllowed.*DeveloperToolsAvailability/)
})

test('only the built page or a development server of this computer is the own page', () => {
  const built = choosePage(false, '  ')
  assert.match(built.address, /^file:.*\/dist\/index\.html$/)
  assert.deepEqual(choosePage(true, 'http://localhost:5173/'), built)
  const server = choosePage(false, ' http://LOCALHOST:5173/x ')
  assert.equal(choosePage(false, 'https://[::1]:5173').byOrigin, true)
  assert.throws(() => choosePage(false, 'file:///x'), /must use http\(s\)/)
  assert.throws(() => choosePage(false, 'http://localhost.example/'), /must use a loopback origin/)
  const onDrive = { address: fileAddress(pathToFileURL('c:\\shop\\index.html', { windows: true })), byOrigin: false }
  for (const [page, address, own] of [
    [onDrive, 'file:///C:/shop/index.html', true],
    [built, `${built.address}?a#b`, true],
    [built, built.address.replace('index', 'other'), false],
    [built, 'no address', false],
    [server, 'http://localhost:5173/deep', true],
    [server, 'http://localhost:5174/', false],
    [server, built.address, false],
  ] as const)
    assert.equal(isOwnAddress(page, address), own, address)
})
