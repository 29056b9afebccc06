import { type Db, get } from '../../db/sql.ts'
import { asText } from '../../gateway/input.ts'
import type { businessTypes, priceOverridePolicies } from '../../shared/choices.ts'
import type { TenderPolicy } from '../../shared/tenders/access.ts'
import { withoutAccents } from '../../shared/withoutAccents.ts'
import { readTenderPolicyV24 } from '../tenderPolicy.ts'

export const backgroundThemes = ['neutral', 'warm', 'cool'] as const
export const workspacePresets = ['standard', 'fast_cashier', 'inventory_focus', 'service_focus'] as const

export interface BusinessSettings {
  readonly shopName: string
  readonly language: 'en' | 'rw'
  readonly primaryColor: string
  readonly secondaryColor: string
  readonly backgroundTheme: (typeof backgroundThemes)[number]
  readonly businessType: (typeof businessTypes)[number]
  readonly businessCategory: string
  readonly businessSubcategory: string | null
  readonly workspacePreset: (typeof workspacePresets)[number]
  readonly starterDataProfile: string
  readonly salespersonShowStock: boolean
  readonly salespersonPriceOverridePolicy: (typeof priceOverridePolicies)[number]
  readonly currency: string
  readonly contactPhone: string | null
  readonly contactEmail: string | null
  readonly tin: string | null
  readonly address: string | null
  readonly requireShiftBeforeSale: boolean
  readonly cashVarianceTolerance: number
  readonly refundApprovalThreshold: number
  readonly stockVarianceApprovalThreshold: number
  readonly autoGenerateSku: boolean
  readonly showSkuField: boolean
  readonly showBarcodeField: boolean
  readonly debtsEnabled: boolean
  readonly businessLogoDataUrl: string | null
  readonly receiptLogoEnabled: boolean
  readonly askCustomerNameOnReceipt: boolean
  readonly closingReportSections: readonly string[]
  readonly quotationsEnabled: boolean
  readonly tendersEnabled: boolean
  readonly quotationsCreateEnabled: boolean
  readonly tendersCreateEnabled: boolean
  readonly tenderPolicy: TenderPolicy
}

type Workflows = Pick<
  BusinessSettings,
  'quotationsEnabled' | 'tendersEnabled' | 'quotationsCreateEnabled' | 'tendersCreateEnabled'
>
export type StoredSettings = Omit<BusinessSettings, keyof Workflows | 'tenderPolicy'>

/** The settings that the database keeps as 0 or 1. */
const switches: {
  readonly [Name in keyof StoredSettings as StoredSettings[Name] extends boolean ? Name : never]: true
} = {
  salespersonShowStock: true,
  requireShiftBeforeSale: true,
  autoGenerateSku: true,
  showSkuField: true,
  showBarcodeField: true,
  debtsEnabled: true,
  receiptLogoEnabled: true,
  askCustomerNameOnReceipt: true,
}

const closingSections: readonly string[] = ['performance', 'purchases', 'cash', 'control', 'staff']

/** The sections of the day-closing report that a workspace preset starts with. */
export const defaultWorkspaceSections: Readonly<Record<BusinessSettings['workspacePreset'], readonly string[]>> = {
  standard: closingSections,
  fast_cashier: ['performance', 'cash', 'control'],
  inventory_focus: ['performance', 'purchases', 'control'],
  service_focus: ['performance', 'cash', 'control', 'staff'],
}

/** The sections of the day-closing report that were asked for, never without the first one. */
export function normalizeClosingSections(chosen: unknown): string[] {
  if (!Array.isArray(chosen)) return ['performance']
  const sections = [...new Set(chosen.map(asText).filter((key) => closingSections.includes(key)))]
  return sections.includes('performance') ? sections : ['performance', ...sections]
}

function storedSections(text: string): string[] {
  try {
    return normalizeClosingSections(JSON.parse(text || '[]'))
  } catch {
    return [...closingSections]
  }
}

function hasHistory(db: Db, table: 'quotations_v24' | 'tenders' | 'customer_orders_v24'): boolean {
  try {
    return get(db, `SELECT 1 FROM ${table} LIMIT 1`) !== undefined
  } catch {
    return false
  }
}

/** Two spellings of a business category that differ only in case, accents or spacing give the same key. */
function normalizeBusinessProfile(value: unknown): string {
  return withoutAccents(asText(value).trim().toLowerCase()).replace(/\s+/g, ' ')
}

const tradingCategories: ReadonlySet<string> = new Set(['trading & distribution', 'ubucuruzi & ikwirakwiza'])

/**
 * Which trading workflows a business profile opens. Records that exist keep their workflow reachable when the profile
 * changes, but only the profile lets new ones be made.
 */
function businessWorkflowCapabilities(
  db: Db,
  profile: { businessCategory: unknown; businessSubcategory: unknown },
): Workflows {
  const subcategory = normalizeBusinessProfile(profile.businessSubcategory)
  const quotations =
    tradingCategories.has(normalizeBusinessProfile(profile.businessCategory)) || /quotation|devis/.test(subcategory)
  const tenders = /tender|amasoko/.test(subcategory)
  return {
    quotationsEnabled: quotations || hasHistory(db, 'quotations_v24'),
    // Customers' orders stand on the tenders' page.
    tendersEnabled: tenders || hasHistory(db, 'tenders') || hasHistory(db, 'customer_orders_v24'),
    quotationsCreateEnabled: quotations,
    tendersCreateEnabled: tenders,
  }
}

/** A setting and its column share one name, so none is saved that isn't read again: the next save would empty it. */
const settingOf = (column: string) => column.replace(/_(.)/g, (_, letter: string) => letter.toUpperCase())
export const columnOf = (setting: string) => setting.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)

/** The business profile and its switches, read anew at every call; null before the business is set up. */
export function getSettings(db: Db): BusinessSettings | null {
  const row = get(db, 'SELECT * FROM business_settings WHERE id = 1')
  if (!row) return null
  const { id: _, updated_at, updated_by, closing_report_sections, ...columns } = row
  const stored = Object.fromEntries(
    Object.entries(columns).map(([column, value]) => {
      const name = settingOf(column)
      return [name, name in switches ? Boolean(value) : value]
    }),
  )
  const workflows = businessWorkflowCapabilities(db, {
    businessCategory: stored.businessCategory,
    businessSubcategory: stored.businessSubcategory,
  })
  const tenderPolicy = readTenderPolicyV24(db)
  const tendersDecided =
    tenderPolicy.enabled === null
      ? {}
      : { tendersEnabled: tenderPolicy.enabled, tendersCreateEnabled: tenderPolicy.enabled }
  return {
    ...(stored as unknown as BusinessSettings),
    closingReportSections: storedSections(asText(closing_report_sections)),
    ...workflows,
    ...tendersDecided,
    tenderPolicy,
  }
}
