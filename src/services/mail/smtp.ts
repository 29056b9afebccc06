/** Every mail leaves through here: one message to one recipient on a connection of its own, encrypted from the start. */
import { randomUUID } from 'node:crypto'
import { isIP } from 'node:net'
import { connect, type TLSSocket } from 'node:tls'
import { now } from '../../db/clock.ts'
import type { Db } from '../../db/sql.ts'
import { asText } from '../../gateway/input.ts'
import { networkError } from '../../platform/https.ts'
import { build } from '../../shared/build.ts'
import { mailCredentials, reportSettings } from './record.ts'

export interface SmtpConfig {
  readonly host: string
  readonly port: number
  readonly user: string
  readonly password: string
  readonly senderEmail: string
  readonly senderName: string
  readonly custodyEmail: string
}

/** The server is out of reach, or refuses the sign-in: any other mail would fail alike. */
export class MailboxError extends Error {}

export interface SmtpSendResult {
  readonly id: string
}

/** The text of a message in pieces of whole lines, made while it is sent. It can be sent once. */
export type RawMessage = AsyncIterable<string>

export const DEFAULT_PORT = 465
export const DEFAULT_SENDER_NAME = 'Orvanta'
const IDLE_LIMIT = 35_000
/**
 * After the last dot, a thin line still carries what the system has taken, and many servers scan the mail before they
 * answer. Any longer, and another window would take the send for broken off.
 */
const VERDICT_LIMIT = 5 * 60_000
/** Only a finished write shows that the line is alive, and a slow line must finish one within the idle limit. */
const LARGEST_WRITE = 64 * 1024

export function validEmail(value: string): boolean {
  return /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(value)
}

/** An address as it is stored and compared. */
export function plainEmail(value: unknown): string {
  return asText(value).trim().toLowerCase()
}

/** Nothing while no mailbox is provisioned. Asks the system's keyring, so it has no place in the path of a sale. */
export function provisionedMailbox(db: Db): SmtpConfig | undefined {
  const row = reportSettings(db)
  if (!row.sender_email || !row.custody_email) return undefined
  const { smtpUser, smtpAppPassword } = mailCredentials.read()
  if (!smtpUser || !smtpAppPassword) return undefined
  return {
    host: row.smtp_host || build.mailHost,
    port: row.smtp_port || DEFAULT_PORT,
    user: smtpUser,
    password: smtpAppPassword,
    senderEmail: row.sender_email,
    senderName: row.sender_name || DEFAULT_SENDER_NAME,
    custodyEmail: row.custody_email,
  }
}

export function smtpConfig(db: Db): SmtpConfig {
  const config = provisionedMailbox(db)
  if (!config) throw new Error('Orvanta online delivery is not provisioned')
  return config
}

/**
 * Answers once the server has accepted the message. Nothing is stored or tried again here: that is the caller's. Two
 * sends with the same key are the same mail, which many mail programs show once.
 */
export async function smtpSendEnvelope(
  db: Db,
  to: string,
  message: RawMessage,
  key: string = randomUUID(),
): Promise<SmtpSendResult> {
  if (!validEmail(to)) throw new Error('Invalid email recipient')
  const config = smtpConfig(db)
  await deliver(config, to, stamped(message, `<${key}@${config.senderEmail.split('@')[1]}>`))
  return { id: `smtp-${now().getTime()}` }
}

/** Not every server adds these two headers, and a mail without them looks like spam. */
async function* stamped(message: RawMessage, id: string): RawMessage {
  yield `Date: ${now().toUTCString().replace('GMT', '+0000')}\r\nMessage-ID: ${id}\r\n`
  yield* message
}

/** Connects and hangs up: fails as a send would, before anything costly is prepared for it. */
export function assertMailServerReachable(db: Db): Promise<void> {
  return converse(smtpConfig(db), async () => {})
}

