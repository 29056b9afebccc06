import { open, rm } from 'node:fs/promises'
import { backup, DatabaseSync } from 'node:sqlite'
import { moveIntoPlace, removeJournals, temporaryName } from './files.ts'
import { getDatabasePath } from './open.ts'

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

/** From a connection of its own: on the application's, a sale would wait until the copy has reached the disk. */
async function copyPages(target: string): Promise<void> {
  const source = new DatabaseSync(getDatabasePath(), { readOnly: true, timeout: 5000 })
  try {
    await backup(source, target, { rate: ALL_PAGES })
  } finally {
    source.close()
  }
}

/** Copies the business as it is at the copy's start, while the till goes on. The file exists only once it is whole. */
export async function copyDatabaseTo(file: string): Promise<void> {
  const temporary = temporaryName(file)
  try {
    await withSecondConnection(() => copyPages(temporary))
    {
      await using copy = await open(temporary, 'r+')
      await copy.sync()
    }
    moveIntoPlace(temporary, file)
  } finally {
    await rm(temporary, { force: true })
    removeJournals(temporary)
  }
}
