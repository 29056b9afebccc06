/** The four things that an owner can ask of a desktop from afar. Each is done by the ordinary local operation. */
import { destroySessionsForUser } from '../../auth/sessions.ts'
import { businessCurrenciesV24 } from '../../business/money/currencies.ts'
import { editedFields, updateRetailProductLocal } from '../../catalog/productEdit.ts'
import { sqlTime } from '../../db/clock.ts'
import { ensureEntityGlobalIdV24, localId } from '../../db/globalIds.ts'
import { type Db, get, update, value } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { masterVersion } from '../../journal/masterVersions.ts'
import { QUANTITY_TOLERANCE } from '../../shared/quantities.ts'
import type { Session } from '../../shared/session.ts'
import { adjustInventoryLocal } from '../../stock/adjustments.ts'
import { boundedText, integer, matching, type Rules, uuid } from './rules.ts'

interface OfProduct {
  readonly product_id: string
  /** The product's version as the owner saw it. */
  readonly expected_version: number
  readonly reason: string
}

interface Payloads {
  readonly price_change: OfProduct & {
    /**
     * Prices are whole minor units: at a precision of 2, 1250 means 12.50.
     */
    readonly expected_price_minor: number
    readonly new_price_minor: number
    readonly currency: string
    readonly precision: number
  }
  /**
   * The quantity is signed: below zero takes stock away, above zero adds to it.
   */
  readonly inventory_adjustment: OfProduct & { readonly quantity_delta: number; readonly movement_type: string }
  readonly staff_suspend: { readonly staff_id: string; readonly reason: string }
  readonly operational_ack: { readonly message: string }
}

export type OwnerCommandKind = keyof Payloads

interface CommandHead {
  readonly protocol: 1
  readonly id: string
  readonly business_id: string
  readonly branch_id: string
  readonly device_id: string
  readonly data_epoch: number
  /** The owner's account in the cloud. */
  readonly actor_ref: string
  readonly issued_at: string
  readonly expires_at: string
}

/**
 * A mapped type indexed by its own keys gives a union with one member per kind, so testing the
 * kind also narrows the payload.
 */
export type OwnerCommand<Name extends OwnerCommandKind = OwnerCommandKind> = {
  [Each in Name]: CommandHead & { readonly kind: Each; readonly payload: Payloads[Each] }
}[Name]

/** A refusal that the cloud is told of, for good. Its message is the receipt's code. */
export class OwnerRequestRejected extends Error {}

/**
 * The assertion lets the compiler narrow what follows: once product?.isActive === 1 has been
 * demanded, the product is known to exist.
 */
export function rejectUnless(holds: unknown, code: string): asserts holds {
  if (!holds) throw new OwnerRequestRejected(code)
}

export interface RequestTarget {
  readonly name: string
  readonly price?: number
  readonly quantity?: number
  readonly unit?: string
}

interface Kind<Name extends OwnerCommandKind, Payload = Payloads[Name]> {
  readonly rules: Rules<Payload>
  /** What must hold between the members. */
  readonly isCoherent?: (payload: Payload) => boolean
  /** What the request is about, as it stands here. */
  readonly target?: (db: Db, payload: Payload) => RequestTarget | undefined
  /**
   * Runs in the same transaction as apply and just before it. Its refusals should go through
   * rejectUnless, as another error would leave the command without a receipt.
   */
  readonly check?: (db: Db, payload: Payload) => void
  /** Answers the result that the receipt tells. */
  readonly apply: (db: Db, session: Session, command: OwnerCommand<Name>) => object
  /** Once it is committed. */
  readonly afterwards?: (db: Db, payload: Payload) => void
}

interface Product {
  readonly productId: number
  readonly name: string
  readonly itemType: string
  readonly unit: string
  readonly sellingPrice: number
  readonly minSellPrice: number | null
  readonly maxSellPrice: number | null
  readonly stockQuantity: number
  readonly isActive: number
}

/**
 * Yields pieces such as "column AS name", so the row bears the names that the product's editor
 * takes. Product's name, itemType, unit and sellingPrice come from this list, as the query itself
 * adds only the other members.
 */
