/** Every way to sell. */
import assert from 'node:assert/strict'
import { password } from '../../support/business.ts'
import type { Firm } from './firm.ts'
import {
  clean,
  free,
  type Goods,
  gross,
  type Item,
  isDish,
  move,
  type Payment,
  type SoldLine,
  sum,
  type TaxRule,
  taxed,
} from './tally.ts'
import { cashier } from './tills.ts'

/** Whatever is written here is frozen when the line is made. */
interface CartLine {
  /**
   * The default rule and the list price are settled by reading this item, which stays the tally's
   * own object, not a copy.
   */
  readonly item: Item
  readonly quantity: number
  /**
   * Charged for one unit sold, be it a piece, a pack or a weight. sell may lower it, while
   * standardPrice keeps the list price, so the two differ only on a line with a discount.
   */
  readonly price: number
  readonly standardPrice: number
  readonly pack?: Goods['pack']
  /**
   * Left out, soldLine falls back on the item's tax at the time of payment. A quotation sets it,
   * so that a later change of the item's tax does not reach the line.
   */
  readonly rule?: TaxRule
}

export const ownerApproval = { username: 'owner', password }

/**
 * Kept with the leading 0, so that settlement can put +25 in front and get the +250 form of the
 * same number.
 */
export const debtors = {
  'Hill Bakery': '0722 555 010',
  'Claudine Ingabire': '0788 904 117',
  'Patrick Mugisha': '0733 260 458',
  'Amahoro Guest House': '0788 671 300',
}

export const plainLine = (item: Item, quantity: number): CartLine => ({
  item,
  quantity,
  price: item.price,
  standardPrice: item.price,
})

function anyLine({ tally, pick, upTo, oneIn }: Firm): CartLine {
  const item = pick([...tally.goods.filter(({ isIngredient }) => !isIngredient), ...tally.dishes])
  // Asked first because only goods have a pack and can be weighed.
  if (isDish(item)) return plainLine(item, upTo(6))
  const { pack } = item
  if (pack && oneIn(3)) return { item, quantity: upTo(2), price: pack.price, standardPrice: pack.price, pack }
  return plainLine(item, item.isWeighed ? upTo(3500) / 1000 : upTo(4))
}

/** What leaves the shelves for these lines, and whether it is there. Prepared food is asked of the day that serves it. */
function needs(firm: Firm, cart: readonly CartLine[], servedOn = firm.day()) {
  // Added up per goods, since the shelf must cover all lines together: 3 loose pieces and 2 packs
  // of 12 need 3 + 24 = 27, though each line alone might fit.
  const taken = new Map<Goods, number>()
  const take = (goods: Goods, quantity: number) => taken.set(goods, clean((taken.get(goods) ?? 0) + quantity))
  for (const { item, quantity, pack } of cart) {
    // A dish made in batches takes nothing here, as prepareBatch has already moved its
    // ingredients. It is checked by servings below.
    if (!isDish(item)) take(item, quantity * (pack?.pieces ?? 1))
    else if (!item.inBatches) for (const [goods, perServing] of item.recipe) take(goods, perServing * quantity)
  }
  const { mandazi, tally } = firm
  const servings = sum(cart, ({ item, quantity }) => (item === mandazi ? quantity : 0))
  // Food served on an earlier day has left the kitchen, so only today's servings are compared with
  // what is left.
  const lacksServings = servedOn === firm.day() && servings > tally.servingsLeft(mandazi, servedOn)
  // free leaves out what is held for a tender: with 30 in stock and 20 held, a sale of 11 is
  // short.
  return { taken, isShort: lacksServings || [...taken].some(([goods, quantity]) => quantity > free(goods)) }
}

function soldLine({ item, quantity, price, standardPrice, pack, rule = item.tax }: CartLine): SoldLine {
  const pieces = pack?.pieces ?? 1
  // A dish costs what its ingredients cost at this moment, and a pack its pieces: 12 at 150 make
  // 1800. The figure stays with the line when a later delivery changes the cost.
  const cost = isDish(item) ? sum(item.recipe, ([{ cost }, perServing]) => cost * perServing) : item.cost * pieces
  // The amount is rounded before tax, exactly as checkOut rounds amountMinor, or the two sides
  // would tax different sums: 850 x 1.255 = 1066.75 counts as 1067.
  return {
    ...{ item, quantity, pieces, price, rule },
    ...taxed(Math.round(price * quantity), rule),
    standardGross: gross(taxed(Math.round(standardPrice * quantity), rule)),
    unitCost: Math.round(cost),
    returned: { quantity: 0, net: 0, tax: 0 },
  }
}

