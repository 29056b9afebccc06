import { mayBeCode } from '../../kit/hands/scans.ts'
import type { Session } from '../../kit/index.ts'
import { findByCode } from '../../kit/productSearch.ts'
import type { SellableProduct } from './cart.ts'

/** What was to come into the cart and isn't there. The cashier may not have looked, and its customer takes it along. */
export interface LeftOut {
  /** A product, or the code that none has. */
  readonly what: SellableProduct | string
  /** None for what was scanned while the cart was closed. Of that, two of a product stand there twice. */
  readonly reason?: string
  /** For what was typed or chosen in the cart's line: one more of the product doesn't make up for it. */
  readonly byHand: boolean
  /** Scanned before the sale at hand was over: it lies there for the next customer. */
  readonly isNext: boolean
}

type List = readonly LeftOut[]

/** Whether the product is what this was to be. */
function isMeant({ what }: LeftOut, product: SellableProduct): boolean {
  return typeof what === 'string' ? findByCode([product], what) !== undefined : what.id === product.id
}

/** A new reason takes the place of what was said of the same thing. */
export function withLeftOut(list: List, entry: LeftOut): List {
  const { what, reason } = entry
  if (!reason) return [...list, entry]
  const isSame = (old: LeftOut) => (typeof what === 'string' ? old.what === what : isMeant(old, what))
  return [...list.filter((old) => !isSame(old)), entry]
}

/** The cart has got one more of the product. */
export function withoutOne(list: List, product: SellableProduct): List {
  const isMet = (entry: LeftOut) => !entry.byHand && isMeant(entry, product)
  const first = list.findIndex((entry) => !entry.reason && isMet(entry))
  return list.filter((entry, place) => place !== first && !(entry.reason && isMet(entry)))
}

/**
 * A pressed card ends the search for a name, whatever was typed on the way. A code stays, as its goods may lie there, unless
 * it is the `search` that has led to the card.
 */
export function withoutNames(list: List, search: string): List {
  return list.filter(({ what }) => typeof what !== 'string' || (mayBeCode(what) && what !== search))
}

/** The refusals have been seen. What was scanned while the cart was closed is still to be scanned again. */
export function withoutRefused(list: List, product: SellableProduct): List {
  return list.filter((entry) => !entry.reason || !isMeant(entry, product))
}

/** The product's line has what was typed or chosen there. */
export function withoutAll(list: List, product: SellableProduct): List {
  return list.filter((entry) => !isMeant(entry, product))
}

/** The customer of the sale at hand has gone. */
export function ofNextCustomer(list: List): List {
  return list.filter(({ isNext }) => isNext)
}

/** Whoever it lies there for, her turn has come. */
export function inTheirTurn(list: List): List {
  return list.map((entry) => ({ ...entry, isNext: false }))
}

/** The names by their reasons, in the order in which they came, each with all that it stands for. */
export function byReason(list: List, isClosed: boolean, { t, l }: Pick<Session, 't' | 'l'>) {
  const scanAgain = l('Not added yet. Scan again:', 'Ntibirongerwaho. Ongera ubisome:')
  const scanLater = l(
    `Not added. Scan again after “${t('newSale')}”:`,
    `Ntibyongeweho. Ongera ubisome nyuma ya “${t('newSale')}”:`,
  )
  const reasons = Map.groupBy(list, ({ reason, isNext }) => reason ?? (isClosed || isNext ? scanLater : scanAgain))
  return [...reasons].map(([reason, entries]) => {
    const names = Map.groupBy(entries, ({ what }) => (typeof what === 'string' ? what : what.name))
    const counted = [...names].map(
      ([name, same]) => [same.length > 1 ? `${same.length} × ${name}` : name, same] as const,
    )
    return [reason, counted] as const
  })
}
