import { after } from 'node:test'
import { MessageChannel, type MessagePort, receiveMessageOnPort, Worker } from 'node:worker_threads'
import { temporaryFolder } from './folder.ts'
import type { BackEndOptions, FromBackEnd, Outcome, Probe, SaveDialog, ToBackEnd } from './protocol.ts'

/** The answers that a person or the system would give, and what the application asked of them. */
interface TestPlatform {
  /** The file that every following open or save dialog answers; nothing means cancelled. */
  chooseFile(path?: string): void
  /** Starts an export, does something else while its save dialog is open, and answers as the export does. */
  whileSaving<Answer>(start: () => Promise<Answer>, meanwhile: () => unknown): Promise<Answer>
  /** What each save dialog proposed. */
  readonly saveDialogs: SaveDialog[]
  /** Whether the system can keep secrets. */
  protectSecrets(available: boolean): void
  /** The HTML of each printed document. */
  readonly printed: string[]
  readonly openedFolders: string[]
  /** Tokens of sessions that the page was told have ended. */
  readonly expiredSessions: string[]
  /** How often the application relaunched itself. */
  readonly relaunches: number
}

export interface TestApp {
  /** The install data root. */
  readonly folder: string
  /** The page's way: calling form, sender check, plain data, same failures. */
  // biome-ignore lint/suspicious/noExplicitAny: a test reads the answer as it needs it
  call(group: string, method: string, ...args: unknown[]): Promise<any>
  /** For timing a long answer: it is packed as for the window, and only its length comes back. */
  callPacked(group: string, method: string, ...args: unknown[]): Promise<unknown>
  /** Tells what became of a call, in place of its answer. */
  probe(probe: Probe, group: string, method: string, ...args: unknown[]): Promise<Outcome>
  /** Runs on the application's own connection. */
  // biome-ignore lint/suspicious/noExplicitAny: the same
  sql(text: string, ...args: unknown[]): any[]
  /** Runs one check of a background job and answers when it has ended. No timer runs in a test. */
  runJob(name: string): Promise<void>
  /** Stops the application's clock at a time. */
  at(time: Date): void
  /** Everything in memory is gone, without a word to the application; the folder stays. */
  restart(): Promise<void>
  stop(): Promise<void>
  readonly platform: TestPlatform
}

interface Running {
  readonly worker: Worker
  readonly port: MessagePort
}

const started: (() => Promise<void>)[] = []
// Windows deletes no folder whose database is open. The bench is no test, and stops what it starts.
if (process.env.NODE_TEST_CONTEXT) after(() => Promise.all(started.map((end) => end())))

/**
 * Starts the real back end without a window, in a thread of its own: several can run side by side, and a restart loses
 * exactly what a killed process would lose.
 */