/** At once, in two ways, or on credit with something down or nothing. */
function settlement({ pick, upTo, oneIn, method, day }: Firm, total: number) {
  // An amount of 0 gives no payment at all, so a split whose first part is 0 becomes a single
  // payment.
  const paid = (method: Payment['method'], amount: number) => (amount > 0 ? [{ day: day(), method, amount }] : [])
  const way = pick(['whole', 'whole', 'whole', 'whole', 'split', 'credit', 'credit'])
  const part = upTo(total) - 1
  if (way === 'whole') return { payments: paid(method(), total) }
  if (way === 'split') return { payments: [...paid('cash', part), ...paid(pick(['momo', 'card']), total - part)] }
  const [customer, phone] = pick(Object.entries(debtors))
  const due = day(upTo(8) - 1)
  const debtor = { creditCustomerName: customer, creditCustomerPhone: oneIn(3) ? `+25${phone}` : phone }
  return {
    payments: oneIn(2) ? paid(method(), part) : [],
    debt: { customer, due },
    terms: { customerCredit: true, ...debtor, creditDueDate: due },
  }
}

/** `source` says where the lines come from. Answers whether there was enough to sell. */
export async function checkOut(
  firm: Firm,
  cart: readonly CartLine[],
  source: object,
  servedOn = firm.day(),
): Promise<boolean> {
  const { ask, tally } = firm
  // This may open a till with a request of its own, so it comes before the sale.
  const [seller, till] = await cashier(firm)
  const lines = cart.map(soldLine)
  const total = sum(lines, gross)
  // Worked out before anything moves, for the same map is later taken off the shelves.
  const { taken, isShort } = needs(firm, cart, servedOn)
  const { payments, debt, terms } = settlement(firm, total)
  const amounts = lines.map(({ item, price, quantity }) => ({
    productId: item.id,
    amountMinor: Math.round(price * quantity),
  }))
  const { digest } = await ask(seller, 'taxPolicy.previewCart', { lines: amounts })
  // Only a sale on credit has terms; otherwise spreading undefined adds nothing.
  const request = { ...source, ...terms, payments, structuredTaxDigest: digest }
  const sold = await firm.attempt(isShort && /only [\d.]+ .*available/, seller, 'sales.complete', request)
  if (!sold) return false

  // Compared with the answer before anything is written down, so a difference stops the run with
  // the tally untouched. Of 5000 with 2000 down, 3000 must be outstanding.
  const owed = total - sum(payments, 'amount')
  assert.deepEqual([sold.total, sold.taxAmount, sold.outstanding], [total, sum(lines, 'tax'), owed])
  const { saleId: id, saleNumber: number } = sold
  // day is when it was paid, servedOn when the food went out. Servings are counted by the latter.
  tally.sales.push({ id, number, day: firm.day(), seller, lines, total, taken, till, servedOn, payments, debt, owed })
  for (const [goods, quantity] of taken) move(goods, -quantity)
  if (till) till.cash += cashOf(payments)
  return true
}

export const cashOf = (payments: readonly Payment[]) =>
  sum(payments, ({ method, amount }) => (method === 'cash' ? amount : 0))

/** Now and then at a lower price, or quoted in dollars. */
export async function sell(firm: Firm): Promise<void> {
  const { upTo, oneIn } = firm
  const cart = Array.from({ length: upTo(4) }, () => anyLine(firm)).map((line) =>
    oneIn(25) ? { ...line, price: line.price - 25 * upTo(4) } : line,
  )
  // The lowered price is sent with a reason only where it differs from the list price.
  const items = cart.map(({ item, quantity, pack, price, standardPrice }) => ({
    productId: item.id,
    quantity,
    unitId: pack?.unitId,
    ...(price !== standardPrice && { actualUnitPrice: price, priceOverrideReason: 'Regular customer' }),
  }))
  const dollars = oneIn(10) && { customerCurrency: 'USD', exchangeRate: `${1400 + upTo(40)}.5` }
  await checkOut(firm, cart, { items, ownerApproval, ...dollars })
}

/** A table's order is paid at the prices at which it was taken. */
export async function* serveATable(firm: Firm) {
  const { ask, tally, upTo } = firm
  // Each dish is tested alone. Two that share an ingredient may still be short together, which
  // checkOut finds when the table pays.
  const cart = tally.dishes.map((dish) => plainLine(dish, upTo(4))).filter((line) => !needs(firm, [line]).isShort)
  if (cart.length === 0) return
  const items = cart.map(({ item, quantity }) => ({ productId: item.id, quantity }))
  const { id: orderId } = await ask('jean', 'orders.create', { tableLabel: `Table ${upTo(6)}`, items })
  // Kept from before the pause, because the guests may pay on a later day.
  const day = firm.day()
  const table = cart.flatMap(({ item, quantity }) => (isDish(item) ? [{ day, dish: item, quantity }] : []))
  tally.atTables.add(table)
  yield
  // Must go before the sale is recorded, or the same servings would be subtracted twice, as served
  // and as sold.
  tally.atTables.delete(table)
  if (firm.oneIn(6) || !(await checkOut(firm, cart, { serviceOrderId: orderId }, day)))
    await ask('grace', 'orders.cancel', { orderId, reason: 'The guests left' })
}

export async function changePrice({ ask, tally, pick, upTo }: Firm): Promise<void> {
  const item = pick([...tally.goods.filter(({ isIngredient }) => !isIngredient), ...tally.dishes])
  // Lines made earlier copied the old number, so an open table or quotation keeps its price.
  item.price += upTo(60)
  await ask('owner', 'pricing.update', { productId: item.id, newPrice: item.price, reason: 'Dearer to buy' })
}
