/*
 * Makes one sound request after another as the owner, so that whoever wraps the call of the firm
 * sees operations that the fortnight leaves out. Later steps live on what earlier ones made: the
 * category carries the product, the product the tax run, and the dish the order. The searches come
 * last, when there is something to find. The same names of searched lists are also part of the
 * longer export, from which badInput.test.ts reads everything once more.
 */
import { password } from '../../support/business.ts'
import type { Firm } from '../fortnight/firm.ts'
import { ensureStock } from '../fortnight/stock.ts'

/** Sound requests that an ordinary fortnight doesn't make: keeping the registers, and searching the lists. */
export async function runErrands(firm: Firm): Promise<void> {
  const ask = (operation: string, input?: unknown) => firm.ask('owner', operation, input)
  // Fits only operations whose answer carries the new id.
  const create = async (operation: string, record: object): Promise<number> => (await ask(operation, record)).id

  // Written back just as read, which gives a complete input without naming its members here.
  await ask('settings.update', await ask('settings.get'))
  await ask('trading.configureCurrencies', { baseCurrency: 'RWF', enabledCurrencies: [{ code: 'USD' }] })
  await ask('payments.update', { code: 'card', label: 'Bank card', isActive: true })
  await ask('tenders.saveTaxProfile', { name: 'Levy', ratePercent: 5, effectiveFrom: '2020-01-01' })
  await ask('taxPolicy.delegate', { userId: firm.userIds.eric, productAssign: true, bulkAssign: true })
  await ask('users.update', { userId: firm.userIds.jean, fullName: 'Jean H.', role: 'salesperson' })
  // The two policies are read in different ways: one comes wrapped in an answer, the other bare.
  // Each is saved with the revision that was read just before, as the one expected.
  for (const [read, save] of [
    [async () => (await ask('tenderPolicy.get')).policy, 'tenderPolicy.save'],
    [() => ask('staffOperating.policy'), 'staffOperating.savePolicy'],
  ] as const) {
    const policy = await read()
    await ask(save, { ...policy, expectedRevision: policy.revision })
  }

  const contact = { name: 'Hill Traders', phone: '0788 000 111', email: 'hill@example.test', notes: 'New' }
  // Made ahead of the list because the subcategory needs its id, and left active because the
  // products below name it as their category.
  const categoryId = await create('categories.create', { name: 'Seasonal' })
  for (const [group, record] of [
    ['categories', { name: 'Toys' }],
    ['subcategories', { categoryId, name: 'Candles' }],
    ['customers', contact],
    ['suppliers', { ...contact, preferredCurrency: 'USD' }],
  ] as const) {
    const id = await create(`${group}.create`, record)
    // The whole record goes along with the id. Switching off comes after the update, so that the
    // update still meets an active entry.
    await ask(`${group}.update`, { ...record, id })
    await ask(`${group}.setActive`, { id, isActive: false })
  }
  await ask('finance.updateCategory', { id: await create('finance.createCategory', { name: 'Guard' }), name: 'Guards' })

  // The common part of three requests: creation adds the opening stock, the update adds the id,
  // and the import puts another name and SKU in place of these.
  const product = { name: 'Candle', sku: 'C-1', category: 'Seasonal', unit: 'pcs', costPrice: 100, sellingPrice: 150 }
  const productId = await create('products.create', { ...product, openingStock: 40, lowStockThreshold: 5 })
  await ask('products.update', { ...product, productId })
  // A box holds 10 pieces and has a price of its own: 1400, where ten single ones would be 10 ×
  // 150 = 1500.
  await ask('products.saveUnitConversion', { productId, displayUnit: 'box', factorToBase: 10, sellingPrice: 1400 })
  // The stock is a text here, as a cell of a CSV file would be.
  await ask('products.importCsv', { rows: [{ ...product, name: 'Lamp', sku: 'L-1', openingStock: '3' }] })
  const dish = { name: 'Porridge', category: 'Hot drinks', servingUnit: 'cup', preparationStation: 'Kitchen' }
  const menuItemId = await create('menu.create', { ...dish, sellingPrice: 700 })
  await ask('menu.update', { ...dish, menuItemId })
  await ask('menu.setRecipe', {
    menuItemId,
    components: [{ ingredientProductId: firm.milk.id, quantity: 250, unit: 'ml' }],
  })

  // A dish is ordered under its menu id, given as the product id.
  const items = [{ productId: menuItemId, quantity: 1 }]
  // The recipe above takes 250 ml of milk a cup, and the order grows to two cups, so 500 ml are
  // called for.
  await ensureStock(firm, firm.milk, 1)
  const orderId = await create('orders.create', { tableLabel: 'Terrace', items })
  const [{ id: itemId }] = (await ask('orders.get', orderId)).items
  // The id of the order line is needed to change it instead of adding another. The quantity stands
  // after the spread, so 2 wins over the 1 in the first item.
  await ask('orders.update', { orderId, items: [{ id: itemId, ...items[0], quantity: 2 }], reason: 'One more guest' })
  // The station has to be the one that the dish was created with.
  await ask('orders.updateStationStatus', { orderId, station: 'Kitchen', status: 'ready' })
  await ask('orders.markServed', { orderId })
  await ask('users.create', { fullName: 'Diane K.', username: 'diane', role: 'salesperson', password })

  const [{ id: groupId }] = await ask('taxPolicy.groups')
  const selection = { groupId, productIds: [productId], search: 'Candle' }
  // The preview answers with a digest, which is handed back with the same selection when it is
  // applied. The run id from that step is what the reversal asks for.
  const { digest } = await ask('taxPolicy.previewBulk', selection)
  const { runId } = await ask('taxPolicy.applyBulk', { ...selection, digest, confirmed: true })
  await ask('taxPolicy.reverseBulk', { runId })

  // One query for all the lists: it spans the time from the first day until today.
  const query = { search: 'a', page: 1, pageSize: 10, from: firm.firstDay, to: firm.day() }
  for (const list of searchedLists) await ask(list, query)
  await ask('control.closingPreview', { date: firm.day() })
}

/**
 * Has to stand above the longer list, which spreads it as soon as the module is loaded.
 */
const searchedLists = `audit.list backup.list control.listShifts control.lossSummary credit.accounts credit.list
  finance.listExpenses finance.summary inventory.movements orders.list payables.list preparedMenu.list quotations.list
  reports.get sales.list suppliers.list`.split(/\s+/)

/** Everything that a page reads when it opens. */
export const lists = [
  ...searchedLists,
  ...`catalog.listSellable categories.list control.activeShift control.closingPreview control.listReceipts
    control.listStockCounts credit.accountsSummary customerOrders.billingSummary customerOrders.list
    customerOrders.sources customers.list dashboard.get finance.allCategories menu.list online.pulse payments.list
    preparedMenu.get pricing.history products.list purchasingAdvances.list settings.get staffOperating.history
    subcategories.list taxPolicy.groups tenders.dashboard tenders.list tenders.taxProfiles users.list`.split(/\s+/),
]
