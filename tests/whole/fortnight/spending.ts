/** Expenses of the owner and of the staff, and money handed out for buying. */
import { randomUUID } from 'node:crypto'
import { password } from '../../support/business.ts'
import { CLEANING, TRANSPORT, UTILITIES } from '../../support/finance.ts'
import type { Firm } from './firm.ts'
import type { Expense, Method, Till } from './tally.ts'
import { ownTill, tillWith } from './tills.ts'

const purposes = [
  { categoryId: UTILITIES, description: 'Electricity units' },
  { categoryId: TRANSPORT, description: 'Moto to the market' },
  { categoryId: CLEANING, description: 'Soap and brooms' },
]

/**
 * Called once the system has accepted the expense. Without a till it is only listed, and no cash
 * moves.
 */
function enter(firm: Firm, expense: Expense): void {
  firm.tally.expenses.push(expense)
  if (expense.till) expense.till.cash -= expense.amount
}

/** Some bills are booked days after their date. */
async function book(firm: Firm, operation: string, fields: object, amount: number, method: Method, till?: Till) {
  const day = firm.day(firm.pick([0, 0, 0, -1, -3]))
  const request = { ...firm.pick(purposes), expenseDate: day, amount, paymentMethod: method, ...fields }
  const { id } = await firm.ask('owner', operation, request)
  // The expense is tallied under its own date, which may lie up to three days before the booking.
  enter(firm, { id, day, amount, method, till })
  return id as number
}

export async function spend(firm: Firm): Promise<void> {
  const [amount, method] = [50 * firm.upTo(120), firm.method()]
  // Where no open till holds enough, the expense is still in cash, but fromTill is false and no
  // till changes.
  const till = method === 'cash' ? tillWith(firm, amount) : undefined
  await book(firm, 'finance.createExpense', { fromTill: !!till, shiftId: till?.id }, amount, method, till)
}

export async function correctOrVoidExpense(firm: Firm): Promise<void> {
  // Only the last four that still stand are candidates.
  const expense: Expense | undefined = firm.pick(firm.tally.expenses.filter(({ isVoided }) => !isVoided).slice(-4))
  if (!expense) return
  const { id, till, method } = expense
  if (firm.oneIn(3)) await firm.ask('owner', 'finance.voidExpense', { id, reason: 'Booked twice', password })
  else await book(firm, 'finance.updateExpense', { id, reason: 'Mistyped' }, 50 * firm.upTo(120), method, till)
  // A correction counts as a new expense plus a voided old one. If 3000 becomes 2000, book takes
  // 2000 from the till and the next line puts 3000 back, which leaves it 1000 higher.
  expense.isVoided = true
  if (till) till.cash += expense.amount
}

export async function* askToSpend(firm: Firm) {
  const { ask } = firm
  const [person, method] = firm.pick([['grace', 'cash'] as const, ['eric', 'momo'] as const])
  const amount = 100 * firm.upTo(30)
  const request = { ...firm.pick(purposes), requestKey: randomUUID(), amount, paymentMethod: method }
  const { id: requestId } = await ask(person, 'staffOperating.record', request)
  // Fixed when the request is made, since days may pass before it is decided.
  const lastDay = firm.day(7)
  yield
  const decision = firm.oneIn(4) ? 'reject' : 'approve'
  await ask('owner', 'staffOperating.decide', { requestId, decision })
  if (decision === 'reject') return
  const till = method === 'cash' ? await ownTill(firm, person) : undefined
  // Expiry is looked at first: a late request is expected to fail for that reason even if the till
  // is also short.
  const refusal = firm.day() > lastDay ? /has expired/ : !!till && till.cash < amount && /^Insufficient cash/
  const paid = await firm.attempt(refusal, person, 'staffOperating.finalize', { requestId })
  // It becomes an expense on the day it is paid out, not on the day it was asked for. A refused
  // one leaves the tally as it was.
  if (paid) enter(firm, { id: paid.expenseId, day: firm.day(), amount, method, till })
}

/** An advance moves the tills, but only what is bought with it is an expense. */
export async function* handOutAnAdvance(firm: Firm) {
  const command = (method: string, amountMinor: number, fields: object) => {
    const proof = { reference: firm.fresh('ADV'), requestId: randomUUID(), confirmed: true }
    return firm.ask('owner', `purchasingAdvances.${method}`, { amountMinor, ...proof, ...fields })
  }
  const amount = 1000 * (2 + firm.upTo(8))
  // If no till holds the whole advance, it comes from the bank and no till is lowered.
  const from = tillWith(firm, amount)
  const source = from ? { method: 'till', shiftId: from.id } : { method: 'bank' }
  const { rows } = await command('issue', amount, { employeeId: firm.userIds.eric, purpose: 'Market run', ...source })
  if (from) from.cash -= amount
  const advanceId = rows[0].id
  yield
  const spent = amount - 100 * firm.upTo(20)
  // Booked without a till, because the whole advance left it at issue. Of 5000 with 3800 spent,
  // naming the till here would take the 3800 twice.
  const expenseId = await book(firm, 'finance.createExpense', {}, spent, 'cash')
  await command('reconcile', spent, { advanceId, kind: 'purchase', expenseId })
  yield
  // The change goes into this person's till, which need not be the one that gave the advance.
  const into = await ownTill(firm, 'grace')
  await command('reconcile', amount - spent, { advanceId, kind: 'return', method: 'till', shiftId: into.id })
  into.cash += amount - spent
}
