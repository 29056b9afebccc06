/** Names whose letter case doesn't count. The tables themselves know the case of A to Z only. */
import { all, type Db, value } from './sql.ts'

const inAnyCase = (name: string) => name.normalize('NFKC').toLowerCase()

const nameColumns = { categories: 'name', expense_categories: 'name', users: 'username' }

/**
 * The row of that name in any letter case. A business may have held both "Légumes" and "LÉGUMES" for long: so each is first
 * found as its table compares it.
 */
export function idInAnyCase(db: Db, table: keyof typeof nameColumns, name: string): number | undefined {
  const column = nameColumns[table]
  const own = value<number>(db, `SELECT id FROM ${table} WHERE ${column} = ?`, name)
  // The table is right about these, and an import may bring ten thousand new names.
  if (own !== undefined || /^[ -~]*$/.test(name)) return own
  const sought = inAnyCase(name)
  return all<{ id: number; name: string }>(db, `SELECT id, ${column} AS name FROM ${table} ORDER BY id`).find(
    (row) => inAnyCase(row.name) === sought,
  )?.id
}
