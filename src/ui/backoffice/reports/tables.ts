/**
 * A report as bare tables of stored values, with times by the shop's own clock. The CSV file, the workbook and the printed
 * report all hold these rows.
 */
import { csvText } from '../../../shared/format/csv.ts'
import { localTimeOf } from '../../../shared/format/dates.ts'
import type { CellValue } from '../../../shared/format/workbook.ts'
import type { BusinessSettings } from '../../bridge.ts'
import { type Debt, debtState } from '../../kit/format/debts.ts'
import { paymentMethodLabel } from '../../kit/format/words.ts'
import { movementTypeTextKey } from '../../text/codeKeys.ts'
import { type TextKey, type Translate, translator } from '../../text/index.ts'
import { cutNote, type PeriodReport, type ReportTab, salesTitle } from './report.ts'

/**
 * The three settings the tables depend on: the language picks the translator, the currency stands
 * beside the amounts of the overview, and tendersEnabled decides whether the overview and the
 * profit and loss get a note below.
 */
export type TableSettings = Pick<BusinessSettings, 'language' | 'currency' | 'tendersEnabled'>

/**
 * Makes the whole table, head or title rows included, out of one report. Tables from listOf ignore
 * the currency; the overview writes it into its rows.
 */
type Table = (report: PeriodReport, t: Translate, currency: string) => CellValue[][]

/** A key of the dictionary, or a text that is the same in both languages. */
type Title = TextKey | { readonly fixed: string }

/**
 * A bare string is taken as a dictionary key. Text that must not be translated has to be wrapped,
 * so { fixed: '#' } gives "#" whatever the language.
 */
const titleText = (title: Title, t: Translate) => (typeof title === 'string' ? t(title) : title.fixed)

/** A field of the row, or what is worked out of it. */
type Cell<Row> =
  | { [Field in keyof Row]: Row[Field] extends CellValue ? Field : never }[keyof Row]
  | ((row: Row, t: Translate) => CellValue)

/**
 * The fields of the report that hold arrays. Other fields map to never and drop out of the union,
 * so listOf cannot be called with "summary", for example.
 */
type List = { [Name in keyof PeriodReport]: PeriodReport[Name] extends unknown[] ? Name : never }[keyof PeriodReport]

/**
 * Builds a table from the name of a list and pairs of title and cell. Row takes its default from
 * the named list, and NoInfer keeps the columns from having a say in it, so a cell that names a
 * field the rows lack fails to compile at that column.
 */
function listOf<Name extends List, Row = PeriodReport[Name][number]>(
  name: Name,
  ...columns: (readonly [Title | ((report: PeriodReport) => TextKey), NoInfer<Cell<Row>>])[]
): Table {
  // The head and the rows walk the same columns, which keeps titles above their values. A title
  // may depend on the report, as salesTitle does; a cell is either a field read as it is or a
  // function of the row. An empty list still gives its head.
  return (report, t) => [
    columns.map(([title]) => titleText(typeof title === 'function' ? title(report) : title, t)),
    ...(report[name] as Row[]).map((row) =>
      columns.map(([, cell]) => (typeof cell === 'function' ? cell(row, t) : (row[cell] as CellValue))),
    ),
  ]
}

const number = { fixed: '#' }
/**
 * For rows that carry createdAt. Those with openedAt, reconciledAt or expenseDate spell out a date
 * column of their own. Here and in the pairs below, "as const" keeps a tuple with literal names; a
 * plain array of strings would not fit listOf.
 */
const date = ['date', ({ createdAt }: { readonly createdAt: string }) => localTimeOf(createdAt)] as const
const product = ['productName', 'productName'] as const
const reason = ['reason', 'reason'] as const
/**
 * The row type is read off paymentMethodLabel itself, so a field that function newly needs shows
 * up as a type error in the lists that use this column.
 */
const payment = [
  'paymentMethod',
  (row: Parameters<typeof paymentMethodLabel>[0], t: Translate) => paymentMethodLabel(row, [], t),
] as const
/**
 * Turns the stored movement type into a text key and then into words, so the stored code itself
 * does not reach the table.
 */
