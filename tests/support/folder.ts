import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const made: string[] = []
process.once('exit', () => {
  // An engine that has just ended may still hold its files.
  for (const folder of made) rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

/** An empty folder that is gone once the tests of the file have run. */
export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'orvanta-test-'))
  made.push(folder)
  return folder
}
