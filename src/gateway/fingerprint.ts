import { hash } from 'node:crypto'
import { type Db, get, type SqlValue } from '../db/sql.ts'
import { canonicalJson } from '../shared/canonicalJson.ts'

export const sha256 = (content: string | Uint8Array) => hash('sha256', content)

/**
 * Tells a command that is sent again from another one under the same request id. Stored fingerprints are compared with
 * new ones, so the names and the order of the members are a format.
 */
export function fingerprintOf(input: Readonly<Record<string, unknown>>): string {
  return sha256(JSON.stringify(input))
}

type Columns = Readonly<Record<string, SqlValue>>

/**
 * For a command that may be sent again: the id of the row that it has written before, and then nothing is left to do.
 * `request` finds the row. Where its `content` differs, another command came under the same request id, and is refused.
 */
export function writtenBefore(
  db: Db,
  table: string,
  request: Columns,
  content: Columns,
  refusal: string,
): number | undefined {
  const earlier = get<Columns & { id: number }>(
    db,
    `SELECT id, ${Object.keys(content).join(', ')} FROM ${table} WHERE ${Object.keys(request).join(' = ? AND ')} = ?`,
    ...Object.values(request),
  )
  if (earlier && Object.entries(content).some(([column, sent]) => earlier[column] !== sent)) throw new Error(refusal)
  return earlier?.id
}

/** The hash of a document that travels between devices, whatever the order of its members. */
export function contentHash(document: unknown): string {
  return sha256(canonicalJson(document))
}