const movement = [
  'type',
  (row: { movementType: string }, t: Translate) => t(movementTypeTextKey(row.movementType)),
] as const
/**
 * The state is worked out from the debt when the table is made; receivables and payables share
 * this column, so their rows must fit Debt.
 */
const status = ['status', (debt: Debt, t: Translate) => t(debtState(debt))] as const

/**
 * Three rows: the title, the period in four cells, and an empty row that sets the figures apart.
 * Tables that begin with it have no row of column titles.
 */
const heading = (title: TextKey, { from, to }: PeriodReport, t: Translate) => [
  [t(title)],
  [t('from'), from, t('to'), to],
  [],
]

const overview: Table = (report, t, currency) => {
  const { summary } = report
  // The currency has a cell of its own, so the value stays a number in the row.
  const amount = (title: Title, value: number) => [titleText(title, t), value, currency]
  // Put together in any case, but spread into the result below only when the report has debts
  // enabled.
  const debts = [
    amount('creditSales', summary.creditSales),
    amount('creditCollections', summary.creditCollections),
    amount('outstandingReceivables', summary.outstandingReceivables),
    amount('supplierCreditPurchases', summary.supplierCreditPurchases),
    amount('supplierDebtPayments', summary.supplierPayments),
    amount('outstandingPayables', summary.outstandingPayables),
    amount({ fixed: 'Supplier FX settlement difference' }, summary.supplierFxDifference),
    amount({ fixed: 'Supplier FX settlement loss' }, summary.supplierFxLoss),
    amount({ fixed: 'Supplier FX settlement gain' }, summary.supplierFxGain),
  ]
  // The order here is the order of the printed rows. The count of transactions has no currency
  // cell, as it is not money. With debts off, the stock value follows directly on the price
  // variance.
  return [
    ...heading('reportOverview', report, t),
    amount('netAmount', summary.taxableNetSales),
    amount('tax', summary.salesTax),
    amount('grossTotal', summary.grossSalesWithTax),
    [t('transactions'), summary.transactions],
    amount('grossProfit', summary.grossProfit),
    amount('operatingExpenses', summary.operatingExpenses),
    amount('netOperatingProfit', summary.netOperatingProfit),
    amount('priceVariance', summary.priceVariance),
    ...(report.debtsEnabled ? debts : []),
    amount('currentStockValue', summary.stockValue),
  ]
}

/**
 * Takes the same summary figures as the overview, and adds the cost of goods. Its rows have two
 * cells, without the currency.
 */
const pnl: Table = (report, t) => {
  const { summary } = report
  return [
    ...heading('profitAndLoss', report, t),
    [t('netAmount'), summary.taxableNetSales],
    [t('tax'), summary.salesTax],
    [t('grossTotal'), summary.grossSalesWithTax],
    [t('costOfGoods'), summary.cogs],
    [t('grossProfit'), summary.grossProfit],
    [t('operatingExpenses'), summary.operatingExpenses],
    [t('netOperatingProfit'), summary.netOperatingProfit],
  ]
}

/**
 * The plain list behind "returns" below. It reads refundMethod as it stands, without translating,
 * which lets the split rows carry a text that is already translated.
 */
const refunds = listOf(
  'returns',
  [number, 'returnNumber'],
  date,
  ['receipt', 'saleNumber'],
  ['performedBy', 'performedBy'],
  ['refundAmount', 'refundAmount'],
  ['refundMethod', 'refundMethod'],
  reason,
)

