/**
 * Orders and advances travel whole. The other desktops take a revision only from the device that sent the first, and
 * only if it keeps all evidence of the one they hold. Anything else stops their pull for good, so it must not be sent.
 */
import { readIdentity } from '../db/identity.ts'
import { addColumns } from '../db/schema.ts'
import { type Db, isDiskFailure, run } from '../db/sql.ts'

/** A revision that is known to have left this database, or the one that it was restored from. */
export interface SentRevision {
  readonly revision: number
  readonly deviceId: string
}

/** The number of the next one. None on a replacement: what the lost device published stays as it was last sent. */
export function nextRevision(deviceId: string, ...known: readonly (SentRevision | undefined)[]): number | undefined {
  const sent = known.filter((one) => one !== undefined)
  if (sent.some((one) => one.deviceId !== deviceId)) return undefined
  return Math.max(0, ...sent.map(({ revision }) => revision)) + 1
}

/** Whether a step of the receiving side goes through, where its refusal is no failure. */
export function passes(check: () => void): boolean {
  try {
    check()
    return true
  } catch (error) {
    if (isDiskFailure(error)) throw error
    return false
  }
}

/** Lets a table of publications say who sent them. A replacement takes its own id only after the migrations have run. */
export function addSendingDevice(db: Db, table: string): void {
  if (addColumns(db, table, ['authority_device_id TEXT']).size > 0)
    run(db, `UPDATE ${table} SET authority_device_id = ?`, readIdentity(db)?.deviceId)
}
