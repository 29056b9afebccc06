/*
 * Asks the owner's reading operations of the filled shop one after another and records how long
 * each takes until its text is ready for the window. The questions are tuples grouped by the aim
 * they are held to. The ids in them are looked up in the shop first, so the list is built only
 * once the shop is open. The loop then hands each tuple to `measureReading`, whose medians also
 * feed the list of slowest readings.
 */
import { linesOf } from './day.ts'
import { type BigShop, lastDays, ordinaryDay } from './shop.ts'
import { type Aim, measure, measureReading } from './table.ts'

/** An operation, what it is asked, and how that is told from its other lines. */
type Reading = readonly [operation: string, input?: unknown, about?: string]

/**
 * Operations asked without input. The text is split at white space, so it must neither begin nor
 * end with any: that would give an operation with an empty name.
 */
const plain = `bootstrap.get workspace.list auth.accessHelp syncV201.status syncV201.ownerRequests recoveryV24.status
  mobile.status settings.get trading.currencies taxPolicy.groups taxPolicy.assignments taxPolicy.myPermissions
  taxPolicy.delegations tenderPolicy.get tenders.taxProfiles users.list subcategories.list categories.list
  inventory.movements suppliers.list suppliers.allActive payables.list sales.list
  control.activeShift control.listShifts control.listStockCounts control.listReceipts control.lossSummary
  credit.accounts credit.accountsSummary credit.list customers.list payments.list finance.categories
  finance.allCategories finance.listExpenses staffOperating.policy staffOperating.options staffOperating.history
  purchasingAdvances.list audit.list online.status continuity.status backup.list system.appInfo system.databaseInfo`

/**
 * With no hit to be found, none can end a search early.
 */
const search = 'no such text'
/**
 * Both ends count: `lastDays(1)` begins and ends on `ordinaryDay`, and `lastDays(30)` begins 29
 * days before it.
 */
const [day, month, year] = [lastDays(1), lastDays(30), lastDays(365)]

async function listsAndDetails(shop: BigShop): Promise<Reading[]> {
  // One sale on credit serves `sales.get`, `credit.get` and the return alike, and the item has to
  // be of that same sale. Without such a sale the destructuring throws before anything is
  // measured.
  const [{ saleId, saleNumber, saleItemId }] = shop.sql(
    `SELECT s.id AS saleId, s.sale_number AS saleNumber, i.id AS saleItemId
     FROM sales s JOIN sale_items i ON i.sale_id = s.id WHERE s.credit_customer_name IS NOT NULL LIMIT 1`,
  )
  const [{ accountId }] = (await shop.asOwner('credit', 'accounts')).rows
  const productId = 7908
  return [
    ...plain.split(/\s+/).map((operation) => [operation] as const),
    ['sales.list', year, 'a year'],
    ['sales.get', saleId],
    ['control.saleLookup', { saleNumber }],
    ['control.previewReturn', { saleId, items: [{ saleItemId, quantity: 1 }] }],
    ['control.listShifts', year, 'a year'],
    ['control.listReceipts', year, 'a year'],
    ['control.lossSummary', month, 'a month'],
    ['credit.accounts', { search }, 'a search'],
    ['credit.account', accountId],
    ['credit.get', saleId],
    ['payables.get', { receiptId: 1 }],
    ['suppliers.receipts', 1],
    ['products.list', { productIds: [productId] }, 'one product'],
    ['catalog.listSellable', { productIds: [productId] }, 'one product'],
    ['products.receipts', productId],
    ['products.unitConversions', { productId }],
    ['pricing.history', { productId }],
    ['inventory.movements', { productId }, 'one product'],
    ['taxPolicy.effective', { productId }],
    ['taxPolicy.previewCart', { items: linesOf(10, 1) }],
    ['finance.listExpenses', year, 'a year'],
    ['finance.revisions', 1],
  ]
}

const overviews: readonly Reading[] = [['dashboard.get'], ['online.pulse'], ['control.closingPreview']]

/** These go through a whole period or all of a table, in the reader's thread. They have no aim but the till's wait. */
const longReadings: readonly Reading[] = [
  ['audit.list', { search }, 'a search'],
  ['sales.list', { ...year, search }, 'a search in a year'],
  ['finance.summary', month, 'a month'],
  ['reports.get', day, 'a day'],
  ['reports.get', month, 'a month'],
]

export async function measureReadings(shop: BigShop): Promise<void> {
  // Comes before the first question, so that the shop's day is `ordinaryDay` and not one crowded
  // with the bench's own sales. Without a zone the text is read as local time.
  shop.at(new Date(`${ordinaryDay}T19:00`))
  const kinds: [Aim, readonly Reading[]][] = [
    ['request', await listsAndDetails(shop)],
    ['overview', overviews],
    [undefined, longReadings],
  ]
  for (const [aim, readings] of kinds)
    for (const [operation, input, about] of readings) {
      const [group = '', method = ''] = operation.split('.')
      // Up to five times each, and the median counts. With an undefined aim the line can't be a
      // miss, but it still competes among the slowest readings.
      await measureReading(aim, about ? `${operation}, ${about}` : operation, () => shop.read(group, method, input))
    }
  // Neither request waits for the other, and the time runs until both have answered. `measure`
  // holds it to the aim but keeps it out of the slowest readings.
  await measure('overview', "the dashboard's page: figures and pulse together", 5, () =>
    Promise.all([shop.read('dashboard', 'get'), shop.read('online', 'pulse')]),
  )
}
