/** The settings that all desktops of a branch share, as the one JSON document in which they travel. */
import type { TenderPolicy } from '../../shared/tenders/access.ts'

/** Columns of `business_settings`, in the order in which a review lists them. Other devices expect exactly these. */
export const PROFILE = [
  'shop_name',
  'language',
  'primary_color',
  'secondary_color',
  'background_theme',
  'business_type',
  'business_category',
  'business_subcategory',
  'workspace_preset',
  'starter_data_profile',
  'salesperson_show_stock',
  'salesperson_price_override_policy',
  'currency',
  'contact_phone',
  'contact_email',
  'tin',
  'address',
  'require_shift_before_sale',
  'cash_variance_tolerance',
  'refund_approval_threshold',
  'stock_variance_approval_threshold',
  'auto_generate_sku',
  'show_sku_field',
  'show_barcode_field',
  'debts_enabled',
  'business_logo_data_url',
  'receipt_logo_enabled',
  'ask_customer_name_on_receipt',
  'closing_report_sections',
] as const

export const LOGO = 'business_logo_data_url'

/** Columns of `staff_operating_policy_v24`. */
export const EXPENSE = [
  'enabled',
  'salesperson_enabled',
  'housekeeper_enabled',
  'mode',
  'max_per_expense',
  'max_per_day',
  'staff_can_create_category',
  'require_reference',
  'methods_json',
] as const

type TaxTable =
  | 'v24_tax_components'
  | 'v24_tax_component_revisions'
  | 'v24_tax_groups'
  | 'v24_tax_group_revisions'
  | 'v24_tax_group_revision_components'
  | 'v24_tax_assignments'

export interface SharedTaxTable {
  readonly table: TaxTable
  /** The fields that tell one row from another. */
  readonly identity: readonly string[]
  readonly others: readonly string[]
  /** For a revision, which never changes and names no branch itself: its first field is an id of this table. */
  readonly parent?: TaxTable
}

/** Each table stands after those that it refers to. */
export const CONFIGURATION_TAX_TABLES_V24: readonly SharedTaxTable[] = [
  { table: 'v24_tax_components', identity: ['id'], others: ['code', 'is_active', 'current_revision'] },
  {
    table: 'v24_tax_component_revisions',
    identity: ['component_id', 'revision'],
    others: ['name', 'description', 'rate_bps'],
    parent: 'v24_tax_components',
  },
  { table: 'v24_tax_groups', identity: ['id'], others: ['name', 'is_active', 'is_default', 'current_revision'] },
  {
    table: 'v24_tax_group_revisions',
    identity: ['group_id', 'revision'],
    others: ['treatment', 'price_mode', 'description', 'effective_from', 'effective_to'],
    parent: 'v24_tax_groups',
  },
  {
    table: 'v24_tax_group_revision_components',
    identity: ['group_id', 'group_revision', 'position'],
    others: ['component_id', 'component_revision', 'calculation_base'],
    parent: 'v24_tax_groups',
  },
  { table: 'v24_tax_assignments', identity: ['scope', 'scope_id'], others: ['group_id', 'revision'] },
]

export const fieldsOf = ({ identity, others }: SharedTaxTable) => [...identity, ...others]

type Cell = string | number | null
export type Row<Field extends string = string> = Readonly<Record<Field, Cell>>

export interface SharedCurrency {
  readonly code: string
  readonly name: string
  readonly symbol: string
  readonly decimalPrecision: number
  readonly isBase: boolean
}

export interface SharedExpenseCategory {
  readonly id: string
  readonly name: string
  readonly is_active: 0 | 1
}

export interface SharedTaxDelegation {
  readonly staffId: string
  readonly approvedBy: string
  readonly productAssign: boolean
  readonly bulkAssign: boolean
  readonly revision: number
}

/** Records of the business are named by their global ids. */
export interface BusinessConfigurationSnapshot {
  readonly profile: Row<(typeof PROFILE)[number]>
  /** The enabled ones. */
  readonly currencies: readonly SharedCurrency[]
  readonly expensePolicy: Row<(typeof EXPENSE)[number]>
  readonly expenseCategories: readonly SharedExpenseCategory[]
  readonly tenderPolicy: Omit<TenderPolicy, 'revision'>
  readonly tax: Readonly<Record<TaxTable, readonly Row[]>>
  /** Earlier versions publish none. */
  readonly taxDelegations?: readonly SharedTaxDelegation[]
}

export function refuse(what: string): never {
  throw new Error(`Business configuration ${what}`)
}
