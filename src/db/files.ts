import { closeSync, copyFileSync, existsSync, fsyncSync, openSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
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

/** A name beside the target that no reader takes for the finished file. */
export function temporaryName(target: string): string {
  return `${target}.tmp-${process.pid}-${Date.now()}`
}

/** Writes a file whole or not at all: `write` makes it under a temporary name, then it is flushed and renamed. */
export function writeWhole(target: string, write: (temporary: string) => void): void {
  const temporary = temporaryName(target)
  try {
    write(temporary)
    flush(temporary)
    renameSync(temporary, target)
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

/** Opens a file only to read it, and leaves nothing beside it: where no log stands, nobody else can be writing it. */
export function openForReading(file: string): Db {
  const url = pathToFileURL(file)
  if (!existsSync(`${file}-wal`) && !existsSync(`${file}-journal`)) url.searchParams.set('immutable', '1')
  return new DatabaseSync(url, { readOnly: true, timeout: 5000 })
}

/** Removes what an earlier file of this name left beside it: a foreign log would be played into the new file. */
export function removeJournals(file: string): void {
  for (const suffix of ['-wal', '-shm', '-journal']) rmSync(file + suffix, { force: true })
}
