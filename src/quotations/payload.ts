/** Prices a draft. Everything is taken afresh at every save: the customer's details, prices, taxes and the rate. */

import { randomUUID } from 'node:crypto'
import { baseCurrency, enabledCurrency } from '../business/money/currencies.ts'
import { originalAmountMinor } from '../business/money/exact.ts'
import { isRateTime, rateBetween, rateSourceOf } from '../business/money/snapshots.ts'
import { getSettings } from '../business/settings/record.ts'
import { assertLocalTaxPolicyAuthorityV24, hasStructuredTaxPolicy } from '../business/tax/assignments.ts'
import { resolveBusinessTaxV24, resolveProductTaxV24 } from '../business/tax/effectiveTax.ts'
import type { SaleLineTax } from '../business/tax/saleSnapshots.ts'
import { calculateTaxLineV24 } from '../business/tax/taxLine.ts'
import { resolveCommercialTaxProfileV24 } from '../business/tax/taxProfiles.ts'
import { roundBaseQuantityV3 } from '../business/units/quantities.ts'
import { localDateIso, normalizeUtcTimestamp, now } from '../db/clock.ts'
import { ensureEntityGlobalIdV24 } from '../db/globalIds.ts'
import { isDateText } from '../db/localDay.ts'
import { type Db, get } from '../db/sql.ts'
import { asNumber, asText, idOf, optionalText, plausibleAmount, reqText, requiredAmount } from '../gateway/input.ts'
import type { Untrusted } from '../gateway/operation.ts'
import type { CustomerCurrencyRequest } from '../sales/currency.ts'
import type { Customer } from '../sales/customers.ts'
import type { PriceBounds, PriceRules } from '../sales/priceOverrides.ts'
import type { OriginalSource } from '../shared/intake/files.ts'
import { longestTexts } from '../shared/intake/rows.ts'
import { lineTotal } from '../shared/lineTotal.ts'
import { FX_RATE_SCALE_V24, normalizeCurrencyCodeV24 } from '../shared/money.ts'
import { mayQuotePrice, QUOTATION_LINE_KINDS, type QuotationLineKind } from '../shared/quotations.ts'
import type { UserRole } from '../shared/roles.ts'
import { sumOf } from '../shared/sumOf.ts'
import { taxPartsV24 } from '../shared/tax/flat.ts'
import type { TaxParts } from '../shared/tax/policy.ts'
import { TAX_BY_GROUPS } from '../shared/tax/policy.ts'
import type { QuotationAmounts, QuotationLine, QuotationMoneySnapshot, QuotationPayload } from './content.ts'
import { currentDeviceId, type Quotation } from './store.ts'

/**
 * What the caller may send for one line. The fields reach buildLine untrusted, so these types
 * promise nothing until each value has been read there.
 */
interface QuotationLineInput {
  readonly kind?: QuotationLineKind
  readonly productId?: number | null
  /** With the unit, only for a line without product. */
  readonly description?: string
  readonly unit?: string
  readonly specification?: string
  readonly quantity: number
  /** In minor units of the base currency; none for the catalogue's price. */
  readonly unitPrice?: number
  readonly priceOverrideReason?: string
}

export interface QuotationDraftInput extends CustomerCurrencyRequest {
  readonly customerId?: number | null
  /** 0 quotes without tax; absent leaves it to the default profile. */
  readonly taxProfileId?: number
  readonly validUntil?: string
  readonly notes?: string
  readonly lines: readonly QuotationLineInput[]
  readonly sourceDocument?: OriginalSource
}

type Draft = Untrusted<QuotationDraftInput>

