import { hash } from 'node:crypto'
import { canonicalJson } from '../shared/canonicalJson.ts'

export const sha256 = (content: string | Uint8Array) => hash('sha256', content)

/**
 * Tells a command that is sent again from another one under the same request id. Stored fingerprints are compared with
 * new ones, so the names and the order of the members are a format.
 */
export function fingerprintOf(input: Readonly<Record<string, unknown>>): string {
  return sha256(JSON.stringify(input))
}

/** The hash of a document that travels between devices, whatever the order of its members. */
export function contentHash(document: unknown): string {
  return sha256(canonicalJson(document))
}
