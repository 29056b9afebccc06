/*
 * Stages the Linux program into a temporary folder, moves it elsewhere and runs it with its own
 * Node, as on a computer that has nothing of the project. The subtests share that folder, the data
 * folder and later one running app, so their order counts: the technician's restore fills the data
 * folder that the app then starts on, and the last subtest ends the app and reads its exit code.
 * Playwright reaches the window over the debugging port, while signals sent to the processes bring
 * about the breakdowns. A second, separate test checks which binaries the installer refuses.
 */
import assert from 'node:assert/strict'
import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { text } from 'node:stream/consumers'
import { test } from 'node:test'
import { chromium } from 'playwright-core'
import { refuseMissingLibraries, stage } from '../../scripts/installer/stage.ts'
import { openShop, password } from '../support/business.ts'
import { temporaryFolder } from '../support/folder.ts'
import { fixture } from '../support/intake.ts'
import { provisionMailer, startMailServer } from '../support/mailServer.ts'
import { readPdf, readRows } from '../support/readers.ts'
import { signIn } from '../support/signIn.ts'
import { exportRecoveryKey } from '../support/vault.ts'
import { driversAddress, withDriversPort } from '../support/window.ts'

/** What a shop has left once its computer is gone: the mail's attachment, and the key that was kept elsewhere. */
async function mailedBackup(): Promise<{ backup: string; keyFile: string }> {
  // The server starts first, since the shop has to be given its certificate when it opens. The
  // mail is read as soon as backupNow has resolved, so that call must not return before the mail
  // has arrived; without an attachment Buffer.from throws here. Both are stopped before the
  // answer, so that only the two files outlive them.
  const server = await startMailServer()
  const shop = await openShop({ trust: server.cert })
  await provisionMailer(shop, server)
  const keyFile = await exportRecoveryKey(shop)
  await shop.asOwner('online', 'backupNow')
  const backup = join(temporaryFolder(), 'shop.orvabackup')
  writeFileSync(backup, Buffer.from(server.mails[0]?.attachments[0]?.content as ArrayBuffer))
  await Promise.all([shop.stop(), server.stop()])
  return { backup, keyFile }
}

