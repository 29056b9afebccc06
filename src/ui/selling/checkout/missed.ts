import type { Session } from '../../kit/index.ts'
import { type CartLine, quantityIn, type SellableProduct } from './cart.ts'

/** What was scanned while the cart was closed. It is named until the cart has it, or its customer has gone. */
export interface MissedItem extends Pick<SellableProduct, 'id' | 'name'> {
  /** Scanned before the sale at hand was over: it lies there for the next one. */
  readonly isNext: boolean
}

/** What was missed, less what the cart has gained since. Two of a product stand there twice. */
export function stillMissing(
  missed: readonly MissedItem[],
  before: readonly CartLine[],
  after: readonly CartLine[],
): readonly MissedItem[] {
  const seen = new Map<number, number>()
  return missed.filter(({ id }) => {
    const earlier = seen.get(id) ?? 0
    seen.set(id, earlier + 1)
    return earlier >= quantityIn(after, id) - quantityIn(before, id)
  })
}

function namesOf(missed: readonly MissedItem[]): string {
  return [...Map.groupBy(missed, ({ name }) => name)]
    .map(([name, { length }]) => (length > 1 ? `${length} × ${name}` : name))
    .join(', ')
}

/** Names what is to be scanned again, now or for the next customer; empty where nothing is. */
export function missedText(
  missed: readonly MissedItem[],
  isClosed: boolean,
  { t, l }: Pick<Session, 't' | 'l'>,
): string {
  const now = namesOf(missed.filter(({ isNext }) => !isClosed && !isNext))
  const later = namesOf(missed.filter(({ isNext }) => isClosed || isNext))
  const texts = [
    now && l(`Not added yet: ${now}. Scan again.`, `Ntibirongerwaho: ${now}. Ongera ubisome.`),
    later &&
      l(
        `Not added: ${later}. Scan again after “${t('newSale')}”.`,
        `Ntibyongeweho: ${later}. Ongera ubisome nyuma ya “${t('newSale')}”.`,
      ),
  ]
  return texts.filter(Boolean).join(' ')
}
