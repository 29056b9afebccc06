/*
 * Times the commands that change the books beyond a plain checkout: payments, returns, deliveries,
 * the closing of days and a stock count. Most need something to work on, so sales on credit,
 * reopened days and counted quantities are prepared first, outside the timed part. All of it is
 * written to the shop that is passed in.
 */
import { TRANSPORT } from '../../tests/support/finance.ts'
import { linesOf } from './day.ts'
import { type BigShop, ordinaryDay } from './shop.ts'
import { measure, measureReading, TIMES } from './table.ts'

/** What follows a sale or a delivery, each time for another one. */
async function measureTrade({ asOwner }: BigShop): Promise<void> {
  // Times one command, with other input each turn. Whoever needs the answers later passes a list
  // for them.
  const command = (group: string, method: string, inputOf: (time: number) => object, answers: unknown[] = []) =>
    measure('request', `${group}.${method}`, TIMES, async (time) => {
      answers.push(await asOwner(group, method, inputOf(time)))
    })
  // Sales on credit, made before the clock runs: each leaves a debt to pay and two lines, of which
  // one can come back. The lookup supplies the id of the sold line, which the return asks for.
  const sold: object[] = []
  for (let time = 0; time < TIMES; time++) {
    const onCredit = { items: linesOf(2, time), customerCredit: true, creditCustomerName: 'Jean', payments: [] }
    const { saleNumber } = await asOwner('sales', 'complete', onCredit)
    const { id, items } = await asOwner('control', 'saleLookup', { saleNumber })
    sold.push({ saleId: id, items: [{ saleItemId: items[0].saleItemId, quantity: 1 }] })
  }
  await command('credit', 'recordPayment', (time) => ({ ...sold[time], amount: 100 }))
  // Returns one line of the same sales that have just received a payment of 100.
  await command('control', 'returnSale', (time) => ({ ...sold[time], reason: 'Not needed', refundMethod: 'cash' }))
  const deliveries: object[] = []
  const delivery = (time: number) => linesOf(10, time).map((line) => ({ ...line, unitCost: '700' }))
  await command(
    'control',
    'createReceipt',
    (time) => ({ supplierId: 1, paymentMode: 'debt', items: delivery(time) }),
    deliveries,
  )
  // Pays for the deliveries received above, each turn for its own. The answers must therefore be
  // complete and in the order of the turns.
  await command('payables', 'recordPayment', (time) => ({ ...deliveries[time], amount: '1000' }))
  await command('finance', 'createExpense', () => ({ categoryId: TRANSPORT, amount: 1500, paymentMethod: 'momo' }))
  // The time in the name keeps it different from the products of an earlier run on the same shop.
  await command('products', 'create', (time) => ({ name: `New ${Date.now()} ${time}`, costPrice: 7, sellingPrice: 9 }))
  await command('inventory', 'adjust', (time) => ({ ...linesOf(1, time)[0], type: 'DAMAGE', reason: 'Dropped' }))
  // Opened and closed in one turn with equal cash, so the next turn can open a shift again.
  await measure('request', 'control.openShift and closeShift', TIMES, async () => {
    await asOwner('control', 'openShift', { openingFloat: 5000 })
    await asOwner('control', 'closeShift', { countedCash: 5000 })
  })
}

async function measureCount({ asOwner, read, sql }: BigShop): Promise<void> {
  const control = (method: string, input?: unknown) => asOwner('control', method, input)
  await measure('request', 'control.createStockCount, all products', 1, () => control('createStockCount'))
  const [{ id: countId }] = await control('listStockCounts')
  await measureReading(undefined, 'control.getStockCount', () => read('control', 'getStockCount', countId))
  const { items } = await control('getStockCount', countId)
  await measure('request', 'control.updateStockCountItem', TIMES, (time) =>
    control('updateStockCountItem', { itemId: items[time].id, countedQty: 1 }),
  )
  // Fills in the whole count at once. Every hundredth id gets one piece more than expected: 12
  // becomes 13, a variance of 1. An expected quantity below zero is counted as 0, so -3 gives a
  // variance of 3 and adds to the differences.
  sql(
    `UPDATE stock_count_items SET counted_qty = MAX(0, expected_qty + (id % 100 = 0)),
       variance_qty = MAX(0, expected_qty + (id % 100 = 0)) - expected_qty WHERE count_id = ?`,
    countId,
  )
  await measure('request', 'control.submitStockCount', 1, () => control('submitStockCount', { countId }))
  await measure('request', 'control.reconcileStockCount, 500 differences', 1, () =>
    control('reconcileStockCount', { countId }),
  )
}

/** The last days of the history are opened again, to be closed. */
async function measureClosing({ asOwner, sql }: BigShop): Promise<void> {
  // The latest three closed days up to ordinaryDay, newest first; with fewer closings there are
  // fewer turns.
  const days = sql(
    'SELECT business_date AS date FROM business_day_closings WHERE date <= ? ORDER BY 1 DESC LIMIT 3',
    ordinaryDay,
  )
  // Without its closing a day counts as open, and closeDay has its work to do again.
  for (const { date } of days) sql('DELETE FROM business_day_closings WHERE business_date = ?', date)
  await measure('overview', 'control.closeDay', days.length, (time) => asOwner('control', 'closeDay', days[time]))
}

export async function measureCommands(shop: BigShop): Promise<void> {
  await measureTrade(shop)
  await measureClosing(shop)
  await measureCount(shop)
}
