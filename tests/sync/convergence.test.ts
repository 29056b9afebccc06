/**
 * Three desktops of one business work at random, apart and together, and must end with the same books in all but the
 * sales that the server refused.
 * `SEEDS="7 8 9" node --test tests/sync/convergence.test.ts` tries other courses.
 */
import assert from 'node:assert/strict'
import { describe, test } from 'node:test'
import { sumOf } from '../../src/shared/sumOf.ts'
import { connect, type Desktop, joinCloud, refuseNewest, settle } from '../support/cloud/desktops.ts'
import { sharedDomains } from '../support/cloud/sharing.ts'
import { faults, type TestCloud } from '../support/cloud.ts'
import { type Dice, dice } from '../support/dice.ts'
import { openBuyingShop, rowsOf } from '../support/purchases.ts'
import { assertSameBooks } from './convergence/books.ts'
import { type Accepted, NothingToWorkOn, workAt } from './convergence/work.ts'

/**
 * Keep this a multiple of 3. The wider sharing starts at the step that equals a third of it, here
 * step 100; with 200 no whole step would match, and the later domains would not be shared during
 * the day.
 */
const STEPS = 300
const seeds = (process.env.SEEDS ?? '1 2').split(' ').map(Number)
/**
 * Months count from 0, so this is 26 December 2026 at nine, local time.
 */
const morning = new Date(2026, 11, 26, 9)

/** What a person may be told is a sentence of ours. Anything else is a fault that got through. */
const isFault = (message: string) =>
  /constraint|SQL|no such|undefined|not a function|identity|^[A-Z_0-9]+$/.test(message)

/**
 * The first desktop gets its products and tax before it is connected, and settles before the two
 * others join. Debts and currencies are set on each peer separately, because only the first shop
 * went through `openBuyingShop`. The order of the answer gives the letters A, B and C in the log.
 */
async function openBusiness(): Promise<{ cloud: TestCloud; desktops: Desktop[] }> {
  const shop = await openBuyingShop({ now: morning })
  await shop.asOwner('products', 'create', { name: 'Soda', category: 'Drinks', sellingPrice: 500, openingStock: 60 })
  const vat = { name: 'VAT', ratePercent: 18, priceMode: 'inclusive', effectiveFrom: '2026-01-01', isDefault: true }
  await shop.asOwner('tenders', 'saveTaxProfile', vat)
  const { cloud, desktop } = await connect(shop)
  await settle(desktop)
  const peers = await Promise.all([joinCloud(cloud, { now: morning }), joinCloud(cloud, { now: morning })])
  for (const peer of peers) {
    peer.sql('UPDATE business_settings SET debts_enabled = 1')
    await peer.asOwner('trading', 'configureCurrencies', { baseCurrency: 'RWF', enabledCurrencies: [{ code: 'USD' }] })
  }
  await settle(...peers)
  return { cloud, desktops: [desktop, ...peers] }
}

/** What the server refuses now and then of the work that makes it, as if its proof had come too late. */
const refusable: Readonly<Record<string, string>> = {
  void: 'sale.void_posted',
  'void an expense': 'expense.reversed',
  'correct an expense': 'expense.reversed',
}

/** Settles a conflict as its owner would, and answers whether there was one. */
async function useRemote(desktop: Desktop): Promise<boolean> {
  const conflict = await desktop.asOwner('syncV201', 'masterConflict')
  if (conflict) await desktop.asOwner('syncV201', 'resolveMasterConflictUseRemote')
  return Boolean(conflict)
}

/**
 * Taking in what others did must not queue work of the desktop's own, or the desktops would answer
 * each other's entries without end. Only the number of outbox rows is compared, so a queued event
 * may still change its status.
 */
async function withoutNewEvents(desktop: Desktop, work: () => Promise<unknown>): Promise<void> {
  const events = () => rowsOf(desktop, 'SELECT COUNT(*) FROM v2_sync_outbox')
  const before = events()
  await work()
  assert.deepEqual(events(), before, 'Applying made an event')
}

/**
 * One sync may end in a state other than compatible only because of a stale version. That conflict
 * is left standing here for `useRemote` to settle.
 */
const pass = (desktop: Desktop) =>
  withoutNewEvents(desktop, async () => {
    const { compatibilityState, lastErrorCode, lastError } = await desktop.sync()
    if (compatibilityState !== 'compatible') assert.equal(lastErrorCode, 'stale_entity_version', lastError ?? '')
  })