/** The payload of a new quotation, still without its number, or of the next revision of a draft. */
export function buildPayload(db: Db, input: Draft, role: UserRole, earlier?: Quotation): QuotationPayload {
  // Taken once, so that a new quotation has the same created_at and updated_at. A later revision
  // keeps the created_at of the earlier payload.
  const time = now().toISOString()
  const customer = customerOf(db, input.customerId)
  const money = quoteMoney(db, input)
  const taxes = taxBasis(db, input.taxProfileId)
  // Anything but a list counts as no lines. That is allowed where a customer's file comes along or
  // a draft already exists; a new quotation with neither is refused.
  const asked: readonly unknown[] = Array.isArray(input.lines) ? input.lines : []
  if (asked.length === 0 && !input.sourceDocument && !earlier)
    throw new Error('Add a quotation line or upload the customer original')
  // An owner quotes at any price. For other roles the setting decides, and where none is stored
  // the strictest policy applies.
  const pricePolicy = role === 'owner' ? 'free' : getSettings(db)?.salespersonPriceOverridePolicy || 'none'
  // An empty entry becomes an empty object, so it fails with a message that names its line instead
  // of a type error. Lines are numbered from 1 for those messages.
  const lines = asked.map((line, at) => buildLine(db, { money, taxes, pricePolicy }, line ?? {}, at + 1))
  // A text that is no date isn't refused: the quotation is then saved without an end of validity.
  const validUntil = asText(input.validUntil)
  return {
    quotation_id: earlier?.entityId ?? randomUUID(),
    quote_number: earlier?.quoteNumber ?? 'PENDING',
    ...customer,
    status: 'draft',
    valid_until: isDateText(validUntil) ? validUntil : null,
    revision: (earlier?.revision ?? 0) + 1,
    conversion_authority_device_id: earlier?.authorityDeviceId ?? currentDeviceId(db),
    ...taxes.stated,
    ...amounts(money, totalsOf(lines)),
    converted_sale_id: null,
    notes: optionalText(input.notes, 1200),
    created_at: earlier?.payload.created_at ?? time,
    updated_at: time,
    lines,
    ...(earlier && { original_documents: earlier.payload.original_documents ?? [] }),
  }
}

/** Unlike an empty text, a record or a list is something, and is refused by whoever reads it. */
const isBlank = (value: unknown) =>
  value === undefined || value === null || (typeof value === 'string' && !value.trim())

/**
 * Tells three cases apart. A blank choice gives a quotation without customer, a value that is no
 * id is refused as invalid, and an id without an active customer is refused as unavailable. Name
 * and contact details are copied into the payload, so later changes to the customer don't reach a
 * saved revision.
 */
function customerOf(db: Db, customerId: unknown) {
  const id = idOf(customerId)
  if (!id && !isBlank(customerId)) throw new Error('Selected customer is invalid')
  const customer = get<Customer>(db, 'SELECT name, phone, email, address FROM customers WHERE id = ? AND is_active', id)
  if (id && !customer) throw new Error('Selected customer is unavailable')
  return {
    customer_id: customer ? ensureEntityGlobalIdV24(db, 'customer', id) : null,
    customer_name: customer?.name ?? null,
    customer_phone: customer?.phone ?? null,
    customer_email: customer?.email ?? null,
    customer_address: customer?.address ?? null,
  }
}

/**
 * Turns an amount in minor units of the base currency into a snapshot that holds both currencies
 * and the rate between them.
 */
type Money = (baseAmountMinor: number) => QuotationMoneySnapshot

/** Reads the currency and its rate once for all amounts of the quotation. */
function quoteMoney(db: Db, input: Draft): Money {
  const codeOf = (value: unknown) => asText(value).trim().toUpperCase()
  const base = baseCurrency(db)
  // The customer's currency goes first, then the general one, then the base currency. Blank texts
  // count as absent, because codeOf trims them to an empty string.
  const code = normalizeCurrencyCodeV24(codeOf(input.customerCurrency) || codeOf(input.currency) || base.code)
  const original = enabledCurrency(db, code)
  const source = rateSourceOf(codeOf(input.rateSource) || 'MANUAL', 'Unsupported quotation exchange-rate source')
  const time = asText(input.rateEffectiveAt).trim()
  if (time && !isRateTime(time)) throw new Error('Exchange-rate effective time is invalid')
  const effectiveAt = normalizeUtcTimestamp(time)
  // A quotation in the base currency has the rate 1, whatever rate was sent along. Any other
  // currency needs a rate from the caller, as no stored one is looked up here.
  const rate = original.code === base.code ? '1' : reqText(input.exchangeRate, 'Exchange rate', 80)
  const terms = {
    exchangeRateScaled: rateBetween(original.code, base.code, rate),
    originalPrecision: original.decimalPrecision,
    basePrecision: base.decimalPrecision,
  }
  // The returned function holds the rate and precisions read above, so all amounts of one save
  // share them and no amount goes back to the database.
  return (baseAmountMinor) => ({
    original_currency: original.code,
    original_amount_minor: originalAmountMinor({ ...terms, baseAmountMinor }),
    original_precision: terms.originalPrecision,
    exchange_rate_scaled: terms.exchangeRateScaled,
    exchange_rate_scale: FX_RATE_SCALE_V24,
    base_currency: base.code,
    base_amount_minor: baseAmountMinor,
    base_precision: terms.basePrecision,
    rate_effective_at: effectiveAt,
    rate_source: source,
  })
}

/**
 * Net, tax and gross are each converted from their own base amount. None is worked out from the
 * other two in the customer's currency.
 */