/** What came off a debt left no till: it has a row of its own, so that a method's rows add up to what was paid back. */
const returns: Table = (report, t, currency) => {
  // A refund of 5000 with 2000 off a debt becomes two rows: 3000 under its own method and 2000
  // under the text for "offDebt". If all 5000 came off the debt, paidBack would be 0 and the
  // second row stands alone.
  const rows = report.returns.flatMap((made) => {
    const paidBack = { ...made, refundAmount: made.refundAmount - made.offDebt }
    const offDebt = { ...made, refundAmount: made.offDebt, refundMethod: t('offDebt') }
    // Has to come before the test of the amount: a return with nothing off a debt keeps its row
    // even if its refund is 0.
    if (made.offDebt === 0) return [paidBack]
    return paidBack.refundAmount > 0 ? [paidBack, offDebt] : [offDebt]
  })
  // The split rows go into a copy of the report, so the caller's report keeps its returns whole.
  return refunds({ ...report, returns: rows }, t, currency)
}

/**
 * The keys are the kinds of table, and ReportTableKind is derived from them. A new entry therefore
 * also needs a sheet name in workbook.ts, whose record covers that type. The order of columns in a
 * list is the order in the output.
 */
const tables = {
  overview,
  pnl,
  sales: listOf(
    'sales',
    date,
    [number, 'saleNumber'],
    ['salespersonName', 'salesperson'],
    payment,
    ['itemsSold', 'itemsSold'],
    ['netAmount', 'taxNetTotal'],
    ['tax', 'taxAmount'],
    ['grossTotal', 'taxGrossTotal'],
    ['priceVariance', 'priceVarianceTotal'],
    ['grossProfit', 'grossProfit'],
  ),
  inventory: listOf(
    'inventory',
    product,
    ['category', 'category'],
    ['sku', 'sku'],
    ['barcode', 'barcode'],
    ['currentStock', 'stockQuantity'],
    ['unit', 'unit'],
    ['costPrice', 'costPrice'],
    ['sellingPrice', 'sellingPrice'],
    ['stockValue', 'stockValue'],
    ['lowStockThreshold', 'lowStockThreshold'],
  ),
  movements: listOf(
    'movements',
    date,
    product,
    movement,
    ['quantity', 'quantityDelta'],
    reason,
    ['reference', 'reference'],
    ['performedBy', 'userName'],
  ),
  employees: listOf(
    'byEmployee',
    ['name', 'fullName'],
    ['transactions', 'transactions'],
    ['standardValue', 'standardSales'],
    [(report) => salesTitle(report, 'actualValue'), 'sales'],
    ['priceVariance', 'priceVariance'],
  ),
  products: listOf(
    'products',
    product,
    ['soldQuantity', 'quantity'],
    [(report) => salesTitle(report, 'sales'), 'sales'],
    ['grossProfit', 'grossProfit'],
  ),
  losses: listOf(
    'adjustments',
    date,
    product,
    movement,
    ['quantity', 'quantityDelta'],
    ['unit', 'unit'],
    ['amount', 'value'],
    reason,
    ['performedBy', 'userName'],
  ),
  expenses: listOf(
    'expenses',
    ['date', 'expenseDate'],
    ['expenseCategory', 'category'],
    ['amount', 'amount'],
    payment,
    ['reference', 'reference'],
    ['description', 'description'],
    ['performedBy', 'recordedBy'],
  ),
  priceVariance: listOf(
    'priceVariances',
    date,
    [number, 'saleNumber'],
    ['salespersonName', 'salesperson'],
    product,
    ['quantity', 'quantity'],
    ['standardPrice', 'standardUnitPrice'],
    ['actualSellingPrice', 'actualUnitPrice'],
    ['priceVariance', 'totalVariance'],
    reason,
  ),
  shifts: listOf(
    'shifts',
    ['cashier', 'cashier'],
    ['opened', ({ openedAt }) => localTimeOf(openedAt)],
    ['closed', ({ closedAt }) => closedAt && localTimeOf(closedAt)],
    ['openingFloat', 'openingFloat'],
    ['expectedCash', 'expectedCash'],
    ['countedCash', 'countedCash'],
    ['cashVariance', 'variance'],
    ['varianceReason', 'varianceReason'],
  ),
  returns,
  stockVariance: listOf(
    'stockVariances',
    [number, 'countNumber'],
    ['date', ({ reconciledAt }) => localTimeOf(reconciledAt)],
    product,
    ['expectedStock', 'expectedQty'],
    ['physicalCount', 'countedQty'],
    ['variance', 'varianceQty'],
    ['varianceValue', 'varianceValue'],
    ['performedBy', 'countedBy'],
    ['approve', 'approvedBy'],
  ),
  payments: listOf(
    'payments',
    ['paymentMethod', 'label'],
    ['sales', 'gross'],
    ['refunds', 'refunds'],
    ['netSalesCashFlow', 'net'],
    ['transactions', 'transactions'],
  ),
  supplierPurchases: listOf(
    'supplierPurchases',
    [number, 'receiptNumber'],
    date,
    ['supplier', 'supplier'],
    ['supplierReference', 'supplierReference'],
    ['items', 'items'],
    ['totalPurchaseValue', 'totalPurchaseValue'],
    ['paymentStatus', 'paymentStatus'],
    ['paymentMethod', 'paymentMethodLabel'],
    ['receivedBy', 'receivedBy'],
  ),
  receivables: listOf(
    'receivables',
    ['customer', 'customerName'],
    ['saleNumber', 'saleNumber'],
    date,
    ['originalCredit', 'originalAmount'],
    ['creditCollected', 'paid'],
    ['adjusted', 'adjusted'],
    ['outstanding', 'outstanding'],
    ['periodPayments', 'periodPayments'],
    ['dueDate', 'dueDate'],
    status,
  ),
  payables: listOf(
    'payables',
    ['supplier', 'supplier'],
    [number, 'receiptNumber'],
    ['supplierReference', 'supplierReference'],
    date,
    [{ fixed: 'Invoice currency' }, 'invoiceCurrency'],
    [{ fixed: 'Invoice original minor' }, 'invoiceOriginalAmountMinor'],
    [{ fixed: 'Invoice precision' }, 'invoiceOriginalPrecision'],
    [{ fixed: 'Invoice historical FX scaled' }, 'invoiceExchangeRateScaled'],
    [{ fixed: 'Invoice base amount' }, 'originalAmount'],
    ['supplierPaid', 'paid'],
    ['outstanding', 'outstanding'],
    ['periodPayments', 'periodPayments'],
    [{ fixed: 'Period actual base payments' }, 'periodActualBasePayments'],
    [{ fixed: 'Period FX difference' }, 'periodFxDifference'],
    ['dueDate', 'dueDate'],
    status,
  ),
}