/** Until the desktop has got past all its conflicts. */
async function catchUp(desktop: Desktop): Promise<void> {
  // Starts as true so that at least one pass is made. A settled conflict calls for another pass,
  // which may bring up the next: two conflicts in a row take three passes, and the last finds
  // none.
  for (let settled = true; settled; ) {
    await pass(desktop)
    await withoutNewEvents(desktop, async () => (settled = await useRemote(desktop)))
  }
}

/** What happens to a desktop and its connection, each with how often. */
function troubleAt(desktop: Desktop, cloud: TestCloud, { pick }: Dice) {
  const passingFaults = [
    ['/sync/push', faults.lostAnswer],
    ['/sync/push', faults.someReceipts(2)],
    ['/sync/push', faults.answer(503)],
    ['/sync/pull', faults.noConnection],
    ['/sync/pull', faults.webPage()],
    ['/sync/pull', faults.repeatedEntries(5)],
    ['/sync/pull', faults.factAgain('sale.posted')],
    ['/sync/pull', faults.factAgain('inventory.received')],
  ] as const

  async function meetFault() {
    const [path, fault] = pick(passingFaults)
    // Bound to this desktop's id, so the others don't meet it. It is cleared after the pass, since
    // a fault that was not used up would otherwise strike in some later step.
    cloud.failNext(path, fault, desktop.deviceId)
    await pass(desktop)
    cloud.clearFaults()
  }

  /** After the server has done its part, and before the desktop hears of it. */
  async function beKilled() {
    // Holds the one restart. The fault and the last line of this function may both ask for it, and
    // the second then waits for the same promise. If the sync never reached the chosen path, that
    // last line does the restart.
    let restarted: Promise<void> | undefined
    const kill = () => (restarted ??= desktop.restart())
    cloud.failNext(pick(['/sync/push', '/sync/pull']), faults.meanwhile(kill), desktop.deviceId)
    await desktop.runJob('sync').catch(() => {})
    cloud.clearFaults()
    await kill()
  }

  // The numbers are weights that add up to 32. Coming back outweighs going offline by 5 to 2, so
  // no desktop tends to stay cut off for long; coming back while connected changes nothing.
  return [
    [8, 'pass', () => pass(desktop)],
    [10, 'catch up', () => catchUp(desktop)],
    [2, 'go offline', async () => cloud.cutOff.add(desktop.deviceId)],
    [5, 'come back', async () => cloud.cutOff.delete(desktop.deviceId)],
    [5, 'meet a fault', meetFault],
    [1, 'be killed', beKilled],
    [1, 'be refused a sale', async () => refuseNewest(cloud, desktop, 'sale.posted')],
  ] as const
}

async function liveThroughADay(cloud: TestCloud, desktops: Desktop[], chance: Dice, log: string[]): Promise<Accepted> {
  const accepted = { sales: 0, collections: 0, expenses: 0 }
  // The owner shares one of the two first, and all else later.
  cloud.sharing.domains = sharedDomains(chance.pick(['inventory', 'sales']))
  // At step 3 the clocks show 9:01:00, 9:01:31.25 and 9:02:02.5. A's work in step 4, at 9:01:20,
  // is thus dated before B's work in step 3.
  for (let step = 1; step <= STEPS; step++) {
    if (step === STEPS / 3) cloud.sharing.domains = sharedDomains()
    // No two clocks agree.
    for (const [index, desktop] of desktops.entries())
      desktop.at(new Date(morning.getTime() + step * 20_000 + index * 31_250))
    const desktop = chance.pick(desktops)
    const choices = [...workAt(desktop, chance, accepted), ...troubleAt(desktop, cloud, chance)]
    // Each choice is repeated as often as its weight says, then one copy is drawn: "catch up"
    // comes ten times as often as "be killed".
    const [, name, act] = chance.pick(choices.flatMap((choice) => Array.from({ length: choice[0] }, () => choice)))
    // Written before the step is tried, so that a failing step stands last in the log.
    log.push(`${step} ${'ABC'[desktops.indexOf(desktop)]}: ${name}`)
    try {
      await act()
      const eventType = refusable[name]
      if (eventType && chance.oneIn(3)) refuseNewest(cloud, desktop, eventType)
    } catch (error) {
      // A refusal in plain words is part of the day. A failed assertion or a TypeError has another
      // name than "Error", and so ends the test.
      if (error instanceof NothingToWorkOn) log.push('    nothing to work on')
      else if (error instanceof Error && error.name === 'Error' && !isFault(error.message))
        log.push(`    ${error.message}`)
      else throw error
    }
  }
  return accepted
}

