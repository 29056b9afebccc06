/** The lines of a new order, with the amounts that they keep for good. */
import { shareHalfUp } from '../../business/money/exact.ts'
import { calculateTaxLineV24 } from '../../business/tax/taxLine.ts'
import { productUnitChoicesV3 } from '../../business/units/choices.ts'
import { ensureEntityGlobalIdV24 } from '../../db/globalIds.ts'
import { type Db, get } from '../../db/sql.ts'
import { asText, isAbsent, isAmong, isGiven, isRecord, plausibleAmount } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { isMinorAmount } from '../../shared/money.ts'
import { taxPartsV24 } from '../../shared/tax/flat.ts'
import type { AssignedTaxPolicy } from '../../shared/tax/policy.ts'
import { orderUnitProblem } from '../../shared/units.ts'
import { ALLOWED_EXCESS, type Amounts, exceeds, MILLION, millionths, type Portion, shareOf } from '../amounts.ts'
import { namedId, readQuantity, readText } from '../input.ts'
import type { CustomerOrderTerms } from '../orders.ts'
import type { OfferedLine, Origin } from './origins.ts'

/** A line of a quotation or tender needs only its source and the quantity; what else it repeats must be the source's. */
export interface LineDraft {
  /**
   * Up to six decimals; the amounts are calculated from whole millionths of it.
   */
  readonly quantity: number
  /**
   * Required for a quotation or tender line, refused for a direct one.
   */
  readonly sourceLineId?: string | number
  readonly kind?: OfferedLine['kind']
  readonly productId?: number | null
  readonly description?: string
  readonly specification?: string
  readonly unit?: string
  readonly unitPriceMinor?: number
}

/**
 * What is ready to be stored: the offered line, its quantity, and net, tax and gross for that
 * quantity.
 */
export type PricedLine = OfferedLine & Amounts & { readonly quantity: number }

/**
 * Null stands for a text that wasn't given; one that was given must keep to the limit.
 */
export function optionalOrderText(value: unknown, limit: number): string | null {
  return isGiven(value) ? readText(value, 'Customer PO text', limit) : null
}

/**
 * The gate for amounts on their way into a line. It also catches results, such as a negative tax,
 * and not just input.
 */
function money(value: unknown): number {
  if (!isMinorAmount(value)) throw new Error('Customer PO price must be safe nonnegative integer minor units')
  return value
}

/**
 * Multiplies in whole millionths, which avoids the errors of decimal fractions, and rounds half
 * up: a price of 333 for a quantity of 1.5 is 333 × 1,500,000 / 1,000,000 = 499.5, so 500.
 */
function lineTotal(unitPriceMinor: number, quantity: number): number {
  const total = shareHalfUp(money(unitPriceMinor), millionths(quantity), MILLION)
  if (!Number.isSafeInteger(total)) throw new Error('Customer PO line amount exceeds safe monetary precision')
  return total
}

/**
 * An assigned tax group goes before the rate in the terms. The total is handed over as it is;
 * whether tax is added to it or contained in it depends on the policy or the price mode.
 */
function taxed(total: number, terms: CustomerOrderTerms, policy?: AssignedTaxPolicy): Amounts {
  const parts = policy ? calculateTaxLineV24(total, policy) : taxPartsV24(total, terms.taxRateBps, terms.taxPriceMode)
  return { netMinor: money(parts.net), taxMinor: money(parts.tax), grossMinor: money(parts.gross) }
}

/**
 * Net, tax and gross were each converted on their own, so they may miss one another by a unit. Their shares are rounded
 * apart once more and may miss by two: only the whole line tells whether the quotation is sound.
 */
function quotedShare(frozen: Amounts, portion: Portion): Amounts {
  // What earlier orders took and what this one asks for must together fit into the accepted line.
  if (exceeds(portion.whole, [portion.before, portion.quantity]))
    throw new Error('Quotation allocation exceeds accepted line')
  // Tested on the whole line: 100 net and 20 tax against 121 gross pass, against 122 they don't.
  if (Math.abs(money(frozen.netMinor) + money(frozen.taxMinor) - money(frozen.grossMinor)) > 1)
    throw new Error('Quotation tax/FX snapshots do not reconcile; request a corrected quotation')
  const netMinor = shareOf(frozen.netMinor, portion)
  const grossMinor = shareOf(frozen.grossMinor, portion)
  // Tax is what remains between the two shares, so the three agree exactly. For a first third of
  // 101 net, 20 tax and 121 gross, net rounds to 34 and gross to 40, which leaves 6. Rounded by
  // itself the tax would be 7 and the sum 41. A remainder below zero is refused.
  return { netMinor, taxMinor: money(grossMinor - netMinor), grossMinor }
}

/**
 * Finds only active products of the retail type; any other is refused in the same words as one
 * that doesn't exist.
 */
function retailProduct(db: Db, productId: unknown) {
  const product = get<{ id: number; name: string; unit: string }>(
    db,
    "SELECT id, name, unit FROM products WHERE id = ? AND is_active = 1 AND item_type = 'retail'",
    namedId(productId, 'Product'),
  )
  if (!product) throw new Error('Customer PO product is unavailable')
  return product
}

/** The product's own, however the customer writes it: by this text its stock is found later. */
function stockUnit(db: Db, product: ReturnType<typeof retailProduct>, word: string): string {
  // Judges the customer's word against the units that the product can be ordered in. The word is
  // then dropped.
  const problem = orderUnitProblem({ ...product, unitOptions: productUnitChoicesV3(db, product) }, word)
  if (problem) throw new Error(problem.refusal)
  return product.unit
}

