/*
 * Tests the SMTP sender and the message writer over real TLS connections on the local machine.
 * `startMailServer` receives whole mails for the tests that look at content. `scriptedServer`
 * answers from a fixed list of replies and then hands the connection to the test, which can stall,
 * hang up or refuse at a chosen point. Time limits are tested with a mocked `setTimeout`, so
 * minutes of silence pass at once. The last test checks sender names and file names without a
 * connection.
 */
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import dns from 'node:dns'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { createServer, setDefaultCACertificates, type TLSSocket } from 'node:tls'
import PostalMime from 'postal-mime'
import { mailBody, sanitizeFilename, senderHeader, writeMessage } from '../../src/services/mail/message.ts'
import { deliver, type RawMessage } from '../../src/services/mail/smtp.ts'
import { refuses } from '../support/business.ts'
import { makeCertificate, testCertificate } from '../support/certificate.ts'
import { temporaryFolder } from '../support/folder.ts'
import { mailbox, startMailServer } from '../support/mailServer.ts'

const own = await testCertificate()
const foreign = await makeCertificate('mail.elsewhere.test')
const byAddress = await makeCertificate('127.0.0.1')
// All three are trusted, so a connection to the wrong host can fail only because of the name in
// the certificate and not because of an unknown issuer.
setDefaultCACertificates([own.cert, foreign.cert, byAddress.cert])

const IDLE_LIMIT = 35_000
const VERDICT_LIMIT = 5 * 60_000
const MB = 1024 * 1024

/**
 * Sender, password and recipient are the same for each test; only the place to connect to and the
 * message vary.
 */
function send(port: number, message: RawMessage, host = 'localhost'): Promise<void> {
  const { senderEmail, appPassword: password } = mailbox
  const config = { host, port, user: senderEmail, password, senderEmail, senderName: '', custodyEmail: senderEmail }
  return deliver(config, 'owner@shop.rw', message)
}

async function* pieces(...texts: string[]): RawMessage {
  yield* texts
}

/**
 * The file is named by its path and read during the sending, so one that does not exist shows up
 * as a failure of `send`. A message can be read through only once, which is why each sending calls
 * this again.
 */
const withFile = (file: string) =>
  writeMessage(
    ['Subject: Backup'],
    mailBody({ text: '', html: '', attachment: { name: 'a.bin', contentType: 'application/zip', content: { file } } }),
  )

/**
 * One reply for each command: EHLO, AUTH LOGIN, user, password, MAIL FROM, RCPT TO and DATA. The
 * first spans three lines and has to be read as one answer; 251 must count as an accepted
 * recipient just like 250.
 */
const upToData = ['250-hello\r\n250-SIZE\r\n250 AUTH LOGIN', '334 a', '334 b', '235 in', '250 ok', '251 on', '354 go']

/** Greets, gives one of the replies to each command, and leaves all that arrives after them to `then`. */
async function scriptedServer(
  t: TestContext,
  replies: readonly string[],
  then: (socket: TLSSocket, text: string) => void,
  certificate = own,
): Promise<{ port: number; commands: string[] }> {
  // Its length is also the state of the conversation: `push` returns the new length, and one less
  // is the index of the reply that is due.
  const commands: string[] = []
  const server = createServer(certificate, (socket) => {
    // The sender cuts the connection in several tests, and without a listener that error would end
    // the process.
    socket.setEncoding('utf8').on('error', () => {})
    socket.write('220 ready\r\n')
    socket.on('data', (text: string) => {
      if (commands.length === replies.length) then(socket, text)
      else socket.write(`${replies[commands.push(text.trim()) - 1]}\r\n`)
    })
  })
  t.after(() => server.close())
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return { port: (server.address() as AddressInfo).port, commands }
}

test('a file of any size arrives byte for byte, and one that is missing leaves no half mail', async (t) => {
  const server = await startMailServer()
  t.after(server.stop)
  const file = join(temporaryFolder(), 'backup')
  // Runs before the file is written. A half mail left by this failure would turn up in the list
  // that the first round of the loop empties.
  await refuses(send(server.port, withFile(file)), /ENOENT/)
  // Nothing, exactly one piece of the writer, and several that end inside a line.
  for (const size of [0, 47_880, 200_003]) {
    const bytes = randomBytes(size)
    writeFileSync(file, bytes)
    await send(server.port, withFile(file))
    const [mail, ...others] = server.mails.splice(0)
    assert.ok(bytes.equals(Buffer.from(mail?.attachments[0]?.content as ArrayBuffer)), `${size} bytes`)
    // A line of base64 holds 76 characters, so 77 in a row without a space is too long, and a line
    // feed left after the split is one without its carriage return.
    assert.deepEqual([others, mail?.raw.split('\r\n').filter((line) => /^\S{77}|\n/.test(line))], [[], []])
  }
})

test('the conversation, with every line ended and every first dot doubled', async (t) => {
  let data = ''
  // Collects the mail until the line with the single dot and then accepts it. The QUIT that
  // follows is not part of the mail.
  const accept = (socket: TLSSocket, text: string) => {
    if (text === 'QUIT\r\n') return
    data += text
    if (data.endsWith('\r\n.\r\n')) socket.write('250 queued\r\n')
  }
  const { port, commands } = await scriptedServer(t, upToData, accept, byAddress)
  // A lone line feed and a lone carriage return both become a full line end, and the unfinished
  // last line gets one. The second piece begins a new line, so its dot is doubled as well: the
  // writer has to remember across pieces where a line starts.
  await send(port, pieces('.first\n\n.\r\n', '.second piece\rno end'), '127.0.0.1')
  assert.deepEqual(commands, [
    'EHLO orvanta.local',
    'AUTH LOGIN',
    btoa(mailbox.senderEmail),
    btoa(mailbox.appPassword),
    'MAIL FROM:<shop@example.com>',
    'RCPT TO:<owner@shop.rw>',
    'DATA',
  ])
  assert.equal(data, '..first\r\n\r\n..\r\n..second piece\r\nno end\r\n.\r\n')
})

