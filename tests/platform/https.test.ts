/*
 * Tests how request behaves when a connection goes wrong or is slow, against servers on this
 * computer. Client and server share one process, and in most tests the clock behind setTimeout is
 * mocked, so a server can let a time limit pass at a chosen moment. Tests that move the clock
 * first wait for the bytes or the connection, since otherwise the limit would run out too early.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { createServer, globalAgent, type RequestListener } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import { type AddressInfo, createServer as createSocketServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { assertReachable, request } from '../../src/platform/https.ts'
import { refuses } from '../support/business.ts'
import { makeCertificate } from '../support/certificate.ts'
import { temporaryFolder } from '../support/folder.ts'

const timeLimit = 30_000
/**
 * One path serves all the tests here; each writes over what the one before left.
 */
const file = join(temporaryFolder(), 'container')

/** The time limits run on a clock that the test moves. */
async function serve(t: TestContext, answer: RequestListener): Promise<string> {
  const server = createServer(answer).listen(0, '127.0.0.1')
  await once(server, 'listening')
  t.after(() => server.close().closeAllConnections())
  // Only setTimeout is mocked. setImmediate stays real, and the waiting loop below depends on it.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

test('a redirect, and an answer that is cut off or late, fail the call', async (t) => {
  const url = await serve(t, ({ url }, response) => {
    // The last branch first sends the start of a body, then either breaks the connection or lets
    // the whole limit pass, so both failures come in the middle of an answer.
    if (url === '/moved') response.writeHead(307, { location: '/refused' }).end()
    else if (url === '/refused') response.writeHead(403).end('No')
    else response.write('{', () => (url === '/cut' ? response.destroy() : t.mock.timers.tick(timeLimit)))
  })
  // A refusal is returned, not thrown, and its text is in body although saveTo was given.
  const { status, ok, body } = await request(`${url}/refused`, { timeLimit, saveTo: file })
  assert.deepEqual({ status, ok, body }, { status: 403, ok: false, body: 'No' })
  await refuses(request(`${url}/moved`, { timeLimit }), /redirect/)
  await refuses(request(`${url}/cut`, { timeLimit }), /connection was lost/)
  await refuses(request(`${url}/cut`, { timeLimit, saveTo: file }), /connection was lost/)
  await refuses(request(`${url}/late`, { timeLimit }), /did not answer in time/)
  await refuses(request(`${url}/late`, { timeLimit, saveTo: file }), /did not answer in time/)
})

test('a call may take longer than the limit while its bytes move', async (t) => {
  const url = await serve(t, async ({ socket, url }, response) => {
    // How much of a sent text has arrived can't be seen, so a long one has more time from the start.
    if (url === '/sent') t.mock.timers.tick(2 * timeLimit)
    // The clock moves 29,999 ms after each piece, 89,997 ms in all. That is about three times the
    // limit, yet no single pause reaches it.
    for (const piece of ['a', 'b', 'c']) {
      await new Promise((sent) => response.write(piece, sent))
      // Waits until the client has read all that the server wrote. Without the check for a
      // destroyed socket, a broken connection would keep the loop turning for good.
      while (!socket.destroyed && arrived() < socket.bytesWritten) await setImmediate()
      // One more turn lets the client's handlers run before the clock moves.
      await setImmediate()
      t.mock.timers.tick(timeLimit - 1)
    }
    response.end()
  })
  // Reads the count from the client's own socket in the global agent. It takes the first one,
  // which is enough while one call is under way.
  const arrived = () => Object.values(globalAgent.sockets).flatMap((sockets) => sockets ?? [])[0]?.bytesRead ?? 0
  assert.equal((await request(url, { timeLimit })).body, 'abc')
  await request(url, { timeLimit, saveTo: file })
  assert.equal(readFileSync(file, 'utf8'), 'abc')
  const body = 'x'.repeat(200_000)
  assert.equal((await request(`${url}/sent`, { method: 'POST', timeLimit, body })).body, 'abc')
})

test('a long text has no more time than any other while nobody takes the connection', async (t) => {
  // It hears the call, and never greets back.
  const server = createSocketServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  t.after(() => server.close())
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const body = 'x'.repeat(2_000_000)
  const url = `https://127.0.0.1:${(server.address() as AddressInfo).port}`
  // The call is started but not awaited yet, because it ends only after the clock has been moved
  // below.
  const answer = refuses(request(url, { method: 'POST', timeLimit, body }), /did not answer in time/)
  const [line]: Socket[] = await once(server, 'connection')
  t.mock.timers.tick(timeLimit)
  // The server's close waits for open connections, so this one is ended by hand.
  line?.destroy()
  await answer
})

test('where the certificate is out of date, the computer’s own date is doubted first', async (t) => {
  // The list of trusted certificates holds for the whole process, so it is kept and put back
  // afterwards.
  const trusted = getCACertificates()
  t.after(() => setDefaultCACertificates(trusted))
  for (const [days, words] of [
    [-400, 'has expired'],
    [+400, 'is not yet valid'],
  ] as const) {
    const certificate = await makeCertificate('127.0.0.1', new Date(Date.now() + days * 86_400_000))
    // The certificate itself is trusted, which leaves its date as the one thing wrong. Being 400
    // days off either way puts today outside its period.
    setDefaultCACertificates([certificate.cert])
    const server = createSecureServer(certificate).listen(0, '127.0.0.1')
    await once(server, 'listening')
    t.after(() => server.close())
    const url = `https://127.0.0.1:${(server.address() as AddressInfo).port}`
    const message = `Check this computer's date and time: certificate ${words}`
    await refuses(request(url, { timeLimit }), message)
    await refuses(assertReachable(url, timeLimit), message)
  }
})

test('a refusal that comes while a file is still being sent is heard', async (t) => {
  const url = await serve(t, (_request, response) => response.writeHead(413).end('Too large'))
  // At 20,000,000 bytes the file is still on its way when the 413 arrives. The call must return
  // that answer instead of failing on the broken upload.
  writeFileSync(file, Buffer.alloc(20_000_000))
  assert.equal((await request(url, { method: 'POST', timeLimit, sendFile: file })).body, 'Too large')
})
