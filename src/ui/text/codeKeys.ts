/*
 * Turns stock codes into keys of the text dictionary, leaving translation to the caller. The
 * lookups accept any string and always give a key, so a code without an entry still gets a label.
 * Each adjustment code is also a movement code but has its own wording in the form: `DAMAGE` gives
 * `damage` there and `movementDamage` in the movement lookup.
 */
import type { TextKey } from './index.ts'

const movementTypes: ReadonlyMap<string, TextKey> = new Map([
  ['OPENING_STOCK', 'movementOpening'],
  ['RECEIVE', 'movementReceive'],
  ['SALE', 'movementSale'],
  ['PREPARATION', 'movementPreparation'],
  ['DAMAGE', 'movementDamage'],
  ['EXPIRED', 'movementExpired'],
  ['LOST', 'movementLost'],
  ['INTERNAL_USE', 'movementInternalUse'],
  ['RETURN_SUPPLIER', 'movementReturnSupplier'],
  ['CUSTOMER_RETURN', 'movementCustomerReturn'],
  ['CORRECTION', 'movementCorrection'],
])

/** The text that names a stock movement. */
export function movementTypeTextKey(type: string): TextKey {
  // Matching is exact, including case: `SALE` gives `movementSale`, `sale` gives `other`.
  return movementTypes.get(type) ?? 'other'
}

/** What stock can be adjusted for, in the order of the form, each with its text. */
export const adjustmentTypes = [
  ['DAMAGE', 'damage'],
  ['EXPIRED', 'expired'],
  ['LOST', 'lost'],
  ['INTERNAL_USE', 'internalUse'],
  ['RETURN_SUPPLIER', 'returnedSupplier'],
  ['CUSTOMER_RETURN', 'customerReturn'],
  ['CORRECTION', 'correction'],
] as const satisfies readonly (readonly [string, TextKey])[]

const stockCountStatuses: ReadonlyMap<string, TextKey> = new Map([
  ['draft', 'stockCountStatusDraft'],
  ['submitted', 'stockCountStatusSubmitted'],
  ['reconciled', 'stockCountStatusReconciled'],
  ['superseded', 'stockCountStatusSuperseded'],
])

export function stockCountStatusTextKey(status: string): TextKey {
  // Cancelled has no entry in the map and is reached through this fallback, so a new status needs
  // its own entry or it will read as cancelled.
  return stockCountStatuses.get(status) ?? 'stockCountStatusCancelled'
}
