import { type InstallationIdentity, readIdentity } from '../../db/identity.ts'
import type { Db } from '../../db/sql.ts'

/** Whose tax policy: every row of it belongs to one business and branch. */
export type TaxHome = Pick<InstallationIdentity, 'businessId' | 'branchId'>

export const identityRequired = 'Business identity required'

export function taxHome(db: Db, refusal = 'Business identity is not ready'): TaxHome {
  const identity = readIdentity(db)
  if (!identity?.businessId || !identity.branchId) throw new Error(refusal)
  return identity
}
