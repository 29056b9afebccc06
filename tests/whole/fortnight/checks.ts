/** Holds what the system answers against the tally. */
import assert from 'node:assert/strict'
import { balanceOf, figuresOf } from './figures.ts'
import type { Firm } from './firm.ts'
import { debtors } from './selling.ts'
import { sum } from './tally.ts'

type Row = Record<string, unknown>

/**
 * The first field present names the row, so the order matters: a row with both fullName and name
 * goes by fullName.
 */
const nameOf = (row: Row) =>
  row.method ?? row.fullName ?? row.employee ?? row.customerName ?? row.currencyCode ?? row.name ?? row.type

/** A list is expected as its rows by name; a row that it lacks stands for zeros. */
function differences(found: unknown, expected: unknown, path: string, isAbsent = false): string[] {
  // Numbers are the leaves and may differ by less than 0.0001, which absorbs floating-point noise.
  // An absent row passes where 0 is expected and fails for 500.
  if (typeof expected === 'number') {
    const figure = isAbsent ? 0 : found
    return typeof figure === 'number' && Math.abs(figure - expected) < 1e-4
      ? []
      : [`${path}: ${found}, not ${expected}`]
  }
  const isList = Array.isArray(found)
  // Walks the expected keys alone, so extra fields or rows in the answer go unnoticed. Whatever is
  // expected must be a number or an object of such parts.
  return Object.entries(expected as Row).flatMap(([key, part]) => {
    const member = isList ? found.find((row) => nameOf(row) === key) : (found as Row | undefined)?.[key]
    // Absence is passed down to nested figures, but it begins only at a list. A field missing from
    // a row that was found stays undefined and is a fault.
    return differences(member, part, `${path}.${key}`, isAbsent || (isList && !member))
  })
}

function agree(what: string, found: unknown, expected: object): void {
  // Gathers the differences before failing, so one message shows them together.
  const faults = differences(found, expected, what)
  assert.ok(faults.length === 0, faults.join('\n'))
}

/**
 * Keys the expected rows by name, the form that differences looks up in a list. Of two items with
 * the same name the later would win.
 */
const named = <Item>(items: readonly Item[], entry: (item: Item) => [string, object]) =>
  Object.fromEntries(items.map(entry))

export async function checkStock({ app, ask, tally }: Firm): Promise<void> {
  // The same expectation is held against two sources: the sum of the stock movements and the
  // product list. They must therefore agree with each other too.
  const stock = named(tally.goods, (goods) => [goods.name, { stockQuantity: goods.stock, costPrice: goods.cost }])
  const ledger = app.sql(
    `SELECT name, TOTAL(quantity_delta) AS stockQuantity, cost_price AS costPrice
     FROM products p JOIN inventory_movements ON product_id = p.id GROUP BY p.id`,
  )
  agree('ledger', ledger, stock)
  agree('products', await ask('owner', 'products.list'), stock)
}

export async function checkTills({ ask, tally }: Firm): Promise<void> {
  // The open shift is asked for in the session of the person whose till it is.
  for (const { person, cash } of tally.openTills)
    agree(`till of ${person}`, await ask(person, 'control.activeShift'), { expectedCash: cash })
  const listed: Row[] = await ask('owner', 'control.listShifts')
  for (const { id, closed } of tally.tills) {
    // A closed shift that is not listed stays undefined here and fails, as the rule for absent
    // rows applies only to lists that differences searches itself.
    const shift = listed.find((row) => row.id === id)
    if (closed) agree(`shift ${id}`, shift, { expectedCash: closed.expected, countedCash: closed.counted })
  }
}

