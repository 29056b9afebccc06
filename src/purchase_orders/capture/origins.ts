/** Where an order comes from decides its terms: entered by hand, or frozen by an accepted quotation or a won tender. */
import { type CurrencyUnit, enabledCurrency } from '../../business/money/currencies.ts'
import { type ExchangeRateSource, isRateTime, rateSources } from '../../business/money/snapshots.ts'
import { inScope, scopeValues } from '../../business/scope.ts'
import { resolveBusinessTaxV24, resolveProductTaxV24 } from '../../business/tax/effectiveTax.ts'
import { resolveCommercialTaxProfileV24 } from '../../business/tax/taxProfiles.ts'
import { localDateIso, now } from '../../db/clock.ts'
import { ensureEntityGlobalIdV24, localId } from '../../db/globalIds.ts'
import { type Db, get, value } from '../../db/sql.ts'
import { asText, isAmong, isGiven } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import type { QuotationLine, QuotationPayload } from '../../quotations/content.ts'
import { nameKey } from '../../quotations/customers.ts'
import { quotationsById, wasConverted } from '../../quotations/store.ts'
import { FX_RATE_SCALE_V24 } from '../../shared/money.ts'
import type { ProductTaxPolicy } from '../../shared/tax/policy.ts'
import type { FullTenderHead } from '../../shared/tenders/records.ts'
import { linesOf, tenderRow } from '../../tenders/rows.ts'
import type { Amounts } from '../amounts.ts'
import { namedId } from '../input.ts'
import {
  type CustomerOrderLine,
  type CustomerOrderOrigin,
  type CustomerOrderOriginKind,
  type CustomerOrderTerms,
  type CustomerSnapshot,
  currentScope,
} from '../orders.ts'

/**
 * Settles, for each kind of origin, the terms, customer snapshot and source lines that an order is
 * built on. A direct order gets its currency, rate and tax from the request and today's settings,
 * and offers no lines. A quotation or tender is looked up, checked for status, customer and
 * expected revision, and then supplies its own terms and lines. All three answer in the same
 * shape, so pricing and storing needn't know where an order came from, apart from the choice
 * between direct and sourced lines.
 */
export interface OriginChoice {
  readonly originKind?: CustomerOrderOriginKind
  readonly originId?: number
  /**
   * The revision that the caller has seen. For a quotation or tender it must match exactly, so
   * leaving it out is refused too.
   */
  readonly expectedOriginRevision?: number
  readonly currencyCode?: string
  /** The rest is asked of a direct order only. */
  readonly exchangeRateScaled?: number
  readonly rateSource?: ExchangeRateSource
  readonly rateEffectiveAt?: string
  /** 0 is no tax; absent leaves it to the business's tax group, or else to the default profile. */
  readonly taxProfileId?: number
}

/** A line before it has a quantity. */
export type OfferedLine = Omit<CustomerOrderLine, 'id' | 'entityId' | 'lineNo' | 'quantity' | keyof Amounts>

/**
 * What a draft finds under its source line ID. Without an accepted part, as for tenders, neither
 * the limit on quantity nor the sharing of amounts applies.
 */
interface SourceLine {
  readonly line: OfferedLine
  /** A quotation's line is shared out: what was accepted, for how much, and how much of it other orders have taken. */
  readonly accepted?: Amounts & { readonly quantity: number; readonly ordered: number }
}

export interface Origin {
  /**
   * Null for a direct order, which has no record to point to.
   */
  readonly id: number | null
  readonly snapshot: CustomerOrderOrigin
  readonly terms: CustomerOrderTerms
  /**
   * The snapshot to be stored. For a quotation it differs from the account's present details.
   */
  readonly customer: CustomerSnapshot
  /** For the lines of a direct order. Where no group is assigned, the terms count. */
  readonly taxGroupOf?: (productId: number | undefined) => ProductTaxPolicy | undefined
  /**
   * Keyed by the line ID as text, whatever type the source uses for it.
   */
  readonly lines: ReadonlyMap<string, SourceLine>
}

/**
 * The input is still unchecked, while the other fields have already been read and verified by the
 * caller.
 */
