/** The columns of the report's lists, as the screen shows them. */
import type { ReactNode } from 'react'
import { formatFxRate, formatQuantity } from '../../../shared/format/numbers.ts'
import { formatDateTime, formatDay } from '../../kit/format/dates.ts'
import { type Debt, debtState, debtTones } from '../../kit/format/debts.ts'
import { formatCurrencyMinor, signedMoney } from '../../kit/format/numbers.ts'
import { paymentMethodLabel } from '../../kit/format/words.ts'
import { Badge, type Column, type Session, SignedAmount, TwoLines } from '../../kit/index.ts'
import { StockChange } from '../../selling/inventory/stock/StockChange.tsx'
import { movementTypeTextKey } from '../../text/codeKeys.ts'
import { type PeriodReport, salesTitle } from './report.ts'

/**
 * What remains after the omission has to be lists, because `Columns` takes a row's type with
 * `[number]`. A new field of the report that is no list must be named here as well.
 */
type Lists = Omit<PeriodReport, 'from' | 'to' | 'debtsEnabled' | 'customerAccounts' | 'summary' | 'invoicesLeftOut'>
type Columns<List extends keyof Lists> = Column<Lists[List][number]>[]

/**
 * These ask of a row only the field that a column reads. One column can therefore serve several
 * lists, as `product` does for movements, losses and price variances, whatever else their rows
 * hold.
 */
type Texts<Field extends string> = Readonly<Record<Field, string | null>>
type Numbers<Field extends string> = Readonly<Record<Field, number>>

/** The kinds of column, each made of its title and the field that it shows. */
export function columnKinds({ t, lang, money }: Session) {
  // Called in two steps: the first fixes the class and the formatter, the second gives the title
  // and the field. A null becomes an empty string before `show` gets it, so a formatter passed
  // here, such as `formatDay`, must accept one. An empty result is shown as a dash.
  const words =
    (look?: string, show = (text: string) => text) =>
    <Field extends string>(title: string, field: Field): Column<Texts<Field>> => ({
      title,
      cell: (row) => <span className={look}>{show(row[field] ?? '') || '—'}</span>,
    })
  // Built in the same two steps as `words`, but without a dash: a zero is a figure like another
  // and goes through `show`. `number: true` marks the column as one of figures.
  const figures =
    (show: (value: number) => ReactNode) =>
    <Field extends string>(title: string, field: Field): Column<Numbers<Field>> => ({
      title,
      number: true,
      cell: (row) => show(row[field]),
    })
  return {
    text: words(),
    name: words('strong'),
    code: words('whole'),
    day: words('whole', formatDay),
    count: figures(String),
    quantity: figures(formatQuantity),
    amount: figures(money),
    balance: figures((amount) => <b className="strong">{money(amount)}</b>),
    variance: figures((amount) => <SignedAmount amount={amount} />),
    // What a debt cost more than it stood for is a loss.
    exchange: figures((amount) => (
      <span className={amount > 0 ? 'danger' : amount < 0 ? 'good' : undefined}>{signedMoney(amount, money)}</span>
    )),
    date: {
      title: t('date'),
      cell: ({ createdAt }: Texts<'createdAt'>) => <span className="time">{formatDateTime(createdAt, lang)}</span>,
    },
  }
}

/** Two columns in the room of one: a wider table would push what is owed, or earned, out of sight. */
function stacked<Upper, Lower>(upper: Column<Upper>, lower: Column<Lower>): Column<Upper & Lower> {
  // Both cells get the same row, which must have the fields of both. Only the upper column decides
  // whether the whole counts as figures: a date over a sale number does not, while an amount over
  // a due date would.
  return {
    title: `${upper.title} / ${lower.title}`,
    number: upper.number ?? false,
    cell: (row) => (
      <>
        <div className="whole">{upper.cell(row)}</div>
        <div className="muted small">{lower.cell(row)}</div>
      </>
    ),
  }
}

/**
 * Reads as the price of one unit of `currency` in `base`, so the two must not be swapped. The rate
 * is passed on in its scaled form, null included, and `formatFxRate` makes the text.
 */
const rateText = (currency: string, scaled: number | null, base: string) =>
  `1 ${currency} = ${formatFxRate(scaled)} ${base}`

