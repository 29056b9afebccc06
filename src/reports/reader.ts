/**
 * No index makes a year's rows few, and one thread serves the till. So the long readings run in threads of their own.
 */
import { Worker } from 'node:worker_threads'
import { now } from '../db/clock.ts'
import { withSecondConnection } from '../db/copy.ts'
import { getDatabasePath } from '../db/open.ts'
import type { Db } from '../db/sql.ts'
import { ReadyJson } from '../gateway/wire.ts'
import type { Order, Outcome, Readings } from './readerThread.ts'

export type ReadingName = keyof Readings
export type ReadingInput<Name extends ReadingName> =
  Parameters<Readings[Name]> extends [Db, ...infer Input] ? Input : never
type ReadingAnswer<Name extends ReadingName> = ReturnType<Readings[Name]>

const TOO_LARGE = 'This period holds too many records for one report. Choose a shorter one.'

/** In bytes. After a longer answer, a thread would keep some hundred megabytes for good. */
const LONG_ANSWER = 10_000_000

/** A thread, started at need, and the readings that it takes one after another. */
interface Lane {
  thread: Worker | undefined
  last: Promise<unknown>
}

const commonLane: Lane = { thread: undefined, last: Promise.resolve() }

/** These have a thread each: nobody waits behind a year's report, and the pulse runs beside the dashboard's figures. */
const ownLanes: Partial<Record<ReadingName, Lane>> = {
  periodReport: { ...commonLane },
  businessPulseNow: { ...commonLane },
}

/** Answers as JSON: a long report as objects would hold this thread while they are rebuilt and written out again. */
export function read<Name extends ReadingName>(
  name: Name,
  ...input: ReadingInput<Name>
): Promise<ReadyJson<ReadingAnswer<Name>>> {
  const lane = ownLanes[name] ?? commonLane
  const reading = lane.last.then(() =>
    withSecondConnection(() => ask(lane, { name, input, file: getDatabasePath(), time: now() })),
  )
  // Not the reading itself, which would keep its answer in memory until the next one.
  lane.last = reading.then(
    () => {},
    () => {},
  )
  return reading.then((bytes) => new ReadyJson(bytes))
}

function startThread(lane: Lane): Worker {
  const started = new Worker(new URL('./readerThread.ts', import.meta.url))
  // Whoever waits is told below. The next reading gets a new thread.
  return started.on('error', () => {}).on('exit', () => (lane.thread = undefined))
}

async function ask(lane: Lane, order: Order): Promise<Uint8Array> {
  lane.thread ??= startThread(lane)
  const reader = lane.thread
  const { promise, resolve } = Promise.withResolvers<Outcome>()
  let failure: Outcome = { error: new Error('The report could not be read. Try again.') }
  const failed = (error: NodeJS.ErrnoException) => {
    failure = error.code === 'ERR_WORKER_OUT_OF_MEMORY' ? { tooLarge: true } : { error }
  }
  // Only a thread that has ended has let go of the file.
  const ended = () => resolve(failure)
  reader.on('message', resolve).on('error', failed).on('exit', ended).postMessage(order)
  reader.ref()
  const outcome = await promise
  reader.off('message', resolve).off('error', failed).off('exit', ended).unref()
  // Until it has ended, the next order waits: it gets a new one.
  if ('bytes' in outcome && outcome.bytes.length > LONG_ANSWER) await reader.terminate()
  if ('bytes' in outcome) return outcome.bytes
  throw 'error' in outcome ? Object.assign(outcome.error, outcome.facts) : new Error(TOO_LARGE)
}