interface Asked {
  readonly input: Untrusted<OriginChoice>
  readonly customerId: number
  readonly customer: CustomerSnapshot
  readonly orderDate: string
  readonly base: CurrencyUnit
}

/**
 * Builds the terms for an order entered by hand. They hold for the whole order, but a tax group
 * found for a line goes before their rate.
 */
function direct(db: Db, { input, customer, orderDate, base }: Asked): Origin {
  // Without a currency the order is in the base currency.
  const code = asText(input.currencyCode).toUpperCase() || base.code
  const currency = enabledCurrency(db, code, 'Customer PO currency is not enabled')
  // In the base currency the rate equals its own scale, which is 1 to 1, and a rate in the request
  // isn't looked at. Any other currency must bring its rate.
  const rate = code === base.code ? FX_RATE_SCALE_V24 : namedId(input.exchangeRateScaled, 'Historical exchange rate')
  const { taxProfileId } = input
  const today = localDateIso()
  // An order may be older than the taxes, but its invoices are yet to come.
  const taxDay = orderDate > today ? orderDate : today
  const profile = resolveCommercialTaxProfileV24(db, { taxProfileId, atDate: taxDay })
  const taxGroupOf = (productId: number | undefined) => {
    // A line with a product asks for that product's tax even if the request named a profile.
    if (productId) return resolveProductTaxV24(db, productId, taxDay)
    // For a line without a product, a named profile has priority: undefined sends the line back to
    // the terms, which hold that profile's rate.
    return isGiven(taxProfileId) ? undefined : resolveBusinessTaxV24(db, taxDay)
  }
  const rateSource = input.rateSource ?? 'MANUAL'
  if (!isAmong(rateSources, rateSource)) throw new Error('Invalid Customer PO exchange-rate source')
  // Left out, the rate counts as of this moment.
  const rateEffectiveAt = input.rateEffectiveAt ?? now().toISOString()
  if (typeof rateEffectiveAt !== 'string' || !isRateTime(rateEffectiveAt.trim()))
    throw new Error('Invalid Customer PO exchange-rate effective date')
  // Without a profile the rate is 0 and the mode exclusive, so a line taxed by these terms has a
  // net equal to its gross.
  const terms: CustomerOrderTerms = {
    currencyCode: code,
    currencyPrecision: currency.decimalPrecision,
    baseCurrency: base.code,
    basePrecision: base.decimalPrecision,
    exchangeRateScaled: rate,
    exchangeRateScale: FX_RATE_SCALE_V24,
    rateSource,
    rateEffectiveAt,
    taxName: profile?.name ?? 'No tax',
    taxRateBps: profile?.rateBps ?? 0,
    taxPriceMode: profile?.priceMode ?? 'exclusive',
  }
  return { id: null, snapshot: { kind: 'direct' }, terms, customer, taxGroupOf, lines: new Map() }
}

/**
 * Copies the terms out of the accepted payload, so later changes to rates or taxes in the business
 * don't reach the order.
 */
function quotedTerms(payload: QuotationPayload): CustomerOrderTerms {
  // The gross snapshot stands for the whole quotation here: currency, precision and rate are all
  // read from it.
  const gross = payload.gross_money_snapshot
  return {
    currencyCode: gross.original_currency,
    currencyPrecision: gross.original_precision,
    baseCurrency: gross.base_currency,
    basePrecision: gross.base_precision,
    exchangeRateScaled: gross.exchange_rate_scaled,
    exchangeRateScale: gross.exchange_rate_scale,
    rateSource: gross.rate_source,
    rateEffectiveAt: gross.rate_effective_at,
    // The payloads of older versions know no tax.
    taxName: payload.tax_name ?? null,
    taxRateBps: payload.tax_rate_bps ?? 0,
    taxPriceMode: payload.tax_price_mode ?? 'inclusive',
  }
}

/** A deleted product keeps its global id, so the row itself must be asked for. */
function knownProduct(db: Db, globalId: string | null): number | null {
  const id = globalId ? localId(db, 'product', globalId) : undefined
  // Null when the row is gone. The order line then still keeps the global ID, so it remains known
  // which product was quoted.
  return value<number>(db, 'SELECT id FROM products WHERE id = ?', id) ?? null
}

