/** Which facts the notice of each kind of event shows. A layout answers plain texts; drawing.ts makes HTML of them. */
import { asText, recordOf, recordsOf } from '../../gateway/input.ts'
import type { NoticeAction } from '../../gateway/noticeQueue.ts'
import { formatQuantity, toNumber } from '../../shared/format/numbers.ts'
import {
  type Badge,
  type Details,
  type Fact,
  firstOf,
  type Items,
  type Layout,
  type Notice,
  prettyKey,
} from './notice.ts'

/**
 * Turns the recorded details of an event into plain texts, with one function for each shape of
 * notice. The table at the end picks the function by the event's action; it reads the loosely
 * typed details, formats amounts with money and counts with qty, and answers a Layout. In it,
 * hero, rows and items feed the drawn mail and may be worded through l, while lines repeat the
 * main facts under fixed English labels. A fact that does not apply is left as an empty text,
 * because the drawing drops such rows. Whole quantities are written plainly, and others go through
 * formatQuantity.
 */
function qty(value: unknown): string {
  const quantity = toNumber(value)
  return Number.isInteger(quantity) ? String(quantity) : formatQuantity(quantity)
}

/**
 * The trim removes the space that would trail when no unit was recorded: 3 without a unit gives
 * "3", not "3 ".
 */
const withUnit = ({ quantity, unit }: Details) => `${qty(quantity)} ${asText(unit)}`.trim()
/**
 * The readable label goes before the bare method, so the latter shows only where no label was
 * recorded.
 */
const methodOf = (source: Details) => firstOf(source.paymentMethodLabel, source.paymentMethod)
/**
 * The tone must be a key of the colour table in drawing.ts: good is drawn in green, attention in
 * amber.
 */
const good = (text: string): Badge => ({ text, tone: 'good' })
const attention = (text: string): Badge => ({ text, tone: 'attention' })

/**
 * Only the three known states have a translation. Another one is shown as its key made readable,
 * the same in both languages.
 */
function paymentStatus({ details, l }: Notice): string {
  if (details.settlementStatus === 'paid') return l('Paid', 'Yishyuwe')
  if (details.settlementStatus === 'part_paid') return l('Part paid', 'Yishyuwe igice')
  return details.settlementStatus === 'credit' ? l('On credit', 'Ku ideni') : prettyKey(details.settlementStatus)
}

/**
 * The subtotal is worked out here from the price really charged: 3 pieces at 1500 give 4500. Each
 * row must list its texts in the order of the columns, since the drawing matches them by position
 * alone. The three percentages add up to 67, which leaves a third of the width for the name.
 */
function soldItems({ details, l, money }: Notice): Items {
  return {
    heading: l('Products sold', 'Ibicuruzwa byagurishijwe'),
    columns: [
      { label: l('Item', 'Igicuruzwa') },
      { label: l('Qty', 'Ingano'), percent: 17, kind: 'number' },
      { label: l('Unit price', 'Igiciro'), percent: 24, kind: 'number' },
      { label: l('Line subtotal', 'Total'), percent: 26, kind: 'sum' },
    ],
    rows: recordsOf(details.items).map(({ name, quantity, actualUnitPrice }) => [
      firstOf(name, 'Item'),
      qty(quantity),
      money(actualUnitPrice),
      money(toNumber(actualUnitPrice) * toNumber(quantity)),
    ]),
  }
}

/**
 * The sale number names the sale, or else the id of the entity, as in "Sale #42". The rows fall
 * back to the name on the receipt when there is no credit customer; the lines name the credit
 * customer only.
 */