export async function deliver(config: SmtpConfig, to: string, message: RawMessage): Promise<void> {
  const base64 = (text: string) => Buffer.from(text).toString('base64')
  let signedIn = false
  try {
    await converse(config, async (server) => {
      const say = (command: string, ...accepted: number[]) =>
        Promise.all([server.expect(...accepted), server.write(`${command}\r\n`)])
      await say(`EHLO ${build.mailClientName}`, 250)
      await say('AUTH LOGIN', 334)
      await say(base64(config.user), 334)
      await say(base64(config.password), 235)
      signedIn = true
      await say(`MAIL FROM:<${config.senderEmail}>`, 250)
      await say(`RCPT TO:<${to}>`, 250, 251)
      await say('DATA', 354)
      // Listens while it writes: a server may refuse a message that is too large before its end.
      await Promise.all([server.expect(250), writeData(server, message)])
    })
  } catch (error) {
    throw signedIn ? error : new MailboxError((error as Error).message, { cause: error })
  }
}

async function converse(config: SmtpConfig, talk: (server: Connection) => Promise<void>): Promise<void> {
  const server = openConnection(config)
  try {
    await server.expect(220)
    await talk(server)
    server.quit()
  } catch (error) {
    server.abandon()
    throw networkError(error)
  }
}

/** The closing dot comes only after the last piece, so the server drops a message that could not be made to its end. */
async function writeData(server: Connection, message: RawMessage): Promise<void> {
  for await (const piece of message) {
    const lines = piece.replace(/(\r\n|\r|\n)$/, '').split(/\r\n|\r|\n/)
    const bytes = Buffer.from(lines.map((line) => `${line.startsWith('.') ? '.' : ''}${line}\r\n`).join(''))
    for (let at = 0; at < bytes.length; at += LARGEST_WRITE) await server.write(bytes.subarray(at, at + LARGEST_WRITE))
  }
  await server.write('.\r\n', VERDICT_LIMIT)
}

interface Connection {
  /** Waits for the next reply, and refuses any other code with the server's own words. */
  expect(...accepted: number[]): Promise<void>
  /** After it, the line may be silent for so many milliseconds. */
  write(data: string | Buffer, silence?: number): Promise<void>
  quit(): void
  abandon(): void
}

function openConnection({ host, port }: SmtpConfig): Connection {
  // An address can't be announced as a server name. The certificate must match it all the same.
  const socket = connect({ host, port, servername: isIP(host) ? undefined : host, rejectUnauthorized: true })
  let idle: NodeJS.Timeout | undefined
  function alive(silence = IDLE_LIMIT): void {
    clearTimeout(idle)
    if (socket.destroyed) return
    // What waits for an answer is the connection. Alone, the timer would hold up the program's end.
    idle = setTimeout(() => socket.destroy(new Error('SMTP connection timed out')), silence).unref()
  }
  // A failure reaches whoever waits for a reply; one after the last reply changes nothing.
  socket.on('error', () => {}).on('close', () => clearTimeout(idle))
  socket.on('secureConnect', () => alive())
  alive()
  const replies = lastLines(socket, alive)
  return {
    async expect(...accepted) {
      const { value: line } = await replies.next()
      if (!line) throw new Error('SMTP connection closed before the server answered')
      if (!accepted.includes(Number(line.slice(0, 3)))) throw new Error(`SMTP rejected request: ${line}`)
    },
    async write(data, silence) {
      const error = await new Promise((through) => socket.write(data, through))
      // A write that was cut off only says so; the connection knows why.
      if (error) throw socket.errored ?? error
      alive(silence)
    },
    quit: () => socket.end('QUIT\r\n', () => socket.destroy()),
    abandon: () => socket.destroy(),
  }
}

/** The last line of each reply. The lines before it have a hyphen after their code, and say nothing that we need. */
async function* lastLines(socket: TLSSocket, heard: () => void): AsyncGenerator<string, undefined> {
  let unfinished = ''
  for await (const text of socket.setEncoding('utf8')) {
    heard()
    const lines = (unfinished + text).split(/\r?\n/)
    unfinished = lines.pop() ?? ''
    yield* lines.filter((line) => /^\d{3}( |$)/.test(line))
  }
}
