import type { Outcome } from '../../support/protocol.ts'

export const BARCODE = 6001234567890

/** What takes the place of a sound value. */
export const badValues: Readonly<Record<string, unknown>> = {
  nothing: undefined,
  null: null,
  'a record': { toString: 1, valueOf: 1 },
  'a list': [null],
  'a word': 'constructor',
  'below zero': -1,
  'next to zero': 1e-9,
  'an unknown id': 987_654,
  'a barcode': BARCODE,
  'the largest whole number': Number.MAX_SAFE_INTEGER,
  'a huge number': 1e308,
  'a long text': 'y'.repeat(20_000),
  'control characters': 'a\0\x07\x1b\ud800b',
  'no day': '2026-13-45',
}

type Path = readonly string[]

/** The way to every member of an input, the input itself included. A list's first entry stands for all. */
export function pathsIn(input: unknown, path: Path = []): Path[] {
  if (typeof input !== 'object' || input === null) return [path]
  const members = Object.entries(input).slice(0, Array.isArray(input) ? 1 : undefined)
  return [path, ...members.flatMap(([key, member]) => pathsIn(member, [...path, key]))]
}

export const memberAt = (input: unknown, path: Path): unknown => path.reduce((at, key) => Object(at)[key], input)

export function replaced(input: unknown, [key, ...rest]: Path, value: unknown): unknown {
  if (key === undefined) return value
  const copy = Object.assign(Array.isArray(input) ? [] : {}, input) as Record<string, unknown>
  copy[key] = replaced(copy[key], rest, value)
  return copy
}

const programmersWords = /undefined|NaN|Infinity|\[object|e\+\d|^$|^.{500}/s
/** A failed attempt may be noted, and the note gets a global id. */
const notBusiness = new Set([
  'audit_logs',
  'auth_login_throttle',
  'offsite_backup_log',
  'online_services',
  'sync_entity_map',
])

/** What is wrong with the way in which a call ended, if anything. */
export function faultOf({ refusal, isAccident, changedTables }: Outcome): string | undefined {
  if (refusal === undefined) return undefined
  const written = changedTables.filter((table) => !notBusiness.has(table))
  if (written.length > 0) return `"${refusal}" left changes in ${written.join(', ')}`
  if (programmersWords.test(refusal) || isAccident) return refusal.slice(0, 200)
  return undefined
}
