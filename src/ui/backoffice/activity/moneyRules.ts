/** Sales, payments, expenses and the closings. */
import { formatPlainNumber } from '../../kit/format/numbers.ts'
import { hasValue, paymentStatusLabel, salePaymentText } from '../../kit/format/words.ts'
import { firstOf, type Rule, recordOf, textOf } from './reading.ts'

/**
 * How many items of a sale the detail row spells out. A sale with 8 items shows the first 6 and
 * then “…”, while one with exactly 6 gets no mark.
 */
const ITEMS_NAMED = 6

/**
 * Takes every value from `details`, whose fields can be missing or of another kind, so each goes
 * through a helper or a fallback before it is joined with other text. The texts built here serve
 * both the summary and the rows, which keeps the two in step.
 */
const sale: Rule = ({ details, entityId, language, money }) => {
  const { items, settlementStatus } = details
  // `||` rather than `??`, so an empty sale number also falls back to the entry's id: id 42 reads
  // “#42”.
  const number = details.saleNumber || `#${entityId}`
  // The stored values are `unknown`; `textOf` turns a missing one into an empty string, so
  // `salePaymentText` gets strings in both fields.
  const method = {
    paymentMethod: textOf(details.paymentMethod),
    paymentMethodLabel: textOf(details.paymentMethodLabel),
  }
  const payment = salePaymentText(method, language)
  // Without a stored status the text stays empty and the part is left out, instead of a label
  // being sought for nothing.
  const settlement = hasValue(settlementStatus) ? paymentStatusLabel(textOf(settlementStatus), language) : ''
  const named = firstOf(items, ITEMS_NAMED, ({ name, quantity }) => `${textOf(name)} × ${formatPlainNumber(quantity)}`)
  // Checks for a list again because `items` may be anything. Without a list both `named` and this
  // mark are empty, so the items row has no value and drops out.
  const more = Array.isArray(items) && items.length > ITEMS_NAMED ? '…' : ''
  return {
    summary: [number, money(details.total), payment, settlement],
    lines: [
      ['Sale number', 'Nimero ya sale', number],
      ['Total', 'Amafaranga yose', money(details.total)],
      ['Payment method', 'Uburyo bwo kwishyura', payment],
      ['Payment status', 'Imiterere y’ubwishyu', settlement],
      ['Customer', 'Umukiriya', details.creditCustomerName],
      ['Due date', 'Itariki yo kwishyura', details.creditDueDate],
      ['Approved by', 'Byemejwe na', details.approvedByOwner],
      ['Items', 'Ibicuruzwa', named.join(', ') + more],
    ],
  }
}

/**
 * The allocations count appears only when a list was stored; an empty list still reads as 0 sales.
 * Any other kind of value gives `false` in place of a text.
 */
const accountPayment: Rule = ({ details: { amount, reference, method, allocations }, l, money }) => ({
  summary: [
    money(amount),
    reference,
    Array.isArray(allocations) && `${allocations.length} ${l('sales allocated', 'amagurisha yishyuwe')}`,
  ],
  lines: [
    ['Received', 'Byakiriwe', money(amount)],
    ['Method', 'Uburyo', method],
    ['Reference', 'Nimero', reference],
  ],
})

/**
 * Builds one rule for both directions of debt. The two arguments only label the row of the other
 * party; everything else is read alike.
 */
function debtPayment(english: string, kinyarwanda: string): Rule {
  return ({ details, money, moneyIfAny }) => {
    // A customer's name wins if an entry holds both. The outstanding amount below goes through
    // `moneyIfAny`, because a missing one shown as 0 would read as a debt paid in full.
    const party = details.customerName || details.supplier
    const reference = details.saleNumber || details.receiptNumber
    return {
      summary: [party, money(details.amount), reference],
      lines: [
        [english, kinyarwanda, party],
        ['Reference', 'Reference', reference],
        ['Payment', 'Ubwishyu', money(details.amount)],
        ['Payment method', 'Uburyo bwo kwishyura', details.paymentMethodLabel || details.paymentMethod],
        ['Outstanding after payment', 'Asigaye nyuma y’ubwishyu', moneyIfAny(details.outstandingAfter)],
        ['Payment reference', 'Reference y’ubwishyu', details.reference],
        ['Note', 'Icyitonderwa', details.note],
      ],
    }
  }
}

