import { once } from 'node:events'
import { open, rm } from 'node:fs/promises'
import { backup, DatabaseSync } from 'node:sqlite'
import { Worker } from 'node:worker_threads'
import { damagedDatabase } from '../shared/damagedDatabase.ts'
import { LONG_READING } from './checkpoints.ts'
import { moveIntoPlace, removeJournals, temporaryName } from './files.ts'
import { writeSteadily } from './largeFiles.ts'
import { getDatabasePath } from './open.ts'
import { type Db, isDamage } from './sql.ts'

/*
 * Even an idle second connection makes a restore fail. So whatever opens one takes turns with the restores, in the
 * order of asking. Readers don't wait for one another: a report must not stand behind the copy of a long history.
 */
let lastAlone: Promise<unknown> = Promise.resolve()
const readers = new Set<Promise<unknown>>()

/** Runs work that opens a connection of its own, on any thread, and has closed it again when it ends. */
export function withSecondConnection<Result>(work: () => Result | Promise<Result>): Promise<Result> {
  const reading = lastAlone.then(work)
  const ended = () => readers.delete(reading)
  readers.add(reading)
  reading.then(ended, ended)
  return reading
}

/** Runs work that needs the file for itself. That is a wait: the work begins by asking whether it still may. */
export function withFileAlone<Result>(work: () => Result): Promise<Result> {
  const turn = Promise.allSettled([lastAlone, ...readers]).then(work)
  lastAlone = turn.catch(() => {})
  return turn
}

/** A copy in several steps would begin anew with every sale. */
const ALL_PAGES = 2 ** 31 - 1

/** Without this process's command-line flags: a thread refuses some of them. */
const startThread = (script: string, workerData: string) =>
  new Worker(new URL(script, import.meta.url), { workerData, execArgv: [] })

/** The reading goes on until a thread stands ready for the log that gathered behind it, or a sale would copy that. */
async function handOverLog(reading: Db): Promise<void> {
  try {
    const thread = startThread('./logThread.ts', getDatabasePath())
    await once(thread, 'message')
    reading.exec('COMMIT')
    thread.postMessage('begin')
    await once(thread, 'exit')
  } catch (error) {
    console.error('Quillmart checkpoint:', error)
  }
}

/** From a connection of its own: on the application's, a sale would wait until the copy has reached the disk. */
async function copyPages(target: string): Promise<void> {
  using source = new DatabaseSync(getDatabasePath(), { readOnly: true, timeout: 5000 })
  source.exec('BEGIN; SELECT 1 FROM sqlite_master LIMIT 1')
  const start = performance.now()
  await using file = await open(target, 'w')
  await writeSteadily(file, () => backup(source, target, { rate: ALL_PAGES }))
  if (performance.now() - start > LONG_READING) await handOverLog(source)
}

/** In a thread, since it takes 10 to 20 seconds a gigabyte. */
async function refuseDamaged(copy: string): Promise<void> {
  const [isSound] = await once(startThread('./checkThread.ts', copy), 'message')
  if (!isSound) throw new Error(damagedDatabase[0])
}

/**
 * Copies the business as it is at the copy's start, while the till goes on. The file exists only once it is whole and
 * known to be sound: the copies of a damaged business must not take the places of the good ones. The program's end waits
 * for it, as a restore does.
 */
export function copyDatabaseTo(file: string): Promise<void> {
  return withSecondConnection(() => makeCopy(file))
}

async function makeCopy(file: string): Promise<void> {
  const temporary = temporaryName(file)
  try {
    await copyPages(temporary)
    await refuseDamaged(temporary)
    moveIntoPlace(temporary, file)
  } catch (error) {
    throw isDamage(error) ? new Error(damagedDatabase[0], { cause: error }) : error
  } finally {
    await rm(temporary, { force: true })
    removeJournals(temporary)
  }
}
