/** Deliveries and their debts, losses, counts and the kitchen's batches. */
import assert from 'node:assert/strict'
import type { Firm } from './firm.ts'
import { clean, type Delivery, free, type Goods, type Method, move, type Person, sum } from './tally.ts'
import { tillWith } from './tills.ts'

/** A rate is francs for ten dollars, so that it is whole. */
const inFrancs = (cents: number, rate: number) => Math.round((cents * rate) / 1000)
const dollars = (cents: number) => (cents / 100).toFixed(2)
/**
 * 14250 means 1425 francs for a dollar, so 200 cents are 200 x 14250 / 1000 = 2850 francs.
 * Requests send the rate divided by 10.
 */
const todaysRate = ({ upTo }: Firm) => 14_000 + upTo(400)

/** Only the owner may take a supplier's money from a till. */
function payingTill(firm: Firm, person: Person, method: Method, amount: number) {
  // With no till the answer is undefined, which adds nothing to the request when spread, so the
  // payment is then not from a till.
  const till = person === 'owner' && method === 'cash' && amount > 0 ? tillWith(firm, amount) : undefined
  // Taken off while the request is still being built, so this must be called exactly once for each
  // payment.
  if (till) till.cash -= amount
  return till && { fromTill: true, shiftId: till.id }
}

function deliveredLine({ upTo, oneIn }: Firm, goods: Goods, rate: number | undefined) {
  const pack = oneIn(2) ? goods.pack : undefined
  const pieces = pack?.pieces ?? 1
  // Pieces are turned into whole packs, rounded up: 30 pieces in packs of 12 are 3 packs, so 36
  // arrive.
  const quantity = goods.isWeighed ? (300 + upTo(2500)) / 100 : Math.ceil((12 + upTo(30)) / pieces)
  const francs = Math.round(goods.cost * pieces * (0.9 + upTo(14) / 100))
  // In dollars the unit cost is rounded to a cent first. The value in francs is then worked back
  // from the invoice in cents, not from francs, so that it matches what is billed.
  const unitCost = rate ? Math.round((francs * 1000) / rate) : francs
  const amount = Math.round(unitCost * quantity)
  return {
    goods,
    base: quantity * pieces,
    cents: rate ? amount : 0,
    value: rate ? inFrancs(amount, rate) : amount,
    asked: { productId: goods.id, quantity, unitId: pack?.unitId, unitCost: rate ? dollars(unitCost) : `${unitCost}` },
  }
}

/** Of what is scarcest, unless the goods are named. */
export async function receive(firm: Firm, wanted?: Goods[], tenderRequirementId?: number): Promise<void> {
  const { tally, pick, upTo, oneIn } = firm
  const scarce = tally.goods.filter((goods) => free(goods) < (goods.isIngredient ? 2 : 25)).slice(-3)
  const rate = oneIn(4) ? todaysRate(firm) : undefined
  // The set keeps goods from appearing twice when the random pick is already among the scarce
  // ones.
  const lines = (wanted ?? [...new Set([...scarce, pick(tally.goods)])]).map((goods) =>
    deliveredLine(firm, goods, rate),
  )
  const [total, freight] = [sum(lines, 'value'), oneIn(2) ? 100 * upTo(25) : 0]
  const [person, method, day] = [pick<Person>(['owner', 'eric']), firm.method(), firm.day()]
  const due = oneIn(2) ? firm.day(upTo(7)) : undefined
  // Without a due date all is paid at once. With one, nothing or some part is paid, and the rest
  // is owed.
  const paid = due ? pick([0, upTo(total)]) : total
  const { receiptId: id } = await firm.ask(person, 'control.createReceipt', {
    supplierId: pick(firm.supplierIds),
    supplierReference: firm.fresh('INV'),
    items: lines.map(({ asked }) => ({ ...asked, tenderRequirementId })),
    acquisitionCosts: [{ type: 'FREIGHT', amount: `${freight}` }],
    paymentMethod: method,
    ...(rate && { currency: 'USD', exchangeRate: `${rate / 10}` }),
    ...(due && { paymentMode: 'debt', dueDate: due, initialPaymentAmount: paid }),
    ...payingTill(firm, person, method, paid),
  })
  let unshared = freight
  for (const line of lines) {
    // Freight is shared by value and rounded down, and the last line takes what remains, so that
    // no franc is lost: 1000 over three equal lines is 333, 333 and 334.
    const share = line === lines.at(-1) ? unshared : Math.floor(freight * (line.value / total))
    unshared -= share
    // The new cost replaces the old one and is not averaged with the stock on the shelf: 24000 and
    // 600 of freight over 120 pieces make 205 each.
    line.goods.cost = Math.round((line.value + share) / line.base)
    move(line.goods, line.base)
  }
  // The 0 cents mark a first payment in francs. After it, paySupplier does not pay this delivery
  // in dollars.
  const payments = paid ? [{ day, method, amount: paid, cents: 0, spent: paid }] : []
  // Freight is in neither the total nor the debt; it only raises the cost of the goods.
  tally.deliveries.push({ id, day, total, due, invoicedCents: sum(lines, 'cents'), payments, owed: total - paid })
}

