import { openShop } from './business.ts'

export type Counter = Awaited<ReturnType<typeof openCounter>>

export const cash = (amount: number) => ({ method: 'cash', amount })

/** A shop with debts on, bread and beans on its shelves, and the salesperson "grace" signed in. */
export async function openCounter(now?: Date) {
  const shop = await openShop(now && { now })
  const setRules = (assignments: string) => shop.sql(`UPDATE business_settings SET ${assignments}`)
  setRules('debts_enabled = 1')
  const product = async (name: string, fields: object): Promise<number> =>
    (await shop.asOwner('products', 'create', { name, category: 'Food', ...fields })).id
  const bread = await product('Bread', { costPrice: 600, sellingPrice: 900, openingStock: 60 })
  const beans = await product('Beans', { unit: 'kg', costPrice: 1100, sellingPrice: 1600, openingStock: 80 })
  const grace = await shop.staff('salesperson', 'grace')
  const asGrace = (method: string, input?: object) => shop.call('control', method, grace, input)
  const asOwner = (method: string, input?: object) => shop.asOwner('control', method, input)

  /** Grace sells one line, in cash unless the terms say otherwise. */
  async function sell(productId: number, quantity: number, terms: object = {}, line: object = {}) {
    const { saleNumber } = await shop.call('sales', 'complete', grace, {
      items: [{ productId, quantity, ...line }],
      ...terms,
    })
    const { id: saleId, items } = await asGrace('saleLookup', { saleNumber })
    /** The request that takes so much of it back. */
    const back = (quantity: number, fields: object = {}, conditionType?: string) => ({
      saleId,
      items: [{ saleItemId: items[0].saleItemId, quantity, conditionType }],
      reason: 'Changed her mind',
      ...fields,
    })
    return { saleId: saleId as number, saleNumber: saleNumber as string, back }
  }

  return {
    shop,
    bread,
    beans,
    grace,
    asGrace,
    asOwner,
    setRules,
    product,
    sell,
    /** 7,200 in cash, 8,000 of which 3,000 in cash, and 9,000 on credit with 2,500 down. */
    morningSales: async () => ({
      inCash: await sell(bread, 8),
      split: await sell(beans, 5, { payments: [cash(3000), { method: 'momo', amount: 5000 }] }),
      onCredit: await sell(bread, 10, { customerCredit: true, creditCustomerName: 'Jean', payments: [cash(2500)] }),
    }),
    stockOf: (id: number): number => shop.sql('SELECT stock_quantity AS stock FROM products WHERE id = ?', id)[0].stock,
    /** The events that the work adds to the journal. */
    async told(work: () => Promise<unknown>): Promise<{ type: string; payload: Record<string, unknown> }[]> {
      const [{ last }] = shop.sql('SELECT MAX(rowid) AS last FROM v2_sync_outbox')
      await work()
      return shop
        .sql('SELECT event_type, payload_json FROM v2_sync_outbox WHERE rowid > ? ORDER BY rowid', last)
        .map((row) => ({ type: row.event_type, payload: JSON.parse(row.payload_json) }))
    },
  }
}
