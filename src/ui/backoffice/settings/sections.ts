/*
 * Fixes which settings sections exist and in what order, and finds them by search words. The two
 * key lists are joined into `settingsSections`, from which the `SettingsSection` type is derived,
 * so lists and type can't drift apart. Search results are filtered from that same list and
 * therefore keep the page's order, not one of relevance.
 */
import { build } from '../../../shared/build.ts'

/**
 * `as const` is what makes the keys literals; without it `SettingsSection` would be any string,
 * and the tables keyed by it would no longer be checked for gaps.
 */
export const coreSettingsSections = [
  'business',
  'currency',
  'pos',
  'cash',
  'inventory',
  'returns',
  'closing',
  'printing',
] as const

const advancedSettingsSections = ['taxes', 'tenders', 'expenses', 'mobile', 'connected', 'sync', 'backup'] as const

/** In the order of the page. */
export const settingsSections = [...coreSettingsSections, ...advancedSettingsSections] as const

/**
 * A new key must also get search words below and a row in `sectionTable.tsx`, or neither table
 * compiles.
 */
export type SettingsSection = (typeof settingsSections)[number]

/** What owners type when they look for a section, in English and Kinyarwanda. */
const settingsSearchWords: Readonly<Record<SettingsSection, string>> = {
  business:
    'business appearance shop company name contact tin phone email address language logo branding theme color category subcategory workspace business type operating model quotations devis ubucuruzi imigaragarire isura ikirango nimero aderesi ururimi',
  currency: 'currencies exchange rates base currency rwf usd cny fx forex money conversion amafaranga ivunjisha',
  pos: 'point of sale pos pricing cashier salesperson stock visibility price override igurisha kugurisha ibiciro',
  cash: 'shifts cash control customer credit debts installments variance till shift no kugenzura umwenda amadeni amafaranga inguzanyo',
  inventory:
    'inventory stock control sku barcode identifiers count variance stocktaking ububiko no kugenzura ibicuruzwa',
  returns: 'returns refunds approvals threshold refund limit money back ibigaruwe no kwemeza gusubiza ibicuruzwa',
  closing: 'closing daily report sections performance purchases cash staff reports gusoza umunsi na raporo',
  printing:
    'printing receipt logo customer name named receipt thermal paper print invoice gucapa inyemezabuguzi izina ry umukiriya',
  tenders:
    'tender module institutional trading procurement sourcing delivery customer purchase order po bid price staff inventory manager salesperson amasoko ubucuruzi ibigo ibiciro gutanga',
  expenses:
    'expenses staff spending operating costs transport meals categories approval limit staff permissions amafaranga ibikorwa abakozi yakoreshejwe ikiguzi umukozi kwemeza',
  taxes:
    'taxes vat tax profile taxation tax rate tax treatment standard rated zero rated exempt no tax inclusive exclusive default effective dates rra ebm imisoro na umusoro tva gusonerwa',
  mobile: 'mobile access android phone qr owner link enrollment device guhuza igikoresho telefone telefoni',
  connected: `data protection automatic backups reports email drive ${build.mailDomain} business continuity alerts cloud safety kubika amakuru raporo`,
  sync: 'corvanet synchronization sync core branch devices cloud enrollment multi device offline reconnect conflict server connection ihuza guhuza ubucuruzi amashami ibikoresho',
  backup: 'backup data restore reset business recovery kugarura amakuru',
}

/** The sections that a search finds: each word of it is part of one of their words. */
export function matchingSections(query: string): SettingsSection[] {
  // Splits at everything that isn't a letter or digit of any script. A query without any, such as
  // "" or "&", gives no parts.
  const wanted = query.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []
  return settingsSections.filter((section) => {
    const words = settingsSearchWords[section].split(' ')
    // With no parts `every` is true, so an empty query finds all sections. "Tax rate" becomes
    // "tax" and "rate" and finds only `taxes`: `currency` has "rates" but no word containing
    // "tax".
    return wanted.every((part) => words.some((word) => word.includes(part)))
  })
}
