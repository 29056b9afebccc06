/*
 * Lets an owner change an item's selling price and the limits around it, and read back past
 * changes. An update compares the input with the stored row, then writes the history, the product
 * and the audit entry in one transaction, so that none stands without the others. The history
 * query reads the rows the update inserted, with names joined in from products and users.
 */
import { sqlTime } from '../db/clock.ts'
import { all, get, insert, tx, update } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { idOf, optionalAmount, requiredAmount, safeText } from '../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../gateway/operation.ts'

interface PriceChange {
  readonly id: number
  readonly productId: number
  /**
   * The name the product has now, joined in when the list is read, and not the one it had at the
   * change.
   */
  readonly productName: string
  readonly itemType: string
  readonly oldPrice: number
  readonly newPrice: number
  readonly reason: string
  readonly changedBy: string
  readonly createdAt: string
}

interface ProductPrice {
  readonly productId: number
  readonly oldPrice: number
  readonly newPrice: number
  /**
   * Null where no limit is set on that side.
   */
  readonly minSellPrice: number | null
  readonly maxSellPrice: number | null
}

interface PriceInput {
  readonly productId: number
  readonly newPrice: number | string
  /**
   * Both limits are written on each update, so a caller who means to keep one must send it again.
   */
  readonly minSellPrice?: number | string | null
  readonly maxSellPrice?: number | string | null
  readonly reason: string
}

/** Sets the price and the range in which salespeople may move it. The price itself may lie outside the range. */
function updatePrice({ db, session }: Request, input: Untrusted<PriceInput>): ProductPrice {
  const newPrice = requiredAmount(input.newPrice, 'New price')
  const reason = safeText(input.reason, 'Price change reason', 200)
  const productId = idOf(input.productId)
  return tx(db, () => {
    // Archived and stock items give no row here and are refused below. Menu items pass, since only
    // 'stock' is shut out.
    const stored = get<{ name: string; price: number; lowest: number | null; highest: number | null }>(
      db,
      `SELECT name, selling_price AS price, min_sell_price AS lowest, max_sell_price AS highest
       FROM products WHERE id = ? AND is_active = 1 AND item_type <> 'stock'`,
      productId,
    )
    if (!stored) throw new Error('Only sellable items can have a selling price')
    const minSellPrice = optionalAmount(input.minSellPrice, 'Minimum selling price')
    const maxSellPrice = optionalAmount(input.maxSellPrice, 'Maximum selling price')
    // Equal limits pass, so 500 and 500 is a valid range.
    if (minSellPrice !== null && maxSellPrice !== null && minSellPrice > maxSellPrice)
      throw new Error('Minimum selling price cannot be above maximum selling price')
    const { name, price: oldPrice } = stored
    // Kept apart from the limits: raising only the minimum from 800 to 900 updates the product and
    // the audit, but adds no row to the price history.
    const priceChanged = oldPrice !== newPrice
    if (!priceChanged && stored.lowest === minSellPrice && stored.highest === maxSellPrice)
      throw new Error('No pricing changes were made')

    const time = sqlTime()
    if (priceChanged)
      insert(db, 'price_history', {
        product_id: productId,
        old_price: oldPrice,
        new_price: newPrice,
        reason,
        changed_by: session.userId,
        created_at: time,
      })
    update(db, 'products', productId, {
      selling_price: newPrice,
      min_sell_price: minSellPrice,
      max_sell_price: maxSellPrice,
      updated_at: time,
    })
    // When only the limits change, this entry is where the reason is kept.
    const details = { name, oldPrice, newPrice, minSellPrice, maxSellPrice, reason }
    audit(db, { user: session.userId, action: 'PRICE_UPDATED', type: 'product', id: productId, details })
    return { productId, oldPrice, newPrice, minSellPrice, maxSellPrice }
  })
}

/** The latest 200 changes, of one product when it is named. */
function priceHistory({ db }: Request, input: Untrusted<{ productId?: number }>): PriceChange[] {
  const productId = idOf(input.productId)
  // Without an id, the condition and its parameter drop out together, so placeholders and values
  // still match.
  return all<PriceChange>(
    db,
    `SELECT h.id, h.product_id AS productId, p.name AS productName, p.item_type AS itemType, h.old_price AS oldPrice,
       h.new_price AS newPrice, h.reason, u.full_name AS changedBy, h.created_at AS createdAt
     FROM price_history h JOIN products p ON p.id = h.product_id JOIN users u ON u.id = h.changed_by
     ${productId ? 'WHERE h.product_id = ?' : ''}
     ORDER BY h.id DESC LIMIT 200`,
    ...(productId ? [productId] : []),
  )
}

export const pricing = {
  update: operation({ roles: ['owner'] }, updatePrice),
  history: operation({ roles: ['owner'] }, priceHistory),
}
