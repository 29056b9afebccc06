import { type Db, get } from '../db/sql.ts'
import { asNumber, isGiven } from '../gateway/input.ts'

/** The supplier that a field names, or nothing for an empty one. Only a supplier in use can be named. */
export function readSupplier(db: Db, value: unknown, refusal: string): { id: number; name: string } | undefined {
  if (!isGiven(value)) return undefined
  const supplier = get<{ id: number; name: string }>(
    db,
    'SELECT id, name FROM suppliers WHERE id = ? AND is_active = 1',
    asNumber(value),
  )
  if (!supplier) throw new Error(refusal)
  return supplier
}
