/** Collections, returns and voids. */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { password } from '../../support/business.ts'
import { type Firm, REFUND_THRESHOLD } from './firm.ts'
import { cashOf, ownerApproval } from './selling.ts'
import { clean, gross, isDish, move, type Sale, type SoldLine, sum, type Taxed, taxed } from './tally.ts'
import { cashier } from './tills.ts'

/** Pays the debts in the order given. */
async function collect(firm: Firm, debts: readonly Sale[], operation: string, request: object): Promise<void> {
  const [person, till] = await cashier(firm)
  const [owed, method] = [sum(debts, 'owed'), firm.method()]
  // One draw in four asks for a franc too much: with 900 owed, 901 must be refused. The others pay
  // in full or in part.
  const amount = firm.pick([owed, owed + 1, firm.upTo(owed), firm.upTo(owed)])
  const refusal = amount > owed && /^Payment exceeds/
  const send = () => firm.attempt(refusal, person, operation, { ...request, amount, paymentMethod: method })
  if (!(await send())) return
  // The page sends again when it has lost the answer.
  if ('requestId' in request && firm.oneIn(3)) await send()
  // A repeated send carries the same requestId, so the money is booked once here. It runs down the
  // debts in order: 600 against 300 and 500 clears the first and leaves 200 on the second.
  let left = amount
  for (const sale of debts) {
    const share = Math.min(left, sale.owed)
    if (share > 0) sale.payments.push({ day: firm.day(), method, amount: share })
    sale.owed -= share
    left -= share
  }
  if (till && method === 'cash') till.cash += amount
}

const unpaid = ({ tally }: Firm) => tally.standingSales.filter(({ owed }) => owed > 0)

export async function collectForASale(firm: Firm): Promise<void> {
  const sale: Sale | undefined = firm.pick(unpaid(firm))
  if (sale) await collect(firm, [sale], 'credit.recordPayment', { saleId: sale.id })
}

export async function collectFromAnAccount(firm: Firm): Promise<void> {
  const search = firm.pick(unpaid(firm))?.debt?.customer
  if (!search) return
  const due = (sale: Sale) => sale.debt?.due ?? ''
  const debts = unpaid(firm).filter(({ debt }) => debt?.customer === search)
  // Earliest due date first, since collect pays in the order given. The sort works on the array
  // that filter made, so the tally keeps its own order.
  debts.sort((one, other) => due(one).localeCompare(due(other)))
  const [{ accountId }] = (await firm.ask('owner', 'credit.accounts', { search })).rows
  await collect(firm, debts, 'credit.collectAccount', { accountId, requestId: randomUUID() })
}

/** The last piece takes all that is left of the line, and no piece more than that. */
function refundOf(line: SoldLine, quantity: number): Taxed {
  const left = { net: line.net - line.returned.net, tax: line.tax - line.returned.tax }
  // Quantities can be fractions, whose sums are inexact in floating point (0.1 + 0.2 is not 0.3),
  // so the sum goes through clean before the strict comparison.
  if (clean(line.returned.quantity + quantity) === line.quantity) return left
  const part = (amount: number) => Math.round(clean((amount * quantity) / line.quantity))
  // By groups, the tax is the rounded gross less the rounded net, so both add up to the gross. One
  // of 3 pieces with net 1000 and tax 180 gives net 333, gross 393 and tax 60.
  const share = line.rule.byGroup
    ? { net: part(line.net), tax: part(gross(line)) - part(line.net) }
    : taxed(Math.round(line.price * quantity), line.rule)
  const total = Math.min(gross(share), gross(left))
  // Keeps both parts within what is left of the line. With net 99 and tax 20 left, a share of 100
  // and 18 becomes 99 and 19: the total stays 118 and one franc moves into the tax.
  const tax = Math.min(Math.max(share.tax, total - left.net), left.tax)
  return { net: total - tax, tax }
}

/** Mostly of the last hours, sometimes of any day. Sales are chosen more than once, and voided ones too. */
function someSale({ tally, pick, oneIn }: Firm): Sale | undefined {
  return pick(oneIn(3) ? tally.sales : tally.sales.slice(-6))
}

