import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { messageOf } from '../shared/messageOf.ts'
import { findBrowser } from './browsers.ts'
import { hasDisplay } from './display.ts'
import { freshProfile, prepareProfile, removeProfile } from './profiles.ts'

// biome-ignore lint/suspicious/noExplicitAny: the engine's own protocol; each caller reads the few fields it asked for
export type Fields = Record<string, any>

/** The engine could not start, or has gone without our asking. */
export class EngineEnded extends Error {}

/** Stands in a message for the text that goes out as it is. */
export const PLAIN_TEXT = '…'

/** What is done when the engine tells of something, by the name of the event. */
type Listeners = Readonly<Record<string, (params: Fields) => void>>

/**
 * A running web engine, spoken to over a pipe: no port is open, and the engine ends with this process. What names a
 * session concerns that page alone, all else the engine as a whole.
 */
export interface Engine {
  readonly process: number
  /**
   * The plain text takes the place of `PLAIN_TEXT` in the params. It must be ASCII that JSON doesn't escape: written as
   * JSON, 10 MB would hold the till.
   */
  send(method: string, params?: Fields, session?: string, plain?: string): Promise<Fields>
  /** The same where a failure only means that the page or the engine has gone meanwhile. */
  tell(method: string, params?: Fields, session?: string, plain?: string): Promise<void>
  /** Lasts until the page has gone. */
  listen(listeners: Listeners, session?: string): void
  /** Waits until the engine has gone, with the data that were for it alone. */
  close(): Promise<void>
  /** Answers why later requests fail. */
  readonly ended: Promise<Error>
  /** It was killed or broke down: neither we nor the person ended it. */
  readonly crashed: boolean
}

/** What a browser does of its own accord and an application's window must not. */
const quiet = [
  '--no-first-run',
  '--no-default-browser-check',
  '--no-service-autorun',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-search-engine-choice-screen',
  '--disable-sync',
  // Of two such lists only the last counts. Edge would sign a new profile in to the Windows account. Windows takes the
  // window for covered while the screen is off or locked, and might leave it white or frozen afterwards.
  '--disable-features=Translate,MediaRouter,OptimizationHints,msForceBrowserSignIn,msImplicitSignin,CalculateNativeWinOcclusion',
  // Without it a bar warns the cashier of "an unsupported command-line flag" at every start.
  '--test-type',
  // A till keeps working while another window covers it.
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  // After a power cut the window opens without a question.
  '--hide-crash-restore-bubble',
  '--noerrdialogs',
  // The engine keeps no secrets of ours: it must not ask for the system's keyring.
  '--password-store=basic',
  '--use-mock-keychain',
  // On Windows the engine may start itself again, as it does for an administrator, and would lose the pipe.
  '--edge-skip-compat-layer-relaunch',
  '--do-not-de-elevate',
]

/**
 * As root the engine refuses to start its sandbox. Many containers forbid one to everybody; nobody sits at them, and the
 * engine shows nothing but our own pages.
 */
function canSandbox(): boolean {
  if (process.getuid?.() === 0) return false
  return process.platform !== 'linux' || hasDisplay() || spawnSync('unshare', ['--user', 'true']).status === 0
}

export function engineArguments(options: { profile: string; headless: boolean; sandbox: boolean }): string[] {
  return [
    ...quiet,
    `--user-data-dir=${options.profile}`,
    '--remote-debugging-pipe',
    ...(options.headless ? ['--headless', '--mute-audio', '--disable-dev-shm-usage'] : []),
    ...(options.sandbox ? [] : ['--no-sandbox']),
  ]
}

const running = new Set<Engine>()

/** An engine that does not listen to its pipe would outlive this process. */
export async function closeEngines(): Promise<void> {
  await Promise.all([...running].map((engine) => engine.close()))
}

/** How often engines of this run have broken down: the window's or those that print. */
let breakdowns = 0

/**
 * Without a profile the engine has fresh data, which go with it. A bad update, damaged data or a graphics driver breaks
 * every start alike: after two breakdowns the next browser is taken where there are several, with fresh data and without
 * the graphics card.
 */