function sale(notice: Notice): Layout {
  const { details, actor, l, money } = notice
  const reference = firstOf(details.saleNumber, `Sale #${notice.entityId}`)
  // It may be empty when nothing was recorded. The badge then says that the sale is completed, and
  // the row for the status is not drawn.
  const status = paymentStatus(notice)
  // Trimmed first, because the comparison below is exact. Both the code and the English label
  // stand for customer credit, and either must become the translated text; any other method is
  // shown as recorded.
  const recorded = methodOf(details).trim()
  const method = ['credit', 'Customer credit'].includes(recorded)
    ? l('Customer credit', 'Ideni ry’umukiriya')
    : recorded
  // The two tax rows come together or not at all: they need a recorded net total and a tax above
  // zero. Otherwise both texts are empty and the drawing leaves them out.
  const taxed = asText(details.taxNetTotal) !== '' && toNumber(details.taxAmount) > 0
  // The formatted text serves the hero, the rows and the lines alike. The amount of the layout
  // stays the raw value, so the two must not be swapped.
  const total = money(details.total)
  return {
    hero: { reference, figure: total, size: 30, badge: good(status || l('Completed', 'Yarangiye')) },
    amount: details.total,
    rows: [
      [l('Sales receipt no.', 'Inyemezabuguzi'), reference],
      [l('Processed by', 'Yagurishijwe na'), actor],
      [l('Payment method', 'Uburyo bwo kwishyura'), method],
      [l('Payment status', 'Uko ubwishyu buhagaze'), status],
      [l('Customer', 'Umukiriya'), firstOf(details.creditCustomerName, details.receiptCustomerName)],
      [l('Subtotal before tax', 'Igiciro hatarimo umusoro'), taxed ? money(details.taxNetTotal) : ''],
      [l('Tax', 'Umusoro'), taxed ? money(details.taxAmount) : ''],
      [l('Total', 'Igiteranyo'), total],
      [l('Due date', 'Itariki yo kwishyura'), details.creditDueDate],
      [l('Approved by', 'Byemejwe na'), details.approvedByOwner],
    ],
    items: soldItems(notice),
    lines: [
      ['Sale', reference],
      ['Total', total],
      ['Processed by', actor],
      ['Payment method', method],
      ['Payment status', status],
      ['Customer', details.creditCustomerName],
      ['Due date', details.creditDueDate],
    ],
  }
}

/**
 * The figure joins quantity, unit and dish, so 12, "plates" and "Pilau" read "12 plates Pilau".
 * The ingredients carry the same two keys as the batch itself, which lets withUnit serve both. No
 * amount is given, since the notice shows no money.
 */
function foodBatch({ details, actor, l }: Notice): Layout {
  const quantity = withUnit(details)
  return {
    lead: l(
      'A prepared-food batch was recorded and its recipe ingredients were consumed from inventory.',
      'Batch y’ibiryo yateguwe kandi ingredients zayo zagabanyijwe muri stock.',
    ),
    hero: {
      reference: firstOf(details.productionNumber, 'Prepared food'),
      figure: `${quantity} ${asText(details.menuItemName)}`,
      size: 28,
    },
    rows: [
      [l('Prepared by', 'Byateguwe na'), actor],
      [l('Business date', 'Itariki y’ubucuruzi'), details.businessDate],
      [l('Production reference', 'Reference ya production'), details.productionNumber],
    ],
    items: {
      heading: l('Ingredients consumed', 'Ingredients zakoreshejwe'),
      columns: [{ label: 'Ingredient' }, { label: l('Quantity', 'Ingano'), percent: 35, kind: 'number' }],
      rows: recordsOf(details.ingredients).map((item) => [firstOf(item.name, 'Ingredient'), withUnit(item)]),
    },
    lines: [
      ['Food item', details.menuItemName],
      ['Prepared quantity', quantity],
      ['Prepared by', actor],
      ['Production reference', details.productionNumber],
      ['Business date', details.businessDate],
    ],
  }
}

/**
 * Four equal figures take the place of a single one, so this hero has neither reference nor badge.
 * The lines are made from a list of keys that serve both as label and as name of the field:
 * renaming a recorded field means changing it there too. Without any waste the item table and its
 * heading disappear.
 */
function foodClosing({ details, actor, l }: Notice): Layout {
  return {
    lead: l(
      'The prepared-food closing report was submitted and recorded.',
      'Raporo yo gusoza ibiryo byateguwe yemejwe kandi ibitswe.',
    ),
    hero: {
      figures: [
        [l('Prepared', 'Byateguwe'), qty(details.prepared)],
        [l('Sold', 'Byagurishijwe'), qty(details.sold)],
        [l('Remaining', 'Bisigaye'), qty(details.remaining)],
        [l('Waste', 'Byangiritse'), qty(details.waste)],
      ],
      size: 22,
    },
    rows: [
      [l('Submitted by', 'Byoherejwe na'), actor],
      [l('Business date', 'Itariki y’ubucuruzi'), details.businessDate],
      [l('Variance', 'Itandukaniro'), qty(details.variance)],
    ],
    items: {
      heading: l('Waste / expiry', 'Ibyangiritse / byarengeje igihe'),
      columns: [{ label: l('Menu item', 'Menu') }, { label: l('Quantity', 'Ingano'), percent: 35, kind: 'number' }],
      rows: recordsOf(details.topWaste).map(({ name, waste }) => [firstOf(name, 'Item'), qty(waste)]),
    },
    lines: [
      ['Business date', details.businessDate],
      ...['prepared', 'sold', 'remaining', 'waste', 'variance'].map((key): Fact => [prettyKey(key), qty(details[key])]),
      ['Submitted by', actor],
    ],
  }
}

