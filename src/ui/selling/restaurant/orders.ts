import { dotted } from '../../../shared/format/joined.ts'
import { lineTotal } from '../../../shared/lineTotal.ts'
import { sumOf } from '../../../shared/sumOf.ts'
import type { Answer } from '../../bridge.ts'
import type { Session } from '../../kit/index.ts'
import type { CartLine, SellableProduct } from '../checkout/cart.ts'
import { defaultStation } from './menuChoices.ts'

export type Order = Answer<'orders', 'get'>
export type OrderLine = Order['items'][number]

/** It mostly names the table. A long one would push the other orders out of sight. */
const shortNote = (note: string | null) => (note && note.length > 40 ? `${note.slice(0, 40)}…` : note)

/** "Table 12 · CMD-000002" */
export const orderTitle = ({ note, orderNumber }: Pick<Order, 'note' | 'orderNumber'>) =>
  dotted(shortNote(note), orderNumber)

/** "CMD-000002 · Table 12" */
export const titleAtTill = ({ note, orderNumber }: Pick<Order, 'note' | 'orderNumber'>) =>
  dotted(orderNumber, shortNote(note))

export function estimatedTotal(lines: readonly Pick<OrderLine, 'actualUnitPrice' | 'quantity'>[]): number {
  return sumOf(lines, (line) => lineTotal(line.actualUnitPrice, line.quantity))
}

/** Such an order can be neither changed nor paid. */
export const archivedText = (name: string, l: Session['l'], state = 'is archived') =>
  l(
    `${name} ${state}. The Owner can reactivate it until this Commande is paid.`,
    `${name}: cyabitswe hanze y’ibikoreshwa. Nyir’ubucuruzi ashobora kugisubizaho kugeza iyi commande yishyuwe.`,
  )

/** All of the order or, with the reason, nothing: a part of it can't be paid. */
export function orderAsCart(
  order: Order,
  products: readonly SellableProduct[],
  l: Session['l'],
): { readonly cart?: readonly CartLine[]; readonly problem?: string } {
  if (order.status === 'cancelled') return { problem: 'This Commande was cancelled' }
  if (order.status === 'checked_out') return { problem: 'This Commande has already been checked out' }
  const cart: CartLine[] = []
  for (const line of order.items) {
    const product = products.find(({ id }) => id === line.productId)
    if (!product) return { problem: archivedText(line.productName, l, 'is no longer available for checkout') }
    cart.push({
      orderLineId: line.id,
      product,
      quantity: line.quantity,
      unitId: null,
      displayUnit: line.unit || product.unit,
      factorToBase: 1,
      standardUnitPrice: line.standardUnitPrice,
      actualUnitPrice: line.actualUnitPrice,
      priceOverrideReason: line.priceOverrideReason ?? '',
    })
  }
  return { cart }
}

/** A line of an order while it is edited. Its price passes through as it is. */
export interface EditLine
  extends Pick<
    OrderLine,
    'productId' | 'productName' | 'quantity' | 'actualUnitPrice' | 'preparationStation' | 'status'
  > {
  /** None for a line that the edit adds. */
  readonly lineId: number | null
  readonly priceOverrideReason: string
  readonly note: string
}

export function editLinesOf(order: Order): EditLine[] {
  return order.items.map((line) => ({
    ...line,
    lineId: line.id,
    priceOverrideReason: line.priceOverrideReason ?? '',
    note: line.note ?? '',
  }))
}

export function addedLine(product: SellableProduct): EditLine {
  return {
    lineId: null,
    productId: product.id,
    productName: product.name,
    quantity: 1,
    actualUnitPrice: product.sellingPrice,
    priceOverrideReason: '',
    note: '',
    status: 'sent',
    preparationStation: product.itemType === 'menu' ? product.preparationStation || defaultStation : 'Counter',
  }
}

/** What the back end is told of the lines. */
export function editedItems(lines: readonly EditLine[]) {
  const kept = lines.filter(({ quantity }) => quantity > 0)
  return kept.map(({ lineId, productId, quantity, actualUnitPrice, priceOverrideReason, note }) => ({
    lineId,
    productId,
    quantity,
    actualUnitPrice,
    priceOverrideReason,
    note,
  }))
}

export function isEdited(order: Order, lines: readonly EditLine[], note: string): boolean {
  const told = (some: readonly EditLine[]) => JSON.stringify(editedItems(some))
  return note !== (order.note ?? '') || told(lines) !== told(editLinesOf(order))
}
