/*
 * Opens, picks, adjusts and closes the cash tills. The tally holds one shared object for each
 * till, and sales, expenses and supplier payments change its cash directly, so the functions hand
 * out that object and not a copy. A person's till is opened when first needed and used until it is
 * closed. Closing compares its cash with a count.
 */
import { CASH_TOLERANCE, type Firm } from './firm.ts'
import type { Person, Till } from './tally.ts'

export async function ownTill(firm: Firm, person: Person): Promise<Till> {
  const open = firm.tally.tillOf(person)
  if (open) return open
  const cash = 5000 * firm.upTo(8)
  const { id } = await firm.ask(person, 'control.openShift', { openingFloat: cash })
  const till = { id, person, day: firm.day(), cash }
  firm.tally.tills.push(till)
  return till
}

/** Somebody at the counter. The owner helps out without a till where the rules let her. */
export async function cashier(firm: Firm): Promise<[Person, Till | undefined]> {
  const person = firm.pick<Person>(['grace', 'grace', 'jean', 'jean', 'owner'])
  return [person, person === 'owner' && !firm.needsTill ? undefined : await ownTill(firm, person)]
}

/** An open till that holds so much. */
export const tillWith = (firm: Firm, amount: number): Till | undefined =>
  firm.pick(firm.tally.openTills.filter(({ cash }) => cash >= amount))

export async function moveCash(firm: Firm): Promise<void> {
  const till = await ownTill(firm, firm.pick(['grace', 'jean']))
  const amount = 500 * firm.upTo(10)
  const [movementType, reason] = firm.oneIn(2) ? ['IN', 'More change'] : ['OUT', 'Taken to the safe']
  await firm.ask(till.person, 'control.cashMovement', { movementType, amount, reason })
  till.cash += movementType === 'IN' ? amount : -amount
}

export async function closeTill(firm: Firm, till: Till): Promise<void> {
  // Not below 0, so a nearly empty till may be off by less than was picked.
  const counted = Math.max(0, till.cash + firm.pick([0, 0, 0, -100, 250, -CASH_TOLERANCE, -1700, 900]))
  // A difference of exactly the tolerance still passes without a reason.
  const isOff = Math.abs(counted - till.cash) > CASH_TOLERANCE
  await firm.ask(till.person, 'control.closeShift', { countedCash: counted, reason: isOff ? 'Wrong change given' : '' })
  // From here on openTills leaves it out, and the person's next need opens a new one.
  till.closed = { day: firm.day(), expected: till.cash, counted }
  if (isOff && !firm.oneIn(4)) await firm.ask('owner', 'control.approveShift', { shiftId: till.id })
}
