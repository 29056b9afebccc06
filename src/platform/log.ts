import { close, fsync, mkdirSync, openSync, renameSync, statSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { stripVTControlCharacters } from 'node:util'
import { formatLocalTime } from '../shared/format/dates.ts'

const SQLITE_FULL = 13
const SQLITE_CONSTRAINT_TRIGGER = 1811

/** What nobody meant to happen. The refusals of triggers are written for people, as most errors are. */
export function isFault(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  if (error instanceof TypeError || error instanceof RangeError) return true
  const { errcode } = error as { errcode?: number }
  if (errcode === undefined) return isFault(error.cause)
  return errcode !== SQLITE_FULL && errcode !== SQLITE_CONSTRAINT_TRIGGER
}

/** Call where an error becomes a mere message: a fault would lose its stack there. */
export function logFault(where: string, error: unknown): void {
  if (isFault(error)) console.error(`Quillmart ${where}:`, error)
}

/** In bytes, for each of the two files. */
const LARGEST_FILE = 1_000_000
const LONGEST_ENTRY = 4000
/** Enough to see what goes wrong. A storm of ever new faults would drive out what led to it. */
const MOST_A_MINUTE = 20

/** What the engine's own messages quote: it may be a customer's name, or a password. */
const quoted =
  /(?<=Received |Iterator value |operator to search for |o[nf] string |: string |input: |code : ).*|"[\s\S]*(?=is not valid JSON)/g

let minute = 0
const heard = new Set<string>()

/** Whether it has not been said in this minute, nor too much else. */
function isNews(entry: string): boolean {
  const present = Math.trunc(Date.now() / 60_000)
  if (present !== minute) heard.clear()
  minute = present
  return !heard.has(entry) && heard.size < MOST_A_MINUTE && Boolean(heard.add(entry))
}

/**
 * An installation has no console: what would stand there is kept in the data folder, at once, for many a till is switched
 * off at the wall. Where it can't be written, the shop goes on without it.
 */
export function keepLog(folder: string, version: string): void {
  const file = join(folder, 'quillmart.log')

  function keep(said: string): void {
    const entry = stripVTControlCharacters(said.slice(0, LONGEST_ENTRY)).replace(quoted, '…').trimEnd()
    if (!isNews(entry)) return
    try {
      const { size = 0 } = statSync(file, { throwIfNoEntry: false }) ?? {}
      if (size > LARGEST_FILE) renameSync(file, join(folder, 'quillmart-older.log'))
      const opened = openSync(file, 'a')
      try {
        writeSync(opened, `${formatLocalTime(new Date())} ${entry}\n`)
      } finally {
        // Nobody waits for the disk, least of all a start.
        setTimeout(() => fsync(opened, () => close(opened, () => {})), 2000).unref()
      }
    } catch {}
  }

  try {
    mkdirSync(folder, { recursive: true })
    // Not the console's own functions: what other threads say comes only through here.
    for (const output of [process.stdout, process.stderr]) {
      const write = output.write.bind(output) as (...given: unknown[]) => boolean
      output.write = (text: unknown, ...rest: unknown[]) => {
        keep(String(text))
        return write(text, ...rest)
      }
    }
  } catch {}
  keep(`Orvanta ${version} starts.`)
}