export async function startApp(
  options: {
    folder?: string
    now?: Date
    recoveryPublicKey?: string
    /** A test server's certificate, as PEM text. */
    trust?: string
    /** Stands for the maker's cloud, at which a new desktop joins. */
    cloudOrigin?: string
  } = {},
): Promise<TestApp> {
  const folder = options.folder ?? temporaryFolder()
  let clock = options.now
  let chosenFile: string | undefined
  let protection = true
  let running: Running
  let relaunches = 0
  let relaunchDue = false
  let lastCall = 0
  const printed: string[] = []
  const saveDialogs: SaveDialog[] = []
  const openedFolders: string[] = []
  const expiredSessions: string[] = []
  const waiting = new Map<number, { resolve(answer: unknown): void; reject(error: Error): void }>()

  function hear(message: FromBackEnd): void {
    if (message.kind === 'answer') {
      const request = waiting.get(message.id)
      waiting.delete(message.id)
      if (message.error === undefined) request?.resolve(message.answer && JSON.parse(message.answer))
      else request?.reject(new Error(message.error))
      if (waiting.size === 0) running.port.unref()
    } else if (message.kind === 'printed') printed.push(message.html)
    else if (message.kind === 'saveDialog') saveDialogs.push(message.dialog)
    else if (message.kind === 'openedFolder') openedFolders.push(message.path)
    else if (message.kind === 'sessionExpired') expiredSessions.push(message.token)
    else if (message.kind === 'relaunch') {
      relaunches++
      relaunchDue = true
    }
  }

  async function start(): Promise<void> {
    const { port1: port, port2 } = new MessageChannel()
    const { recoveryPublicKey, trust, cloudOrigin } = options
    const workerData: BackEndOptions = {
      port: port2,
      folder,
      now: clock,
      chosenFile,
      protection,
      recoveryPublicKey,
      trust,
      cloudOrigin,
    }
    const worker = new Worker(new URL('./backEnd.ts', import.meta.url), { workerData, transferList: [port2] })
    running = { worker, port }
    try {
      await new Promise<void>((ready, failed) => {
        worker.on('error', (error) => {
          failed(error)
          giveUp(error as Error)
        })
        port.on('message', (message: FromBackEnd) => {
          if (message.kind === 'ready') ready()
          else if (message.kind === 'failed') failed(new Error(message.message))
          else hear(message)
        })
      })
      // A test that failed before its stop() must not keep the run from ending.
      worker.unref()
      port.unref()
    } catch (error) {
      await end()
      throw error
    }
  }

  function giveUp(error: Error): void {
    for (const { reject } of waiting.values()) reject(error)
    waiting.clear()
  }

  async function end(): Promise<void> {
    running.port.close()
    await running.worker.terminate()
    giveUp(new Error('The application stopped'))
  }

  async function restart(): Promise<void> {
    relaunchDue = false
    await end()
    await start()
  }

  const tell = (message: ToBackEnd) => running.port.postMessage(message)

  /** As the bridge writes it: a figure that is none must not arrive as nothing, which would count as 0. */
  const plain = (args: unknown[]) =>
    JSON.stringify(args, (_key, value) =>
      typeof value === 'number' && !Number.isFinite(value) ? String(value) : value,
    )

  function ask(message: (id: number) => ToBackEnd): Promise<unknown> {
    const id = ++lastCall
    return new Promise((resolve, reject) => {
      waiting.set(id, { resolve, reject })
      running.port.ref()
      tell(message(id))
    })
  }

  await start()
  started.push(end)
  return {
    folder,
    async call(group, method, ...args) {
      if (relaunchDue) await restart()
      const answer = await ask((id) => ({ kind: 'call', id, group, method, args: plain(args) }))
      // The answer comes first. Whatever the test looks at next is in the business that the new process opened; where
      // that one can't start, the next call tells.
      if (relaunchDue) await restart().catch(() => (relaunchDue = true))
      return answer
    },
    callPacked: (group, method, ...args) =>
      ask((id) => ({ kind: 'call', id, group, method, args: plain(args), packed: true })),
    probe: (probe, group, method, ...args) =>
      ask((id) => ({ kind: 'call', id, group, method, args: plain(args), probe })) as Promise<Outcome>,
    sql(text, ...args) {
      const done = new SharedArrayBuffer(4)
      tell({ kind: 'sql', text, args, done })
      Atomics.wait(new Int32Array(done), 0, 0)
      for (;;) {
        const received = receiveMessageOnPort(running.port)?.message as FromBackEnd | undefined
        if (!received) throw new Error('The back end gave no rows')
        if (received.kind !== 'rows') hear(received)
        else if (received.error !== undefined) throw new Error(received.error)
        else return received.rows ?? []
      }
    },
    async runJob(name) {
      await ask((id) => ({ kind: 'job', id, name }))
    },
    at(time) {
      clock = time
      tell({ kind: 'at', time })
    },
    restart,
    stop: end,
    platform: {
      chooseFile(path) {
        chosenFile = path
        tell({ kind: 'file', path })
      },
      async whileSaving(start, meanwhile) {
        tell({ kind: 'saveDialog', staysOpen: true })
        const saving = start()
        try {
          await meanwhile()
        } finally {
          tell({ kind: 'saveDialog', staysOpen: false })
        }
        return saving
      },
      saveDialogs,
      protectSecrets(available) {
        protection = available
        tell({ kind: 'protection', available })
      },
      printed,
      openedFolders,
      expiredSessions,
      get relaunches() {
        return relaunches
      },
    },
  }
}