function amounts(money: Money, { net, tax, gross }: TaxParts): QuotationAmounts {
  return { net_money_snapshot: money(net), tax_money_snapshot: money(tax), gross_money_snapshot: money(gross) }
}

/** Summed in the base currency, so a converted total may differ from the sum of the converted lines. */
function totalsOf(lines: readonly QuotationLine[]): TaxParts {
  const sum = (part: keyof QuotationAmounts) => sumOf(lines, (line) => line[part].base_amount_minor)
  return { net: sum('net_money_snapshot'), tax: sum('tax_money_snapshot'), gross: sum('gross_money_snapshot') }
}

/**
 * How this save taxes. The stated part goes into the head of the payload, while taxLine splits one
 * amount into net, tax and gross. Only the structured policy fills frozen, which becomes the
 * line's tax_policy_snapshot.
 */
interface TaxBasis {
  readonly stated: Pick<QuotationPayload, 'tax_name' | 'tax_rate_bps' | 'tax_price_mode'>
  taxLine(name: string, productId: number | undefined, amount: number): TaxParts & { readonly frozen?: SaleLineTax }
}

function taxBasis(db: Db, taxProfileId: unknown): TaxBasis {
  // Read once, so that a save running over midnight taxes all its lines by the same day.
  const today = localDateIso()
  if (!hasStructuredTaxPolicy(db)) {
    const profile = resolveCommercialTaxProfileV24(db, { taxProfileId, atDate: today })
    // Without a profile the defaults apply: no name and a rate of 0, so the quotation states no
    // tax.
    const { name = null, rateBps = 0, priceMode = 'inclusive' } = profile ?? {}
    return {
      stated: { tax_name: name, tax_rate_bps: rateBps, tax_price_mode: priceMode },
      // One rate for the whole quotation. Name and product don't matter here; they are taken only
      // because the structured policy needs them.
      taxLine: (_name, _productId, amount) => taxPartsV24(amount, rateBps, priceMode),
    }
  }
  assertLocalTaxPolicyAuthorityV24(db)
  // Each line may have its own treatment, so the head carries just the marker and a rate of 0. The
  // real treatment has to be read from the tax_policy_snapshot of the lines.
  return {
    stated: { tax_name: TAX_BY_GROUPS, tax_rate_bps: 0, tax_price_mode: 'inclusive' },
    taxLine(name, productId, amount) {
      // A line without product has no treatment of its own and takes that of the business.
      const policy = productId ? resolveProductTaxV24(db, productId, today) : resolveBusinessTaxV24(db, today)
      // A missing treatment stops the whole save. It is never read as a rate of 0.
      if (policy.status !== 'assigned')
        throw new Error(`${name}: approved business/product tax treatment required before quotation`)
      const tax = calculateTaxLineV24(amount, policy)
      // Policy and result are kept together, so the line can still show how its tax came about
      // after the policy has changed.
      return { ...tax, frozen: { policy, tax } }
    },
  }
}

interface LineTerms {
  readonly money: Money
  readonly taxes: TaxBasis
  readonly pricePolicy: PriceRules['policy']
}

/**
 * Goes from item to name, quantity, price and tax in that order: the later messages name the item,
 * and the tax needs the finished amount. The first problem throws, so no line is ever half built.
 */
