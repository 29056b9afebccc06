/*
 * Turns the untrusted values of the settings page into values fit to store, one reader for each
 * field. The table of readers is also the list of what gets saved: updateSettings walks its keys
 * in order and calls readSetting for each. Some readers throw on bad input, others fall back to a
 * default, and the one for debts also consults the database before it lets the feature go off.
 */
import type { Db } from '../../db/sql.ts'
import { asText, isColour, oneOf, optionalText, safeText, wholeAmount } from '../../gateway/input.ts'
import { businessTypes, priceOverridePolicies } from '../../shared/choices.ts'
import { LONGEST_LOGO, storedLogoPattern } from '../../shared/logo.ts'
import { refuseOpenDebts } from './debts.ts'
import { backgroundThemes, normalizeClosingSections, type StoredSettings, workspacePresets } from './record.ts'

/**
 * A string[] is allowed for the report sections; updateSettings turns it into JSON for its column.
 */
type Read = (value: unknown, db: Db) => string | number | boolean | null | string[]

/** Without a reader, a setting would never be saved. The currency and the starter data are chosen elsewhere. */
type Readers = Readonly<Record<Exclude<keyof StoredSettings, 'currency' | 'starterDataProfile'>, Read>>

/**
 * What the owner's settings page saves: each field with the reader that answers the value to store. The first reader
 * that refuses decides the message, so the order counts. The first setup reads its fields here too.
 */
export const settingsFields = {
  shopName: (value) => safeText(value, 'Shop name'),
  // Anything but 'rw' becomes 'en', without an error.
  language: (value) => (value === 'rw' ? 'rw' : 'en'),
  primaryColor: themeColour,
  secondaryColor: themeColour,
  backgroundTheme: (value) => oneOf(backgroundThemes, value, 'neutral'),
  businessType: (value) => oneOf(businessTypes, value, 'retail'),
  // Unlike the subcategory, the category may not be null in the stored record, hence the default.
  businessCategory: (value) => optionalText(value, 80) ?? 'General',
  // This free text also opens features: getSettings looks in it for words such as "devis" or
  // "tender", so "Tender supplies" enables tenders unless the tender policy decides otherwise.
  businessSubcategory: (value) => optionalText(value, 100),
  workspacePreset: (value) => oneOf(workspacePresets, value, 'standard'),
  salespersonShowStock: onUnlessFalse,
  salespersonPriceOverridePolicy: (value) => oneOf(priceOverridePolicies, value, 'none'),
  contactPhone: (value) => optionalText(value, 60),
  contactEmail: (value) => optionalText(value, 120),
  tin: (value) => optionalText(value, 80),
  address: (value) => optionalText(value, 250),
  requireShiftBeforeSale: Boolean,
  cashVarianceTolerance: wholeAmount,
  refundApprovalThreshold: wholeAmount,
  stockVarianceApprovalThreshold: wholeAmount,
  autoGenerateSku: onUnlessFalse,
  showSkuField: onUnlessFalse,
  showBarcodeField: onUnlessFalse,
  debtsEnabled: debtsSwitch,
  businessLogoDataUrl: sanitizeLogoDataUrl,
  receiptLogoEnabled: Boolean,
  // Stricter than Boolean, which would take the text 'false' for true.
  askCustomerNameOnReceipt: (value) => value === true,
  closingReportSections: normalizeClosingSections,
} satisfies Readers

export type SettingsField = keyof typeof settingsFields

export function readSetting<Name extends SettingsField>(
  name: Name,
  value: unknown,
  db: Db,
): ReturnType<(typeof settingsFields)[Name]> {
  // Widening to Read lets one call serve every reader, whether or not it needs the database; the
  // cast then gives back the field's own type.
  const read: Read = settingsFields[name]
  return read(value, db) as ReturnType<(typeof settingsFields)[Name]>
}

function themeColour(value: unknown): string {
  if (!isColour(value)) throw new Error('Invalid theme color')
  return value
}

/**
 * A missing value means on, whereas the fields read by Boolean turn off when they are left out.
 */
function onUnlessFalse(value: unknown): boolean {
  return value !== false
}

function debtsSwitch(value: unknown, db: Db): boolean {
  // Only switching off needs the check. A missing value counts as off too, so it is refused while
  // debts are open.
  if (!value) refuseOpenDebts(db)
  return Boolean(value)
}

/**
 * An empty value clears the logo. The length is measured on the stored text, not on the image's
 * bytes, and comes before the pattern so that an oversized text is never matched.
 */
function sanitizeLogoDataUrl(value: unknown): string | null {
  const logo = asText(value).trim()
  if (!logo) return null
  if (logo.length > LONGEST_LOGO) throw new Error('Business logo is too large. Use an image smaller than 2 MB.')
  if (!storedLogoPattern.test(logo)) throw new Error('Business logo must be a PNG, JPG or WebP image')
  return logo
}
