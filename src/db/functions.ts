import { isNumberSought } from '../shared/phoneKey.ts'
import { bareCode } from '../shared/productCode.ts'
import { fitFor } from '../shared/textSearch.ts'
import { normalizeUtcTimestamp, sqlTime } from './clock.ts'
import type { Db } from './sql.ts'

/** Answers the proof of an outbox row, given as JSON text, or refuses the event. */
type Prover = (row: string, sealedState: Uint8Array | null) => string

export const NO_REQUEST_AUTHORITY = 'Financial event requires authenticated request authority'

const provers = new WeakMap<Db, Prover | undefined>()

/** Until somebody with a signing key has passed a session check, no event that needs a proof can be queued. */
export function armActorProofs(db: Db, prover: Prover | undefined): void {
  provers.set(db, prover)
}

let sought = ''
let fit = fitFor(sought)

/** How the best of some texts was found by what was typed, as `fitFor` says it. One search asks it of thousands of rows. */
function bestFit(typed: string, texts: readonly (string | null)[]): number {
  if (typed !== sought) {
    sought = typed
    fit = fitFor(typed)
  }
  const fits = texts.map((text) => (text === null ? 0 : fit(text))).filter(Boolean)
  return fits.length > 0 ? Math.min(...fits) : 0
}

/**
 * The functions that triggers and searches call. A connection needs them before its first statement: a statement doesn't
 * even compile while a trigger of its table names a function that is missing.
 */
export function registerSqlFunctions(db: Db): void {
  db.function('v2_utc_timestamp', normalizeUtcTimestamp)
  db.function('v2_sql_time', () => sqlTime())
  db.function('is_number_sought', (search, number) => Number(isNumberSought(search as string, number as string | null)))
  db.function('holds_typed', { varargs: true }, (typed, ...texts) => bestFit(typed as string, texts as string[]))
  db.function('bare_code', (code) => code && bareCode(code as string))
  db.function('orvanta_financial_actor_proof', (row, sealedState) => {
    const prove = provers.get(db)
    if (!prove) throw new Error(NO_REQUEST_AUTHORITY)
    return prove(row as string, sealedState as Uint8Array | null)
  })
}
