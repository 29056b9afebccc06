/** Goods that came, were adjusted, prepared or ordered at a table. */
import { formatPlainNumber } from '../../kit/format/numbers.ts'
import { hasValue, humanizeCode } from '../../kit/format/words.ts'
import { type Details, firstOf, type Rule, textOf } from './reading.ts'

/**
 * The trim removes the space left over when no unit is stored: quantity 3 without a unit gives
 * “3”, with “kg” it gives “3 kg”.
 */
const amountOf = ({ quantity, unit }: Details) => `${formatPlainNumber(quantity)} ${textOf(unit)}`.trim()

/**
 * The credit part appears only for a purchase on debt. The total reads as 0 when missing, but the
 * paid and outstanding amounts are left out, since a 0 there would claim something the entry
 * doesn't say.
 */
const delivery: Rule = ({ details, l, money, moneyIfAny }) => ({
  summary: [
    details.receiptNumber,
    details.supplier,
    money(details.total),
    details.debtPurchase && l('Supplier credit', 'Ku ideni'),
  ],
  lines: [
    ['Receipt / GRN', 'Receipt / GRN', details.receiptNumber],
    ['Supplier', 'Supplier', details.supplier],
    ['Purchase value', 'Agaciro k’ibyaguzwe', money(details.total)],
    ['Paid now', 'Byishyuwe ubu', moneyIfAny(details.paidNow)],
    ['Outstanding', 'Asigaye', moneyIfAny(details.outstanding)],
    ['Supplier reference', 'Reference ya supplier', details.supplierReference],
  ],
})

const adjustment: Rule = ({ details }) => {
  const { productName, type, delta } = details
  // An increase gets an explicit plus, so a delta of 5 reads “+5”; zero and negative numbers get
  // no added sign. `Number` also accepts a delta stored as text. Without a delta the change stays
  // empty and its row is left out.
  const change = hasValue(delta) ? `${Number(delta) > 0 ? '+' : ''}${formatPlainNumber(delta)}` : ''
  return {
    summary: [productName, type, change],
    lines: [
      ['Product', 'Igicuruzwa', productName],
      ['Adjustment', 'Ihinduka', type && humanizeCode(textOf(type))],
      ['Quantity change', 'Impinduka y’ingano', change],
      ['Reason', 'Impamvu', details.reason],
      ['Supplier', 'Supplier', details.supplierName],
      ['Supplier reference', 'Reference ya supplier', details.supplierReference],
    ],
  }
}

/**
 * `amountOf` works on the entry itself as well as on each ingredient, because both hold `quantity`
 * and `unit` under the same names.
 */
const batch: Rule = ({ details, l }) => {
  const name = details.menuItemName || 'Prepared food'
  // Names at most eight ingredients, each with its own amount. If no list was stored, the result
  // is empty and the row disappears.
  const ingredients = firstOf(details.ingredients, 8, (used) => `${textOf(used.name)}: ${amountOf(used)}`)
  return {
    summary: [`${amountOf(details)} ${name} ${l('prepared', 'byateguwe')}`, details.productionNumber],
    lines: [
      ['Food item', 'Ibiryo', name],
      ['Prepared quantity', 'Ingano yateguwe', amountOf(details)],
      ['Production reference', 'Reference ya production', details.productionNumber],
      ['Business date', 'Itariki y’ubucuruzi', details.businessDate],
      ['Ingredients used', 'Ingredients zakoreshejwe', ingredients.join(' · ')],
    ],
  }
}

const preparedClosing: Rule = ({ details, l }) => {
  // Reads a stored figure by its field name, so the names passed below must match the keys of the
  // entry exactly. The variance is such a stored figure too, not a difference computed here.
  const figure = (name: string) => formatPlainNumber(details[name])
  return {
    summary: [
      `${figure('prepared')} ${l('prepared', 'byateguwe')}`,
      `${figure('sold')} ${l('sold', 'byagurishijwe')}`,
      `${figure('remaining')} ${l('remaining', 'bisigaye')}`,
      `${figure('waste')} ${l('waste', 'byangiritse')}`,
    ],
    lines: [
      ['Business date', 'Itariki y’ubucuruzi', details.businessDate],
      ['Prepared', 'Byateguwe', figure('prepared')],
      ['Sold', 'Byagurishijwe', figure('sold')],
      ['Physical remaining', 'Ibisigaye', figure('remaining')],
      ['Waste / expired', 'Ibyangiritse / byarengeje igihe', figure('waste')],
      ['Variance', 'Itandukaniro', figure('variance')],
    ],
  }
}

/**
 * The summary counts the whole list while the row names only the first eight: an order of 12 reads
 * “12 items” above eight names.
 */
const serviceOrder: Rule = ({ details: { orderNumber, stations, items, note } }) => {
  const where = Array.isArray(stations) ? stations.join(', ') : ''
  const named = firstOf(items, 8, (item) => `${item.productName || 'Item'} × ${formatPlainNumber(item.quantity)}`)
  return {
    summary: [orderNumber, where, Array.isArray(items) && `${items.length} items`],
    lines: [
      ['Commande', 'Commande', orderNumber],
      ['Preparation station', 'Aho bitegurirwa', where],
      ['Note', 'Icyitonderwa', note],
      ['Commande items', 'Ibiri muri Commande', named.join(', ')],
    ],
  }
}

/**
 * Retells an edit as one text of changes, used in the summary and in a row. A line whose two
 * prices are equal gets no price note, and that includes a line with neither price, as both are
 * then `undefined`.
 */
const editedOrder: Rule = ({ details, money }) => {
  const { orderNumber, removed, changed, added, reason, revision } = details
  // Writes a quantity before and after. The set drops a repeated figure: 3 to 1 reads “× 3 → 1”,
  // but 2 to 2 with a new price reads just “× 2”, followed by the prices. Removed lines end at 0
  // and added ones start from 0.
  const became = ({ productName }: Details, from: unknown, to: unknown) =>
    `${productName || 'Item'} × ${[...new Set([from, to].map(formatPlainNumber))].join(' → ')}`
  // Older entries hold no prices.
  const repriced = ({ fromPrice, toPrice }: Details) =>
    fromPrice === toPrice ? '' : ` (${money(fromPrice)} → ${money(toPrice)})`
  // First what the table no longer pays for. Nothing is cut off: a cashier could hide it behind other changes.
  const changes = [
    ...firstOf(removed, Infinity, (line) => became(line, line.quantity, 0)),
    ...firstOf(changed, Infinity, (line) => became(line, line.fromQuantity, line.toQuantity) + repriced(line)),
    ...firstOf(added, Infinity, (line) => became(line, 0, line.quantity)),
  ].join(', ')
  // Neutral, because an edited order would otherwise carry the default success tone.
  return {
    summary: [orderNumber, changes, reason],
    tone: 'neutral',
    lines: [
      ['Commande', 'Commande', orderNumber],
      ['Changes', 'Ibyahindutse', changes],
      ['Reason', 'Impamvu', reason],
      ['Revision', 'Ivugurura', revision],
    ],
  }
}

/**
 * Each action code leads to the rule that reads its entries. A rule trusts the field names stored
 * under its code, so two codes can share one only if their details look alike.
 */
export const stockRules = {
  STOCK_RECEIPT_CREATED: delivery,
  INVENTORY_ADJUSTED: adjustment,
  MENU_BATCH_PREPARED: batch,
  PREPARED_MENU_REPORT_SUBMITTED: preparedClosing,
  SERVICE_ORDER_SENT: serviceOrder,
  SERVICE_ORDER_UPDATED: editedOrder,
}