/**
 * The quantity column has no kind, so it is set to the left, unlike in the other item tables. Its
 * 20% and the station's 35% leave 45% for the item.
 */
function serviceOrder({ details, actor, l }: Notice): Layout {
  // The details are not typed, so anything but a list counts as no station, and the row is then
  // not drawn. A list of "kitchen" and "bar" reads "kitchen, bar".
  const stations = Array.isArray(details.stations) ? details.stations.map(asText).join(', ') : ''
  return {
    hero: {
      reference: firstOf(details.orderNumber, 'Commande'),
      figure: l('Sent to preparation', 'Yoherejwe aho itegurirwa'),
      size: 25,
    },
    rows: [
      [l('Taken by', 'Yakiriwe na'), actor],
      [l('Preparation station', 'Aho bitegurirwa'), stations],
      [l('Note', 'Icyitonderwa'), details.note],
    ],
    items: {
      heading: l('Commande items', 'Ibiri muri Commande'),
      columns: [
        { label: 'Item' },
        { label: l('Qty', 'Ingano'), percent: 20 },
        { label: l('Station', 'Aho itegurirwa'), percent: 35 },
      ],
      rows: recordsOf(details.items).map(({ productName, quantity, station }) => [
        firstOf(productName, 'Item'),
        qty(quantity),
        firstOf(station, '—'),
      ]),
    },
    lines: [
      ['Commande', details.orderNumber],
      ['Taken by', actor],
      ['Stations', stations],
      ['Note', details.note],
    ],
  }
}

/**
 * What is still owed is read from the details, not worked out from the total and the payment. With
 * 40000 outstanding, the badge warns of supplier credit and the row shows the amount.
 */
function delivery({ details, l, money }: Notice): Layout {
  const owed = toNumber(details.outstanding)
  // Nothing owed gives an empty text instead of a formatted zero, so a delivery paid in full has
  // no such row.
  const outstanding = owed === 0 ? '' : money(owed)
  return {
    hero: {
      reference: firstOf(details.receiptNumber, 'Supplier delivery'),
      figure: money(details.total),
      size: 29,
      badge: owed > 0 ? attention(l('Supplier credit', 'Ideni rya supplier')) : good(l('Paid', 'Yishyuwe')),
    },
    amount: details.total,
    rows: [
      ['Supplier', details.supplier],
      [l('Supplier reference', 'Reference ya supplier'), details.supplierReference],
      [l('Paid now', 'Byishyuwe ubu'), money(details.paidNow)],
      [l('Outstanding', 'Asigaye'), outstanding],
      [l('Payment method', 'Uburyo bwo kwishyura'), details.paymentMethod],
    ],
    lines: [
      ['Receipt', details.receiptNumber],
      ['Supplier', details.supplier],
      ['Total', money(details.total)],
      ['Paid now', money(details.paidNow)],
      ['Outstanding', outstanding],
    ],
  }
}

/**
 * The hero shows the change with its sign and the product's name, while the lines carry the change
 * as it was recorded.
 */
function stockMovement({ details, actor, l }: Notice): Layout {
  // A number brings its own minus but no plus, so the plus is added here: 5 becomes "+5", -2 stays
  // "-2" and 0 stays "0".
  const change = `${toNumber(details.delta) > 0 ? '+' : ''}${qty(details.delta)}`
  return {
    hero: {
      reference: prettyKey(details.type) || 'Inventory',
      figure: `${firstOf(details.productName, 'Product')} · ${change}`,
      size: 25,
    },
    rows: [
      [l('Recorded by', 'Byanditswe na'), actor],
      [l('Reason', 'Impamvu'), details.reason],
      ['Supplier', details.supplierName],
      [l('Supplier reference', 'Reference ya supplier'), details.supplierReference],
    ],
    lines: [
      ['Product', details.productName],
      ['Adjustment', details.type],
      ['Quantity change', details.delta],
      ['Reason', details.reason],
      ['Recorded by', actor],
    ],
  }
}

