/*
 * Works out the tax of a cart for today and adds up net, tax and gross. Each line's product leads
 * to its policy, the policy and the amount give the line's tax, and all lines together go into one
 * digest. A line that can't be taxed fails the whole preview, so the caller gets no partial
 * totals.
 */
import { localDateIso } from '../../db/clock.ts'
import { asNumber, idOf } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { isMinorAmount } from '../../shared/money.ts'
import type { TaxLineResult, TaxParts, TaxPriceMode } from '../../shared/tax/policy.ts'
import { assertLocalTaxPolicyAuthorityV24, hasStructuredTaxPolicy } from './assignments.ts'
import { resolveProductTaxV24 } from './effectiveTax.ts'
import { calculateTaxLineV24, previewDigestTaxV24, type TaxDigestLine, taxDigestLine } from './taxLine.ts'

interface TaxedCartLine extends TaxLineResult {
  readonly productId: number
  readonly groupId: string
  /**
   * The revision of the tax group, not of the product's assignment.
   */
  readonly revision: number
  readonly treatment: string
  readonly priceMode: TaxPriceMode
  readonly groupName: string
}

/** Not enabled: the flat profile applies. */
type CartTaxPreview =
  | { readonly enabled: false }
  | (TaxParts & { readonly enabled: true; readonly lines: readonly TaxedCartLine[]; readonly digest: string })

const MOST_CART_LINES = 200

/** What the till shows while a cart is built. The sale must come to the same digest, or it is refused. */
export function previewCart(
  { db }: Request,
  input: Untrusted<{ lines: readonly { readonly productId: number; readonly amountMinor: number }[] }>,
): CartTaxPreview {
  // Returns before the cart is read, so faulty lines raise no error in this case.
  if (!hasStructuredTaxPolicy(db)) return { enabled: false }
  assertLocalTaxPolicyAuthorityV24(db)
  // Anything but a list counts as an empty cart, with totals of 0.
  const cart: readonly unknown[] = Array.isArray(input.lines) ? input.lines : []
  if (cart.length > MOST_CART_LINES) throw new Error('Cart is too large')
  // Read once, so that all lines are taxed by the same day even if midnight passes meanwhile.
  const today = localDateIso()
  const total = { net: 0, tax: 0, gross: 0 }
  const lines: TaxedCartLine[] = []
  const seen: TaxDigestLine[] = []
  for (const entry of cart) {
    const asked = (entry ?? {}) as Untrusted<{ productId: number; amountMinor: number }>
    const productId = idOf(asked.productId)
    const amountMinor = asNumber(asked.amountMinor)
    if (!productId || !isMinorAmount(amountMinor)) throw new Error('Invalid cart preview line')
    const policy = resolveProductTaxV24(db, productId, today)
    // Stops on 'invalid' as well as 'unconfigured': a product without a usable policy must not
    // pass as untaxed.
    if (policy.status !== 'assigned')
      throw new Error(`Tax policy for product ${productId} needs owner review: ${policy.reason}`)
    const line = calculateTaxLineV24(amountMinor, policy)
    total.net += line.net
    total.tax += line.tax
    total.gross += line.gross
    if (!isMinorAmount(total.gross)) throw new Error('Cart amount exceeds supported limits')
    const { groupId, groupRevision: revision, treatment, priceMode, name: groupName } = policy
    lines.push({ productId, groupId, revision, treatment, priceMode, groupName, ...line })
    seen.push(taxDigestLine(productId, amountMinor, policy, line))
  }
  return { enabled: true, ...total, lines, digest: previewDigestTaxV24(seen) }
}
