/** The thread that reader.ts starts. Other files take only types from here. */
import { DatabaseSync } from 'node:sqlite'
import { parentPort } from 'node:worker_threads'
import { copyLog, LONG_READING } from '../db/checkpoints.ts'
import { setClock } from '../db/clock.ts'
import { registerSqlFunctions } from '../db/functions.ts'
import type { Db } from '../db/sql.ts'
import { financeSummary } from '../finance/summary.ts'
import { writeReady } from '../gateway/wire.ts'
import { salesPage } from '../sales/history/list.ts'
import { ordersPage } from '../sales/orders/list.ts'
import { auditPage } from './auditList.ts'
import { dashboardData } from './dashboard.ts'
import { reportData } from './data/record.ts'
import { periodReport } from './period/report.ts'
import { businessPulseNow } from './pulse.ts'

/** Plain functions that only read, and need nothing but the connection and the clock. */
const readings = {
  auditPage,
  businessPulseNow,
  dashboardData,
  financeSummary,
  ordersPage,
  periodReport,
  reportData,
  salesPage,
}

export type Readings = typeof readings

export interface Order {
  readonly name: keyof Readings
  readonly input: readonly unknown[]
  readonly file: string
  readonly time: Date
}

export type Outcome =
  | { readonly bytes: Uint8Array<ArrayBuffer> }
  | { readonly error: Error; readonly facts?: object }
  | { readonly tooLarge: true }

/** The file is opened for each reading: even an idle connection would make a restore fail. */
function take({ name, input, file, time }: Order): unknown {
  setClock(time)
  using db = new DatabaseSync(file, { timeout: 5000 })
  registerSqlFunctions(db)
  // Whatever is sold meanwhile, all figures describe one moment.
  db.exec('PRAGMA query_only = ON; PRAGMA cache_size = -32768; BEGIN')
  const start = performance.now()
  const answer = (readings[name] as (db: Db, ...input: unknown[]) => unknown)(db, ...input)
  if (performance.now() - start > LONG_READING) copyLog(db)
  return answer
}

function outcomeOf(order: Order): Outcome {
  try {
    return { bytes: writeReady(take(order)) }
  } catch (error) {
    const failure = error as Error
    // The page's engine could hold no longer text either.
    if (failure.message === 'Invalid string length') return { tooLarge: true }
    // Of an error, only message and stack travel by themselves. SQLite's code tells a fault from a refusal.
    return { error: failure, facts: { ...failure } }
  }
}

parentPort?.on('message', (order: Order) => {
  const outcome = outcomeOf(order)
  parentPort?.postMessage(outcome, 'bytes' in outcome ? [outcome.bytes.buffer] : [])
})
