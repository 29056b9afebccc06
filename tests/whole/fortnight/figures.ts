/** What the system must show, worked out from the tally under the names that each of its readings uses. */
import { type Firm, people } from './firm.ts'
import { clean, gross, type Invoice, type Method, type Person, sum, type Till } from './tally.ts'

/**
 * Also the keys of the breakdowns by method, so a method without payments is still expected, with
 * zeros.
 */
const methods: readonly Method[] = ['card', 'cash', 'momo']
const lossTypes = ['DAMAGE', 'EXPIRED', 'LOST', 'INTERNAL_USE']
/**
 * Positive when the till holds too much, negative when it is short: 9800 counted against 10,000
 * expected is -200. A till still open counts as 0.
 */
const variance = ({ closed }: Till) => (closed ? closed.counted - closed.expected : 0)

/** Of the days from one to another. What is owed and in stock is always that of now. */
export function figuresOf({ tally, day }: Firm, from: string, to: string) {
  // Days are texts of the form 2026-06-07, which sort as dates do. Both ends belong to the period.
  // A missing date becomes the empty text, which comes before every day and so falls outside.
  const isWithin = (date = '') => from <= date && date <= to
  const within = <Row extends { day: string }>(rows: readonly Row[]) => rows.filter((row) => isWithin(row.day))
  const sales = within(tally.standingSales)
  const lines = sales.flatMap((sale) => sale.lines)
  const returns = within(tally.returns)
  const expenses = within(tally.expenses).filter(({ isVoided }) => !isVoided)
  const deliveries = within(tally.deliveries)
  // Not limited to the period, since the debts outstanding are those of now. Where a figure is
  // about the period, within is applied to these rows later.
  const receivables = tally.standingSales.filter(({ debt }) => debt)
  const payables = tally.deliveries.filter(({ due }) => due)
  // Payments count on the day they were made, not on that of the delivery. Deliveries without a
  // due date are left out here, while paidOut below includes their payments.
  const debtPayments = within(payables.flatMap(({ payments }) => payments))
  const received = within(tally.standingSales.flatMap(({ payments }) => payments))
  const paidOut = within(tally.deliveries.flatMap(({ payments }) => payments))
  // A till can be opened on one day and closed on another. This list goes by the opening day, the
  // next by the closing day, and the readings differ in which they use.
  const tillsBegun = within(tally.tills).filter(({ closed }) => closed)
  const tillsEnded = tally.tills.filter(({ closed }) => isWithin(closed?.day))
  // The comparison becomes 1 or 0 and works as a filter: a loss of another type adds nothing.
  const losses = (...types: string[]) => sum(within(tally.losses), (loss) => +types.includes(loss.type) * loss.value)

  const refundsTotal = sum(returns, gross)
  // Returns count on their own day, which may have fewer sales than refunds. Sales of 2000 and
  // returns of 5000 give 0, not -3000.
  const revenue = Math.max(0, sum(lines, 'net') - sum(returns, 'net'))
  // Only goods put back on the shelf lower the cost. What came back damaged, or was not restocked,
  // stays in the cost of goods sold.
  const cogs = Math.max(0, sum(lines, (line) => line.unitCost * line.quantity) - sum(returns, 'restockedCost'))
  const operatingExpenses = sum(expenses, 'amount')
  const withTax = Math.max(0, sum(sales, 'total') - refundsTotal)
  // The figures that several readings share under the same names. The profits build on the revenue
  // and cost already held at zero, whereas the taxes are plain differences and can turn negative.
  const everywhere = {
    transactions: sales.length,
    salesTax: sum(lines, 'tax') - sum(returns, 'tax'),
    priceVariance: sum(sales, 'total') - sum(lines, 'standardGross'),
    cogs,
    grossProfit: revenue - cogs,
    operatingExpenses,
    netOperatingProfit: revenue - cogs - operatingExpenses,
    refundsTotal,
    taxRefunds: sum(returns, 'tax'),
  }
  // Two kinds of figure stand together: collections and credit purchases belong to the period, the
  // two outstanding sums to now.
  const debts = {
    creditCollections: sum(within(receivables.flatMap(({ payments }) => payments)), 'amount'),
    outstandingReceivables: sum(receivables, 'owed'),
    supplierCreditPurchases: sum(within(payables), 'total'),
    outstandingPayables: sum(payables, 'owed'),
  }
  // Overdue is measured against today, not the end of the period. A debt that falls due today is
  // not overdue yet.
  const overdue = receivables.filter(({ owed, debt }) => owed > 0 && debt && debt.due < day())
  const overduePayables = payables.filter(({ owed, due = '' }) => owed > 0 && due < day()).length
  const customerAccounts = { outstanding: debts.outstandingReceivables, overdue: sum(overdue, 'owed') }
  const stockValue = sum(tally.goods, ({ stock, cost }) => stock * cost)
  const stockVarianceValue = sum(within(tally.countVariances), 'value')
  const allLosses = losses(...lossTypes)
  // Counted by the day of voiding, whatever the day of the sale, and hence taken from tally.sales
  // with its voided ones.
  const voids = tally.sales.filter(({ voidedOn }) => isWithin(voidedOn)).length

  // The callback gets a function that adds the amounts of one method over whatever rows it is
  // given. It runs once for each method, so the sums of payments, refunds and expenses share one
  // filter.
  const byMethod = (figures: (of: (rows: readonly { method: Method; amount: number }[]) => number) => object) =>
    Object.fromEntries(
      methods.map((method) => [method, figures((rows) => sum(rows, (row) => +(row.method === method) * row.amount))]),
    )
  // The refunds here are the amounts paid out. The part of a return that only lowered a debt moved
  // no money and is not in them, though it is in refundsTotal.
  const money = byMethod((of) => ({ gross: of(received), refunds: of(returns), net: of(received) - of(returns) }))

  /** The closing charges a refund to who sold, the reports to who paid it back. */
  const bySeller = (sellers: readonly Person[], charged: (made: (typeof returns)[number]) => Person) =>
    Object.fromEntries(
      sellers.map((person) => {
        const own = sales.filter(({ seller }) => seller === person)
        // Sales are net and before refunds, while refunds include tax. Shortages go to the person
        // of the till, and a surplus in one till does not make up for a shortage in another.
        const figures = {
          transactions: own.length,
          sales: sum(own, (sale) => sum(sale.lines, 'net')),
          refunds: sum(returns, (made) => +(charged(made) === person) * gross(made)),
          cashShortage: sum(tillsEnded, (till) => +(till.person === person) * Math.max(0, -variance(till))),
        }
        // Rows are keyed by full name, as that is how a list's rows are found in the comparison.
        return [people[person][0], figures]
      }),
    )
  // The owner is expected only after selling something in the period. Otherwise there is no entry,
  // and nothing is compared for the owner.
  const sellers: Person[] = sales.some(({ seller }) => seller === 'owner')
    ? ['grace', 'jean', 'owner']
    : ['grace', 'jean']
  const staff = bySeller(sellers, ({ recorder }) => recorder)

  // The balance covers the invoices as they stand now, while money received and refunded below is
  // limited to the period.
  const { outstanding, refundDue } = balanceOf(tally.tenderInvoices)
  const tenderMoney = {
    receivedBase: sum(within(tally.tenderInvoices.flatMap(({ payments }) => payments)), 'amount'),
    refundedBase: sum(within(tally.tenderInvoices.flatMap(({ refunds }) => refunds)), 'amount'),
    outstandingBase: outstanding,
    refundDueBase: refundDue,
  }
  const tenderPayments = { balances: { RWF: tenderMoney } }

  // Keys are the labels as printed, since the figures are read back out of the text. Profits are
  // rounded because goods sold by weight can cost fractions of a franc.
  const mailed = {
    'Net sales': revenue,
    'Sales tax': everywhere.salesTax,
    'Customer total incl. tax': withTax,
    'Gross profit': inWholeFrancs(everywhere.grossProfit),
    'Operating expenses': operatingExpenses,
    'Net operating profit': inWholeFrancs(everywhere.netOperatingProfit),
    Transactions: sales.length,
    'Customer receivables outstanding': debts.outstandingReceivables,
    'Supplier payables outstanding': debts.outstandingPayables,
  }

  // One value goes by several names: revenue is sales on the dashboard and 'Net sales' in the
  // mail. Some names hide a difference: cashVariance goes by the closing day on the dashboard and
  // by the opening day in the closing.
  return {
    dashboard: {
      ...everywhere,
      sales: revenue,
      grossSalesWithTax: withTax,
      returns: returns.length,
      itemsSold: sum(lines, 'quantity'),
      stockValue,
      damagedValue: losses('DAMAGE'),
      openShifts: tally.openTills.length,
      voids,
      cashVariance: sum(tillsEnded, variance),
      stockVarianceValue,
      customerAccounts,
      tenderPayments,
      performance: staff,
    },
    finance: {
      ...everywhere,
      revenue,
      grossRevenueWithTax: withTax,
      standardRevenue: sum(lines, 'standardGross'),
      returnCount: returns.length,
      tenderPayments,
    },
    report: {
      summary: {
        ...everywhere,
        ...debts,
        sales: revenue,
        grossSalesWithTax: withTax,
        returns: returns.length,
        itemsSold: sum(lines, 'quantity'),
        lossValue: allLosses,
        stockValue,
        creditSales: sum(within(receivables), 'total'),
        overdueCreditAccounts: overdue.length,
        supplierPayments: sum(debtPayments, 'amount'),
        overdueSupplierAccounts: overduePayables,
        supplierFxDifference: sum(debtPayments, ({ spent, amount }) => spent - amount),
      },
      customerAccounts,
      payments: money,
      byEmployee: staff,
    },
    /** A column of each of the report's lists, added up. */
    columns: {
      'trend.sales': sum(lines, 'net'),
      'products.sales': sum(lines, 'net'),
      'products.quantity': sum(lines, ({ quantity, pieces }) => quantity * pieces),
      'sales.total': sum(sales, 'total'),
      'sales.outstanding': sum(sales, 'owed'),
      'inventory.stockValue': stockValue,
      'expenses.amount': operatingExpenses,
      'expenseByCategory.amount': operatingExpenses,
      'returns.refundAmount': refundsTotal,
      'shifts.variance': sum(tillsBegun, variance),
      'stockVariances.varianceValue': stockVarianceValue,
      'supplierPurchases.totalPurchaseValue': sum(deliveries, 'total'),
      'receivables.outstanding': debts.outstandingReceivables,
      'receivables.periodPayments': debts.creditCollections,
      'payables.outstanding': debts.outstandingPayables,
      'payables.periodPayments': sum(debtPayments, 'amount'),
    },
    closing: {
      ...everywhere,
      ...debts,
      revenue,
      grossRevenueWithTax: withTax,
      returnCount: returns.length,
      voids,
      lossesTotal: Math.round(allLosses),
      stockVarianceValue: Math.round(stockVarianceValue),
      closingStockValue: Math.round(stockValue),
      cashExpected: sum(tillsBegun, ({ closed }) => closed?.expected ?? 0),
      cashCounted: sum(tillsBegun, ({ closed }) => closed?.counted ?? 0),
      cashVariance: sum(tillsBegun, variance),
      creditSalesCreated: sum(within(receivables), 'total'),
      overdueReceivables: overdue.length,
      stockPurchases: sum(deliveries, 'total'),
      paidSupplierPurchases: sum(deliveries, 'total') - debts.supplierCreditPurchases,
      supplierDebtPayments: sum(debtPayments, 'amount'),
      overduePayables,
      paymentBreakdown: money,
      cashFlowBreakdown: byMethod((of) => ({
        supplierPayments: of(paidOut),
        operatingExpensePayments: of(expenses),
        netMovement: of(received) - of(returns) - of(paidOut) - of(expenses),
      })),
      employeeAccountability: bySeller(['grace', 'jean'], ({ sale }) => sale.seller),
    },
    /** What went to a tender or an order is no loss, though the ledger calls it a correction. */
    lossControl: {
      inventory: {
        ...Object.fromEntries(lossTypes.map((type) => [type, { amount: losses(type) }])),
        CORRECTION: { amount: stockVarianceValue },
      },
      refunds: { amount: refundsTotal, events: returns.length },
      voids: { events: voids },
      cash: {
        shortages: sum(tillsEnded, (till) => Math.max(0, -variance(till))),
        overages: sum(tillsEnded, (till) => Math.max(0, variance(till))),
      },
    },
    mail: {
      ...mailed,
      'Customer collections this period': debts.creditCollections,
      'Supplier payments this period': sum(debtPayments, 'amount'),
    },
    attachment: {
      ...mailed,
      Refunds: refundsTotal,
      'Purchases received': sum(deliveries, 'total'),
      'Cash variance': sum(tillsEnded, variance),
    },
  }
}

/**
 * Rounds halves away from zero on both sides: -2.5 becomes -3, where Math.round alone gives -2.
 */
const inWholeFrancs = (amount: number) => Math.sign(amount) * Math.round(clean(Math.abs(amount)))

/**
 * Works invoice by invoice, so an overpaid one does not cover another. With 1000 billed and 1500
 * paid on one, and 800 billed and unpaid on the other, 800 is outstanding and 500 is due back.
 */
export function balanceOf(invoices: readonly Invoice[]) {
  // Money already refunded raises the balance again: 1000 billed, 1500 paid and 300 refunded
  // leaves -200, a refund of 200 still due.
  const open = ({ billed, payments, refunds }: Invoice) => billed - sum(payments, 'amount') + sum(refunds, 'amount')
  return {
    outstanding: sum(invoices, (invoice) => Math.max(0, open(invoice))),
    refundDue: sum(invoices, (invoice) => Math.max(0, -open(invoice))),
  }
}