/**
 * Serves payments by customers and payments to suppliers. The action only decides the label of the
 * account; the name comes from whichever of the two fields was recorded.
 */
function payment({ action, details, actor, l, money }: Notice): Layout {
  const account = firstOf(details.customerName, details.supplier)
  // This is the sale or delivery being paid off. The payment's own reference is another field and
  // has its own row.
  const reference = firstOf(details.saleNumber, details.receiptNumber)
  // A balance that was not recorded stays an empty text. Formatting it regardless would present a
  // missing value as an amount.
  const outstanding = asText(details.outstandingAfter) && money(details.outstandingAfter)
  const paid = money(details.amount)
  return {
    hero: { reference, figure: paid, size: 29, badge: good(l('Payment recorded', 'Ubwishyu bwanditswe')) },
    amount: details.amount,
    rows: [
      [action === 'SUPPLIER_CREDIT_PAYMENT_RECORDED' ? 'Supplier' : l('Customer', 'Umukiriya'), account],
      [l('Payment method', 'Uburyo bwo kwishyura'), methodOf(details)],
      [l('Outstanding after payment', 'Asigaye nyuma y’ubwishyu'), outstanding],
      [l('Payment reference', 'Reference y’ubwishyu'), details.reference],
      [l('Note', 'Icyitonderwa'), details.note],
      [l('Recorded by', 'Byanditswe na'), actor],
    ],
    lines: [
      ['Account', account],
      ['Reference', reference],
      ['Payment', paid],
      ['Payment method', methodOf(details)],
      ['Outstanding after payment', outstanding],
      ['Recorded by', actor],
    ],
  }
}

/**
 * Recorded, corrected and voided expenses share this layout. The reason is read from the details
 * themselves in all three cases, because it belongs to the change and not to the expense.
 */
function expense({ action, title, details, actor, l, money }: Notice): Layout {
  // A correction keeps the new state of the expense under "after", and the notice shows that
  // state. The other two actions have the fields at the top level.
  const source = action === 'EXPENSE_CORRECTED' ? recordOf(details.after) : details
  const spent = money(firstOf(source.amount, details.amount))
  // Only a voided expense gets the warning colour; a corrected one is marked as recorded, like a
  // new one.
  const badge =
    action === 'EXPENSE_VOIDED' ? attention(l('Voided', 'Yateshejwe agaciro')) : good(l('Recorded', 'Yanditswe'))
  return {
    hero: { reference: firstOf(source.category, title), figure: spent, size: 29, badge },
    amount: source.amount,
    rows: [
      [l('Recorded by', 'Byanditswe na'), actor],
      [l('Date', 'Itariki'), source.expenseDate],
      [l('Payment method', 'Uburyo bwo kwishyura'), methodOf(source)],
      ['Reference', source.reference],
      [l('Reason', 'Impamvu'), details.reason],
      [l('Description', 'Ibisobanuro'), source.description],
    ],
    lines: [
      ['Category', source.category],
      ['Amount', spent],
      ['Date', source.expenseDate],
      ['Payment method', methodOf(source)],
      ['Reason', details.reason],
      ['Recorded by', actor],
    ],
  }
}

/**
 * Expected, counted and variance are formatted whatever their value, so a variance of zero is
 * still shown. The variance is taken as recorded and not computed from the other two.
 */