export function startEngine(options: { profile?: string; headless: boolean; args?: readonly string[] }): Engine {
  const before = breakdowns
  const spare = Math.max(0, before - 1)
  const browser = findBrowser(spare)
  if (!browser) throw new Error('No browser found: install Microsoft Edge, Google Chrome or Chromium')
  const kept = spare ? undefined : options.profile
  const profile = kept ?? freshProfile()
  const args = engineArguments({ profile, headless: options.headless, sandbox: canSandbox() })
  if (spare) args.push('--disable-gpu')
  let child: ChildProcess
  try {
    prepareProfile(profile)
    // Never `windowsHide`: it would hide the window itself.
    child = spawn(browser, [...args, ...(options.args ?? [])], { stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'] })
  } catch (error) {
    breakdowns++
    throw new EngineEnded(messageOf(error))
  }
  const engine = speak(child, async (reason) => {
    // Each breakdown leads to the next choice of browser. Where the window's engine and the one that prints break down
    // together, one counts, or that choice would be passed over.
    if (reason instanceof EngineEnded && breakdowns === before) breakdowns++
    if (!kept) await removeProfile(profile)
    running.delete(engine)
  })
  running.add(engine)
  return engine
}

const ATTEMPTS = 4
/** A browser that was updated while it ran finishes that at its next start: it starts itself anew, without our pipe. */
const RETRY_PAUSE = 2000

/** Does the work with an engine, and anew with another one where that breaks down. */
export async function despiteBreakdowns<T>(work: () => Promise<T>): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await work()
    } catch (error) {
      if (!(error instanceof EngineEnded)) throw error
      console.error('Quillmart browser broke down:', error.cause ?? '', error.message)
      if (attempt === ATTEMPTS)
        throw new Error(
          `This computer’s browser breaks down each time${error.message && ` (${error.message})`}. Everything that was ` +
            'saved is safe. Restart the computer, and start Orvanta again. If that doesn’t help, install the newest Google ' +
            'Chrome: Orvanta then uses it by itself.',
        )
    }
    await new Promise((resolve) => setTimeout(resolve, RETRY_PAUSE))
  }
}

/** An engine that hangs while it ends would keep the application running unseen, with the window's data locked. */
const PATIENCE = 10_000

/** Calls `tidy` once the engine has ended, with the error that every later request gets. */
function speak(child: ChildProcess, tidy: (reason: Error) => Promise<void>): Engine {
  const [, , , input, output] = child.stdio as unknown as [null, null, Readable, Writable, Readable]
  const waiting = new Map<number, { resolve(result: Fields): void; reject(error: Error): void }>()
  const heard = new Map<string | undefined, Listeners>()
  let last = 0
  let complaint = ''
  let over: Error | undefined
  let closing = false

  const ended = new Promise<Error>((resolve) => {
    const end = (reason: string, cause?: unknown) => {
      over = closing ? new Error('The window’s browser has ended') : new EngineEnded(reason, { cause })
      for (const { reject } of waiting.values()) reject(over)
      waiting.clear()
      resolve(over)
    }
    child.once('error', (error) => end(error.message))
    child.once('close', (code, signal) => end(complaint, code ?? signal))
  })
  const tidied = ended.then(tidy).catch(() => {})
  // Such a line explains a refused start; everything else that an engine writes there is of no use.
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    complaint ||= text.match(/^.*(?:FATAL|sandbox|X server|error while loading).*$/im)?.[0].trim() ?? ''
  })
  input.on('error', () => {})

  let parts: Buffer[] = []
  output.on('data', (chunk: Buffer) => {
    let from = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, from)) {
      parts.push(chunk.subarray(from, end))
      receive(JSON.parse(Buffer.concat(parts).toString('utf8')))
      parts = []
      from = end + 1
    }
    if (from < chunk.length) parts.push(chunk.subarray(from))
  })

  function receive({ id, result, error, method, params, sessionId }: Fields): void {
    if (id === undefined) {
      heard.get(sessionId)?.[method]?.(params)
      if (method === 'Target.detachedFromTarget') heard.delete(params.sessionId)
      return
    }
    const request = waiting.get(id)
    waiting.delete(id)
    if (error) request?.reject(new Error(error.message))
    else request?.resolve(result)
  }

  function send(method: string, params: Fields = {}, sessionId?: string, plain?: string): Promise<Fields> {
    return new Promise((resolve, reject) => {
      if (over) return reject(over)
      const id = ++last
      waiting.set(id, { resolve, reject })
      const message = `${JSON.stringify({ id, method, params, sessionId })}\0`
      if (plain === undefined) return void input.write(message)
      const [start, end] = message.split(PLAIN_TEXT)
      input.write(start)
      input.write(plain, 'latin1')
      input.write(end)
    })
  }

  const tell = (method: string, params?: Fields, session?: string, plain?: string) =>
    send(method, params, session, plain).then(
      () => {},
      () => {},
    )

  return {
    process: child.pid ?? 0,
    send,
    tell,
    listen: (listeners, session) => void heard.set(session, listeners),
    async close() {
      closing ||= child.exitCode === null && child.signalCode === null
      const late = setTimeout(() => child.kill('SIGKILL'), PATIENCE)
      await tell('Browser.close')
      await ended
      clearTimeout(late)
      await tidied
    },
    ended,
    get crashed() {
      return over !== undefined && !closing && child.exitCode !== 0
    },
  }
}
