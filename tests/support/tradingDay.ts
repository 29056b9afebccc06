import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setClock } from '../../src/db/clock.ts'
import { databaseName } from '../../src/db/files.ts'
import { type BusinessReportData, reportData } from '../../src/reports/data/record.ts'
import type { ReportKind } from '../../src/reports/periods.ts'
import { openShop, password } from './business.ts'

type TradingShop = Awaited<ReturnType<typeof openTradingShop>>

/** A time of 2026 on the shop's own clock: "05-15 20:00". */
export const at = (time: string) => new Date(`2026-${time.replace(' ', 'T')}`)

/** A shop with debts on and no tax, at noon on 15 May. Oil sells at 3,000 and costs 2,000; sugar 1,400 and 1,000. */
export async function openTradingShop(options: Parameters<typeof openShop>[0] = {}) {
  let time = options.now ?? at('05-15 12:00')
  const shop = await openShop({ ...options, now: time })
  let token = shop.owner
  const asOwner = (group: string, method: string, ...input: unknown[]) => shop.call(group, method, token, ...input)
  const product = async (name: string, costPrice: number, sellingPrice: number, fields: object): Promise<number> =>
    (await asOwner('products', 'create', { name, category: 'Food', costPrice, sellingPrice, ...fields })).id
  shop.sql('UPDATE business_settings SET debts_enabled = 1')
  return Object.assign(shop, {
    asOwner,
    product,
    oil: await product('Oil', 2000, 3000, { openingStock: 40, lowStockThreshold: 5 }),
    sugar: await product('Sugar', 1000, 1400, { unit: 'kg', openingStock: 100 }),
    sell: (productId: number, quantity: number, terms: object = {}, line: object = {}) =>
      asOwner('sales', 'complete', { items: [{ productId, quantity, ...line }], ...terms }),
    /** Moves the clock, and signs the owner in again. */
    async later(next: Date) {
      time = next
      shop.at(time)
      token = (await shop.call('auth', 'login', { username: 'owner', password })).token
    },
    /** What a mailed report would be made of now. */
    reportData(kind: ReportKind = 'daily'): BusinessReportData {
      using db = new DatabaseSync(join(shop.folder, databaseName), { readOnly: true })
      setClock(time)
      return JSON.parse(JSON.stringify(reportData(db, kind)))
    },
  })
}

/** Three oil in cash, one of them returned; 7,000 of sugar on credit with 2,000 down; a void; 1,500 for transport. */
export async function tradeForADay(shop: TradingShop): Promise<void> {
  const { asOwner, sell, oil, sugar } = shop
  await asOwner('control', 'openShift', { openingFloat: 5000 })
  const { saleNumber } = await sell(oil, 3)
  await sell(sugar, 5, {
    customerCredit: true,
    creditCustomerName: 'Jean',
    payments: [{ method: 'cash', amount: 2000 }],
  })
  const mistake = await sell(oil, 1, { payments: [{ method: 'momo', amount: 3000 }] })
  await asOwner('control', 'voidSale', { saleId: mistake.saleId, reason: 'Entered twice', password })
  await takeBack(shop, saleNumber, 1)
  const [{ id: categoryId }] = shop.sql("SELECT id FROM expense_categories WHERE name = 'Transport'")
  const [{ id: shiftId }] = shop.sql('SELECT id FROM shifts')
  await asOwner('finance', 'createExpense', {
    categoryId,
    amount: 1500,
    paymentMethod: 'cash',
    fromTill: true,
    shiftId,
  })
}

/** Returns so much of a sale's first line to the shelf. */
export async function takeBack({ asOwner }: TradingShop, saleNumber: string, quantity: number): Promise<void> {
  const { id: saleId, items } = await asOwner('control', 'saleLookup', { saleNumber })
  const lines = [{ saleItemId: items[0].saleItemId, quantity }]
  await asOwner('control', 'returnSale', { saleId, items: lines, reason: 'Not needed', refundMethod: 'cash' })
}