export async function checkDebts({ ask, tally }: Firm): Promise<void> {
  const rowsOf = async (list: string): Promise<Row[]> => (await ask('owner', list, { pageSize: 100 })).rows
  // Voided sales can stay in this sum, because voiding sets what they owe to 0. Debtors who owe
  // nothing are expected at 0, which a missing row satisfies.
  const owedBy = (name: string) => sum(tally.sales, ({ debt, owed }) => (debt?.customer === name ? owed : 0))
  const accounts = named(Object.keys(debtors), (name) => [name, { outstanding: owedBy(name) }])
  agree('accounts', await rowsOf('credit.accounts'), accounts)
  // Stricter than agree: the maps must match both ways, so a row for a settled debt fails as well.
  // The order of the rows does not matter.
  for (const [list, key, debts] of [
    ['credit.list', 'saleId', tally.sales],
    ['payables.list', 'receiptId', tally.deliveries],
  ] as const)
    assert.deepEqual(
      new Map((await rowsOf(list)).map((row) => [row[key], row.outstanding])),
      new Map(debts.flatMap(({ id, owed }) => (owed ? [[id, owed]] : []))),
    )
  const { outstanding, refundDue } = balanceOf(tally.orderInvoices)
  const invoicedBase = sum(tally.orderInvoices, 'billed')
  agree('orders', await ask('owner', 'customerOrders.billingSummary'), {
    balances: { RWF: { invoicedBase, outstandingBase: outstanding, refundDueBase: refundDue } },
  })
}

/** The dashboard of now, and finance page, loss control and report of that day and of all days. */
export async function checkReports(firm: Firm, day: string): Promise<void> {
  const { ask, firstDay } = firm
  const today = firm.day()
  agree('dashboard', await ask('owner', 'dashboard.get'), figuresOf(firm, today, today).dashboard)
  // The single day tests the limits of a period, the whole span the running totals.
  for (const [from, to] of [[day, day] as const, [firstDay, today] as const]) {
    const { finance, lossControl, report, columns } = figuresOf(firm, from, to)
    agree(`losses from ${from}`, await ask('owner', 'control.lossSummary', { from, to }), lossControl)
    agree(`finance from ${from}`, await ask('owner', 'finance.summary', { from, to }), finance)
    const answer = await ask('owner', 'reports.get', { from, to })
    agree(`report from ${from}`, answer, report)
    // The name of a column is its path in the answer: 'products.quantity' adds up the field
    // quantity over the rows of answer.products.
    const added = Object.keys(columns).map((name) => {
      const [list = '', column = ''] = name.split('.')
      return [name, sum<Row>(answer[list], column)]
    })
    agree(`lists from ${from}`, Object.fromEntries(added), columns)
  }
}

export function checkClosing(firm: Firm, day: string, closing: unknown): void {
  // Debts and stock are taken from the tally as it stands now, so compare a closing before further
  // dealings change them.
  agree(`closing of ${day}`, closing, figuresOf(firm, day, day).closing)
}

/** Of a text or a page: the first figure that stands after each label. */
function labelledFigures(written = '') {
  // Runs of tags and each colon with a space become line breaks, so text and page read alike. "Net
  // sales: 12,500 RWF" turns into a label line and a figure line, giving 12500. A label starts
  // with a capital, and its figure must stand alone on the next line.
  const lines = written.replace(/(\s*<[^>]*>\s*)+|: /g, '\n').matchAll(/^([A-Z][\w .]+)\n(-?[\d,.]+)(?: RWF)?$/gm)
  // Object.fromEntries keeps the last of equal keys. Reversing the matches makes that the first
  // one written.
  return Object.fromEntries([...lines].reverse().map(([, label, figure = '']) => [label, +figure.replaceAll(',', '')]))
}

/** Its text, what a mail program shows, and the page that was last printed, which is its attachment. */
export function checkMail(firm: Firm, from: string, to: string, sent?: { text?: string; html?: string }): void {
  // A mail that was not sent reads as empty text, and then the expected labels are reported as
  // faults.
  const { mail, attachment } = figuresOf(firm, from, to)
  agree(`text from ${from}`, labelledFigures(sent?.text), mail)
  agree(`mail from ${from}`, labelledFigures(sent?.html), mail)
  // Taking the page with pop removes it from the printed ones, so a later check cannot read it
  // again.
  agree(`attachment from ${from}`, labelledFigures(firm.app.platform.printed.pop()), attachment)
}
