/** The editor's form, as texts. It works out no money: the back end prices what is saved. */
import type { BusinessCurrency } from '../../../business/money/currencies.ts'
import type { ExchangeRateSource } from '../../../business/money/snapshots.ts'
import type { QuotationLine, QuotationPayload } from '../../../quotations/content.ts'
import type { NamedCustomer } from '../../../quotations/customers.ts'
import type { QuotationDraftInput } from '../../../quotations/payload.ts'
import type { OriginalSource } from '../../../shared/intake/files.ts'
import { frozenRate, type QuotationLineKind } from '../../../shared/quotations.ts'
import { type CommercialTaxProfile, lacksDefaultTax } from '../../../shared/tax/flat.ts'
import { isInForce } from '../../../shared/tax/policy.ts'
import type { ProductInUnits } from '../../../shared/units.ts'
import { todayIsoDate } from '../../kit/format/dates.ts'
import type { useFields } from '../../kit/index.ts'
import { theOnly } from '../productFinder.ts'

export interface CatalogItem {
  readonly id: number
  readonly name: string
  readonly sku: string | null
  readonly unit: string
  readonly unitOptions: ProductInUnits['unitOptions']
  readonly sellingPrice: number
  readonly minSellPrice?: number | null
  readonly maxSellPrice?: number | null
}

/** What the editor offers. */
export interface DraftChoices {
  readonly customers: readonly NamedCustomer[]
  readonly products: readonly CatalogItem[]
  readonly currencies: readonly BusinessCurrency[]
  readonly baseCurrency: string
  readonly taxProfiles: readonly CommercialTaxProfile[]
  /** The lines are taxed by their groups, whatever profile is chosen. */
  readonly hasTaxGroups: boolean
}

export interface QuotationDraftLine {
  readonly kind: QuotationLineKind
  readonly productId: string
  readonly description: string
  readonly specification: string
  readonly unit: string
  readonly quantity: string
  /** Minor units of the base currency, as the catalogue's prices are. */
  readonly unitPrice: string
  /** What the catalogue asked for the last product when it was chosen. Any other price was typed. */
  readonly catalogPrice?: string
  readonly priceOverrideReason: string
}

export type CustomerMode = 'none' | 'new' | 'existing'

export interface QuotationDraftForm {
  readonly customerMode: CustomerMode
  readonly customerId: string
  readonly customerCurrency: string
  readonly exchangeRate: string
  readonly rateSource: ExchangeRateSource
  /** Empty for no tax. */
  readonly taxProfileId: string
  readonly validUntil: string
  readonly notes: string
  readonly lines: readonly QuotationDraftLine[]
  /** The customer's file, which goes with the next save. */
  readonly original: OriginalSource | undefined
}

export type DraftFields = ReturnType<typeof useFields<QuotationDraftForm>>

function emptyQuotationLine(kind: QuotationLineKind = 'catalog'): QuotationDraftLine {
  const texts = { productId: '', description: '', specification: '', unitPrice: '', priceOverrideReason: '' }
  return { kind, ...texts, unit: kind === 'service' ? 'service' : 'pcs', quantity: '1' }
}

const idText = (record: { readonly id: number } | undefined) => (record ? String(record.id) : '')

const usualProfile = (profiles: DraftChoices['taxProfiles']) =>
  profiles.find(({ isDefault }) => isDefault === 1) ?? profiles[0]

/** None before the first tax begins. One that has run out stays, and is refused: its quotations would lose it unseen. */
function startingProfile(profiles: DraftChoices['taxProfiles']): CommercialTaxProfile | undefined {
  const usual = usualProfile(profiles)
  const today = todayIsoDate()
  return usual && (isInForce(usual, today) || lacksDefaultTax(profiles, today)) ? usual : undefined
}

export function newDraftForm({ baseCurrency, taxProfiles }: DraftChoices): QuotationDraftForm {
  return {
    customerMode: 'none',
    customerId: '',
    customerCurrency: baseCurrency,
    exchangeRate: '1',
    rateSource: 'MANUAL',
    taxProfileId: idText(startingProfile(taxProfiles)),
    validUntil: '',
    notes: '',
    lines: [emptyQuotationLine()],
    original: undefined,
  }
}