async function comeToRest(cloud: TestCloud, desktops: Desktop[]): Promise<void> {
  cloud.cutOff.clear()
  // -1 forces a first round. If a round takes the journal from 40 to 43 entries, another follows,
  // until one adds nothing. Going through the desktops twice lets the first ones hear what the
  // last one sent.
  for (let length = -1; length !== cloud.journal.length; ) {
    length = cloud.journal.length
    for (const desktop of [...desktops, ...desktops]) await catchUp(desktop)
  }
  for (const { status, lastError, cursor, pending, quarantined, inboxPending } of await settle(...desktops))
    assert.deepEqual(
      [cursor, pending, inboxPending, status, lastError],
      [
        ...[String(cloud.journal.length), 0, 0],
        ...(quarantined > 0 ? ['needs_attention', 'financial_actor_lease_expired'] : ['up_to_date', null]),
      ],
    )
}

/** What a desktop must know of the accepted money: of that which the server refused, only its own. */
function knownTo(desktop: Desktop, desktops: readonly Desktop[], { sales, collections, expenses }: Accepted): Accepted {
  // A refused event stays quarantined in the outbox of the desktop that made it, whose own books
  // keep the amount. With 10,000 of sales accepted and 3,000 of them refused at A, A must hold
  // 10,000, and B and C 7,000.
  const refused =
    "SELECT TOTAL(payload_json ->> ?) AS sum FROM v2_sync_outbox WHERE event_type = ? AND status = 'quarantined'"
  const elsewhere = (amount: string, eventType: string) =>
    sumOf(desktops, (other) => (other === desktop ? 0 : other.sql(refused, amount, eventType)[0].sum))
  return {
    sales: sales - elsewhere('total', 'sale.posted'),
    collections: collections - elsewhere('amount', 'receivable.payment_posted'),
    expenses: expenses - elsewhere('amount', 'expense.posted'),
  }
}

function assertSound(desktop: Desktop, accepted: Accepted): void {
  // Sales are summed whatever their status, so voided ones count too. TOTAL gives 0 where SUM
  // would give NULL for no rows, and the small tolerance allows for fractions in quantities.
  // `notBack` finds voided sales whose goods are still missing: 5 sold and 2 returned leaves -3.
  const [held] = desktop.sql(`SELECT (SELECT TOTAL(total) FROM sales) AS sales,
    (SELECT TOTAL(amount) FROM customer_credit_payments) AS collections, (SELECT TOTAL(amount) FROM expenses) AS expenses,
    (SELECT remote_apply FROM v2_sync_apply_context) AS isApplying,
    (SELECT COUNT(*) FROM products p WHERE ABS(stock_quantity -
      (SELECT TOTAL(quantity_delta) FROM inventory_movements WHERE product_id = p.id)) > 0.000001) AS offTheLedger,
    (SELECT COUNT(*) FROM expenses e JOIN expenses c ON c.correction_of_expense_id = e.id
      WHERE e.status = 'posted') AS besideTheirCorrection,
    (SELECT COUNT(*) FROM (SELECT 1 FROM sales s JOIN inventory_movements m ON m.sale_id = s.id
      WHERE s.status = 'voided' AND m.movement_type IN ('SALE', 'CUSTOMER_RETURN')
      GROUP BY s.id, m.product_id HAVING SUM(m.quantity_delta) < -0.000001)) AS notBack`)
  assert.deepEqual(held, { ...accepted, isApplying: 0, offTheLedger: 0, besideTheirCorrection: 0, notBack: 0 })
}

describe('three desktops end with the same books', { concurrency: 2 }, () => {
  for (const seed of seeds)
    test(`seed ${seed}`, async (t) => {
      const { cloud, desktops } = await openBusiness()
      // Registered before the work begins, so everything is stopped even when the seed fails.
      t.after(() => Promise.all([cloud, ...desktops].map((running) => running.stop())))
      const log: string[] = []
      try {
        const accepted = await liveThroughADay(cloud, desktops, dice(seed), log)
        await comeToRest(cloud, desktops)
        for (const desktop of desktops) assertSound(desktop, knownTo(desktop, desktops, accepted))
        assertSameBooks(desktops)
      } catch (error) {
        t.diagnostic(`The steps of seed ${seed}:\n${log.join('\n')}`)
        throw error
      }
    })
})
