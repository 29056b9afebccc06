/**
 * Two weeks in the life of a business, by the bridge alone and as chance has it from a seed. `filledBusiness()` serves
 * every test that needs something on all pages.
 */
import type { TestShop } from '../support/business.ts'
import { collectForASale, collectFromAnAccount, takeBack, voidSale } from './fortnight/afterSale.ts'
import { DAYS, type Firm, type FirmOptions, openFirm, taxByGroups } from './fortnight/firm.ts'
import { changePrice, sell, serveATable } from './fortnight/selling.ts'
import { askToSpend, correctOrVoidExpense, handOutAnAdvance, spend } from './fortnight/spending.ts'
import { adjust, count, countLeftovers, paySupplier, prepareBatch, receive } from './fortnight/stock.ts'
import { closeTill, moveCash } from './fortnight/tills.ts'
import { deliverAnOrder, quote, supplyATender } from './fortnight/trading.ts'

/** One that pauses goes on when its turn comes again, and then begins anew. */
type Work = (firm: Firm) => Promise<unknown> | AsyncGenerator

async function changeShift(firm: Firm): Promise<void> {
  const [till] = firm.tally.openTills
  if (till) await closeTill(firm, till)
}

/** Each with how often it comes. */
const chores: readonly (readonly [number, Work])[] = [
  [30, sell],
  [6, serveATable],
  [3, collectForASale],
  [3, collectFromAnAccount],
  [7, takeBack],
  [3, voidSale],
  [2, changePrice],
  [2, moveCash],
  [1, changeShift],
  [5, receive],
  [3, paySupplier],
  [3, adjust],
  [1, count],
  [1, prepareBatch],
  [3, spend],
  [2, correctOrVoidExpense],
  [2, askToSpend],
  [2, handOutAnAdvance],
  [3, quote],
  [5, supplyATender],
  [4, deliverAnOrder],
]

const hour = (time: number) => time * 60

/** Whoever checks the books. */
interface Auditor {
  /** The tills are still open. */
  beforeClosing(): Promise<void>
  afterClosing(day: string): Promise<void>
}

/** Ends at noon of the day after the fortnight, with tills open and work under way. */
export async function liveAFortnight(firm: Firm, auditor?: Auditor): Promise<void> {
  const { app, tally, pick, upTo, oneIn } = firm
  const lots = chores.flatMap(([times, work]) => Array<Work>(times).fill(work))
  const paused = new Map<Work, AsyncGenerator>()

  async function turnTo(work: Work): Promise<void> {
    firm.log.push(`${firm.day()} ${firm.now().toTimeString().slice(0, 5)} ${work.name}`)
    const doing = paused.get(work) ?? work(firm)
    paused.delete(work)
    if (doing instanceof Promise) await doing
    else if (!(await doing.next()).done) paused.set(work, doing)
  }

  async function trade(day: number, from: number, until: number): Promise<void> {
    for (let minute = from; minute < until; minute += upTo(32)) {
      firm.setClock(day, minute)
      await turnTo(pick(lots))
    }
    firm.setClock(day, until)
  }

  async function morning(day: number): Promise<void> {
    firm.setClock(day, hour(8))
    await turnTo(prepareBatch)
    await trade(day, hour(8), hour(12))
  }

  const taxReform = 4 + upTo(8)
  for (let day = 0; day < DAYS; day++) {
    await morning(day)
    const date = firm.day()
    if (day === taxReform) await turnTo(taxByGroups)
    // The power fails.
    if (day % 5 === 3) await app.restart()
    await trade(day, hour(12), hour(19))
    await turnTo(countLeftovers)
    // What is sold from now on comes after the count.
    firm.setClock(day, hour(19) + 1)
    // A party stays past midnight, and the day is closed on the next.
    if (oneIn(5)) await trade(day, hour(23), hour(25))
    await auditor?.beforeClosing()
    for (const till of tally.openTills) await closeTill(firm, till)
    await firm.ask('owner', 'control.closeDay', { date })
    await auditor?.afterClosing(date)
    // Somebody knocks after the closing.
    if (oneIn(4)) await turnTo(sell)
  }
  await morning(DAYS)
}

/** Beside "owner" there are the salespeople "grace" and "jean" and the inventory manager "eric", with one password. */
export async function filledBusiness(options?: FirmOptions): Promise<TestShop & { firm: Firm }> {
  const firm = await openFirm(options)
  await liveAFortnight(firm)
  return Object.assign(firm.app, {
    firm,
    owner: await firm.signIn('owner'),
    asOwner: (group: string, method: string, ...input: unknown[]) => firm.ask('owner', `${group}.${method}`, ...input),
  })
}
