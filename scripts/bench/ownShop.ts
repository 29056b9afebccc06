/** A subject that the big shop doesn't trade in gets a shop of its own: one real record, and a long history of its copies. */
import type { TestShop } from '../../tests/support/business.ts'
import { measure, TIMES } from './table.ts'

/** Copies a table's first row. The columns that are named get an expression in the copy's number `n`. */
export function copyFirst(
  shop: TestShop,
  table: string,
  times: number,
  changed: Readonly<Record<string, string>>,
): void {
  const columns = shop
    .sql("SELECT name FROM pragma_table_info(?) WHERE name <> 'id' OR ?", table, 'id' in changed ? 1 : 0)
    .map(({ name }) => name)
  shop.sql(`WITH RECURSIVE copies (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM copies WHERE n < ${times})
    INSERT INTO ${table} (${columns}) SELECT ${columns.map((name) => changed[name] ?? name)}
    FROM copies, ${table} WHERE ${table}.rowid = 1`)
}

export const newUuid = "printf('%08x-0000-4000-8000-%012x', abs(random() % 4294967296), n)"

/** An operation, what it is asked each time, and how that is told from its other lines. */
type Step = readonly [operation: string, inputOf?: (time: number) => unknown, about?: string]

/** Each step is done `TIMES` times before the next begins, as the owner. */
export async function measureSteps(shop: TestShop, steps: readonly Step[]): Promise<void> {
  for (const [operation, inputOf, about] of steps) {
    const [group = '', method = ''] = operation.split('.')
    const name = about ? `${operation}, ${about}` : operation
    await measure('request', name, TIMES, (time) => shop.asOwner(group, method, inputOf?.(time)))
  }
}
