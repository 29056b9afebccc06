import { readFileSync, statSync } from 'node:fs'
import { type Platform, platform } from '../platform/platform.ts'
import { jsonRecord } from './input.ts'
import type { Request, Untrusted } from './operation.ts'

/** Such files hold a few lines. A film chosen by mistake must not be read into memory. */
const LARGEST = 1024 * 1024

/** Lets the person choose a file that holds one record, such as a mail setup or a key. Nothing means cancelled. */
export async function readChosenJson(
  request: Request,
  dialog: Parameters<Platform['chooseFile']>[0],
  invalidMessage: string,
): Promise<{ readonly path: string; readonly record: Untrusted } | undefined> {
  const again = request.hold('Business changed while choosing the file. Try again.')
  const path = await platform().chooseFile(dialog)
  if (!path) return undefined
  again()
  const record = statSync(path).size <= LARGEST ? jsonRecord(readFileSync(path, 'utf8')) : undefined
  if (!record) throw new Error(invalidMessage)
  return { path, record }
}
