import type { Db } from '../../db/sql.ts'
import { asText, isColour, oneOf, optionalText, safeText, wholeAmount } from '../../gateway/input.ts'
import { LONGEST_LOGO, storedLogoPattern } from '../../shared/logo.ts'
import { refuseOpenDebts } from './debts.ts'
import { defaultWorkspaceSections, normalizeClosingSections } from './record.ts'

const backgroundThemes: ReadonlySet<string> = new Set(['neutral', 'warm', 'cool'])
const businessTypes: ReadonlySet<string> = new Set(['retail', 'cafe', 'hybrid'])
const workspacePresets: ReadonlySet<string> = new Set(Object.keys(defaultWorkspaceSections))
const priceOverridePolicies: ReadonlySet<string> = new Set(['none', 'within_range', 'owner_approval'])

type Field = readonly [column: string, read: (value: unknown, db: Db) => string | number | boolean | null | string[]]

/**
 * What the owner's settings page saves: each field, its column and the reader that answers the value to store. The
 * first reader that refuses decides the message, so the order counts. The first setup reads its fields here too.
 */
export const settingsFields = {
  shopName: ['shop_name', (value) => safeText(value, 'Shop name')],
  language: ['language', (value) => (value === 'rw' ? 'rw' : 'en')],
  primaryColor: ['primary_color', themeColour],
  secondaryColor: ['secondary_color', themeColour],
  backgroundTheme: ['background_theme', (value) => oneOf(backgroundThemes, value, 'neutral')],
  businessType: ['business_type', (value) => oneOf(businessTypes, value, 'retail')],
  businessCategory: ['business_category', (value) => optionalText(value, 80) ?? 'General'],
  businessSubcategory: ['business_subcategory', (value) => optionalText(value, 100)],
  workspacePreset: ['workspace_preset', (value) => oneOf(workspacePresets, value, 'standard')],
  salespersonShowStock: ['salesperson_show_stock', onUnlessFalse],
  salespersonPriceOverridePolicy: [
    'salesperson_price_override_policy',
    (value) => oneOf(priceOverridePolicies, value, 'none'),
  ],
  contactPhone: ['contact_phone', (value) => optionalText(value, 60)],
  contactEmail: ['contact_email', (value) => optionalText(value, 120)],
  tin: ['tin', (value) => optionalText(value, 80)],
  address: ['address', (value) => optionalText(value, 250)],
  requireShiftBeforeSale: ['require_shift_before_sale', Boolean],
  cashVarianceTolerance: ['cash_variance_tolerance', wholeAmount],
  refundApprovalThreshold: ['refund_approval_threshold', wholeAmount],
  stockVarianceApprovalThreshold: ['stock_variance_approval_threshold', wholeAmount],
  autoGenerateSku: ['auto_generate_sku', onUnlessFalse],
  showSkuField: ['show_sku_field', onUnlessFalse],
  showBarcodeField: ['show_barcode_field', onUnlessFalse],
  debtsEnabled: ['debts_enabled', debtsSwitch],
  businessLogoDataUrl: ['business_logo_data_url', sanitizeLogoDataUrl],
  receiptLogoEnabled: ['receipt_logo_enabled', Boolean],
  askCustomerNameOnReceipt: ['ask_customer_name_on_receipt', (value) => value === true],
  closingReportSections: ['closing_report_sections', normalizeClosingSections],
} satisfies Record<string, Field>

export type SettingsField = keyof typeof settingsFields

export function readSetting<Name extends SettingsField>(
  name: Name,
  value: unknown,
  db: Db,
): ReturnType<(typeof settingsFields)[Name][1]> {
  const read: Field[1] = settingsFields[name][1]
  return read(value, db) as ReturnType<(typeof settingsFields)[Name][1]>
}

function themeColour(value: unknown): string {
  if (!isColour(value)) throw new Error('Invalid theme color')
  return value
}

function onUnlessFalse(value: unknown): boolean {
  return value !== false
}

function debtsSwitch(value: unknown, db: Db): boolean {
  if (!value) refuseOpenDebts(db)
  return Boolean(value)
}

function sanitizeLogoDataUrl(value: unknown): string | null {
  const logo = asText(value).trim()
  if (!logo) return null
  if (logo.length > LONGEST_LOGO) throw new Error('Business logo is too large. Use an image smaller than 2 MB.')
  if (!storedLogoPattern.test(logo)) throw new Error('Business logo must be a PNG, JPG or WebP image')
  return logo
}
