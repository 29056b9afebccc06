/** What every configuration must be, whether it leaves this desktop or arrives here. The first broken rule is told. */
import { expenseModes } from '../../finance/staff/policy.ts'
import { hasExactly, isRecord, jsonRecord } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { canonicalJson } from '../../shared/canonicalJson.ts'
import { businessTypes } from '../../shared/choices.ts'
import { LONGEST_SHARED_LOGO, storedLogoPattern } from '../../shared/logo.ts'
import { tenderStaffRights } from '../../shared/tenders/access.ts'
import {
  type BusinessConfigurationSnapshot,
  CONFIGURATION_TAX_TABLES_V24,
  EXPENSE,
  fieldsOf,
  LOGO,
  PROFILE,
  refuse,
} from './document.ts'

/**
 * The sections that must be present. taxDelegations is left out because a document may come
 * without it; validate adds it when it is there.
 */
const sections = ['profile', 'currencies', 'expensePolicy', 'expenseCategories', 'tenderPolicy', 'tax']

/**
 * An unknown key is refused just as a missing one is, so nothing unchecked travels along with the
 * document.
 */
function withKeys(value: unknown, keys: readonly string[]): Untrusted {
  return hasExactly(value, keys) ? value : refuse('schema is invalid')
}

const listOf = (value: unknown, most: number, failure: string): unknown[] =>
  Array.isArray(value) && value.length <= most ? value : refuse(failure)

/**
 * Booleans and undefined are no cells, so a flag inside a profile or tax row has to come as a
 * number or a text.
 */
const isCell = (value: unknown) => value === null || typeof value === 'string' || typeof value === 'number'
const isFlag = (value: unknown) => typeof value === 'boolean'
/**
 * Compares strictly: the text "1" does not pass for the number 1.
 */
const isOneOf = (value: unknown, ...allowed: unknown[]) => allowed.includes(value)
/**
 * The type is tested first, since a regular expression would turn null into the text "null" and
 * test that.
 */
const matches = (value: unknown, form: RegExp): value is string => typeof value === 'string' && form.test(value)
const isGlobalId = (value: unknown) => matches(value, /^[0-9a-f-]{36}$/i)
const memberOf = (item: unknown, key: string) => (isRecord(item) ? item[key] : undefined)
/**
 * A set drops repeats, so RWF, USD, RWF leaves 2 of 3. Items without the key count as equal to one
 * another.
 */
const hasRepeats = (items: unknown[], key: string) =>
  new Set(items.map((item) => memberOf(item, key))).size < items.length

/** Answers a test that refuses what it has been given before. */
function onlyOnce(failure: string): (key: string) => void {
  // Each call of onlyOnce starts its own set, which the returned test keeps between its calls.
  const seen = new Set<string>()
  return (key) => void (seen.has(key) ? refuse(failure) : seen.add(key))
}

function checkProfile(profile: Untrusted): void {
  for (const key of PROFILE) {
    const value = profile[key]
    if (!isCell(value)) refuse('profile field is invalid')
    if (typeof value === 'string' && value.length > (key === LOGO ? LONGEST_SHARED_LOGO : 2000))
      refuse('profile field is too large')
  }
  // A profile without a logo, as null or an empty text, passes.
  if (profile[LOGO] && !matches(profile[LOGO], storedLogoPattern)) refuse('logo must be a bounded image')
  if (!isOneOf(profile.language, 'en', 'rw') || !isOneOf(profile.business_type, ...businessTypes))
    refuse('profile mode is invalid')
}

function checkCurrencies(section: unknown): void {
  const currencies = listOf(section, 100, 'currencies are invalid')
  // Exactly one base currency: none is refused, and so are two. Items that are no records are
  // merely not counted here; the loop below refuses them.
  if (currencies.filter((item) => memberOf(item, 'isBase') === true).length !== 1) refuse('currencies are invalid')
  if (hasRepeats(currencies, 'code')) refuse('duplicate currency codes are invalid')
  for (const item of currencies) {
    const { code, decimalPrecision, isBase } = withKeys(item, ['code', 'name', 'symbol', 'decimalPrecision', 'isBase'])
    // Codes are capitals only, so the exact comparison for duplicates above is enough.
    if (!matches(code, /^[A-Z]{3}$/) || !isOneOf(decimalPrecision, 0, 1, 2, 3, 4, 5, 6) || !isFlag(isBase))
      refuse('currency is invalid')
  }
}