interface Pricing {
  readonly db: Db
  readonly origin: Origin
  /** The source lines that the order has named so far. */
  readonly named: Set<string>
}

/**
 * Prices a line entered by hand. With a product it may leave out description and unit, which then
 * come from the product; without one it must give both. The price always has to be given.
 */
function directLine({ db, origin }: Pricing, draft: Untrusted<LineDraft>, quantity: number): PricedLine {
  const { kind } = draft
  // Direct origins offer no source lines, so an ID here could not be resolved to anything.
  if (!isAbsent(draft.sourceLineId)) throw new Error('Direct Customer PO cannot mix source lines')
  if (!isAmong(['goods', 'service'], kind)) throw new Error('Choose goods or service for every line')
  const product = isAbsent(draft.productId) ? undefined : retailProduct(db, draft.productId)
  if (product && kind === 'service') throw new Error('Service lines cannot create inventory products')
  const described = {
    description: readText(draft.description || product?.name, 'Line description', 4000),
    specification: optionalOrderText(draft.specification, 16_000),
    unit: readText(draft.unit || product?.unit, 'Line unit', 40),
    unitPriceMinor: money(draft.unitPriceMinor),
  }
  // Set after the described fields in the result, so that for a product its own unit replaces the
  // one written by the customer.
  const unit = product ? stockUnit(db, product, described.unit) : described.unit
  const total = lineTotal(described.unitPriceMinor, quantity)
  // No amendment changes a price, and a delivery ends the chance to cancel.
  plausibleAmount(described.unitPriceMinor)
  // A line without a product asks with undefined, which leads to the business's tax group unless a
  // profile was given.
  const assigned = origin.taxGroupOf?.(product?.id)
  // Any other status counts as no group, and the line is taxed by the terms. The stored source
  // money shows which of the two was used.
  const policy = assigned?.status === 'assigned' ? assigned : undefined
  const { taxRateBps, taxPriceMode } = origin.terms
  return {
    sourceLineId: null,
    productId: product?.id ?? null,
    productEntityId: product ? ensureEntityGlobalIdV24(db, 'product', product.id) : null,
    kind,
    ...described,
    unit,
    quantity,
    ...taxed(total, origin.terms, policy),
    sourceMoney: policy ? { taxPolicy: { policy } } : { taxRateBps, taxPriceMode },
  }
}

/**
 * A draft may leave these fields out or repeat them exactly. The comparison is strict, so the text
 * "5" doesn't match product 5.
 */
const overrides = [
  ['unitPriceMinor', 'Customer PO cannot override frozen source price'],
  ['productId', 'Customer PO cannot override source product mapping'],
  ['kind', 'Customer PO cannot override source line kind'],
  ['unit', 'Customer PO cannot override source unit'],
] as const

/**
 * Prices a line of a quotation or tender. Everything but the quantity and the amounts comes from
 * the source line.
 */
function sourcedLine({ origin, named }: Pricing, draft: Untrusted<LineDraft>, quantity: number): PricedLine {
  // Brought to text because a draft may send a number, while the origin's lines are keyed by text.
  const sourceLineId = asText(draft.sourceLineId)
  // A line named twice would pass the quantity check twice: the quantity already ordered was read
  // beforehand and doesn't include this order.
  if (!sourceLineId || named.has(sourceLineId)) throw new Error('Source line is missing or repeated')
  named.add(sourceLineId)
  const { line, accepted } = origin.lines.get(sourceLineId) ?? {}
  if (!line) throw new Error(`Source line does not belong to selected ${origin.snapshot.kind}`)
  // Lines of a tender carry no accepted quantity and have no such limit. With 10 accepted and 7
  // ordered before, 4 more are held against the limit as 11.
  if (accepted && exceeds(accepted.quantity, [accepted.ordered, quantity], ALLOWED_EXCESS))
    throw new Error('Ordered quantity exceeds the remaining accepted Devis line quantity across Customer POs')
  for (const [field, refusal] of overrides)
    if (!isAbsent(draft[field]) && draft[field] !== line[field]) throw new Error(refusal)
  // For a quotation's line only the checks on this total matter, since its amounts are shares of
  // what was accepted and not price times quantity.
  const total = lineTotal(line.unitPriceMinor, quantity)
  const amounts = accepted
    ? quotedShare(accepted, { whole: accepted.quantity, before: accepted.ordered, quantity })
    : taxed(total, origin.terms)
  return { ...line, quantity, ...amounts }
}

/**
 * Prices the lines in the order given. The set of named lines is new for each call and shared by
 * all lines of the order, which is how repeats are found.
 */
export function priceLines(db: Db, drafts: readonly unknown[], origin: Origin): PricedLine[] {
  const pricing: Pricing = { db, origin, named: new Set() }
  const price = origin.snapshot.kind === 'direct' ? directLine : sourcedLine
  return drafts.map((draft) => {
    if (!isRecord(draft)) throw new Error('Invalid Customer PO line')
    const quantity = readQuantity(draft.quantity, 'Order quantity must be positive with at most six decimals')
    // Goes to whole millionths and back, so the quantity that is stored is the very one the
    // amounts were calculated with.
    return price(pricing, draft, millionths(quantity) / MILLION)
  })
}