/** Captured quantities count: a later reduction frees nothing, a cancellation all. */
function orderedBefore(db: Db, quotationId: number, lineId: string): number {
  // Adds up this source line over the confirmed orders in the current scope; a cancelled order
  // drops out through its status. TOTAL gives 0 when nothing matches, where SUM would give null.
  const ordered = value<number>(
    db,
    `SELECT TOTAL(l.ordered_quantity) FROM customer_orders_v24 o JOIN customer_order_lines_v24 l ON l.order_id = o.id
     WHERE ${inScope} AND origin_kind = 'quotation' AND origin_local_id = ? AND status = 'confirmed' AND source_line_id = ?`,
    ...scopeValues(currentScope(db)),
    quotationId,
    lineId,
  )
  return ordered ?? 0
}

/**
 * Whatever isn't marked as a service counts as goods.
 */
export const quotedKind = ({ kind }: QuotationLine): OfferedLine['kind'] => (kind === 'service' ? 'service' : 'goods')

/**
 * Splits a quoted line in two: what the order line will repeat, and the accepted quantity and
 * amounts from which its share is taken. The amounts are those in the quotation's own currency,
 * not the converted ones.
 */
function quotedLine(db: Db, quotationId: number, quoted: QuotationLine): SourceLine {
  const { unit_price_money_snapshot: unitPrice, net_money_snapshot: net } = quoted
  const { tax_money_snapshot: tax, gross_money_snapshot: gross } = quoted
  return {
    line: {
      sourceLineId: quoted.line_id,
      productId: knownProduct(db, quoted.product_id),
      productEntityId: quoted.product_id ?? null,
      kind: quotedKind(quoted),
      description: quoted.product_name,
      specification: quoted.specification ?? null,
      unit: quoted.unit,
      unitPriceMinor: unitPrice.original_amount_minor,
      sourceMoney: { unitPrice, net, tax, gross, taxPolicy: quoted.tax_policy_snapshot ?? null },
    },
    accepted: {
      quantity: quoted.quantity,
      ordered: orderedBefore(db, quotationId, quoted.line_id),
      netMinor: net.original_amount_minor,
      taxMinor: tax.original_amount_minor,
      grossMinor: gross.original_amount_minor,
    },
  }
}

/**
 * Accepts a quotation only in the state the caller has seen, and takes everything from its
 * payload. The account supplies the global ID, and the name if the payload has none.
 */
function quotation(db: Db, { input, customerId, customer }: Asked): Origin {
  const [quote] = quotationsById(db, [namedId(input.originId, 'Quotation')])
  // An unknown ID yields no quotation and ends in the same refusal as one that isn't accepted.
  if (quote?.status !== 'accepted' || wasConverted(db, quote))
    throw new Error('An accepted unconverted Devis is required')
  // Compares the local customer ID on the quotation's record; the global ID frozen in the payload
  // is tested separately below, and both must point to the same customer.
  if (quote.customerId !== customerId) throw new Error('Quotation customer does not match Customer PO')
  const { id, entityId, revision, payload } = quote
  if (input.expectedOriginRevision !== revision) throw new Error('Quotation revision changed; reload before capture')
  if (payload.customer_id !== customer.entityId)
    throw new Error('Frozen quotation customer identity does not match selected customer')
  // Only name, size and hash are carried into the snapshot, as evidence of the quotation's files
  // and not as copies.
  const originals = payload.original_documents ?? []
  return {
    id,
    snapshot: {
      kind: 'quotation',
      entityId,
      revision,
      quoteNumber: payload.quote_number,
      customerEntityId: customer.entityId,
      originalDocumentEvidence: originals.map(({ name, size, sha256 }) => ({ name, size, sha256 })),
    },
    terms: quotedTerms(payload),
    customer: {
      entityId: customer.entityId,
      name: payload.customer_name || customer.name,
      phone: payload.customer_phone || null,
      email: payload.customer_email || null,
      address: payload.customer_address || null,
    },
    lines: new Map(payload.lines.map((line) => [line.line_id, quotedLine(db, id, line)])),
  }
}

/**
 * A tender without a customer's account is known by its buyer's name. The register compares names alike: a buyer whom it
 * takes for a known customer can't be entered once more.
 */