export async function ensureStock(firm: Firm, goods: Goods, quantity: number): Promise<void> {
  // One delivery may be too small, hence the loop. The difference is not cut off at 0 as in free,
  // because supplyATender may ask for a negative quantity when more is held than it sends.
  while (goods.stock - goods.held < quantity) await receive(firm, [goods])
}

/** Dollars lower the debt by their share of the invoice and cost what they cost today. No till holds any. */
export async function paySupplier(firm: Firm): Promise<void> {
  const { pick, upTo } = firm
  const delivery: Delivery | undefined = pick(firm.tally.deliveries.filter(({ owed }) => owed > 0))
  if (!delivery) return
  const { id: receiptId, total, owed, invoicedCents, payments } = delivery
  const [person, method, rate] = [pick<Person>(['owner', 'owner', 'eric']), firm.method(), todaysRate(firm)]
  const paidCents = sum(payments, 'cents')
  // A dollar invoice without payments passes too, as every is true for an empty list.
  const isInDollars = invoicedCents > 0 && payments.every(({ cents }) => cents > 0) && !firm.oneIn(4)
  const cents = isInDollars ? pick([invoicedCents - paidCents, upTo(invoicedCents - paidCents)]) : 0
  // The share is taken of all cents paid so far, less what has already come off the debt, so the
  // last payment clears it without a rounding remainder. Of 142500 francs for 10000 cents, a first
  // 4000 cents take off 57000.
  const amount = cents
    ? Math.round((total * (paidCents + cents)) / invoicedCents) - (total - owed)
    : pick([owed, upTo(owed)])
  const terms = cents
    ? { amount: dollars(cents), paymentCurrency: 'USD', paymentExchangeRate: `${rate / 10}` }
    : { amount: `${amount}`, ...payingTill(firm, person, method, amount) }
  const answer = await firm.ask(person, 'payables.recordPayment', { receiptId, paymentMethod: method, ...terms })
  // amount is what the debt fell by at the invoice's rate, spent what the dollars cost today. In
  // francs the two are the same.
  payments.push({ day: firm.day(), method, amount, cents, spent: cents ? inFrancs(cents, rate) : amount })
  delivery.owed -= amount
  assert.equal(answer.outstanding, delivery.owed)
}

export async function adjust(firm: Firm, goods = firm.pick(firm.tally.goods)): Promise<void> {
  const { pick, upTo } = firm
  const type = pick(['DAMAGE', 'EXPIRED', 'LOST', 'INTERNAL_USE', 'RETURN_SUPPLIER', 'RECEIVE'])
  const quantity = goods.isWeighed ? upTo(900) / 1000 : upTo(2)
  // Compared with the whole stock, not with what is free, so a loss may eat into goods held for a
  // tender.
  const refusal = type !== 'RECEIVE' && quantity > goods.stock && /^Insufficient stock/
  const request = { productId: goods.id, type, quantity, reason: 'Found on the shelf round' }
  if (!(await firm.attempt(refusal, pick(['owner', 'eric']), 'inventory.adjust', request))) return
  move(goods, type === 'RECEIVE' ? quantity : -quantity)
  firm.tally.losses.push({ day: firm.day(), type, value: quantity * goods.cost })
}

