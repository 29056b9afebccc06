/*
 * Opens a shop that can sell on credit and gives it one customer with debts. `openCreditShop` adds
 * two product ids and `sellOnCredit` to the very shop object it opened. `hillBakery` needs those
 * additions: it makes three sales, voids the last and only then looks up the account. Its due
 * dates count as open or overdue by the clock that `openCreditShop` fixes.
 */
import { openShop, password, type TestShop } from './business.ts'

export interface CreditShop extends TestShop {
  readonly bread: number
  readonly beans: number
  /** Sells on credit as the owner and answers the sale's id. */
  sellOnCredit(name: string, productId: number, quantity: number, terms?: Record<string, unknown>): Promise<number>
}

/** A shop with debts on, on 10 June. Bread costs 900, a kilogram of beans 1,600. */
export async function openCreditShop(setup: Record<string, unknown> = {}): Promise<CreditShop> {
  // Months count from 0, so 5 is June.
  const shop = await openShop({ now: new Date(2026, 5, 10, 12), setup })
  shop.sql('UPDATE business_settings SET debts_enabled = 1')
  const product = async (fields: object): Promise<number> =>
    (await shop.asOwner('products', 'create', { category: 'Food', costPrice: 500, openingStock: 1000, ...fields })).id
  return Object.assign(shop, {
    bread: await product({ name: 'Bread', sellingPrice: 900 }),
    beans: await product({ name: 'Beans', sellingPrice: 1600, unit: 'kg' }),
    async sellOnCredit(creditCustomerName: string, productId: number, quantity: number, terms = {}) {
      // `terms` comes last, so its payments replace the empty list; without them nothing is paid
      // down.
      const sale = {
        items: [{ productId, quantity }],
        customerCredit: true,
        creditCustomerName,
        payments: [],
        ...terms,
      }
      return (await shop.asOwner('sales', 'complete', sale)).saleId
    },
  })
}

/** One customer, spelled in two ways: 6,500 still owed for bread, 4,800 overdue for beans, and a voided sale. */
export async function hillBakery(shop: CreditShop) {
  // 10 × 900 = 9,000, less 2,500 down, leaves 6,500, due ten days after the shop's clock.
  const bread = await shop.sellOnCredit('Hill Bakery', shop.bread, 10, {
    creditCustomerPhone: '0722 555 010',
    creditDueDate: '2026-06-20',
    creditNote: 'Son pays on Friday',
    payments: [{ method: 'cash', amount: 2500 }],
  })
  // The same phone number in its international form, and a due date five days before the shop's
  // clock.
  const again = { creditCustomerPhone: '+250 722-555-010', creditDueDate: '2026-06-05' }
  const beans = await shop.sellOnCredit('HILL  bakery', shop.beans, 3, again)
  const voided = await shop.sellOnCredit('HILL  bakery', shop.bread, 2, again)
  await shop.asOwner('control', 'voidSale', { saleId: voided, reason: 'Entered twice', password })
  const { rows } = await shop.asOwner('credit', 'accounts', { search: 'hill' })
  return { accountId: rows[0].accountId as string, bread, beans, voided }
}
