/** How a product is taxed. Only the first treatment has components and adds tax. */
export const TAX_TREATMENTS_V24 = ['STANDARD_RATED', 'ZERO_RATED', 'EXEMPT', 'OUT_OF_SCOPE', 'NO_TAX'] as const
export type TaxTreatment = (typeof TAX_TREATMENTS_V24)[number]

/** Whether an amount already contains its tax. */
export type TaxPriceMode = 'inclusive' | 'exclusive'

/** What a component is a share of: the line amount, or that amount with the taxes of the components before it. */
export type TaxCalculationBase = 'NET' | 'NET_PLUS_PRIOR'

/** Where a tax group is assigned; the business itself has the id 0. */
export type TaxAssignmentScope = 'business' | 'category' | 'subcategory' | 'product'

/** 10,000 basis points are 100 %. */
export const FULL_RATE_BPS = 10_000
export const MOST_COMPONENTS = 16
/** What a customer's papers call a tax that goes by the products' groups. */
export const TAX_BY_GROUPS = 'Assigned tax components'

/** Profiles and groups alike apply from their first day to their last one, while they are active. */
export function isInForce(
  rule: { readonly isActive: number; readonly effectiveFrom: string; readonly effectiveTo: string | null },
  day: string,
): boolean {
  return rule.isActive === 1 && rule.effectiveFrom <= day && (!rule.effectiveTo || rule.effectiveTo >= day)
}

export interface TaxComponentRef {
  readonly id: string
  readonly revision: number
  readonly name: string
  readonly rateBps: number
  readonly base: TaxCalculationBase
}

interface AssignedGroup {
  readonly source: TaxAssignmentScope
  readonly scopeId: number
  readonly groupId: string
  readonly groupRevision: number
  readonly name: string
}

export interface AssignedTaxPolicy extends AssignedGroup {
  readonly status: 'assigned'
  readonly treatment: TaxTreatment
  readonly priceMode: TaxPriceMode
  readonly components: readonly TaxComponentRef[]
  readonly reason: null
}

/** The policy of a product on a date. Only an assigned one can be sold under; the others say why not. */
export type ProductTaxPolicy =
  | AssignedTaxPolicy
  | (AssignedGroup & {
      readonly status: 'invalid'
      readonly treatment: null
      readonly priceMode: null
      readonly components: readonly []
      readonly reason: string
    })
  | {
      readonly status: 'unconfigured'
      readonly source: null
      readonly scopeId: null
      readonly groupId: null
      readonly groupRevision: null
      readonly treatment: null
      readonly priceMode: null
      readonly name: null
      readonly components: readonly []
      readonly reason: string
    }

/** An amount split in whole minor units: net + tax = gross. */
export interface TaxParts {
  readonly net: number
  readonly tax: number
  readonly gross: number
}

export interface TaxedComponent extends TaxComponentRef {
  readonly tax: number
}

/** The component taxes add up to the tax. */
export interface TaxLineResult extends TaxParts {
  readonly components: readonly TaxedComponent[]
}