/** Where goods arrive during the count, it must not be approved. */
export async function count(firm: Firm): Promise<void> {
  const { ask, tally, pick, oneIn } = firm
  const { id: countId } = await ask('eric', 'control.createStockCount', { notes: 'Shelves and store' })
  const { items } = await ask('eric', 'control.getStockCount', countId)
  const found = tally.goods.map((goods) => {
    // Weighed goods are off by eighths, others by whole pieces. The result is kept from falling
    // below 0.
    const off = pick([0, 0, 0, 1, -1, -2]) * (goods.isWeighed ? 0.125 : 1)
    return { goods, counted: Math.max(0, Math.round((goods.stock + off) * 1000) / 1000) }
  })
  for (const { goods, counted } of found) {
    const { id: itemId } = items.find(({ productId }: { productId: number }) => productId === goods.id)
    await ask('eric', 'control.updateStockCountItem', { itemId, countedQty: counted })
  }
  await ask('eric', 'control.submitStockCount', { countId })
  const isStale = oneIn(4)
  // A delivery after the count was submitted moves the stock under it, which is what the expected
  // refusal is about.
  if (isStale) await receive(firm)
  if (!(await firm.attempt(isStale && /^Stock changed/, 'owner', 'control.reconcileStockCount', { countId })))
    return ask('owner', 'control.cancelStockCount', { countId, reason: 'A delivery came between' })
  // Reached only when the count was approved. The variance is valued without its sign: 9.5 found
  // of 10 at 1200 adds 600, as 10.5 would.
  for (const { goods, counted } of found) {
    tally.countVariances.push({ day: firm.day(), value: Math.abs(clean(counted - goods.stock)) * goods.cost })
    goods.stock = counted
  }
}

export async function prepareBatch(firm: Firm): Promise<void> {
  const { mandazi: dish, tally } = firm
  const quantity = 8 + firm.upTo(20)
  // Cleaned before comparing, since 0.1 x 3 in doubles is slightly more than 0.3 and would look
  // like a shortage.
  const isShort = dish.recipe.some(([{ stock }, perServing]) => stock < clean(perServing * quantity))
  const request = { menuItemId: dish.id, quantity }
  if (!(await firm.attempt(isShort && /required to prepare/, 'grace', 'preparedMenu.produce', request))) return
  for (const [goods, perServing] of dish.recipe) move(goods, -perServing * quantity)
  tally.batches.push({ day: firm.day(), dish, quantity })
}

export async function countLeftovers(firm: Firm): Promise<void> {
  const { ask, tally, mandazi: dish } = firm
  const left = tally.servingsToCount(dish, firm.day())
  // No more can be wasted than is left, so what remains is never negative and both add up to left.
  // That is why the variance below must be 0.
  const wasteQuantity = Math.min(left, firm.upTo(3) - 1)
  const physicalRemaining = left - wasteQuantity
  const disposition = firm.pick(['carry_forward', 'expires_today'])
  const line = { menuItemId: dish.id, physicalRemaining, wasteQuantity, disposition, wasteReason: 'Dry' }
  await ask('grace', 'preparedMenu.save', { lines: [line] })
  assert.equal((await ask('grace', 'preparedMenu.submit', {})).variance, 0)
  if (disposition !== 'carry_forward') return
  // Remembered so that later changes to this day can be told apart. If 10 were counted with 12
  // unserved, and a voided sale makes that 14, the next day starts with 10 + 14 - 12 = 12.
  const unserved = tally.madeAndNotServed(dish, firm.day())
  tally.leftovers.push({ day: firm.day(), nextDay: firm.day(1), dish, quantity: physicalRemaining, unserved })
}