/** Every tab, and five tables that only the workbook has. */
export type ReportTableKind = keyof typeof tables

/**
 * Picks at most one note, as a text key, and the first case that fits wins: sales with returns in
 * the period get "returnsLeftIn" without cutNote being asked. What is not caught here is left to
 * cutNote.
 */
function noteUnder(report: PeriodReport, { tendersEnabled }: TableSettings, kind: ReportTableKind) {
  if (tendersEnabled && (kind === 'overview' || kind === 'pnl')) return 'invoicesLeftOut'
  if (kind === 'sales' && report.summary.returns > 0) return 'returnsLeftIn'
  return cutNote(report, kind)
}

/** The first row is the head; that of "overview" and "pnl" is a title. What is left out stands in a last row. */
export function reportTableRows(report: PeriodReport, settings: TableSettings, kind: ReportTableKind): CellValue[][] {
  const t = translator(settings.language)
  const rows = tables[kind](report, t, settings.currency)
  const note = noteUnder(report, settings, kind)
  // The note is a row with a single cell, so rows may differ in length. A new array is made for
  // it, and without a note the rows go out as they came.
  return note ? [...rows, [t(note)]] : rows
}

/**
 * Takes a tab and not a table kind, which shuts out the tables made for the workbook alone. For
 * the overview it gives just that one table, where the workbook adds the others.
 */
export function reportCsv(report: PeriodReport, settings: TableSettings, tab: ReportTab): string {
  return csvText(reportTableRows(report, settings, tab))
}