function shiftClosing({ details, actor, l, money }: Notice): Layout {
  // Only an amount above zero counts as a movement. For a shift without any cash put in, the text
  // is empty and its row is left out.
  const moved = (amount: unknown) => (toNumber(amount) > 0 ? money(amount) : '')
  const cashIn = moved(details.cashIn)
  const cashOut = moved(details.cashOut)
  return {
    hero: {
      figures: [
        [l('Expected', 'Yari yitezwe'), money(details.expectedCash)],
        [l('Counted', 'Yabaruwe'), money(details.countedCash)],
        [l('Variance', 'Itandukaniro'), money(details.variance)],
      ],
      size: 20,
    },
    rows: [
      ['Cashier', actor],
      [l('Cash in', 'Cash yinjiye'), cashIn],
      [l('Cash out', 'Cash yasohotse'), cashOut],
      [l('Reason', 'Impamvu'), details.reason],
      [l('Note', 'Icyitonderwa'), details.note],
    ],
    lines: [
      ['Cashier', actor],
      ['Expected cash', money(details.expectedCash)],
      ['Counted cash', money(details.countedCash)],
      ['Variance', money(details.variance)],
      ['Cash in', cashIn],
      ['Cash out', cashOut],
      ['Reason', details.reason],
    ],
  }
}

/**
 * Profit and cash variance are shown as they were recorded with the closing; nothing is added up
 * here, so the notice can't differ from the record through a calculation of its own.
 */
function dayClosing({ details, actor, l, money }: Notice): Layout {
  return {
    hero: {
      figures: [
        [l('Revenue', 'Igurishwa'), money(details.revenue)],
        ['Transactions', qty(details.transactions)],
        ['Net profit', money(details.netOperatingProfit)],
      ],
      size: 20,
    },
    rows: [
      [l('Closed by', 'Yafunzwe na'), actor],
      [l('Operating expenses', 'Amafaranga y’imikorere'), money(details.operatingExpenses)],
      [l('Expected cash', 'Cash yari yitezwe'), money(details.cashExpected)],
      [l('Counted cash', 'Cash yabaruwe'), money(details.cashCounted)],
      [l('Cash variance', 'Itandukaniro rya cash'), money(details.cashVariance)],
    ],
    lines: [
      ['Revenue', money(details.revenue)],
      ['Transactions', qty(details.transactions)],
      ['Operating expenses', money(details.operatingExpenses)],
      ['Net operating profit', money(details.netOperatingProfit)],
      ['Cash variance', money(details.cashVariance)],
      ['Closed by', actor],
    ],
  }
}

/** The first plain facts as they were recorded, without ids and without what things cost the business. */
function plainFacts({ details, actor, l }: Notice): Layout {
  // The filter runs before the cut, so hidden and empty fields don't use up the eight places: of
  // ten fields with two ids and one empty, the other seven are shown. The cost names match
  // anywhere in a key and in any case, so "oldUnitCost" is dropped as well. A new field that
  // reveals a cost under another name must be added to the pattern.
  const facts = Object.entries(details)
    .filter(([key, value]) => asText(value) !== '' && !/id$|unitCost|costPrice|standardTotal/i.test(key))
    .slice(0, 8)
    .map(([key, value]): Fact => [prettyKey(key), value])
  // The actor stands before the facts and outside their limit, so there can be nine rows.
  return { rows: [[l('Performed by', 'Byakozwe na'), actor], ...facts], lines: [['Performed by', actor], ...facts] }
}

/**
 * The type demands an entry for every action, so a new one does not compile until it has a layout
 * here. An action added to payment or expense needs a look at their checks as well: payment labels
 * the account as a customer unless it knows the action, and expense reads the top level and says
 * "Recorded".
 */
export const layouts: Readonly<Record<NoticeAction, (notice: Notice) => Layout>> = {
  SALE_COMPLETED: sale,
  SALE_RETURNED: plainFacts,
  SALE_VOIDED: plainFacts,
  CUSTOMER_CREDIT_PAYMENT_RECORDED: payment,
  CUSTOMER_ACCOUNT_PAYMENT_RECORDED: payment,
  STOCK_RECEIPT_CREATED: delivery,
  INVENTORY_ADJUSTED: stockMovement,
  STOCK_COUNT_SUBMITTED: plainFacts,
  STOCK_COUNT_RECONCILED: plainFacts,
  EXPENSE_RECORDED: expense,
  EXPENSE_CORRECTED: expense,
  EXPENSE_VOIDED: expense,
  SUPPLIER_CREDIT_PAYMENT_RECORDED: payment,
  SHIFT_CLOSED: shiftClosing,
  BUSINESS_DAY_CLOSED: dayClosing,
  SERVICE_ORDER_SENT: serviceOrder,
  MENU_BATCH_PREPARED: foodBatch,
  PREPARED_MENU_REPORT_SUBMITTED: foodClosing,
}