function buildLine(db: Db, terms: LineTerms, line: Untrusted<QuotationLineInput>, number: number): QuotationLine {
  const { kind, product } = itemOf(db, line, number)
  // For a product, name and unit come from the catalogue, and a typed description or unit doesn't
  // replace them.
  const name = product?.name ?? reqText(line.description, `Line ${number} description`, longestTexts.description)
  const unit = product ? product.unit || 'pcs' : reqText(line.unit, `Line ${number} unit`, longestTexts.unit)
  const specification = optionalText(line.specification, longestTexts.specification)
  // Rounded before it is checked, so a tiny quantity that rounds to 0 is refused as well. Text
  // that gives no finite number fails the same check.
  const quantity = roundBaseQuantityV3(asNumber(line.quantity))
  if (!Number.isFinite(quantity) || quantity <= 0) throw new Error(`${name} quantity must be greater than zero`)
  // A product whose price nobody has entered stands at 0. Only a typed 0 gives it away.
  const price = isBlank(line.unitPrice)
    ? product?.sellingPrice || undefined
    : requiredAmount(line.unitPrice, `${name} unit price`)
  // Reached when no price was typed and there is either no product or one that stands at 0.
  if (price === undefined) throw new Error(`${name}: enter a verified unit price`)
  // The catalogue's own price passes through this check too. A line without product has no bounds
  // to check against, so every role may price it.
  if (product) checkPrice(terms.pricePolicy, product, price)
  const amount = lineTotal(price, quantity)
  // Above 2^53 - 1 a number no longer holds each whole minor unit exactly, and the sums and tax
  // built on it would drift.
  if (!Number.isSafeInteger(amount)) throw new Error(`${name}: quotation amount is too large`)
  plausibleAmount(quantity)
  const taxed = terms.taxes.taxLine(name, product?.id, amount)
  const details = specification?.split(' — ') ?? []
  // Our own workbook writes the tax behind a product's name and details, and is taken in for the next quotation.
  const tax = taxed.frozen?.policy.name
  // The last part goes only if it equals the tax name and the description ends with it too. With
  // the tax "VAT 10", a specification "Blue — VAT 10" becomes "Blue", and "VAT 10" alone becomes
  // null. Otherwise the tax would stay behind as if it were a detail of the goods.
  if (product && details.at(-1) === tax && asText(line.description).endsWith(` — ${tax}`)) details.pop()
  // Without a product the quoted price is its own standard, so such a line never needs a reason.
  // For a product at 5000, a quoted 4500 demands a reason of the caller, while 5000 stores null.
  const standard = product?.sellingPrice ?? price
  return {
    line_id: randomUUID(),
    product_id: product ? ensureEntityGlobalIdV24(db, 'product', product.id) : null,
    product_name: name,
    unit,
    kind,
    specification: details.join(' — ') || null,
    quantity,
    unit_price_money_snapshot: terms.money(price),
    ...amounts(terms.money, taxed),
    standard_unit_price_base_minor: standard,
    quoted_unit_price_base_minor: price,
    price_override_reason:
      price === standard ? null : reqText(line.priceOverrideReason, `${name} price override reason`, 200),
    tax_policy_snapshot: taxed.frozen ?? null,
  }
}

interface QuotedProduct extends PriceBounds {
  readonly id: number
  readonly unit: string | null
  readonly sellingPrice: number
}

function itemOf(
  db: Db,
  line: Untrusted<QuotationLineInput>,
  number: number,
): { readonly kind: QuotationLineKind; readonly product?: QuotedProduct } {
  // Only a number above 0 names a product. A 0, a negative number or NaN counts as none.
  const productId = asNumber(line.productId)
  const namesProduct = productId > 0
  // A missing kind follows from the product: product 12 makes the line a catalog one, and no
  // product makes it a non-catalog good. A service has to be named as such.
  const wanted = line.kind || (namesProduct ? 'catalog' : 'non_catalog_good')
  const kind = QUOTATION_LINE_KINDS.find((known) => known === wanted)
  if (!kind) throw new Error('Select catalog goods, non-catalog goods or services')
  if (kind !== 'catalog') {
    // The contradiction is refused instead of dropping the product, which would quietly loosen the
    // price rules for that line.
    if (namesProduct) throw new Error('A non-catalog line must not carry an inventory product')
    return { kind }
  }
  if (!namesProduct) throw new Error('Select a catalog item')
  // Catches what the test above lets through, such as 12.5 or a number too large to be exact.
  if (!Number.isSafeInteger(productId)) throw new Error('Quotation product is invalid')
  // An inactive product, or one of another item type, is treated like one that doesn't exist.
  const product = get<QuotedProduct>(
    db,
    `SELECT id, name, unit, selling_price AS sellingPrice, min_sell_price AS minSellPrice, max_sell_price AS maxSellPrice
     FROM products WHERE id = ? AND is_active = 1 AND item_type = 'retail'`,
    productId,
  )
  if (!product) throw new Error(`Quotation line ${number}: product is not an active retail item`)
  return { kind, product }
}

/**
 * mayQuotePrice alone decides. What follows its refusal only picks the message that fits the
 * policy.
 */
function checkPrice(policy: PriceRules['policy'], product: QuotedProduct, price: number): void {
  if (mayQuotePrice(policy, product, price)) return
  const { name, sellingPrice } = product
  if (policy === 'none') throw new Error(`${name}: price override is not allowed for salespeople`)
  if (policy === 'owner_approval')
    throw new Error(`${name}: Owner approval is required before this price can be quoted`)
  // A bound that isn't set is shown as the selling price. At 5000 with a least price of 4500 and
  // no highest one, the message says between 4500 and 5000. The figures are minor units of the
  // base currency.
  const [least, most] = [product.minSellPrice ?? sellingPrice, product.maxSellPrice ?? sellingPrice]
  throw new Error(`${name}: quoted price must be between ${least} and ${most}`)
}