const expense: Rule = ({ action, details, moneyIfAny }) => {
  // A correction keeps its new values under `after`, the other expense actions directly in
  // `details`. If `after` is no record, `recordOf` gives an empty one and the rows read from it
  // drop out.
  const source = action === 'EXPENSE_CORRECTED' ? recordOf(details.after) : details
  // A correction whose `after` has no amount falls back to the one beside it. For the other
  // actions both lookups read the same field.
  const amount = moneyIfAny(source.amount) || moneyIfAny(details.amount)
  return {
    summary: [source.category, amount, details.reason],
    lines: [
      ['Category', 'Icyiciro', source.category],
      ['Amount', 'Amafaranga', amount],
      ['Date', 'Itariki', source.expenseDate],
      ['Payment method', 'Uburyo bwo kwishyura', source.paymentMethodLabel || source.paymentMethod],
      ['Reason', 'Impamvu', details.reason],
      ['Description', 'Ibisobanuro', source.description],
    ],
  }
}

/**
 * The variance is shown as stored, not worked out from the two cash figures. `money` reads a
 * missing figure as 0, so these three rows stay even in a sparse entry.
 */
const shiftClosed: Rule = ({ details: { expectedCash, countedCash, variance, reason, note }, l, money }) => ({
  summary: [
    `${l('Expected', 'Cash yateganyijwe')} ${money(expectedCash)}`,
    `${l('Counted', 'Yabaruwe')} ${money(countedCash)}`,
    `${l('Variance', 'Itandukaniro')} ${money(variance)}`,
  ],
  lines: [
    ['Expected cash', 'Cash yari yitezwe', money(expectedCash)],
    ['Counted cash', 'Cash yabaruwe', money(countedCash)],
    ['Variance', 'Itandukaniro', money(variance)],
    ['Reason', 'Impamvu', reason],
    ['Note', 'Icyitonderwa', note],
  ],
})

/**
 * The profit and the variance come from the entry as they were stored at closing; nothing is
 * recalculated here.
 */
const dayClosed: Rule = ({ details, l, money }) => ({
  summary: [
    money(details.revenue),
    `${formatPlainNumber(details.transactions)} ${l('transactions', 'sales')}`,
    `Cash variance ${money(details.cashVariance)}`,
  ],
  lines: [
    ['Revenue', 'Igurishwa', money(details.revenue)],
    ['Transactions', 'Ibikorwa byo kugurisha', formatPlainNumber(details.transactions)],
    ['Operating expenses', 'Amafaranga y’imikorere', money(details.operatingExpenses)],
    ['Net operating profit', 'Inyungu nyuma y’imikorere', money(details.netOperatingProfit)],
    ['Cash variance', 'Itandukaniro rya cash', money(details.cashVariance)],
  ],
})

/**
 * The keys are action codes. `expense` compares `action` with one of them, so a renamed correction
 * code has to change in both places. `debtPayment` runs once per key, when the module loads.
 */
export const moneyRules = {
  SALE_COMPLETED: sale,
  CUSTOMER_ACCOUNT_PAYMENT_RECORDED: accountPayment,
  CUSTOMER_CREDIT_PAYMENT_RECORDED: debtPayment('Customer', 'Umukiriya'),
  SUPPLIER_CREDIT_PAYMENT_RECORDED: debtPayment('Supplier', 'Supplier'),
  EXPENSE_RECORDED: expense,
  EXPENSE_CORRECTED: expense,
  EXPENSE_VOIDED: expense,
  SHIFT_CLOSED: shiftClosed,
  BUSINESS_DAY_CLOSED: dayClosed,
}
