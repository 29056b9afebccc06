import { promisify } from 'node:util'
import { constants, createGzip, gunzip } from 'node:zlib'
import { logFault } from '../platform/log.ts'
import { messageOf } from '../shared/messageOf.ts'
import { listOf, type Table, tableOf } from './table.ts'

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
  /** In place of a value that holds long lists: a table of this one record. */
  readonly record?: Table
  readonly error?: string
  /** The token of a session that ended. */
  readonly expired?: string
}

/** A value that another thread has already written, by `writeReady`. It travels to the page as it is. */
export class ReadyJson<Value> {
  readonly bytes: Uint8Array

  constructor(bytes: Uint8Array) {
    this.bytes = bytes
  }

  toJSON(): Value {
    const { value, record }: Answer = JSON.parse(new TextDecoder().decode(this.bytes))
    return (record ? listOf(record)[0] : value) as Value
  }
}

/** An answer that lacks only its id, as JSON in UTF-8. */
export function writeReady(value: unknown): Uint8Array<ArrayBuffer> {
  const record = tableOf([value])
  return new TextEncoder().encode(JSON.stringify(record ? { record } : { value }))
}

/** A shorter list gains nothing as a table. */
const SHORT_LIST = 200

const expand = promisify(gunzip)

export async function pack(message: Answer): Promise<string> {
  const { id, value } = message
  if (value instanceof ReadyJson && value.bytes.length > PLAIN_LIMIT)
    return compress(`{"id":${id},`, value.bytes.subarray(1))
  const text = JSON.stringify(message)
  return text.length <= PLAIN_LIMIT ? text : compress(text)
}

/** The pieces are never joined: copying a year's report once would hold the till. */
async function compress(...pieces: readonly (string | Uint8Array)[]): Promise<string> {
  const zipping = createGzip({ level: constants.Z_BEST_SPEED, chunkSize: 256 * 1024 })
  for (const piece of pieces) zipping.write(piece)
  return Buffer.concat(await zipping.end().toArray()).toString('base64')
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
    logFault(`${group}.${method}`, error)
    return pack({ id, error: messageOf(error) })
  }
}