/** By the tab that shows them. */
export function listColumns(session: Session, report: PeriodReport) {
  const { t } = session
  const { text, name, code, day, count, quantity, amount, variance, date } = columnKinds(session)
  // Columns that more than one list shows are made once here, so that their titles and cells stay
  // alike between the tabs.
  const sale = stacked(date, code('#', 'saleNumber'))
  const product = text(t('productName'), 'productName')
  const seller = text(t('salespersonName'), 'salesperson')
  const reason = text(t('reason'), 'reason')
  const payment = {
    title: t('paymentMethod'),
    // Both fields are needed: the label is worked out from the whole row, not from the method's
    // code alone. Sales and expenses share this column.
    cell: (row: Texts<'paymentMethod' | 'paymentMethodLabel'>) => paymentMethodLabel(row, [], t),
  }
  const movement = {
    title: t('type'),
    cell: (row: { movementType: string }) => t(movementTypeTextKey(row.movementType)),
  }
  const change = {
    title: t('quantity'),
    number: true,
    cell: (row: { quantityDelta: number; unit: string }) => (
      <StockChange quantity={row.quantityDelta} unit={row.unit} />
    ),
  }
  // The keys are names of tabs, not always of the report's fields: `employees` shows `byEmployee`,
  // `losses` shows `adjustments` and `priceVariance` shows `priceVariances`. Each `satisfies`
  // checks the columns against the rows of the field it names, so a misspelt or missing field
  // fails to compile. The overview and `pnl` have no entry.
  return {
    sales: [
      sale,
      seller,
      payment,
      quantity(t('itemsSold'), 'itemsSold'),
      amount(t('standardValue'), 'standardTotal'),
      amount(t('actualValue'), 'total'),
      variance(t('priceVariance'), 'priceVarianceTotal'),
      amount(t('grossProfit'), 'grossProfit'),
    ] satisfies Columns<'sales'>,
    inventory: [
      name(t('productName'), 'productName'),
      text(t('category'), 'category'),
      {
        title: `${t('sku')} / ${t('barcode')}`,
        // `||` passes over an empty code as well as a null one: the barcode appears only for a
        // product without a SKU, and the dash only when it has neither.
        cell: ({ sku, barcode }) => <span className="whole">{sku || barcode || '—'}</span>,
      },
      { title: t('currentStock'), number: true, cell: (row) => `${formatQuantity(row.stockQuantity)} ${row.unit}` },
      amount(t('costPrice'), 'costPrice'),
      amount(t('sellingPrice'), 'sellingPrice'),
      amount(t('stockValue'), 'stockValue'),
    ] satisfies Columns<'inventory'>,
    movements: [
      date,
      product,
      movement,
      change,
      reason,
      text(t('performedBy'), 'userName'),
    ] satisfies Columns<'movements'>,
    employees: [
      name(t('name'), 'fullName'),
      count(t('transactions'), 'transactions'),
      amount(t('standardValue'), 'standardSales'),
      amount(t(salesTitle(report, 'actualValue')), 'sales'),
      variance(t('priceVariance'), 'priceVariance'),
    ] satisfies Columns<'byEmployee'>,
    products: [
      name(t('productName'), 'productName'),
      quantity(t('soldQuantity'), 'quantity'),
      amount(t(salesTitle(report, 'sales')), 'sales'),
      amount(t('grossProfit'), 'grossProfit'),
    ] satisfies Columns<'products'>,
    losses: [
      date,
      product,
      movement,
      change,
      amount(t('amount'), 'value'),
      reason,
      text(t('performedBy'), 'userName'),
    ] satisfies Columns<'adjustments'>,
    expenses: [
      day(t('date'), 'expenseDate'),
      text(t('expenseCategory'), 'category'),
      amount(t('amount'), 'amount'),
      payment,
      text(t('reference'), 'reference'),
      text(t('description'), 'description'),
      text(t('performedBy'), 'recordedBy'),
    ] satisfies Columns<'expenses'>,
    priceVariance: [
      sale,
      seller,
      product,
      quantity(t('quantity'), 'quantity'),
      amount(t('standardPrice'), 'standardUnitPrice'),
      amount(t('actualSellingPrice'), 'actualUnitPrice'),
      variance(t('priceVariance'), 'totalVariance'),
      reason,
    ] satisfies Columns<'priceVariances'>,
    receivables: receivableColumns(session),
    payables: payableColumns(session),
  }
}

/**
 * The state serves twice, as the key of the badge's tone and as the key of its text, so a new
 * state needs an entry in both. Receivables and payables share this column.
 */
function debtStatus({ t }: Session): Column<Debt> {
  const cell = (debt: Debt) => <Badge tone={debtTones[debtState(debt)]}>{t(debtState(debt))}</Badge>
  return { title: t('status'), cell }
}

/**
 * The sale's number stands over its date here, the other way round from the sales tab, as a debt
 * is looked up by its sale. The due date and the status share the last column.
 */
function receivableColumns(session: Session): Columns<'receivables'> {
  const { t } = session
  const { code, day, amount, balance, date } = columnKinds(session)
  return [
    { title: t('customer'), cell: (row) => <TwoLines title={row.customerName || '—'} detail={row.customerPhone} /> },
    stacked(code(t('saleNumber'), 'saleNumber'), date),
    amount(t('originalCredit'), 'originalAmount'),
    amount(t('creditCollected'), 'paid'),
    amount(t('adjusted'), 'adjusted'),
    balance(t('outstanding'), 'outstanding'),
    amount(t('periodPayments'), 'periodPayments'),
    stacked(day(t('dueDate'), 'dueDate'), debtStatus(session)),
  ]
}