const edited = Object.entries(editedFields).map(([name, column]) => `${column} AS ${name}`)

/** With every field of the product's editor, which clears one that it isn't given. */
const productOf = (db: Db, { product_id }: OfProduct) =>
  get<Product>(
    db,
    `SELECT p.id AS productId, ${edited.join(', ')}, p.min_sell_price AS minSellPrice,
       p.max_sell_price AS maxSellPrice, p.stock_quantity AS stockQuantity, p.is_active AS isActive
     FROM products p LEFT JOIN categories c ON c.id = p.category_id WHERE p.id = ?`,
    localId(db, 'product', product_id),
  )

/**
 * Shows an inactive product too, since refusing it is left to productAsSeen. An unknown product
 * gives undefined.
 */
function productTarget(db: Db, payload: OfProduct): RequestTarget | undefined {
  const product = productOf(db, payload)
  return (
    product && { name: product.name, price: product.sellingPrice, quantity: product.stockQuantity, unit: product.unit }
  )
}

function productAsSeen(db: Db, payload: OfProduct): Product {
  const product = productOf(db, payload)
  // A missing product fails this comparison as well, so both cases share one code. Stock items
  // pass here, and the price change narrows to retail by itself.
  rejectUnless(product?.isActive === 1 && ['retail', 'stock'].includes(product.itemType), 'product_unavailable')
  // If the owner saw version 7 and the product now stands at 8, somebody has changed it since and
  // the request is refused.
  rejectUnless(masterVersion(db, 'product', payload.product_id) === payload.expected_version, 'local_version_conflict')
  return product
}

const productRules: Rules<OfProduct> = { product_id: uuid, expected_version: integer(1), reason: boundedText(250) }

const priceChange: Kind<'price_change'> = {
  rules: {
    ...productRules,
    expected_price_minor: integer(),
    new_price_minor: integer(),
    currency: matching(/^[A-Z]{3}$/),
    precision: integer(0, 4),
  },
  target: productTarget,
  check(db, payload) {
    const { itemType, sellingPrice, minSellPrice, maxSellPrice } = productAsSeen(db, payload)
    const { currency, precision, expected_price_minor, new_price_minor: price } = payload
    // Without an enabled base currency this is undefined, and the comparison below refuses the
    // request.
    const base = businessCurrenciesV24(db).find(({ isBase, isEnabled }) => isBase && isEnabled)
    rejectUnless(base?.code === currency && base.decimalPrecision === precision, 'local_currency_conflict')
    // A missing bound is replaced by the price itself, which always meets it. With no minimum and
    // a maximum of 900, a price of 800 passes and 950 does not.
    const isInRange = price >= (minSellPrice ?? price) && price <= (maxSellPrice ?? price)
    rejectUnless(itemType === 'retail' && sellingPrice === expected_price_minor && isInRange, 'local_price_conflict')
  },
  apply(db, session, { payload }) {
    const { product_id, new_price_minor } = payload
    // The whole row is spread first and the new price comes after it, so the price is the one
    // field that differs.
    updateRetailProductLocal(db, session, { ...productOf(db, payload), sellingPrice: new_price_minor })
    return { resource_id: product_id, new_price_minor }
  },
}

function isStockChange(change: unknown): change is number {
  // A change within the tolerance counts as none and is refused, just as zero is.
  if (typeof change !== 'number' || Math.abs(change) <= QUANTITY_TOLERANCE || Math.abs(change) > 1e6) return false
  // Allows six decimals at most. 0.125 becomes 125,000, which is whole, while 1.0000005 becomes
  // 1,000,000.5 and is off by a half. The small allowance absorbs the rounding of binary
  // multiplication.
  return Math.abs(change * 1e6 - Math.round(change * 1e6)) <= 0.000001
}

