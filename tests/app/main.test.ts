/*
 * Runs the real application as a child process, without a display, and checks how it starts,
 * relaunches, refuses and ends. Each test gives it a temporary folder as home and working
 * directory; the first two also run a local HTTP server that plays the page. The requests of that
 * page tell the test how far a start has come, and the answers that the test sends or holds back
 * decide when a window goes on or closes. The exit code and the collected output then show how the
 * run ended.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { globSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { temporaryFolder } from '../support/folder.ts'

const main = join(import.meta.dirname, '../../src/app/main.ts')

/** Starts the application as a person would, on a computer without a display. */
function start(folder: string, env: Record<string, string> = {}) {
  // The caller's variables are spread last, so a test can override the inherited ones and the
  // folders set here.
  const child = spawn(process.execPath, [main], {
    cwd: folder,
    env: {
      ...process.env,
      HOME: folder,
      USERPROFILE: folder,
      XDG_CONFIG_HOME: folder,
      ORVANTA_NO_DISPLAY: '1',
      ...env,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let said = ''
  for (const output of [child.stdout, child.stderr]) output.setEncoding('utf8').on('data', (text) => (said += text))
  // `close` comes only after both output streams have ended, unlike `exit`, so `said` is complete
  // by then. A process that a signal has killed gives a null code.
  const ended = new Promise<{ code: number | null; said: string }>((resolve) =>
    child.once('close', (code) => resolve({ code, said })),
  )
  return { child, ended }
}

/** Until no run holds such a lock any more. */
function waitForEvery(name: 'in-use' | 'starting', folder: string): void {
  // The lock files are SQLite databases. An exclusive transaction can begin only when no other
  // connection holds a lock, so this waits up to 60 seconds and then throws. The wait is
  // synchronous: the test's server answers nothing meanwhile, so no run may need an answer before
  // it lets its lock go. Without a matching file it returns at once.
  for (const file of globSync(`.uat/**/${name}`, { cwd: folder })) {
    const lock = new DatabaseSync(join(folder, file), { timeout: 60_000 })
    lock.exec('BEGIN EXCLUSIVE')
    lock.close()
  }
}

test('a new business opens after a relaunch, and closing the window ends the application once its backup is made', async () => {
  const folder = temporaryFolder()
  /**
   * Plays the page of a development server: it tells which business is open, then asks for the next step. A script may
   * close its window only once the history has been emptied, which follows the load: so it tries until then.
   */
  const steps = [
    `quillMart.workspace.create({ mode: 'start', label: 'Second shop' })`,
    `const owner = { username: 'owner', password: 'correct horse' }
    quillMart.setup.createOwner({ ...owner, fullName: 'Aline Uwase', shopName: 'Second shop' })
      .then(() => quillMart.auth.login(owner))
      .then(({ token }) => { quillMart.backup.create(token); setInterval(close, 50) })`,
  ]
  const opened: string[] = []
  const lastStep = Promise.withResolvers<void>()
  // On each load the page posts the name of the open business and runs the answer as code. The
  // first answer creates a second business, the second one sets it up, makes a backup and keeps
  // trying to close.
  const script = `quillMart.bootstrap.get().then(async ({ workspace }) => {
    const answer = await fetch('/opened', { method: 'POST', body: workspace.businessName })
    new Function(await answer.text())()
  })`
  const server = createServer((request, response) => {
    if (request.url !== '/opened') {
      response.setHeader('Content-Type', 'text/html').end(`<!doctype html><script>${script}</script>`)
      return
    }
    request.setEncoding('utf8').on('data', (name) => opened.push(name))
    // `shift` takes the step before the callback looks at the length, so `lastStep` resolves once
    // the second answer has been handed over. A third load would get an empty answer, and its name
    // would fail the comparison of `opened`.
    request.on('end', () => response.end(steps.shift(), () => steps.length === 0 && lastStep.resolve()))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  // The spaces around the address belong to the test: the start has to cope with them.
  const { child, ended } = start(folder, { ORVANTA_PAGE_SERVER: ` ${address} ` })
  try {
    const { code, said } = await ended
    // The first process may end before the relaunched one has fetched its last step. After a
    // failure that step might never be fetched, so only code 0 is worth waiting for.
    if (process.platform === 'win32' && code === 0) await lastStep.promise
    // On Windows a relaunch is a process of its own. Only the lock of its window's data tells when that has ended.
    waitForEvery('in-use', folder)
    assert.deepEqual(opened, ['Current business', 'Second shop'], said)
    assert.equal(code, 0)
    assert.match(said, /There is no display/)
    const backups = readdirSync(join(folder, 'Documents/Quillmart Backups'))
    // The pattern cuts from the first underscore before a digit to the last digit:
    // `Quillmart_Backup_12_34.db` would become `Quillmart_Backup.db`. The list has one entry, so a
    // second backup would fail too.
    assert.deepEqual(
      backups.map((name) => name.replace(/_\d.*\d/, '')),
      ['Quillmart_Backup.db'],
    )
  } finally {
    child.kill()
    server.close()
  }
})

test('a start that is asked for while another one is under way begins nothing, and one that is over keeps nobody out', async () => {
  const folder = temporaryFolder()
  let page: string | undefined
  const server = createServer((request, response) => {
    // A request without a ready page becomes an event named after its path, with the response as
    // its value. Whoever listens decides when to answer; until then the window waits.
    if (request.url === '/' && page) response.setHeader('Content-Type', 'text/html').end(page)
    else server.emit(`${request.url}`, response)
  })
  // Events are not kept for late listeners, so call this before the start that will make the
  // request.
  const request = async (path: string): Promise<ServerResponse> => (await once(server, path))[0]
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  const starts: ReturnType<typeof start>[] = []
  const press = (env: Record<string, string> = {}) => {
    const started = start(folder, { ORVANTA_PAGE_SERVER: address, ...env })
    starts.push(started)
    return started
  }
  /** On a slow computer, a start may get to its own first line only when the window of another one is there. */
  const pressSlowly = async () => {
    const arrived = request('/slow')
    // The imported module awaits its fetch before the main script is loaded. The start therefore
    // stands still until the test ends the `/slow` response.
    const { ended } = press({ NODE_OPTIONS: `--import=data:text/javascript,await(fetch('${address}slow'))` })
    return { ended, goOn: await arrived }
  }
  const refused = { code: 0, said: 'Another start of Orvanta is under way: this one does nothing.\n' }
  try {
    // No page is set yet, so this request stays unanswered and the first start remains under way
    // while two more are pressed.
    const asked = request('/')
    const killed = press()
    await asked
    assert.deepEqual(await Promise.all([press().ended, press().ended]), [refused, refused])
    killed.child.kill('SIGKILL')
    await killed.ended

    // The window begins to close only when `/shown` is answered, so holding that response keeps it
    // open.
    page = `<!doctype html><script>onload = () => fetch('/shown').then(() => setInterval(close, 50))</script>`
    // One after the other: both listen for `/slow`, and a single request would resolve the two if
    // they ran together.
    const [during, after] = [await pressSlowly(), await pressSlowly()]
    const shown = request('/shown')
    const next = press()
    const window = await shown
    waitForEvery('starting', folder)
    during.goOn.end()
    assert.deepEqual(await during.ended, refused)
    const [lastWindow = ''] = globSync('.uat/**/last-window', { cwd: folder })
    // The file holds a time in milliseconds. Writing it `ago` earlier makes the window look older
    // without waiting.
    const windowCame = (ago: number) => writeFileSync(join(folder, lastWindow), String(Date.now() - ago))
    windowCame(0)
    assert.deepEqual(await press().ended, refused, 'nobody sees a window as soon as it is there')

    // Whoever wants a second window beside it gets one, and gets it again after closing it.
    windowCame(60_000)
    for (let time = 1; time <= 2; time++) {
      const shownToo = request('/shown')
      const beside = press()
      ;(await shownToo).end()
      assert.equal((await beside.ended).code, 0)
    }
    window.end()
    assert.equal((await next.ended).code, 0)

    // That window has gone: the shop needs this one.
    void request('/shown').then((window) => window.end())
    // This start was pressed before the window came and goes on after it has closed. It must not
    // be refused for a window that is no longer there.
    after.goOn.end()
    assert.notDeepEqual(await after.ended, refused)
  } finally {
    for (const { child } of starts) child.kill('SIGKILL')
    // Responses that were never ended would keep their connections open and hold `close` back.
    server.closeAllConnections()
    server.close()
  }
})

test('a start that fails says why, ends with a failure and changes nothing', async () => {
  const folder = temporaryFolder()
  const registry = join(folder, '.uat/desktop/orvanta-workspaces.json')
  mkdirSync(join(registry, '..'), { recursive: true })
  writeFileSync(registry, '{ "schema": 2 }')
  const broken = await start(folder).ended
  assert.equal(broken.code, 1)
  assert.match(broken.said, /Cannot safely open the Orvanta workspace registry: Orvanta workspace registry is invalid/)
  assert.equal(readFileSync(registry, 'utf8'), '{ "schema": 2 }')

  // The registry in this folder is still the broken one, yet the complaint is about the address.
  const foreign = await start(folder, { ORVANTA_PAGE_SERVER: 'http://example.com/' }).ended
  assert.equal(foreign.code, 1)
  assert.match(foreign.said, /must use a loopback origin/)
})
