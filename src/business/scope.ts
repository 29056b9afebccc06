import type { InstallationIdentity } from '../db/identity.ts'

/** Whose books a record belongs to. Those of another business, branch or data epoch stay in their tables, unseen. */
export type Scope = Omit<InstallationIdentity, 'deviceId'>

export const inScope = 'business_id = ? AND branch_id = ? AND data_epoch = ?'

/** The values of `inScope`. */
export const scopeValues = ({ businessId, branchId, dataEpoch }: Scope) => [businessId, branchId, dataEpoch] as const

export const scopeColumns = ({ businessId, branchId, dataEpoch }: Scope) => ({
  business_id: businessId,
  branch_id: branchId,
  data_epoch: dataEpoch,
})

export function isSameScope(one: Scope, other: Scope): boolean {
  return one.businessId === other.businessId && one.branchId === other.branchId && one.dataEpoch === other.dataEpoch
}
