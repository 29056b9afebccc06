import { closeSync, copyFileSync, existsSync, fsyncSync, openSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { pathToFileURL } from 'node:url'
import type { Db } from './sql.ts'

export const databaseName = 'quillmart.db'

export function flush(path: string): void {
  const file = openSync(path, 'r+')
  try {
    fsyncSync(file)
  } finally {
    closeSync(file)
  }
}

let lastStamp = 0

/** A name beside the target that no reader takes for the finished file, and no second writer gets. */
export function temporaryName(target: string): string {
  lastStamp = Math.max(Date.now(), lastStamp + 1)
  return `${target}.tmp-${process.pid}-${lastStamp}`
}

/** How Windows refuses to move a file, or to replace one, that some program holds open. */
const heldOpen: ReadonlySet<unknown> = new Set(['EPERM', 'EBUSY', 'EACCES'])
const PATIENCE = 2000
const PAUSE = 50

/**
 * Puts a finished file in its place, over one that may be there. A virus scanner lets go of a new file after a moment; a
 * spreadsheet holds an export until the person closes it.
 */
export function moveIntoPlace(source: string, target: string): void {
  for (let waited = 0; ; waited += PAUSE) {
    try {
      renameSync(source, target)
      return
    } catch (cause) {
      if (!heldOpen.has((cause as NodeJS.ErrnoException).code)) throw cause
      if (waited >= PATIENCE)
        throw new Error(`Another program is using the file "${basename(target)}". Close it and try again.`, { cause })
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE)
  }
}

/** Writes a file whole or not at all: `write` makes it under a temporary name, then it is flushed and renamed. */
export function writeWhole(target: string, write: (temporary: string) => void): void {
  const temporary = temporaryName(target)
  try {
    write(temporary)
    flush(temporary)
    moveIntoPlace(temporary, target)
  } finally {
    rmSync(temporary, { force: true })
  }
}

export function copyWhole(source: string, target: string): void {
  writeWhole(target, (temporary) => copyFileSync(source, temporary))
}

const A_DAY = 24 * 60 * 60 * 1000

/** Removes what a killed process left under temporary names. What is younger than a day may still be in the making. */
export function removeUnfinished(folder: string, targets: string): void {
  for (const name of readdirSync(folder)) {
    const made = Number(/\.tmp-\d+-(\d+)(-\w+)?$/.exec(name)?.[1])
    if (!name.startsWith(targets) || !(Date.now() - made > A_DAY)) continue
    try {
      rmSync(join(folder, name), { force: true })
    } catch {
      // A file that another program holds open goes at a later start.
    }
  }
}

/** SQLite takes no host in an address: the computer of a network share goes into the path. */
export function sqliteAddress(url: URL): URL {
  return url.host ? new URL(`file:////${url.host}${url.pathname}`) : url
}

/** Opens a file only to read it, and leaves nothing beside it: where no log stands, nobody else can be writing it. */
export function openForReading(file: string): Db {
  const url = sqliteAddress(pathToFileURL(file))
  if (!existsSync(`${file}-wal`) && !existsSync(`${file}-journal`)) url.searchParams.set('immutable', '1')
  return new DatabaseSync(url, { readOnly: true, timeout: 5000 })
}

/** Removes what an earlier file of this name left beside it: a foreign log would be played into the new file. */
export function removeJournals(file: string): void {
  for (const suffix of ['-wal', '-shm', '-journal']) rmSync(file + suffix, { force: true })
}
