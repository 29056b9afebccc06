/**
 * Files as large as the business, made and removed while the till sells. Gigabytes that reach the disk at once, or are
 * given back to it at once, would hold it, and with it the commit of a sale, for most of a second.
 */
import { type FileHandle, open, rm } from 'node:fs/promises'
import { setTimeout } from 'node:timers/promises'

const FLUSH_EVERY = 10

/** Lets the work write the file, and flushes that as it grows. */
export async function writeSteadily(file: FileHandle, work: () => Promise<unknown>): Promise<void> {
  const writing = work()
  const ended = Promise.allSettled([writing])
  try {
    while (!(await Promise.race([ended, setTimeout(FLUSH_EVERY)]))) await file.datasync()
  } finally {
    await writing
  }
  await file.sync()
}

const BITE = 16 * 1024 * 1024
/** The disk is told of its freed room afterwards, and must keep up. */
const BETWEEN_BITES = 25

async function shrink(path: string): Promise<void> {
  await using file = await open(path, 'r+')
  for (let size = (await file.stat()).size - BITE; size > 0; size -= BITE) {
    await file.truncate(size)
    await file.datasync()
    await setTimeout(BETWEEN_BITES)
  }
}

/** A file that isn't there is no failure. */
export async function removeSteadily(path: string): Promise<void> {
  // Whatever keeps it from shrinking, the removal says whether that matters.
  await shrink(path).catch(() => {})
  await rm(path, { force: true })
}
