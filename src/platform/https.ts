import { once } from 'node:events'
import { createReadStream, createWriteStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import http, { type ClientRequest, type IncomingHttpHeaders, type IncomingMessage } from 'node:http'
import https from 'node:https'
import net from 'node:net'
import { text } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import tls from 'node:tls'
import { messageOf } from '../shared/messageOf.ts'
import { saysWrongClock } from '../shared/unreachable.ts'

export interface HttpCall {
  /** GET when none is given. */
  readonly method?: string
  readonly headers?: Readonly<Record<string, string>>
  readonly body?: string
  /** A file whose bytes are the body. */
  readonly sendFile?: string
  /** A file that takes the body of a successful answer. Removing it is left to the caller, after a failure too. */
  readonly saveTo?: string
  /** The call is abandoned once no byte has moved for so many milliseconds. It takes as long as the line needs. */
  readonly timeLimit: number
}

export interface HttpAnswer {
  readonly status: number
  readonly ok: boolean
  readonly headers: IncomingHttpHeaders
  /** Empty where it went into a file. */
  readonly body: string
}

const TOO_LATE = 'The server did not answer in time'

/** The slowest line for which an upload is given time. */
const BYTES_PER_MILLISECOND = 4

const redirects: ReadonlySet<number> = new Set([301, 302, 303, 307, 308])

/** Of a host's several addresses each has its turn. On a slow line a connection takes longer than Node would wait. */
net.setDefaultAutoSelectFamilyAttemptTimeout(3000)

/** For a host with several addresses the system's error has no words of its own, only a list of errors. */
export function networkError(failure: unknown): unknown {
  const error = failure instanceof AggregateError ? (failure.errors[0] ?? failure) : failure
  const message = messageOf(error)
  if (!saysWrongClock(message)) return error
  return new Error(`Check this computer's date and time: ${message}`, { cause: error })
}

/** Hands the pieces on and tells of each. */
const watched = (moved: () => void) =>
  async function* (pieces: AsyncIterable<Buffer>) {
    for await (const piece of pieces) {
      moved()
      yield piece
    }
  }

function send(outgoing: ClientRequest, { body, sendFile }: HttpCall, moved: () => void): Promise<unknown> {
  if (!sendFile) return Promise.resolve(outgoing.end(body))
  // Whatever goes wrong here also ends the request, and is told there.
  return pipeline(createReadStream(sendFile), watched(moved), outgoing).catch((error) => outgoing.destroy(error))
}

async function receive(incoming: IncomingMessage, { saveTo }: HttpCall, moved: () => void): Promise<HttpAnswer> {
  const status = incoming.statusCode ?? 0
  // The next address would get the token too.
  if (redirects.has(status)) throw new Error('The server answered with a redirect, which is not followed')
  const answer = { status, ok: status >= 200 && status < 300, headers: incoming.headers }
  if (!saveTo || !answer.ok) return { ...answer, body: await text(watched(moved)(incoming)) }
  await pipeline(incoming, watched(moved), createWriteStream(saveTo, { mode: 0o600 }))
  return { ...answer, body: '' }
}

/**
 * One request, answered whatever its status. It fails where the answer is a redirect, is cut off or is late. Whether an
 * address may be plain http is the caller's rule.
 */
export async function request(address: string, call: HttpCall): Promise<HttpAnswer> {
  const url = new URL(address)
  const length = call.sendFile ? { 'content-length': (await stat(call.sendFile)).size } : {}
  const client = url.protocol === 'http:' ? http : https
  const outgoing = client.request(url, { method: call.method, headers: { ...call.headers, ...length } })
  let late = false
  let timer: NodeJS.Timeout | undefined
  function waitFor(milliseconds: number): void {
    clearTimeout(timer)
    timer = setTimeout(() => {
      late = true
      outgoing.destroy()
    }, milliseconds)
  }
  const moved = () => waitFor(call.timeLimit)
  waitFor(call.timeLimit)
  // The system takes a text at once, and how it gets on can't be seen. Its time counts once there is a line to send it on.
  const sending = () => waitFor(call.timeLimit + Buffer.byteLength(call.body ?? '') / BYTES_PER_MILLISECOND)
  outgoing.on('socket', (socket) => {
    if (outgoing.reusedSocket) sending()
    else socket.once(client === https ? 'secureConnect' : 'connect', sending)
  })
  let incoming: IncomingMessage | undefined
  const answered = new Promise<IncomingMessage>((resolve, reject) =>
    outgoing.on('response', resolve).on('error', reject),
  )
  const sent = send(outgoing, call, moved)
  try {
    incoming = await answered
    moved()
    return await receive(incoming, call, moved)
  } catch (error) {
    if (late) throw new Error(TOO_LATE)
    const cutOff = incoming && (error as NodeJS.ErrnoException).code === 'ECONNRESET'
    throw cutOff ? new Error('The connection was lost before the whole answer had arrived') : networkError(error)
  } finally {
    // A refusal may come long before a file is through. A connection that has done its work serves the next call.
    if (!incoming?.complete || !outgoing.writableFinished) outgoing.destroy()
    await sent
    clearTimeout(timer)
  }
}

/** Connects and hangs up without a request: fails as a request would, before anything costly is prepared for it. */
export async function assertReachable(address: string, timeLimit: number): Promise<void> {
  const url = new URL(address)
  const host = url.hostname.replace(/^\[|\]$/g, '')
  const secure = url.protocol !== 'http:'
  const port = Number(url.port) || (secure ? 443 : 80)
  const socket = secure
    ? tls.connect({ host, port, servername: net.isIP(host) ? undefined : host })
    : net.connect({ host, port })
  const timer = setTimeout(() => socket.destroy(new Error(TOO_LATE)), timeLimit)
  try {
    await once(socket, secure ? 'secureConnect' : 'connect')
  } catch (error) {
    throw networkError(error)
  } finally {
    clearTimeout(timer)
    socket.destroy()
  }
}