const inventoryAdjustment: Kind<'inventory_adjustment'> = {
  rules: {
    ...productRules,
    quantity_delta: isStockChange,
    movement_type: matching(/^(DAMAGE|EXPIRED|LOST|INTERNAL_USE|CORRECTION)$/),
  },
  // Only a correction may add stock: DAMAGE with -3 passes and with 3 is refused.
  isCoherent: ({ movement_type, quantity_delta }) => movement_type === 'CORRECTION' || quantity_delta < 0,
  target: productTarget,
  check(db, payload) {
    const left = productAsSeen(db, payload).stockQuantity + payload.quantity_delta
    // Stock of 5 with a change of -5 leaves 0 and passes. The tolerance forgives a rounding
    // remainder just below zero.
    rejectUnless(Number.isFinite(left) && left >= -QUANTITY_TOLERANCE, 'stock_validation_failed')
  },
  apply(db, session, { id, payload }) {
    const { product_id, quantity_delta } = payload
    // The signed change is split into an amount and a direction: -3 becomes quantity 3 and
    // direction -1. The rules have already ruled out zero, which would have no direction.
    const movement = adjustInventoryLocal(db, session, {
      productId: localId(db, 'product', product_id),
      type: payload.movement_type,
      quantity: Math.abs(quantity_delta),
      direction: Math.sign(quantity_delta),
      reason: payload.reason,
      reference: `OWNER-${id}`,
    })
    // The unit may have rounded it: the owner asked for this very quantity.
    const stored = value(db, 'SELECT quantity_delta FROM inventory_movements WHERE id = ?', movement.id)
    // Thrown inside the approval's transaction, so the movement just written is rolled back.
    rejectUnless(stored === quantity_delta, 'local_result_mismatch')
    // The receipt leaves this desktop, so it names the movement by a global id and not by its
    // local row.
    const movement_id = ensureEntityGlobalIdV24(db, 'inventory_movement', movement.id)
    return { resource_id: product_id, quantity_delta, movement_id }
  },
}

const userOf = (db: Db, { staff_id }: Payloads['staff_suspend']) => localId(db, 'staff', staff_id)

const staffSuspension: Kind<'staff_suspend'> = {
  rules: { staff_id: uuid, reason: boundedText(250) },
  target: (db, payload) => get(db, 'SELECT full_name AS name FROM users WHERE id = ?', userOf(db, payload)),
  check(db, payload) {
    // No row is found for an owner or for an unknown id, so one query refuses both.
    const isStaff = get(db, "SELECT 1 FROM users WHERE id = ? AND role <> 'owner'", userOf(db, payload))
    rejectUnless(isStaff, 'owner_or_unknown_staff_cannot_be_suspended')
  },
  apply(db, { userId }, { id: ownerRequestId, actor_ref: remoteOwner, payload }) {
    const id = userOf(db, payload)
    update(db, 'users', id, { is_active: 0, deactivated_at: sqlTime(), updated_at: sqlTime(), updated_by: userId })
    // The audit entry ties the local owner who approved to the cloud account that asked, by way of
    // the request's id.
    audit(db, { user: userId, action: 'USER_DEACTIVATED', type: 'user', id, details: { ownerRequestId, remoteOwner } })
    return { resource_id: payload.staff_id, is_active: false }
  },
  // Waits for the commit, or a rollback would leave somebody active yet signed out. An id that is
  // not found becomes 0.
  afterwards: (db, payload) => destroySessionsForUser(userOf(db, payload) ?? 0),
}

/**
 * The mapped type demands an entry for each kind, so a new member of Payloads does not compile
 * until its rules and apply stand here.
 */
const kinds: { readonly [Name in OwnerCommandKind]: Kind<Name> } = {
  price_change: priceChange,
  inventory_adjustment: inventoryAdjustment,
  staff_suspend: staffSuspension,
  operational_ack: { rules: { message: boundedText(500) }, apply: () => ({ acknowledged: true }) },
}

/**
 * Object.hasOwn keeps out inherited names such as "toString", which the in operator would accept.
 */
export const isKind = (name: unknown): name is OwnerCommandKind =>
  typeof name === 'string' && Object.hasOwn(kinds, name)

export const kindOf = <Name extends OwnerCommandKind>({ kind }: { readonly kind: Name }): Kind<Name> => kinds[kind]
