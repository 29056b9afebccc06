import type { Db } from '../../db/sql.ts'
import { asText } from '../../gateway/input.ts'
import { freeNumber } from '../../journal/numbers.ts'

const standIns = { sales: 'SYNC-', sale_returns: 'SYNC-RET-', stock_receipts: 'SYNC-GRN-' } as const

/** The number of an arriving document: its sender's, as far as that is free here. */
export function arrivingNumber(
  db: Db,
  table: keyof typeof standIns,
  document: { readonly number: unknown; readonly globalId: string; readonly deviceId: string },
): string {
  const { number, globalId, deviceId } = document
  return freeNumber(db, table, asText(number || standIns[table] + globalId.slice(0, 8)), deviceId)
}