test('the staged program runs far from the project', { skip: process.platform !== 'linux' }, async (t) => {
  const home = temporaryFolder()
  // An accent, a curly apostrophe, spaces and a # are all legal in a folder's name but not as they
  // stand in a file address, where # would begin a fragment. A path that is pasted into an address
  // without conversion fails from here on.
  const program = join(home, 'Aimé’s programs #1')
  stage(join(home, 'staged'), 'linux', process.arch)
  // Moving the folder after staging shows that nothing in it remembers the path where it was put
  // together.
  renameSync(join(home, 'staged'), program)
  const node = join(program, 'node')
  // This env replaces the whole environment, so no setting of the developer's shell reaches the
  // program. HOME decides where the program keeps its data, and cwd is what the relative script
  // paths below start from.
  const options = { cwd: program, env: { HOME: home, PATH: '/usr/bin:/bin' } }

  await t.test('it holds every library whole, and the licences of all that it ships', () => {
    const { dependencies } = JSON.parse(readFileSync(join(program, 'package.json'), 'utf8'))
    // The one library left out wraps the data protection of Windows, which a Linux run cannot
    // load.
    const libraries = Object.keys(dependencies).filter((name) => name !== '@primno/dpapi')
    const entries = libraries.map((name) => (name === 'pdfjs-dist' ? `${name}/legacy/build/pdf.mjs` : name))
    const script = entries.map((entry) => `import '${entry}'`)
    // This line is itself an assertion: one import that fails ends the process with an error, and
    // execFileSync throws. The bare names resolve from the working directory, thus from the staged
    // node_modules and not from the project's.
    execFileSync(node, ['--input-type=module', '--eval', script.join('\n')], options)
    const licences = readFileSync(join(program, 'LICENSES.txt'), 'utf8')
    // React has no folder of its own in the staged node_modules, as the last assertion shows, yet
    // its licence is due all the same. The whitespace after the name in the pattern keeps a
    // heading such as react-dom from passing for react.
    for (const name of ['Node.js', 'react', '@fontsource-variable/inter', ...libraries])
      assert.match(licences, new RegExp(`^=+\n${name}\\s`, 'm'))
    assert.ok(!existsSync(join(program, 'src/ui')) && !existsSync(join(program, 'node_modules/react')))
  })

  await t.test('the owner’s pages are there without the internet, lead only to one another, and go with it', () => {
    const pages = readdirSync(join(program, 'docs'))
    assert.ok(pages.includes('shop.md') && pages.includes('bad-day.md'))
    const setup = readFileSync(new URL('../../scripts/installer/setup.nsi', import.meta.url), 'utf8')
    for (const page of pages) {
      // The pattern takes a link's target up to a closing bracket or a #, so (shop.md#stock) gives
      // shop.md, and a link within the same page, (#stock), gives no match. A web address is no
      // name in the folder and fails the check.
      const links = readFileSync(join(program, 'docs', page), 'utf8').matchAll(/\]\(([^)#]+)/g)
      for (const [, target = ''] of links) assert.ok(pages.includes(target), `${page} leads to ${target}`)
      // The uninstaller deletes page by page, so each page added to the docs needs a Delete line
      // of its own in setup.nsi.
      assert.ok(setup.includes(`Delete "$INSTDIR\\docs\\${page}"`), `${page} would stay`)
    }
  })

  await t.test('what was left out of its packages is not needed to read a scan or an old workbook', () => {
    const sources = ['fax.pdf', 'table.xls'].map((name) => fixture(name))
    const script = `import { extractDocumentV24 } from './src/intake/extraction.ts'
      for (const source of ${JSON.stringify(sources)}) console.log((await extractDocumentV24(source)).tables[0].text)`
    // The script prints the first table of each document, so the two matches expected are one from
    // the scan and one from the workbook.
    const read = execFileSync(node, ['--input-type=module', '--eval', script], options).toString()
    assert.equal(read.match(/Office chairs/g)?.length, 2)
  })

  await t.test('a report is read in its thread, and leaves as a workbook and as a PDF', async () => {
    const script = `import { writeFileSync } from 'node:fs'
      import { startBackEnd } from './src/app/backEnd.ts'
      import { commercialFile } from './src/documents/commercial.ts'
      import { desktop } from './src/platform/desktop.ts'
      import { choosePage } from './src/platform/page.ts'
      import { installPlatform } from './src/platform/platform.ts'
      import { endPrinting } from './src/platform/printing.ts'
      import { read } from './src/reports/reader.ts'
      installPlatform(desktop(true))
      startBackEnd(process.env.HOME + '/books', choosePage(true))
      const { summary } = (await read('periodReport', { from: '2026-03-01', to: '2026-03-31' })).toJSON()
      const html = '<body><table><tr><td>March</td><td>' + summary.transactions + ' sales</td></tr></table></body>'
      for (const format of ['xlsx', 'pdf'])
        writeFileSync('../report.' + format, await commercialFile({ html, title: 'March', company: {} }, format))
      await endPrinting()`
    // A file, since a thread would inherit the flags of a script that is given as text.
    writeFileSync(join(program, 'report.mjs'), script)
    // Seen from the working directory, '../report.' lies in the home folder, where both files are
    // read back. The books are new and hold no sales, so summary.transactions is 0 and the row
    // reads 'March', '0 sales'.
    execFileSync(node, ['report.mjs'], options)
    assert.deepEqual(readRows(readFileSync(join(home, 'report.xlsx'))).flat(), ['March', '0 sales'])
    const [sheet] = await readPdf(readFileSync(join(home, 'report.pdf')))
    assert.match(sheet?.text ?? '', /March 0 sales/)
  })

  // The restore has to put the database here because the app, started with the same HOME, looks
  // for its data in this place.
  const data = join(home, '.config/Quillmart')
  await t.test('a technician opens the mailed backup of a lost computer, and nothing is ever overwritten', async () => {
    const { backup, keyFile } = await mailedBackup()
    const strangeKey = join(home, 'strange.orvarecovery')
    // This key file has the right form and gets past the check of the file, so the refusal can
    // only come from trying the key on the backup.
    writeFileSync(strangeKey, JSON.stringify({ format: 'Quillmart-Recovery-Key', key: 'A'.repeat(43) }))
    // Unlike execFileSync, spawnSync does not throw when the program ends with an error, so status
    // and message can be compared.
    const open = (...given: string[]) => spawnSync(node, ['src/app/openBackup.ts', ...given], options)
    // Each row spoils one thing: too few arguments, a backup in the key's place, a key in the
    // backup's place, a key of another shop, and a target that already holds files, as home does.
    for (const [given, answer] of [
      [[backup], /Name three things/],
      [[backup, backup, data], /Invalid Orvanta recovery key file/],
      [[keyFile, keyFile, data], /Invalid Orvanta encrypted backup/],
      [[backup, strangeKey, data], /recovery key does not match this backup/],
      [[backup, keyFile, home], /is not empty/],
    ] as const) {
      const { status, stderr } = open(...given)
      assert.deepEqual([status, answer.test(String(stderr))], [1, true], String(stderr))
    }
    // The folder must exist by now, as readdirSync would throw otherwise, and must be empty: the
    // refusals above left nothing in it. The good run below depends on that, since a folder with
    // content is refused.
    assert.deepEqual(readdirSync(data), [])
    const { status, stdout, stderr } = open(backup, keyFile, data)
    assert.deepEqual([status, String(stderr), readdirSync(data)], [0, '', ['quillmart.db']], String(stdout))
  })

  // On Windows the launcher, which names the taskbar's button.
  writeFileSync(join(program, 'Orvanta.exe'), '#!/bin/sh\nmkdir "../button of $1"\n', { mode: 0o755 })
  const app = spawn(node, [withDriversPort, 'src/app/start.mjs', '--installed'], options)
  // Also where it stands still.
  t.after(() => app.kill('SIGKILL'))
  // Waits for both the end of the process and the whole of its error output, and gives them as
  // [[code, signal], text].
  const ended = Promise.all([once(app, 'close'), text(app.stderr)])
  // Rejects with the app's own error output once the app ends. Raced against the wait for the
  // port, it makes an early death fail at once and say why.
  const failed = ended.then(([, said]) => assert.fail(said))
  // The last subtest ends the app on purpose, and this promise rejects then too. Without a handler
  // that would count as an unhandled rejection and fail the run.
  failed.catch(() => {})
  const profile = join(data, 'chromium-session')
  const driver = await chromium.connectOverCDP(await Promise.race([driversAddress(profile), failed]))
  const browser = await driver.newBrowserCDPSession()
  const page = driver.contexts()[0]?.pages()[0] ?? assert.fail('The window shows no page')
  page.setDefaultTimeout(60_000)

  const log = () => readFileSync(join(data, 'quillmart.log'), 'utf8')
  await t.test('a fault is logged with its operation, and a refused request is not', async () => {
    // Calls the bridge as the page's own code would. The rejection is caught inside the page so
    // that the bare message comes back, without what Playwright would add to an error.
    const login = (typed: string) =>
      page.evaluate((input) => window.quillMart.auth.login(input).catch(({ message }) => message), {
        username: 'owner',
        password: typed,
      })
    await page.locator('input[autocomplete="username"]').waitFor()
    assert.equal(await login('mistyped'), 'Invalid username or password')
    // A second connection to the live database takes the table away under the running app, which
    // makes a real fault. The table gets its name back at once, because the later sign-in needs
    // it.
    using db = new DatabaseSync(join(data, 'quillmart.db'))
    db.exec('ALTER TABLE users RENAME TO lost')
    assert.equal(await login(password), 'no such table: users')
    db.exec('ALTER TABLE lost RENAME TO users')
    assert.match(log(), /Orvanta \d.* starts.*Quillmart auth\.login: Error: no such table: users\n +at /s)
    // The same of what the page itself fails at.
    await page.evaluate(() => {
      setTimeout(() => Promise.reject(new Error('Out of stock')))
      setTimeout(() => JSON.parse('null').price)
    })
    // The page's report arrives some time later. Asking for the title is a round trip that lets
    // events through while the loop waits.
    while (!/Quillmart page: TypeError: Cannot read/.test(log())) await page.title()
    assert.doesNotMatch(log(), new RegExp(`Invalid username|Out of stock|mistyped|${password}`))
    // Each takes one of the places that a minute has.
    await page.evaluate(async () => {
      // Twelve different letters give twelve different messages, such as "reading 'a'", so none is
      // dropped as a repeat of another. The timer awaited last runs after them all.
      for (const part of 'abcdefghijkl') setTimeout(() => (null as never)[part])
      await new Promise((resolve) => setTimeout(resolve))
    })
    await login('mistyped')
    assert.equal(log().match(/reading '[a-l]'/g)?.length, 12)
  })

  await t.test('it keeps its data with the user’s, and the owner of the lost computer signs in', async () => {
    // The account and the shop's name come from the restored database, so this succeeds only if
    // the app opened the backup's data.
    await signIn(page, 'owner')
    await page.getByText('Kigali Corner Shop').first().waitFor()
    assert.ok(!existsSync(join(program, '.uat')))
  })

  await t.test('keys that would lose the cart are refused, and editing stays', async () => {
    // dispatchEvent answers false when a listener has prevented the default, so true here means
    // refused. Without cancelable, preventDefault would do nothing and each key would seem to be
    // allowed.
    const refused = (key: string, held: { ctrlKey?: boolean; shiftKey?: boolean } = {}) =>
      page.evaluate((init) => !dispatchEvent(new KeyboardEvent('keydown', init)), { key, ...held, cancelable: true })
    const ctrlKey = true
    const keys = [refused('BrowserRefresh'), refused('F3'), refused('f', { ctrlKey }), refused('w', { ctrlKey })]
    // Shift makes the difference: Ctrl+Shift+Delete opens the browser's dialog for clearing its
    // data, while Ctrl+Delete only removes a word and has to go on working, like Ctrl+V.
    keys.push(refused('Delete', { ctrlKey, shiftKey: true }), refused('Delete', { ctrlKey }), refused('v', { ctrlKey }))
    assert.deepEqual(await Promise.all(keys), [true, true, true, true, true, false, false])
  })

  const { targetId } = (await (await page.context().newCDPSession(page)).send('Target.getTargetInfo')).targetInfo
  // Without discovery the browser would not report the destroyed target that the next subtest
  // waits for.
  await browser.send('Target.setDiscoverTargets', { discover: true })

  await t.test('the developer tools are closed as they open, and empty while the back end stands still', async () => {
    const closed = new Promise<{ targetId: string }>((resolve) => browser.once('Target.targetDestroyed', resolve))
    // The stopped app cannot close the tools, which leaves time to look inside them. The listener
    // above is already in place, so the closing after SIGCONT cannot be missed.
    app.kill('SIGSTOP')
    const tools = await browser.send('Target.openDevTools', { targetId })
    const { sessionId } = await browser.send('Target.attachToTarget', tools)
    // The answer comes as an event and not as the result of the sending. Each question has the id
    // 1 and takes the next message heard, so two calls must not overlap.
    const read = async (expression: string) => {
      const heard = new Promise<{ message: string }>((resolve) =>
        browser.once('Target.receivedMessageFromTarget', resolve),
      )
      const message = JSON.stringify({ id: 1, method: 'Runtime.evaluate', params: { expression } })
      await browser.send('Target.sendMessageToTarget', { sessionId, message })
      return JSON.parse((await heard).message).result?.result?.value
    }
    while ((await read('location.protocol + document.readyState')) !== 'devtools:complete');
    const scripts = await read('document.scripts.length')
    // The app goes on before the assertion, so that a wrong count does not leave it frozen.
    app.kill('SIGCONT')
    assert.equal(scripts, 0)
    assert.equal((await closed).targetId, tools.targetId)
  })

  const kill = async (kind: string) => {
    const { processInfo } = await browser.send('SystemInfo.getProcessInfo')
    for (const { type, id } of processInfo) if (type === kind) process.kill(id, 'SIGKILL')
  }

  await t.test('the launcher is told whose window has the button', async () => {
    // The shell script written as Orvanta.exe makes a folder named after its first argument,
    // beside the program. If the browser's process is 4321, 'button of 4321' has to turn up in
    // home.
    const { processInfo } = await browser.send('SystemInfo.getProcessInfo')
    const { id } = processInfo.find(({ type }) => type === 'browser') ?? assert.fail()
    while (!existsSync(join(home, `button of ${id}`))) await page.title()
  })

  await t.test('a killed page comes back', async () => {
    const session = await page.context().newCDPSession(page)
    // Enabled and listened to before the kill, as the event of the reload would otherwise pass
    // unheard.
    await session.send('Inspector.enable')
    const back = new Promise((resolve) => session.once('Inspector.targetReloadedAfterCrash', resolve))
    await kill('renderer')
    await back
  })

  await t.test('a killed browser comes back, and who closes its window ends the program', async () => {
    // The file names the port of the browser that is about to die. With it gone, driversAddress
    // has to find the port of the browser that follows. The old connection dies too, hence a new
    // driver and page.
    rmSync(join(profile, 'DevToolsActivePort'))
    await kill('browser')
    const driver = await chromium.connectOverCDP(await Promise.race([driversAddress(profile), failed]))
    const page = driver.contexts()[0]?.pages()[0] ?? assert.fail('The window shows no page')
    await signIn(page, 'owner')
    await page.close()
    const [[code], said] = await ended
    assert.equal(code, 0, said)
    // The pattern also fixes the order: the page's breakdown from the subtest before, then the
    // browser's.
    assert.match(log(), /the page broke down.*browser broke down: SIGKILL/s)
  })
})

test('a binary that needs a library which Windows lacks is not shipped', () => {
  const folder = temporaryFolder()
  mkdirSync(join(folder, 'reader'))
  // These stand for binaries by the library names between their zero bytes alone. The first call
  // must pass, since KERNEL32.dll belongs to Windows; the second file lies in a subfolder, so the
  // search has to go deeper than the top.
  writeFileSync(join(folder, 'node.exe'), 'MZ\0KERNEL32.dll\0')
  refuseMissingLibraries(folder)
  writeFileSync(join(folder, 'reader/reader.node'), 'MZ\0KERNEL32.dll\0VCRUNTIME140_1.dll\0')
  assert.throws(() => refuseMissingLibraries(folder), /reader\.node needs VCRUNTIME140_1\.dll/)
})
