/*
 * Fills a shop with customers, suppliers, expenses and stock movements whose names differ in
 * accents, word order and punctuation, then runs a table of searches over it as the owner. The
 * expected rows rest on the order and amounts of the entries above the table, so changing or
 * adding one can alter several cases.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { password } from '../support/business.ts'
import { openBuyingShop } from '../support/purchases.ts'

test('every list that the back end searches finds a few words, with accents or without', async () => {
  const shop = await openBuyingShop()
  await shop.asOwner('users', 'create', {
    fullName: 'Éric Soleil Junior',
    username: 'eric',
    role: 'salesperson',
    password,
  })
  const { token } = await shop.call('auth', 'login', { username: 'eric', password })
  const { id: jeans } = await shop.asOwner('products', 'create', {
    name: 'Jeans délavé noir 30',
    sellingPrice: 9000,
    openingStock: 90,
  })
  // Each sale carries the token of eric, which is why a search for his surname also finds
  // customers without that word. The quantity sets the debt: 9 at 9000 makes 81000, against 9000
  // for a single one.
  const sell = (creditCustomerName: string, quantity: number) =>
    shop.call('sales', 'complete', token, {
      items: [{ productId: jeans, quantity }],
      customerCredit: true,
      creditCustomerName,
      creditDueDate: '2099-12-31',
    })
  // Who has only the words owes most, and stands first in the list without a search.
  await sell('Bakery on the Hill', 9)
  // Owes less than the customer before, yet has to come first for "hill bakery", because its name
  // holds the words in that order.
  await sell('Hill Bakery Kigali', 1)
  await sell('Café Soleil', 2)
  const { id: supplierId } = await shop.asOwner('suppliers', 'create', { name: 'Société Générale du Papier' })
  // The percent sign must count as an ordinary character. Taken as an SQL wildcard, it would bring
  // up the other supplier too.
  await shop.asOwner('suppliers', 'create', { name: '100% Coton' })
  await shop.asOwner('control', 'createReceipt', {
    supplierId,
    paymentMode: 'debt',
    dueDate: '2099-12-31',
    items: [{ productId: jeans, quantity: 1, unitCost: '5000' }],
  })
  await shop.asOwner('finance', 'createExpense', {
    categoryId: 1,
    amount: '500',
    expenseDate: new Date().toISOString().slice(0, 10),
    paymentMethod: 'cash',
    description: 'Réparation de l’enseigne',
  })
  // Written with a space, while the searches say "5l": they find it only if the gap between figure
  // and unit doesn't matter.
  await shop.asOwner('finance', 'createExpense', {
    categoryId: 1,
    amount: '9000',
    expenseDate: new Date().toISOString().slice(0, 10),
    paymentMethod: 'cash',
    description: 'Diesel 5 L',
  })

  // The newest movement, so it leads the list for "jeans 30". Its reason alone holds the words of
  // "oublie ecole".
  await shop.asOwner('inventory', 'adjust', { productId: jeans, type: 'LOST', quantity: 1, reason: 'Oublié à l’école' })

  // After the column come its expected values, row by row. The column need not be the one that
  // matched: "cafe soleil" among the sales matches the customer, but the salesperson is compared.
  const cases: [group: string, method: string, search: string, column: string, ...found: string[]][] = [
    ['credit', 'accounts', 'hill bakery', 'customerName', 'Hill Bakery Kigali', 'Bakery on the Hill'],
    ['credit', 'list', 'hill bakery', 'customerName', 'Hill Bakery Kigali', 'Bakery on the Hill'],
    ['credit', 'accounts', 'cafe soleil', 'customerName', 'Café Soleil'],
    ['credit', 'list', 'SOLEIL cafe', 'customerName', 'Café Soleil'],
    // The others are found by who sold it to them.
    ['credit', 'list', 'soleil', 'customerName', 'Café Soleil', 'Hill Bakery Kigali', 'Bakery on the Hill'],
    ['sales', 'list', 'cafe soleil', 'salesperson', 'Éric Soleil Junior'],
    ['suppliers', 'list', 'societe papier', 'name', 'Société Générale du Papier'],
    ['suppliers', 'list', '%', 'name', '100% Coton'],
    ['payables', 'list', 'societe generale', 'supplier', 'Société Générale du Papier'],
    ['finance', 'listExpenses', "l'enseigne", 'description', 'Réparation de l’enseigne'],
    ['finance', 'listExpenses', 'reparation enseigne', 'description', 'Réparation de l’enseigne'],
    ['finance', 'listExpenses', 'diesel 5l', 'description', 'Diesel 5 L'],
    ['inventory', 'movements', 'jeans 30', 'movementType', 'LOST', 'RECEIVE', 'SALE', 'SALE', 'SALE', 'OPENING_STOCK'],
    ['inventory', 'movements', 'oublie ecole', 'movementType', 'LOST'],
    ['audit', 'list', 'cafe soleil', 'action', 'SALE_COMPLETED'],
    ['audit', 'list', '5l', 'action', 'EXPENSE_RECORDED'],
    ['audit', 'list', 'eric junior', 'userName', ...Array<string>(4).fill('Éric Soleil Junior'), 'Aline Uwase'],
  ]
  for (const [group, method, search, column, ...found] of cases) {
    const { rows, total } = await shop.asOwner(group, method, { search, scope: 'all', status: 'all' })
    const shown = rows.map((row: Record<string, unknown>) => row[column])
    // Order and repeats count as well as content. The total has to equal the number of rows, so a
    // search that counts more than it returns fails too.
    assert.deepEqual([shown, total], [found, found.length], `${group}.${method}: ${search}`)
  }
  await shop.stop()
})