function checkExpenseCategories(section: unknown): void {
  // One set serves ids and names alike, and the prefixes keep a name from clashing with an id.
  // "Rent" and " rent " both become "name rent", so the second is refused.
  const once = onlyOnce('duplicate expense category identity or name')
  for (const item of listOf(section, 5000, 'expense categories are invalid')) {
    const { id, name, is_active } = withKeys(item, ['id', 'name', 'is_active'])
    // The name needs at least one visible character; a blank one fails.
    if (!isGlobalId(id) || !matches(name, /\S/) || name.length > 120 || !isOneOf(is_active, 0, 1))
      refuse('expense category is invalid')
    // An id may arrive in either letter case, so both spellings count as the same one.
    once(`id ${id.toLowerCase()}`)
    once(`name ${name.trim().toLowerCase()}`)
  }
}

function checkTenderPolicy({ enabled, inventoryManager, salesperson }: Untrusted): void {
  for (const rights of [inventoryManager, salesperson])
    if (!Object.values(withKeys(rights, tenderStaffRights)).every(isFlag)) refuse('Tender policy is invalid')
  // null is a valid third state besides on and off.
  if (!isOneOf(enabled, true, false, null)) refuse('Tender policy is invalid')
}

function checkTaxDelegations(section: unknown): void {
  const delegations = listOf(section, 500, 'tax delegations are invalid')
  if (!delegations.every(isRecord) || hasRepeats(delegations, 'staffId')) refuse('tax delegations are invalid')
  for (const item of delegations) {
    const keys = ['staffId', 'approvedBy', 'productAssign', 'bulkAssign', 'revision']
    const { staffId, approvedBy, productAssign, bulkAssign, revision } = withKeys(item, keys)
    // Bulk assignment requires product assignment: the pair false and true is refused, while true
    // and false passes.
    const hasRights = isFlag(productAssign) && isFlag(bulkAssign) && (productAssign || !bulkAssign)
    // isSafeInteger already turns texts away, so Number converts nothing here and only satisfies
    // the type checker.
    const hasRevision = Number.isSafeInteger(revision) && Number(revision) >= 1
    if (!isGlobalId(staffId) || !isGlobalId(approvedBy) || !hasRights || !hasRevision)
      refuse('tax delegation is invalid')
  }
}

function checkTax(tax: Untrusted): void {
  for (const shared of CONFIGURATION_TAX_TABLES_V24) {
    // A new test for each table, so the same identity may occur in two different tables.
    const once = onlyOnce(`duplicate ${shared.table} tax identity`)
    for (const item of listOf(tax[shared.table], 5000, 'tax catalogue is invalid')) {
      const row = withKeys(item, fieldsOf(shared))
      if (!Object.values(row).every(isCell)) refuse('tax record is invalid')
      // Written as a JSON array so that fields cannot run together: "a b" with "c" stays distinct
      // from "a" with "b c". Letter case makes no difference, nor does 1 against "1".
      once(JSON.stringify(shared.identity.map((field) => String(row[field]).toLowerCase())))
    }
  }
}

/**
 * Checks the keys of the sections first, because the later checks read those fields directly. It
 * answers with the given object itself, not a copy.
 */
export function validate(given: unknown): BusinessConfigurationSnapshot {
  const hasDelegations = memberOf(given, 'taxDelegations') !== undefined
  const document = withKeys(given, hasDelegations ? [...sections, 'taxDelegations'] : sections)
  const profile = withKeys(document.profile, PROFILE)
  const expensePolicy = withKeys(document.expensePolicy, EXPENSE)
  const taxTables = CONFIGURATION_TAX_TABLES_V24.map(({ table }) => table)
  const tax = withKeys(document.tax, taxTables)
  const tenderPolicy = withKeys(document.tenderPolicy, ['enabled', 'inventoryManager', 'salesperson'])
  // Measured on the canonical text, before the longer checks go through the lists row by row.
  if (canonicalJson(document).length > 1_800_000) refuse('is too large')
  checkProfile(profile)
  checkCurrencies(document.currencies)
  if (!isOneOf(expensePolicy.mode, ...expenseModes)) refuse('expense mode is invalid')
  checkExpenseCategories(document.expenseCategories)
  checkTenderPolicy(tenderPolicy)
  if (hasDelegations) checkTaxDelegations(document.taxDelegations)
  checkTax(tax)
  return given as BusinessConfigurationSnapshot
}

/**
 * For a configuration that arrives as text. Those who apply it read it through here before their
 * transaction opens, so a broken document changes nothing.
 */
export const readDocument = (body: string) => validate(jsonRecord(body))