export async function takeBack(firm: Firm): Promise<void> {
  const { ask, tally, pick, upTo, oneIn } = firm
  const sale = someSale(firm)
  if (!sale) return
  const [recorder, till] = await cashier(firm)
  // The tally does not hold the ids of the sold items. They are matched by position, so the answer
  // must list the items in the order of sale.lines.
  const { items } = await ask(recorder, 'control.saleLookup', { saleNumber: sale.number })
  const pieces = sale.lines.flatMap((line, at) => {
    const left = clean(line.quantity - line.returned.quantity)
    if (left === 0 || oneIn(3)) return []
    // Whole remainders are returned in whole units, others in thousandths: with 1.25 left the draw
    // is up to 1250, divided by 1000.
    const quantity = oneIn(3) ? left : Number.isInteger(left) ? upTo(left) : upTo(Math.round(left * 1000)) / 1000
    const conditionType = pick(['restock', 'restock', 'damaged', 'no_restock'])
    const asked = { saleItemId: items[at].saleItemId, quantity, conditionType }
    return [{ line, asked, ...refundOf(line, quantity) }]
  })
  if (pieces.length === 0) return
  const [total, method, day] = [sum(pieces, gross), firm.method(), firm.day()]
  // A voided sale must be refused. The owner's approval goes along above the threshold, not at
  // exactly 8000.
  const answer = await firm.attempt(!!sale.voidedOn && /^Only completed sales/, recorder, 'control.returnSale', {
    saleId: sale.id,
    items: pieces.map(({ asked }) => asked),
    refundMethod: method,
    reason: pick(['Changed her mind', 'Wrong item', 'Past its date']),
    ...(total > REFUND_THRESHOLD && { ownerApproval }),
  })
  if (!answer) return

  let restockedCost = 0
  for (const { line, asked, net, tax } of pieces) {
    const { item, returned, unitCost } = line
    const quantity = clean(returned.quantity + asked.quantity)
    Object.assign(returned, { quantity, net: returned.net + net, tax: returned.tax + tax })
    if (isDish(item)) continue
    const base = asked.quantity * line.pieces
    // The cost is rounded for one piece before it is multiplied: two crates of 12 at 4440 a crate
    // are 24 times 370, or 8880.
    if (asked.conditionType === 'damaged')
      tally.losses.push({ day, type: 'DAMAGE', value: base * Math.round(unitCost / line.pieces) })
    if (asked.conditionType !== 'restock') continue
    move(item, base)
    restockedCost += unitCost * asked.quantity
  }
  // A refund first lowers what is still owed, and the rest is paid out. With 3000 owed, a refund
  // of 5000 pays out 2000 and leaves no debt.
  const amount = Math.max(0, total - sale.owed)
  sale.owed -= total - amount
  assert.deepEqual([answer.totalRefund, answer.cashRefundAmount, answer.outstanding], [total, amount, sale.owed])
  const [net, tax] = [sum(pieces, 'net'), sum(pieces, 'tax')]
  tally.returns.push({ sale, recorder, day, method, amount, net, tax, restockedCost })
  if (till && method === 'cash') till.cash -= amount
}

export async function voidSale(firm: Firm): Promise<void> {
  const sale = someSale(firm)
  if (!sale) return
  const isBound = firm.tally.returns.some((made) => made.sale === sale) || (!!sale.debt && sale.payments.length > 0)
  // An earlier void takes precedence over the other reason, so the order of these cases decides
  // which message is expected.
  const refusal = sale.voidedOn ? /not eligible for voiding/ : isBound && /cannot be voided/
  const request = { saleId: sale.id, reason: 'Entered twice', password }
  if (!(await firm.attempt(refusal, 'owner', 'control.voidSale', request))) return
  sale.voidedOn = firm.day()
  sale.owed = 0
  for (const [goods, quantity] of sale.taken) move(goods, quantity)
  // The cash leaves the till that the sale was made at, not that of whoever voids it.
  if (sale.till) sale.till.cash -= cashOf(sale.payments)
}