test('a send that fails says why, at once', async (t) => {
  // Answers EHLO and closes at the next command.
  const hangsUp = await scriptedServer(t, ['250 hello'], (socket) => socket.end())
  await refuses(send(hangsUp.port, pieces('x')), 'SMTP connection closed before the server answered')

  // The server stops reading and refuses while most of the 24 MB is still unsent. The sender has
  // to notice the reply during its writing, or it would wait for a buffer that never drains.
  const full = await scriptedServer(t, upToData, (socket) => socket.pause().write('552 Message too large\r\n'))
  await refuses(send(full.port, pieces('x'.repeat(24 * MB))), 'SMTP rejected request: 552 Message too large')

  // The certificate is checked before the first command, so neither the user nor the password
  // reaches this server.
  const stranger = await scriptedServer(t, upToData, () => {}, foreign)
  for (const host of ['localhost', '127.0.0.1']) await refuses(send(stranger.port, pieces('x'), host), /does not match/)
  assert.deepEqual(stranger.commands, [])

  // Nothing listens at these two addresses. With several addresses Node collects the failures in
  // one combined error, and the message has to name the first of them instead of being empty.
  const addresses = ['127.0.0.3', '127.0.0.4'].map((address) => ({ address, family: 4 }))
  t.mock.method(dns, 'lookup', (_host: string, _options: object, found: (error: null, all: object) => void) =>
    process.nextTick(found, null, addresses),
  )
  await refuses(send(stranger.port, pieces('x'), 'two.addresses.test'), /^connect E[A-Z]+ 127\.0\.0\.3/)
})

test('a slow line is no dead line, but silence is', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  let read = 0
  // Each piece that arrives moves the clock in proportion to its length, 105 seconds for the whole
  // mail. That is three times the idle limit, so the send succeeds only if progress restarts the
  // timer.
  const slow = await scriptedServer(t, upToData, (socket, text) => {
    read += text.length
    t.mock.timers.tick((text.length / (24 * MB)) * 3 * IDLE_LIMIT)
    if (text.endsWith('.\r\n')) socket.write('250 queued\r\n')
  })
  await send(slow.port, pieces('x'.repeat(24 * MB)))
  assert.ok(read > 24 * MB)

  const fallSilent = (socket: TLSSocket) => {
    socket.pause()
    t.mock.timers.tick(IDLE_LIMIT)
  }
  // Silence is tried twice: while a reply to a command is due and in the middle of the data.
  for (const replies of [['250 hello'], upToData]) {
    const silent = await scriptedServer(t, replies, fallSilent)
    await refuses(send(silent.port, pieces('x'.repeat(24 * MB))), 'SMTP connection timed out')
  }

  // After the final dot a longer limit holds, as a server may examine the mail before it answers.
  // 299,999 ms of waiting is still accepted and 300,000 ms is not.
  const scanFor = (silence: number) =>
    scriptedServer(t, upToData, async (socket, text) => {
      if (!text.endsWith('.\r\n')) return
      // The sender hears in the same turn that its dot is through.
      await setImmediate()
      t.mock.timers.tick(silence)
      socket.write('250 queued\r\n')
    })
  await send((await scanFor(VERDICT_LIMIT - 1)).port, pieces('x'))
  await refuses(send((await scanFor(VERDICT_LIMIT)).port, pieces('x')), 'SMTP connection timed out')
})

test('a mail program finds the one sender behind any name, and no name breaks a header', async () => {
  const names = [
    ['Café Umurage & Sons'],
    ['Shop (Remera'],
    ['Café "Umurage", Remera'],
    ['The 12" Pizza \\ Bar'],
    ['Corner: Bar'],
    ['Salt, Sugar & Co'],
    [' <Bar>\r\nBcc x ', 'Bar   Bcc x'],
    ['<>', 'Orvanta'],
  ] as const
  // A name without a second entry must come back unchanged. Angle brackets and line breaks turn
  // into spaces and the ends are trimmed, which leaves three spaces after `Bar`; a name with
  // nothing left gets the fallback.
  for (const [name, shown = name] of names) {
    const { from } = await PostalMime.parse(`From: ${senderHeader(name, 'shop@example.com')}\r\n\r\n`)
    assert.deepEqual(from, { name: shown, address: 'shop@example.com' })
  }
  assert.equal(senderHeader('Salt & Sons', 'a@b.rw'), 'Salt & Sons <a@b.rw>')
  assert.match(
    senderHeader('Café (Remera)', 'a@b.rw'),
    /^\p{ASCII}+ <a@b\.rw>$/u,
    'strict servers refuse other letters',
  )
  // Each run of unsuitable characters becomes one dash, and the result is cut to 120 characters:
  // nine from the beginning and 111 of the 300 letters.
  assert.equal(sanitizeFilename(`a b/c: -"d"\r\n.${'x'.repeat(300)}`), `a-b-c-d-.${'x'.repeat(111)}`)
})
