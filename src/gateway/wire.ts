import { promisify } from 'node:util'
import { constants, gunzip, gzip } from 'node:zlib'
import { type Table, tableOf } from './table.ts'

/**
 * Page and back end put what they say into one text: JSON, or, above this many characters, gzipped JSON in base64,
 * because the window's pipe carries about 10 MB a second. The page's half stands in bridge.ts.
 */
export const PLAIN_LIMIT = 65536

export interface PageRequest {
  readonly id: number
  readonly group: string
  readonly method: string
  readonly args: unknown[]
}

export interface Answer {
  /** The request's own; none for the one message that comes unasked. */
  readonly id?: number
  readonly value?: unknown
  /** In place of the value, where that is a long list. */
  readonly table?: Table
  readonly error?: string
  /** The token of a session that ended. */
  readonly expired?: string
}

/** A shorter list gains nothing as a table. */
const SHORT_LIST = 200

const compress = promisify(gzip)
const expand = promisify(gunzip)

export async function pack(message: Answer): Promise<string> {
  const text = JSON.stringify(message)
  if (text.length <= PLAIN_LIMIT) return text
  return (await compress(text, { level: constants.Z_BEST_SPEED })).toString('base64')
}

async function unpack(text: string): Promise<PageRequest> {
  return JSON.parse(text.startsWith('{') ? text : (await expand(Buffer.from(text, 'base64'))).toString('utf8'))
}

/** Answers one packed request of the page by the served value, or by the message of the failure. */
export async function answer(
  packed: string,
  serve: (group: string, method: string, args: unknown[]) => Promise<unknown>,
): Promise<string> {
  const { id, group, method, args } = await unpack(packed)
  try {
    const value = await serve(group, method, args)
    const table = Array.isArray(value) && value.length > SHORT_LIST ? tableOf(value) : undefined
    return await pack(table ? { id, table } : { id, value })
  } catch (error) {
    return pack({ id, error: error instanceof Error ? error.message : String(error) })
  }
}
