/*
 * Builds the list of actions that a simulated user can take at one desktop, each with a weight, a
 * label and a function. An action picks its target from the desktop's own database, draws its
 * values from the dice and calls an operation as the owner. Where there is no row to pick, it
 * throws NothingToWorkOn before it has changed anything. Sales, collections and expenses are added
 * to the shared accepted totals only after their call has succeeded, so that a rejected one
 * doesn't count.
 */
import assert from 'node:assert/strict'
import { password } from '../../support/business.ts'
import type { Desktop } from '../../support/cloud/desktops.ts'
import type { Dice } from '../../support/dice.ts'

/** The money that the desktops took on, whatever was voided later. */
export interface Accepted {
  sales: number
  /**
   * Down payments on credit sales and later payments of the debt; the money of sales paid at once
   * is in sales alone.
   */
  collections: number
  /**
   * A correction adds its new amount and the one it replaces stays counted: 2000 corrected to 1500
   * makes 3500.
   */
  expenses: number
}

/**
 * A type of its own lets a caller tell an action without a target from an operation that failed.
 */
export class NothingToWorkOn extends Error {}

/** What people do at one desktop, each with how often. Names come from short lists, so that they meet their like. */
export function workAt(desktop: Desktop, { upTo, oneIn, pick }: Dice, accepted: Accepted) {
  const call = desktop.asOwner
  /** One of the newest rows, on which the other desktops are likely to work too. */
  function some(rows: string, newest = 6) {
    // The text is spliced in after FROM, so it may carry a WHERE clause but no ORDER BY or LIMIT.
    // Only the limit is bound.
    const found = desktop.sql(`SELECT * FROM ${rows} ORDER BY id DESC LIMIT ?`, newest)
    if (found.length === 0) throw new NothingToWorkOn(rows)
    return pick(found)
  }
  const named = (what: string) => `${what} ${upTo(5)}`
  const method = () => pick(['cash', 'momo', 'card'])
  const dollars = { exchangeRate: `${1290 + upTo(20)}.5` }
  const goods = () => some('products WHERE is_active = 1', 30)
  // The floor of 3 covers the largest quantity that sell draws, 3 pieces or 2.5 kg.
  const stocked = () => some('products WHERE is_active = 1 AND stock_quantity >= 3', 30)

  // The terms are a function because a split payment needs the total, which is known only once the
  // quantity is drawn. The default product is picked anew at each call, and only if none is
  // passed.
  async function sell(terms: (total: number) => object, product = stocked(), unitId?: number) {
    // Goods sold by weight get hundredths: a draw of 125 gives 1.25 kg, and at a price of 455 the
    // terms receive 568.75 rounded to 569.
    const quantity = product.unit === 'kg' ? upTo(250) / 100 : upTo(3)
    const items = [{ productId: product.id, quantity, unitId }]
    const sale = await call('sales', 'complete', { items, ...terms(Math.round(product.selling_price * quantity)) })
    // The total comes from the answer, not from the estimate above, which knows nothing of unit
    // prices or currencies.
    accepted.sales += sale.total
  }

  async function sellSeveral() {
    const items = desktop.sql(
      'SELECT id AS productId, 1 AS quantity FROM products WHERE is_active = 1 AND stock_quantity >= 3 LIMIT 4',
    )
    accepted.sales += (await call('sales', 'complete', { items })).total
  }

  async function sellOnCredit() {
    const down = oneIn(2) ? upTo(5) : 0
    // Without a down payment the list is empty, so that no payment of 0 is sent.
    const payments = down ? [{ method: method(), amount: down }] : []
    await sell(() => ({ customerCredit: true, creditCustomerName: named('Debtor'), payments }))
    // The whole total is already in sales: a credit sale of 1500 with 4 down adds 1500 there and 4
    // here.
    accepted.collections += down
  }

  function sellByTheBox() {
    const { product_id, unit_id } = some('product_unit_conversions WHERE is_active = 1')
    // The terms ignore the total, since sell computes it from the product's own price and not from
    // that of the unit.
    return sell(() => ({}), some(`products WHERE id = ${product_id}`), unit_id)
  }

  async function collect() {
    const { id } = some("sales WHERE settlement_status <> 'paid'", 3)
    // The debt is asked of the operation and not worked out here, as payments and returns may have
    // changed it.
    const { outstanding } = await call('credit', 'get', id)
    const amount = oneIn(2) ? outstanding : upTo(outstanding)
    await call('credit', 'recordPayment', { saleId: id, amount, paymentMethod: method() })
    accepted.collections += amount
  }

  const giveUp = (sales: string) =>
    call('control', 'voidSale', { saleId: some(sales, 4).id, reason: 'Entered twice', password })

  /** Of what another desktop's refused void brought back, nothing may come back again. */
  async function voidAgain() {
    const stock = () => desktop.sql('SELECT id, stock_quantity FROM products')
    const before = stock()
    // A sale that is still completed but has a movement whose reason starts with Void is one whose
    // goods came back although the void didn't stand.
    await giveUp(`sales WHERE status = 'completed' AND id IN (
      SELECT sale_id FROM inventory_movements WHERE reason LIKE 'Void %')`)
    // If 2 of 10 were sold and the refused void brought the stock back to 10, this second void
    // must leave it at 10.
    assert.deepEqual(stock(), before)
  }

  function takeBack() {
    const { id, sale_id, quantity } = some('sale_items')
    const conditionType = pick(['restock', 'damaged', 'no_restock'])
    // At most one is returned, and less where the line itself is smaller: 0.4 kg goes back as 0.4.
    const items = [{ saleItemId: id, quantity: Math.min(quantity, 1), conditionType }]
    return call('control', 'returnSale', { saleId: sale_id, items, reason: 'Changed her mind' })
  }

  function receive(terms: object) {
    // Kept in a variable because the second line repeats the same product half of the time, so
    // that one receipt changes its stock and cost twice.
    const first = goods()
    const line = ({ id }: { id: number }) => ({ productId: id, quantity: 5 * upTo(8), unitCost: String(upTo(9)) })
    // Spreading false adds no fields, so the currency and its rate come together or not at all.
    // The terms are spread last and could replace what stands above them.
    return call('control', 'createReceipt', {
      supplierId: some('suppliers WHERE is_active = 1').id,
      items: [line(first), line(oneIn(2) ? first : goods())],
      acquisitionCosts: oneIn(2) ? [{ type: 'FREIGHT', amount: String(upTo(900)) }] : [],
      ...(oneIn(3) && { currency: 'USD', ...dollars, rateSource: 'BANK', rateEffectiveAt: '2026-12-26T07:00:00Z' }),
      ...terms,
    })
  }

  async function paySupplier() {
    const { id } = some("stock_receipts WHERE payment_status = 'credit'", 2)
    const { outstanding } = await call('payables', 'get', id)
    await call('payables', 'recordPayment', {
      receiptId: id,
      amount: String(oneIn(2) ? outstanding : upTo(outstanding)),
    })
  }

  function adjust() {
    const type = pick(['RECEIVE', 'DAMAGE', 'CORRECTION'])
    // Only RECEIVE carries a cost; for the other types this is false and adds nothing.
    const bought = type === 'RECEIVE' && { purchaseUnitCost: upTo(300) }
    return call('inventory', 'adjust', { productId: goods().id, type, quantity: upTo(4), reason: 'Counted', ...bought })
  }

  async function spend(operation: string, fields: object) {
    const amount = upTo(5000)
    // The categories are drawn by id, so each desktop needs expense categories with those low ids.
    await call('finance', operation, { categoryId: upTo(4), amount, paymentMethod: method(), ...fields })
    accepted.expenses += amount
  }
  const postedExpense = () => ({ id: some("expenses WHERE status = 'posted'", 3).id, reason: 'Mistyped' })

  // The cost is at most 300 and the selling price starts from there, so no product sells below its
  // cost. The last spread must stay last: it clears the category when a subcategory is given.
  const productFields = () => ({
    name: named('Product'),
    barcode: oneIn(2) ? named('Code') : null,
    category: oneIn(2) ? named('Category') : null,
    costPrice: upTo(300),
    sellingPrice: 300 + upTo(900),
    ...(oneIn(4) && { category: null, subcategoryId: some('subcategories').id }),
  })

  function editProduct() {
    const { id, sku, unit } = goods()
    return call('products', 'update', { productId: id, sku, unit, ...productFields() })
  }

  function editConversion() {
    if (oneIn(4)) {
      const { product_id: productId, unit_id: unitId } = some('product_unit_conversions')
      return call('products', 'disableUnitConversion', { productId, unitId })
    }
    // The factor starts above 1, so a box or crate is never the same as one base unit.
    const conversion = { displayUnit: pick(['box', 'crate']), factorToBase: 1 + upTo(5) }
    // Keeping to the first two products makes it likely that desktops change the same conversion.
    return call('products', 'saveUnitConversion', { productId: some('products WHERE id <= 2').id, ...conversion })
  }

  function addOrEdit(group: string, fields: object = {}) {
    // The word Category is the one that productFields uses, so that a category made here can meet
    // one made along with a product.
    const record = { name: named(group === 'categories' ? 'Category' : group), ...fields }
    if (oneIn(2)) return call(group, 'create', record)
    const { id } = some(group, 3)
    return oneIn(4) ? call(group, 'setActive', { id, isActive: oneIn(2) }) : call(group, 'update', { id, ...record })
  }

  /** Chooses among those that can mostly be deleted: a refusal would show nothing. */
  function deleteUnused() {
    // Each use is the tail of a SELECT, a column and its table. A NULL in such a list would make
    // NOT IN true for no row, which is why the suppliers' use turns NULL into 0.
    const unused = (table: string, ...uses: string[]) =>
      some(`${table} WHERE ${uses.map((use) => `id NOT IN (SELECT ${use})`).join(' AND ')}`, 2).id
    // The pick is among functions, and only the chosen one runs. Otherwise a table without unused
    // rows would throw for the other two as well.
    return pick([
      () =>
        call('products', 'deleteUnused', {
          productId: unused(
            'products',
            'product_id FROM inventory_movements',
            'product_id FROM product_unit_conversions',
          ),
        }),
      () => call('categories', 'deleteUnused', { id: unused('categories', 'category_id FROM subcategories') }),
      () =>
        call('suppliers', 'deleteUnused', { id: unused('suppliers', 'IFNULL(supplier_id, 0) FROM stock_receipts') }),
    ])()
  }

  // The parts must add up to the total that sell works out: 1500 is paid as 1 and 1499.
  const split = (total: number) => ({
    payments: [
      { method: 'cash', amount: 1 },
      { method: 'momo', amount: total - 1 },
    ],
  })
  // The repeated 0 makes products without stock likelier; stocked passes over them until goods
  // arrive.
  const newProduct = () => ({ ...productFields(), unit: pick(['pcs', 'kg']), openingStock: pick([0, 0, 20]) })

  // Nothing runs while the list is built. Actions with arguments are wrapped in functions, so that
  // targets and amounts are drawn anew at each run.
  return [
    [3, 'sell', () => sell(() => ({ paymentMethod: method() }))],
    [1, 'sell, split', () => sell(split)],
    [1, 'sell several', sellSeveral],
    [3, 'sell on credit', sellOnCredit],
    [1, 'sell in dollars', () => sell(() => ({ customerCurrency: 'USD', ...dollars }))],
    [1, 'sell by the box', sellByTheBox],
    [3, 'collect', collect],
    [2, 'take back', takeBack],
    [2, 'void', () => giveUp('sales')],
    [2, 'void again', voidAgain],
    [1, 'receive', () => receive({ paymentMethod: method() })],
    [2, 'receive on debt', () => receive({ paymentMode: 'debt', initialPaymentAmount: pick([0, 5]) })],
    [2, 'pay a supplier', paySupplier],
    [2, 'adjust', adjust],
    [3, 'post an expense', () => spend('createExpense', {})],
    [2, 'correct an expense', () => spend('updateExpense', postedExpense())],
    [1, 'void an expense', () => call('finance', 'voidExpense', { ...postedExpense(), password })],
    [3, 'add a product', () => call('products', 'create', newProduct())],
    [2, 'edit a product', editProduct],
    [1, 'price', () => call('pricing', 'update', { productId: goods().id, newPrice: 300 + upTo(900), reason: 'New' })],
    [2, 'conversion', editConversion],
    [2, 'category', () => addOrEdit('categories')],
    [1, 'subcategory', () => addOrEdit('subcategories', { categoryId: some('categories', 2).id })],
    [2, 'supplier', () => addOrEdit('suppliers', { phone: `078${upTo(999)}` })],
    [1, 'customer', () => addOrEdit('customers', { phone: `072${upTo(999)}` })],
    [3, 'delete', deleteUnused],
  ] as const
}