/** A saved draft names its products and its tax by their words only, so they are looked up again. */
export function savedDraftForm(
  { customerId, payload }: { readonly customerId: number | null; readonly payload: QuotationPayload },
  { customers, products, taxProfiles }: DraftChoices,
): QuotationDraftForm {
  const named = customers.filter(({ name }) => name === payload.customer_name)
  const customer =
    customers.find(({ id }) => id === customerId) ??
    named.find(({ phone }) => (phone ?? '') === (payload.customer_phone ?? '')) ??
    named[0]
  const byName = Map.groupBy(products, ({ name }) => name)
  const gross = payload.gross_money_snapshot
  return {
    customerMode: customer ? 'existing' : 'none',
    customerId: idText(customer),
    customerCurrency: gross.original_currency,
    exchangeRate: frozenRate(gross),
    rateSource: gross.rate_source,
    taxProfileId: idText(profileOf(payload, taxProfiles)),
    validUntil: payload.valid_until ?? '',
    notes: payload.notes ?? '',
    lines: payload.lines.map((line) => savedLine(line, byName.get(line.product_name))),
    original: undefined,
  }
}

/** A draft whose rate has changed since must not open as "No tax" and be saved so, unseen. */
function profileOf(payload: QuotationPayload, profiles: DraftChoices['taxProfiles']): CommercialTaxProfile | undefined {
  if (!payload.tax_name) return undefined
  const isNamed = ({ name }: CommercialTaxProfile) => name === payload.tax_name
  const alike = profiles.filter(
    ({ rateBps, priceMode }) => rateBps === payload.tax_rate_bps && priceMode === payload.tax_price_mode,
  )
  return alike.find(isNamed) ?? alike[0] ?? profiles.find(isNamed) ?? usualProfile(profiles)
}

function savedLine(line: QuotationLine, ofThatName: readonly CatalogItem[] | undefined): QuotationDraftLine {
  return {
    kind: line.kind ?? 'catalog',
    productId: idText(line.product_id ? theOnly(ofThatName) : undefined),
    description: line.product_name,
    specification: line.specification ?? '',
    unit: line.unit || 'pcs',
    quantity: String(line.quantity),
    unitPrice: String(line.quoted_unit_price_base_minor ?? line.unit_price_money_snapshot.base_amount_minor),
    catalogPrice: String(line.standard_unit_price_base_minor ?? ''),
    priceOverrideReason: line.price_override_reason ?? '',
  }
}

export function isBlank(line: QuotationDraftLine): boolean {
  const { productId, description, quantity, unitPrice, priceOverrideReason } = line
  return quantity === '1' && !(productId || description.trim() || unitPrice || priceOverrideReason)
}

/** The form holds nothing but a catalogue line for which nothing was chosen. */
function isUnchosen(lines: readonly QuotationDraftLine[]): boolean {
  const line = theOnly(lines)
  return line?.kind === 'catalog' && !line.productId && !line.unitPrice
}

export function withLineAdded(lines: readonly QuotationDraftLine[], kind: QuotationLineKind): QuotationDraftLine[] {
  return [...(kind !== 'catalog' && isUnchosen(lines) ? [] : lines), emptyQuotationLine(kind)]
}

export function withLinesImported(
  lines: readonly QuotationDraftLine[],
  imported: readonly QuotationDraftLine[],
): QuotationDraftLine[] {
  const line = theOnly(lines)
  return [...(line && isBlank(line) ? [] : lines), ...imported]
}

export function withKind(line: QuotationDraftLine, kind: QuotationLineKind): QuotationDraftLine {
  return { ...emptyQuotationLine(kind), quantity: line.quantity, priceOverrideReason: line.priceOverrideReason }
}

/** A typed price stays. The catalogue's goes with its product; 0 is none, and would give the goods away unseen. */
export function withProduct(line: QuotationDraftLine, product: CatalogItem | undefined): QuotationDraftLine {
  const typed = line.unitPrice === line.catalogPrice ? '' : line.unitPrice
  const catalogPrice = String(product?.sellingPrice ?? '')
  return { ...line, productId: idText(product), catalogPrice, unitPrice: typed || String(product?.sellingPrice || '') }
}

export function draftInput(form: QuotationDraftForm): QuotationDraftInput {
  const { customerCurrency, exchangeRate, rateSource, validUntil, notes, original } = form
  // A draft may hold the customer's file alone.
  const lines = original && isUnchosen(form.lines) ? [] : form.lines
  return {
    customerId: form.customerMode === 'none' ? null : Number(form.customerId),
    customerCurrency,
    exchangeRate,
    rateSource,
    rateEffectiveAt: new Date().toISOString(),
    // Without an id the default profile would be charged.
    taxProfileId: Number(form.taxProfileId),
    validUntil,
    notes,
    ...(original && { sourceDocument: original }),
    lines: lines.map(({ productId, quantity, unitPrice, catalogPrice: _, ...texts }) => ({
      ...texts,
      productId: texts.kind === 'catalog' ? Number(productId) : null,
      quantity: Number(quantity),
      ...(unitPrice !== '' && { unitPrice: Number(unitPrice) }),
    })),
  }
}
