import { normalizeUtcTimestamp, sqlTime } from './clock.ts'
import type { Db } from './sql.ts'

/**
 * The functions that triggers call. A connection needs them before its first statement: a statement doesn't even compile
 * while a trigger of its table names a function that is missing.
 */
export function registerSqlFunctions(db: Db): void {
  db.function('v2_utc_timestamp', normalizeUtcTimestamp)
  db.function('v2_sql_time', () => sqlTime())
}
