import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { setDefaultCACertificates } from 'node:tls'
import { workerData } from 'node:worker_threads'
import { startBackEnd } from '../../src/app/backEnd.ts'
import { resolveActiveWorkspacePath } from '../../src/app/workspaces.ts'
import { setClock } from '../../src/db/clock.ts'
import { getDb } from '../../src/db/connection.ts'
import { all } from '../../src/db/sql.ts'
import { handleRequest } from '../../src/gateway/gateway.ts'
import { runJob } from '../../src/gateway/scheduler.ts'
import { answer as packedAnswer } from '../../src/gateway/wire.ts'
import { installPlatform } from '../../src/platform/platform.ts'
import { protectedStorage } from '../../src/platform/secrets.ts'
import { build } from '../../src/shared/build.ts'
import { outcomeOf } from './outcome.ts'
import type { BackEndOptions, FromBackEnd, ToBackEnd } from './protocol.ts'

const options = workerData as BackEndOptions
const { port, folder, now, recoveryPublicKey, trust, cloudOrigin } = options
const say = (message: FromBackEnd) => port.postMessage(message)

const page = 'file:///orvanta/dist/index.html'
/**
 * These two change while the back end runs: the functions of the platform below read them when
 * called, so a later message takes effect without a restart.
 */
let { chosenFile, protection } = options
let openDialog: PromiseWithResolvers<void> | undefined
// Each folder is a computer of its own: what one has sealed no other can open.
const key = createHash('sha256').update(folder).digest('base64')

// As the maker sets a key of their own before a release.
if (recoveryPublicKey) Object.assign(build, { recoveryPublicKey })
if (cloudOrigin) Object.assign(build, { CORVANET_SERVER: cloudOrigin })
// Holds for this thread alone, for every kind of secure connection.
if (trust) setDefaultCACertificates([trust])
installPlatform({
  version: '2.4.0',
  packaged: false,
  folders: { documents: join(folder, 'Documents'), dataRoot: folder },
  protectedStorage: protectedStorage(() => {
    if (!protection) throw new Error('The system has no keyring')
    return { getPassword: () => key, setPassword() {} }
  }),
  chooseFile: async () => chosenFile,
  async chooseSaveFile(dialog) {
    say({ kind: 'saveDialog', dialog })
    // The chosen file is read only after this wait, so a file message that comes while the dialog
    // is held open still decides the answer.
    await openDialog?.promise
    return chosenFile
  },
  chooseFolder: async () => chosenFile,
  async printToPdf(html) {
    say({ kind: 'printed', html })
    return Buffer.from('%PDF-1.4\n%%EOF\n')
  },
  openFolder: async (path) => say({ kind: 'openedFolder', path }),
  relaunch: () => say({ kind: 'relaunch' }),
  sessionExpired: (token) => say({ kind: 'sessionExpired', token }),
})

async function call({ id, group, method, args, packed, probe }: ToBackEnd & { kind: 'call' }): Promise<void> {
  try {
    const sender = { window: true, mainFrame: true, address: page, pageAddress: page }
    // The arguments are parsed inside this function, so text that isn't JSON fails like a refused
    // call, and a probe gets to see it too.
    const send = () => handleRequest(sender, group, method, JSON.parse(args))
    const value = await (probe ? outcomeOf(send, probe) : send())
    // A packed call answers only the length of the packed form, not the value itself.
    const answer = JSON.stringify(packed ? (await packedAnswer(`{"id":${id}}`, async () => value)).length : value)
    // What the application does right after its answer has happened when the test goes on.
    await setImmediate()
    say({ kind: 'answer', id, answer })
  } catch (error) {
    say({ kind: 'answer', id, error: (error as Error).message })
  }
}

async function job({ id, name }: ToBackEnd & { kind: 'job' }): Promise<void> {
  try {
    await runJob(name)
    say({ kind: 'answer', id })
  } catch (error) {
    say({ kind: 'answer', id, error: (error as Error).message })
  }
}

function sql({ text, args, done }: ToBackEnd & { kind: 'sql' }): void {
  try {
    say({ kind: 'rows', rows: all(getDb(), text, ...(args as string[])).map((row) => ({ ...row })) })
  } catch (error) {
    say({ kind: 'rows', error: (error as Error).message })
  }
  // The rows, or the error, are posted before the flag is set: whoever wakes finds the message
  // already waiting. The flag is set after a failure as well, or the waiting thread would stay
  // blocked.
  const flag = new Int32Array(done)
  Atomics.store(flag, 0, 1)
  Atomics.notify(flag, 0)
}

function keepDialogOpen(staysOpen: boolean): void {
  // Releases a dialog that is still held before a new promise replaces it; otherwise nothing could
  // resolve the old one.
  openDialog?.resolve()
  openDialog = staysOpen ? Promise.withResolvers() : undefined
}

port.on('message', (message: ToBackEnd) => {
  if (message.kind === 'call') void call(message)
  else if (message.kind === 'job') void job(message)
  else if (message.kind === 'sql') sql(message)
  else if (message.kind === 'at') setClock(message.time)
  else if (message.kind === 'saveDialog') keepDialogOpen(message.staysOpen)
  else if (message.kind === 'file') chosenFile = message.path
  else protection = message.available
})

try {
  // The clock is set first, so that start-up itself already runs at the test's time.
  setClock(now)
  startBackEnd(resolveActiveWorkspacePath(), { address: page, byOrigin: false })
  say({ kind: 'ready' })
} catch (error) {
  say({ kind: 'failed', message: (error as Error).message })
}
