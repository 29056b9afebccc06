import { password, type TestShop } from '../../tests/support/business.ts'
import { TRANSPORT } from '../../tests/support/finance.ts'

export const PRODUCTS = 50_000
export const SELLERS = ['grace', 'eric', 'diane']
const PRICE = 1000
const OPEN_HOURS = 10

/** So many lines of products from all over the catalogue, other ones for each number. */
export function linesOf(count: number, number: number) {
  return Array.from({ length: count }, (_, line) => ({
    productId: 1 + ((number * 7907 + line * 4231) % PRODUCTS),
    quantity: 1,
  }))
}

type Call = (group: string, method: string, input?: object) => ReturnType<TestShop['call']>

async function signedIn(shop: TestShop, username: string): Promise<Call> {
  const { token } = await shop.call('auth', 'login', { username, password })
  return (group, method, input) => shop.call(group, method, token, input)
}

/** Of a hundred sales three are on credit, thirty by mobile money, ten split, and the rest in cash. */
function termsOf(number: number, total: number): object {
  const cash = { method: 'cash', amount: PRICE / 2 }
  if (number % 33 === 1)
    return { customerCredit: true, creditCustomerName: `Customer ${number % 10}`, payments: [cash] }
  if (number % 10 < 3) return { payments: [{ method: 'momo', amount: total }] }
  return number % 10 === 3 ? { payments: [cash, { method: 'momo', amount: total - cash.amount }] } : {}
}

/** One sale, and what becomes of it: two debts in three are paid, one sale in a hundred comes back, a few are voided. */
async function sell(seller: Call, owner: Call, number: number): Promise<void> {
  const items = linesOf(1 + (number % 4 ? number % 3 : 1), number)
  const total = items.length * PRICE
  const { saleId, saleNumber } = await seller('sales', 'complete', { items, ...termsOf(number, total) })
  if (number % 33 === 1) {
    if (number % 99 !== 1) await owner('credit', 'recordPayment', { saleId, amount: total - PRICE / 2 })
  } else if (number % 100 === 5) {
    const [{ saleItemId }] = (await owner('control', 'saleLookup', { saleNumber })).items
    const back = { saleId, items: [{ saleItemId, quantity: 1 }], reason: 'Not needed', refundMethod: 'cash' }
    await owner('control', 'returnSale', back)
  } else if (number % 500 === 6) await owner('control', 'voidSale', { saleId, reason: 'Entered twice', password })
}

/** Five deliveries on credit, all but one of which are paid, and five expenses. */
async function buy(owner: Call): Promise<void> {
  for (let number = 1; number <= 5; number++) {
    const items = linesOf(10, number).map((line) => ({ ...line, quantity: 20, unitCost: '700' }))
    const { receiptNumber } = await owner('control', 'createReceipt', {
      supplierId: number,
      paymentMode: 'debt',
      items,
    })
    if (number > 1) await owner('payables', 'recordPayment', { receiptNumber, amount: '140000' })
    await owner('finance', 'createExpense', { categoryId: TRANSPORT, amount: 1500, paymentMethod: 'momo' })
  }
}

/** A whole day by the bridge, from the opening of the tills to the closing. */
export async function tradeForADay(shop: TestShop, morning: Date, sales: number): Promise<void> {
  shop.at(morning)
  const owner = await signedIn(shop, 'owner')
  const tills = [owner]
  for (const name of SELLERS) tills.push(await signedIn(shop, name))
  for (const till of tills) await till('control', 'openShift', { openingFloat: 50_000 })
  await buy(owner)
  for (let number = 0; number < sales; number++) {
    shop.at(new Date(morning.getTime() + (number / sales) * OPEN_HOURS * 3_600_000))
    await sell(tills[number % tills.length] ?? owner, owner, number)
  }
  for (const till of tills) {
    const { expectedCash } = await till('control', 'activeShift')
    await till('control', 'closeShift', { countedCash: expectedCash })
  }
  await owner('control', 'closeDay')
}