export function isTenderOf(tender: FullTenderHead, customerId: number, customerName: string): boolean {
  // Once a tender is linked to an account, only that ID counts, and an equal buyer's name doesn't
  // help.
  return tender.customerId
    ? tender.customerId === customerId
    : nameKey(tender.procuringEntity) === nameKey(customerName)
}

export function tenderInStatus(
  db: Db,
  id: number | null,
  statuses: readonly string[],
  refusal: string,
): FullTenderHead {
  // The status is asked for first and by itself, so a tender that doesn't exist gets the caller's
  // refusal and the full row is loaded only after the check.
  if (!statuses.includes(value<string>(db, 'SELECT status FROM tenders WHERE id = ?', id) ?? ''))
    throw new Error(refusal)
  return tenderRow(db, id)
}

/**
 * Offers the tender's lines with no accepted part. An order may therefore take any valid quantity
 * of them, and pays the quoted unit price times that quantity, taxed by the tender's terms.
 */
function tenderLines(db: Db, { id: tenderId, taxRateBps, taxPriceMode }: FullTenderHead): Origin['lines'] {
  // The rest of each row is gathered in one object, of which the quoted unit price alone is used.
  const lines = linesOf(db, tenderId).map(
    ({ id, productId, lineKind, description, specification, unit, ...prices }) => {
      const line: OfferedLine = {
        sourceLineId: String(id),
        productId,
        productEntityId: productId ? ensureEntityGlobalIdV24(db, 'product', productId) : null,
        kind: lineKind === 'service' ? 'service' : 'goods',
        description,
        specification,
        unit,
        unitPriceMinor: prices.quotedUnitPriceMinor,
        sourceMoney: { taxRateBps, taxPriceMode },
      }
      // The key is text so that sourcedLine finds it by the ID that it has also turned into text.
      return [String(id), { line }] as const
    },
  )
  return new Map(lines)
}

/**
 * Works on a won tender and takes the terms from its head. Unlike a quotation, it leaves the
 * customer snapshot as the account stands now.
 */
function tender(db: Db, { input, customerId, customer }: Asked): Origin {
  const won = tenderInStatus(db, namedId(input.originId, 'Tender'), ['won'], 'A won Tender is required')
  // Uses the account's present name, so for a tender without a linked account a renamed customer
  // may no longer match.
  if (!isTenderOf(won, customerId, customer.name)) throw new Error('Tender customer does not match Customer PO')
  if (input.expectedOriginRevision !== won.revision) throw new Error('Tender revision changed; reload before capture')
  // The submission with the highest number comes first. There may be none, in which case the
  // snapshot holds null for its ID and digest.
  const submission = get<{ id: string; digest: string }>(
    db,
    `SELECT id, digest FROM v24_tender_submissions
     WHERE tender_id = ? AND record_type IN ('submission', 'legacy_submission') ORDER BY submission_number DESC`,
    won.id,
  )
  const { currencyCode, currencyPrecision, baseCurrency, basePrecision, exchangeRateScaled, exchangeRateScale } = won
  const { rateSource, rateEffectiveAt, taxName, taxRateBps, taxPriceMode } = won
  const currency = { currencyCode, currencyPrecision, baseCurrency, basePrecision }
  const rate = { exchangeRateScaled, exchangeRateScale, rateSource: rateSource as ExchangeRateSource, rateEffectiveAt }
  return {
    id: won.id,
    snapshot: {
      kind: 'tender',
      entityId: ensureEntityGlobalIdV24(db, 'tender', won.id),
      revision: won.revision,
      tenderNumber: won.tenderNumber,
      contractReference: won.contractReference,
      submissionId: submission?.id ?? null,
      submissionDigest: submission?.digest ?? null,
    },
    terms: { ...currency, ...rate, taxName, taxRateBps, taxPriceMode },
    customer,
    lines: tenderLines(db, won),
  }
}

/**
 * The record type asks for a function for each kind, so a new kind doesn't compile until it has
 * one here. The caller checks the kind before looking it up.
 */
export const origins: Readonly<Record<CustomerOrderOriginKind, (db: Db, asked: Asked) => Origin>> = {
  direct,
  quotation,
  tender,
}
