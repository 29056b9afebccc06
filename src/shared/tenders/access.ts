/*
 * Works out from a business's settings and a role what somebody may do with tenders. The settings'
 * policy, or the default one where there is none, says whether tenders are on and holds one set of
 * rights for each of the two staff roles. From these the access is derived anew at each call, so
 * nothing is shared between callers. While tenders are off, every flag is false, the owner's
 * included.
 */
import type { UserRole } from '../roles.ts'

export const tenderStaffRights = [
  'manage',
  'captureCustomerPo',
  'source',
  'price',
  'submit',
  'editContract',
  'financial',
] as const

export type TenderStaffRights = Readonly<Record<(typeof tenderStaffRights)[number], boolean>>

/** What the owner lets staff do with tenders. `enabled` null means that the business profile decides. */
export interface TenderPolicy {
  readonly revision: number
  readonly enabled: boolean | null
  readonly inventoryManager: TenderStaffRights
  readonly salesperson: TenderStaffRights
}

export interface TenderAccess {
  readonly canView: boolean
  readonly canDraft: boolean
  readonly canCreate: boolean
  readonly canSource: boolean
  readonly canPrice: boolean
  readonly canSubmit: boolean
  readonly canCaptureCustomerPo: boolean
  readonly canEditContract: boolean
  readonly canFinancial: boolean
}

export function defaultTenderPolicyV24(): TenderPolicy {
  return {
    revision: 0,
    enabled: null,
    inventoryManager: {
      manage: false,
      captureCustomerPo: false,
      source: true,
      price: false,
      submit: false,
      editContract: false,
      financial: false,
    },
    salesperson: {
      manage: true,
      captureCustomerPo: true,
      source: false,
      price: true,
      submit: true,
      editContract: false,
      financial: true,
    },
  }
}

/** The one rule by which the back end protects tenders and the page shows their controls. */
export function tenderAccessV24(
  settings: {
    readonly tenderPolicy?: TenderPolicy | null
    readonly tendersEnabled?: boolean
    readonly tendersCreateEnabled?: boolean
  },
  role: UserRole | string,
): TenderAccess {
  const policy = settings.tenderPolicy ?? defaultTenderPolicyV24()
  const owner = role === 'owner'
  // An unknown role falls through to the salesperson's rights below, so it is this check alone
  // that leaves it with none.
  const known = owner || role === 'housekeeper' || role === 'salesperson'
  // Null goes on to the business profile, but an explicit false keeps tenders off even where
  // `tendersEnabled` is true.
  const on = known && (policy.enabled ?? settings.tendersEnabled === true)
  const rights = role === 'housekeeper' ? policy.inventoryManager : policy.salesperson
  // Needed for all but viewing, sourcing and `captureCustomerPo`: a right such as `price` without
  // `manage` gives nothing.
  const managing = on && (owner || rights.manage)
  const mayCreate = policy.enabled === true || settings.tendersCreateEnabled === true
  return {
    canView: on && (owner || rights.manage || rights.source || rights.captureCustomerPo),
    canDraft: managing,
    canCreate: managing && mayCreate,
    canSource: on && (owner || rights.source),
    canPrice: managing && (owner || rights.price),
    canSubmit: managing && (owner || rights.submit),
    canCaptureCustomerPo: on && (owner || rights.captureCustomerPo),
    canEditContract: managing && (owner || rights.editContract),
    canFinancial: managing && (owner || rights.financial),
  }
}