/** With the reference of the supplier's own invoice. */
function supplierColumn({ t }: Session): Column<Texts<'supplier' | 'supplierReference'>> {
  // Unlike a customer's phone, a missing reference is given a dash, so the second line is filled
  // for each supplier.
  const cell = ({ supplier, supplierReference }: Texts<'supplier' | 'supplierReference'>) => (
    <TwoLines title={supplier || '—'} detail={supplierReference || '—'} />
  )
  return { title: t('supplier'), cell }
}

function payableColumns(session: Session): Columns<'payables'> {
  const { t, l, money } = session
  const { code, day, amount, balance, exchange, date } = columnKinds(session)
  // Shows the invoice in the currency it was written in, with the rate beneath where one was
  // needed. It stands over the payable's original amount in the base currency, so the two can be
  // compared in one cell.
  const invoice = (row: Lists['payables'][number]) => {
    const { invoiceOriginalAmountMinor: minor, invoiceCurrency: currency, invoiceBaseCurrency: base } = row
    // Without an amount in its own currency, the invoice shows the same base amount as the line
    // below it. The test is for null, not for a falsy value, so an invoice of 0 still appears in
    // its own currency.
    if (minor === null) return money(row.originalAmount)
    // The rate is left out when either currency is unknown or both are the same, as "1 X = 1 X"
    // would tell nothing. `rate` is then falsy and the remark is not drawn.
    const rate = currency && base && currency !== base && rateText(currency, row.invoiceExchangeRateScaled, base)
    return (
      <>
        <b className="strong">{formatCurrencyMinor(minor, row.invoiceOriginalPrecision, currency)}</b>
        {rate && <p className="muted small report-remark">{`${rate} • ${row.invoiceRateSource || '—'}`}</p>}
      </>
    )
  }
  // The first figure is what the payments took off the debt, the second what they came to in the
  // base currency. The second appears only when they differ: 1000 against 1050 shows both, 1000
  // against 1000 shows one.
  const payments = ({ periodPayments: settled, periodActualBasePayments: actual }: Lists['payables'][number]) => (
    <>
      {money(settled)}
      {actual !== settled && (
        <p className="muted small report-remark">
          {l('Actual base', 'Agaciro nyako')}: {money(actual)}
        </p>
      )}
    </>
  )
  // The upper columns of the invoice and payment pairs are written out by hand, since their cells
  // read several fields and the kinds above read just one. They set `number: true` themselves,
  // because `stacked` looks only at the upper column.
  return [
    supplierColumn(session),
    stacked(code('#', 'receiptNumber'), date),
    stacked(
      { title: l('Supplier invoice', 'Fagitire y’uwatanze'), number: true, cell: invoice },
      amount(t('originalPayable'), 'originalAmount'),
    ),
    amount(t('supplierPaid'), 'paid'),
    balance(t('outstanding'), 'outstanding'),
    stacked(
      { title: t('periodPayments'), number: true, cell: payments },
      exchange(l('Period FX difference', 'FX y’igihe'), 'periodFxDifference'),
    ),
    stacked(day(t('dueDate'), 'dueDate'), debtStatus(session)),
  ]
}

/**
 * One row is one payment, whereas `payableColumns` has one row for each debt with the period's
 * payments added up.
 */
export function fxSettlementColumns(session: Session): Columns<'supplierFxSettlements'> {
  const { l } = session
  const { text, code, amount, exchange, date } = columnKinds(session)
  const payment: Columns<'supplierFxSettlements'>[number] = {
    title: l('Payment', 'Amafaranga yishyuwe'),
    number: true,
    cell: (row) =>
      formatCurrencyMinor(row.paymentOriginalAmountMinor, row.paymentOriginalPrecision, row.paymentCurrency),
  }
  // Has no `number` of its own: it is only used as the lower half under `payment`, whose mark
  // holds for both.
  const rate: typeof payment = {
    title: l('Payment FX', 'FX y’ubwishyu'),
    cell: (row) => rateText(row.paymentCurrency, row.paymentExchangeRateScaled, row.baseCurrency),
  }
  // The difference stands over its rate source, so the column still counts as figures although its
  // lower half is text.
  return [
    stacked(date, code('#', 'receiptNumber')),
    supplierColumn(session),
    stacked(payment, rate),
    amount(l('Actual base', 'Agaciro nyako'), 'actualBaseAmount'),
    amount(l('Payable reduction', 'Igabanuka ry’umwenda'), 'payableReduction'),
    stacked(
      exchange(l('FX difference', 'Itandukaniro rya FX'), 'fxDifference'),
      text(l('Source', 'Inkomoko'), 'rateSource'),
    ),
  ]
}
