/*
 * Drives real browsers through the window and printing modules, and puts scripts in a browser's
 * place where a breakdown or an old version is needed. Such a replacement patches spawn on the
 * built-in module, which the whole process shares, so each test that does it restores it
 * afterwards. The long waits pass on a mocked clock. The last two tests open no window: they check
 * which installed browser is chosen and which addresses count as the own page.
 */
import assert from 'node:assert/strict'
import processes from 'node:child_process'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { type TestContext, test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { chromium } from 'playwright-core'
import { findBrowser } from '../../src/platform/browsers.ts'
import { closeEngines, despiteBreakdowns, EngineEnded } from '../../src/platform/engine.ts'
import { choosePage, fileAddress, isOwnAddress, type Sender } from '../../src/platform/page.ts'
import { endPrinting, printToPdf } from '../../src/platform/printing.ts'
import { openWindow, withinPatience } from '../../src/platform/window.ts'
import { temporaryFolder } from '../support/folder.ts'
import { driversAddress } from '../support/window.ts'

test('the window stays on its page, alone, and answers the document that spoke', async (t) => {
  const folder = temporaryFolder()
  const address = (name: string) => pathToFileURL(join(folder, name)).href
  // The script also runs in the inner frame, which says 'frame' and so shows what the sender of a
  // frame looks like.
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
  // Each accepted message takes the next step as its answer. The first 'here' tries to open and to
  // go to another page, and 'still "here"' half a second later proves that neither worked. 'late'
  // leaves for about:blank and waits for its answer; the page that comes back says 'here', then
  // 'back'. Only that releases the late answer, whose document is gone, so its text must not
  // appear in said. The reload with a route gives 'here' and 'end' from the new address.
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
    // Without this, a window that closes early would leave the test waiting.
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

test('every text reaches the page as it is, whatever a script or JSON would make of it', async (t) => {
  const long = 'QUJD+/=='.repeat(200_000)
  const texts = [
    '',
    'QUJD…',
    `');sendToHost('"`,
    '"\\\0\r\n</script>',
    '\u2028\u2029\ud800',
    long,
    `${long}\n`,
    `${long}'`,
  ]
  const window = await openWindow({ profile: temporaryFolder(), headless: true })
  t.after(() => window.close())
  const heard: unknown[] = []
  const all = Promise.withResolvers<void>()
  const script = `
    const say = sendToHost
    addEventListener('hostmessage', ({ detail }) => detail === 'heard' || say(JSON.stringify(detail)))`
  const receive = async (text: string) => {
    // push gives the new length, so the last text resolves the promise. Comparing the whole arrays
    // also demands that the order is kept.
    if (heard.push(JSON.parse(text)) === texts.length) all.resolve()
    // The answer reaches the page as a message as well. The page passes over 'heard'; it would
    // otherwise echo it, and that echo would be counted as a text.
    return 'heard'
  }
  await window.show({ page: choosePage(true, undefined), script, receive })
  for (const text of texts) window.post(text)
  await all.promise
  assert.deepEqual(heard, texts)
})

test('a browser that is slow to take up the bridge shows no page without it', async (t) => {
  const folder = temporaryFolder()
  // The page reports what it finds while it loads: 'object' if the script with the bridge ran
  // before it, 'undefined' if not.
  writeFileSync(join(folder, 'own.html'), '<script>sendToHost(typeof bridge)</script>')
  const { spawn } = processes
  const mock = t.mock.method(processes, 'spawn', ((program: string, args: string[], options: object) => {
    const child = spawn(program, args, options)
    // The browser reads its commands from the fourth pipe and writes its answers to the fifth, as
    // JSON messages that each end with a zero byte.
    const [, , , input, output] = child.stdio as unknown as [null, null, null, Writable, Readable]
    const write = input.write.bind(input)
    let awaited = /Page\.frameNavigated/
    // Holds back the message that installs the script until a page has loaded. If the window asks
    // for its page in the meantime, the pattern changes to own.html, so a window that does not
    // wait for the bridge gets its page without it. The test below reads the variable anew at each
    // chunk, so the change counts even while it is waiting.
    input.write = (message: string) => {
      if (message.includes('Page.navigate')) awaited = /Page\.frameNavigated[^\0]*own\.html/
      if (!message.includes('Page.addScriptToEvaluateOnNewDocument')) return write(message)
      const { sessionId } = JSON.parse(message.slice(0, -1))
      const ask = (id: number, method: string) => write(`${JSON.stringify({ id, method, sessionId })}\0`)
      const once = (isAwaited: (text: string) => boolean, then: () => void) =>
        output.on('data', function pass(chunk: Buffer) {
          if (!isAwaited(String(chunk))) return
          output.off('data', pass)
          then()
        })
      once(
        (text) => awaited.test(text),
        () => write(message),
      )
      // Only a browser that has answered this tells of what is loaded from then on.
      once(
        (text) => text.includes('"id":1000000,'),
        () => ask(1_000_001, 'Page.reload'),
      )
      // The two ids are the test's own, which lets it tell the answer to its Page.enable from the
      // answers to the window. The reload that follows brings about the event that is waited for.
      return ask(1_000_000, 'Page.enable')
    }
    return child
  }) as typeof spawn)
  // Named imports of a built-in module keep the old function until this call copies the patched
  // one over to them. The same is needed after the restoring.
  syncBuiltinESMExports()
  t.after(() => {
    mock.mock.restore()
    syncBuiltinESMExports()
  })
  const window = await openWindow({ profile: join(folder, 'profile'), headless: true })
  t.after(() => window.close())
  const page = { address: pathToFileURL(join(folder, 'own.html')).href, byOrigin: false }
  const found = new Promise((resolve) => {
    void window.show({ page, script: 'bridge = {}', receive: async (text) => `${resolve(text)}` })
  })
  assert.equal(await found, 'object')
})

test('a window put on a part of the screen grows to its least size inside what the taskbar leaves free', async (t) => {
  // The screen is 1280 wide, and its free part runs from 60 to 1280. A window at 670 that grows to
  // 1100 would end at 1770, so it moves to 1280 - 1100 = 180. At the top, 400 + 700 exceeds 800,
  // so it moves up to 100. The window at 60 ends at 1160 and keeps its left edge.
  const args = ['--remote-debugging-port=0', '--screen-info={1280x800 workAreaLeft=60}']
  // Each in a window of its own: one that is still growing may take the next place back.
  for (const [place, grown] of [
    [{ left: 670, top: 0, width: 610, height: 800 }, [180, 0, 1100, 800]],
    [{ left: 670, top: 400, width: 610, height: 400 }, [180, 100, 1100, 700]],
    [{ left: 60, top: 400, width: 610, height: 400 }, [60, 100, 1100, 700]],
  ] as const) {
    const profile = temporaryFolder()
    const window = await openWindow({ profile, headless: true, args })
    t.after(() => window.close())
    await window.show({ page: choosePage(true, undefined), script: '', receive: async () => '' })
    const driver = await chromium.connectOverCDP(await driversAddress(profile))
    t.after(() => driver.close())
    const session = await driver.newBrowserCDPSession()
    const { targetInfos } = await session.send('Target.getTargets')
    const target = { targetId: targetInfos.find(({ type }) => type === 'page')?.targetId ?? '' }
    const { windowId, bounds: before } = await session.send('Browser.getWindowForTarget', target)
    await session.send('Browser.setWindowBounds', { windowId, bounds: place })
    let { bounds } = await session.send('Browser.getWindowForTarget', target)
    // The first answer may still be the one from before.
    while (bounds.width === place.width || bounds.width === before.width)
      ({ bounds } = await session.send('Browser.getWindowForTarget', target))
    assert.deepEqual([bounds.left, bounds.top, bounds.width, bounds.height], grown)
  }
})

test('a window that stays blank fails after a minute and names the policies that cause it', async (t) => {
  // The clock has to be mocked before withinPatience sets its timer; otherwise the test would wait
  // for a real minute.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const blank = withinPatience(new Promise(() => {}))
  t.mock.timers.tick(60_000)
  await assert.rejects(blank, /RemoteDebuggingAllowed.*DeveloperToolsAvailability/)
})

/** The next browsers that start are these scripts instead. Answers the arguments of each one that was started. */
function startInstead(t: TestContext, ...scripts: string[]): string[][] {
  const { spawn } = processes
  const started: string[][] = []
  const mock = t.mock.method(processes, 'spawn', ((program: string, args: string[], options: object) => {
    started.push(args)
    // The scripts are used up in order, and after the last one the real browser starts. The
    // comparison is with undefined because an empty script counts too: it is a browser that ends
    // at once without an error.
    const script = scripts.shift()
    return script === undefined ? spawn(program, args, options) : spawn(process.execPath, ['--eval', script], options)
  }) as typeof spawn)
  syncBuiltinESMExports()
  t.after(() => {
    mock.mock.restore()
    syncBuiltinESMExports()
  })
  return started
}

test('a browser that is too old is refused with the way out', async (t) => {
  // This browser gives the same answer to each command, a user agent of version 92, and ends at
  // Browser.close. A chunk may hold several messages, hence the split at the zero bytes.
  startInstead(
    t,
    `const { createReadStream, writeSync } = require('node:fs')
    createReadStream(null, { fd: 3 }).on('data', (chunk) => {
      for (const text of String(chunk).split('\\0').filter(Boolean)) {
        const { id, method } = JSON.parse(text)
        if (method === 'Browser.close') process.exit()
        const userAgent = 'Mozilla/5.0 (KHTML, like Gecko) Chrome/92.0.4515.131 Safari/537.36 Edg/92.0.902.67'
        writeSync(4, JSON.stringify({ id, result: { userAgent } }) + '\\0')
      }
    })`,
  )
  const opening = openWindow({ profile: temporaryFolder(), headless: true })
  await assert.rejects(opening, /needs version 119 or newer, and found 92\..*edge:.*USB stick/)
})

/** Lets the pauses of a start pass at once. */
async function withoutPauses<T>(t: TestContext, start: () => Promise<T>): Promise<T> {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  let isOver = false
  const starting = start().finally(() => {
    isOver = true
  })
  // A start that fails during the loop would otherwise be an unhandled rejection. The caller still
  // gets the error from the returned promise.
  starting.catch(() => {})
  // Each turn moves the mocked clock on by a second and then yields for real, so that processes
  // and pipes make progress. setImmediate is not mocked and can serve for that.
  while (!isOver) {
    t.mock.timers.tick(1000)
    await setImmediate()
  }
  return starting
}

test('a browser that had to be ended is not started again: its window would lie behind the message', async (t) => {
  // This browser neither answers nor ends by itself, so closeEngines has to end it while the
  // window is opening. It is the only script: a second start would get the real browser, the
  // opening would succeed and the rejection would fail to come.
  startInstead(t, 'setInterval(() => {}, 1000)')
  const opening = withoutPauses(t, () =>
    despiteBreakdowns(async () => {
      const [window] = await Promise.all([openWindow({ profile: temporaryFolder(), headless: true }), closeEngines()])
      await window.close()
    }),
  )
  await assert.rejects(opening, /has ended/)
})

test('where a browser breaks at each start, the third one differs in all that may be the cause, also for PDFs', async (t) => {
  const profile = temporaryFolder()
  // The first browser ends without an error and the second with one; both count as breakdowns. The
  // third start is the real browser, and the PDF brings the fourth.
  const started = startInstead(t, '', 'process.exit(1)')
  const window = await withoutPauses(t, () => despiteBreakdowns(() => openWindow({ profile, headless: true })))
  assert.match(String(await printToPdf('<p>Umuceri</p>')), /^%PDF-/)
  const ways = started.map((args) => [args.includes(`--user-data-dir=${profile}`), args.includes('--disable-gpu')])
  assert.deepEqual(ways, [
    [true, false],
    [true, false],
    [false, true],
    [false, true],
  ])
  // The prefix --user-data-dir= has 16 characters, and what follows it is the folder. The two
  // replacement profiles exist while their browsers run and must be gone once both have ended.
  const fresh = started.slice(2).map((args) => args.find((arg) => arg.startsWith('--user-data-dir='))?.slice(16) ?? '')
  assert.deepEqual(fresh.map(existsSync), [true, true])
  await Promise.all([window.close(), endPrinting()])
  assert.deepEqual(fresh.map(existsSync), [false, false])
})

test('a browser that always breaks is told of after a few attempts', async (t) => {
  // Nine scripts are more than the attempts need, so no real browser can start by mistake and turn
  // the failure into a success.
  const started = startInstead(t, ...Array(9).fill('process.exit(1)'))
  const opening = () => openWindow({ profile: temporaryFolder(), headless: true })
  await assert.rejects(
    withoutPauses(t, () => despiteBreakdowns(opening)),
    /breaks down each time.*newest Google Chrome/,
  )
  assert.equal(started.length, 4)
})

test('a browser whose page breaks before it is there has broken down itself', {
  skip: process.platform !== 'linux',
}, async () => {
  // Each page process is started through /bin/false, which exits at once, so the page dies while
  // the browser itself stays up. The window has to report that as the end of the browser.
  const args = ['--renderer-cmd-prefix=/bin/false']
  const window = await openWindow({ profile: temporaryFolder(), headless: true, args })
  const showing = window.show({ page: choosePage(true, undefined), script: '', receive: async () => '' })
  await assert.rejects(showing, EngineEnded)
})

test('a newer browser is taken in place of one that is too old, the next one in its turn, and an old one where there is no other', () => {
  const folder = temporaryFolder()
  // Lays out an installation as findBrowser reads it: the program, with one folder per version
  // beside it. SetupMetrics below is a folder that must not pass for a version.
  const install = (program: string, ...versions: string[]): string => {
    for (const version of versions) mkdirSync(join(folder, program, version), { recursive: true })
    const path = join(folder, program, 'browser.exe')
    writeFileSync(path, '', { mode: 0o755 })
    return path
  }
  const old = install('old', '92.0.902.67', 'SetupMetrics')
  const updated = install('updated', '92.0.902.67', '119.0.2151.44')
  const chrome = install('chrome', '156.0.8078.159')
  assert.equal(findBrowser(0, [join(folder, 'none'), old, chrome]), chrome)
  // Two of the three are new enough, updated by its folder 119 and chrome. Turn 0 gives the first,
  // turn 1 the second, and turn 2 comes round to the first again.
  assert.deepEqual(
    [0, 1, 2].map((turns) => findBrowser(turns, [old, updated, chrome])),
    [updated, chrome, updated],
  )
  assert.equal(findBrowser(1, [old]), old)
})

test('only the built page or a development server of this computer is the own page', () => {
  const built = choosePage(false, '  ')
  assert.match(built.address, /^file:.*\/dist\/index\.html$/)
  // With true as the first argument the server's address is disregarded. The blank text above
  // likewise counts as no server.
  assert.deepEqual(choosePage(true, 'http://localhost:5173/'), built)
  const server = choosePage(false, ' http://LOCALHOST:5173/x ')
  assert.equal(choosePage(false, 'https://[::1]:5173').byOrigin, true)
  assert.throws(() => choosePage(false, 'file:///x'), /must use http\(s\)/)
  // The name begins with localhost but belongs to another host, so comparing only its beginning
  // would let it in.
  assert.throws(() => choosePage(false, 'http://localhost.example/'), /must use a loopback origin/)
  const onDrive = { address: fileAddress(pathToFileURL('c:\\shop\\index.html', { windows: true })), byOrigin: false }
  // A built page is compared by its file, whatever query or fragment follows, and the drive
  // letter's case does not matter. A server is compared by its origin: any path will do, but port
  // 5174 is not 5173.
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
