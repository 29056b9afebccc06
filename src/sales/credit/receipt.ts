/** What a customer gets for one collection: how much was received, and which sales it went to. */
import { baseCurrency } from '../../business/money/currencies.ts'
import { getSettings } from '../../business/settings/record.ts'
import { all, type Db, get } from '../../db/sql.ts'
import type { CommercialDocument } from '../../documents/commercial.ts'
import { companyOf } from '../../documents/company.ts'
import { documentPage, footer, labelled, table } from '../../documents/page.ts'
import { idOf } from '../../gateway/input.ts'
import { localTimeOf } from '../../shared/format/dates.ts'
import { formatMoney } from '../../shared/format/numbers.ts'
import { sumOf } from '../../shared/sumOf.ts'

/**
 * A collection as it was booked, with one line for each sale that received a part of it.
 */
interface StoredCollection {
  readonly id: number
  readonly accountId: string
  readonly customerName: string
  readonly amount: number
  readonly methodLabel: string
  readonly reference: string | null
  readonly createdAt: string
  readonly receivedBy: string
  readonly lines: readonly { readonly saleNumber: string; readonly amount: number }[]
}

/**
 * Reads the collection and its allocations, and throws rather than return a partial result: for an
 * unusable id, for an id without a row, and for lines that don't add up.
 */
export function storedCollection(db: Db, batchId: unknown): StoredCollection {
  const id = idOf(batchId)
  if (!id) throw new Error('Invalid customer collection receipt')
  const collection = get<Omit<StoredCollection, 'lines'>>(
    db,
    `SELECT c.id, c.account_key AS accountId, c.customer_name AS customerName, c.amount, c.method_label AS methodLabel,
       c.reference, c.created_at AS createdAt, u.full_name AS receivedBy
     FROM customer_account_collections_v24 c JOIN users u ON u.id = c.received_by WHERE c.id = ?`,
    id,
  )
  if (!collection) throw new Error('Collection receipt does not exist on this workstation')
  const lines = all<StoredCollection['lines'][number]>(
    db,
    `SELECT s.sale_number AS saleNumber, a.amount FROM customer_account_allocations_v24 a
     JOIN sales s ON s.id = a.sale_id WHERE a.collection_id = ? ORDER BY a.sale_id`,
    id,
  )
  // The comparison is exact. A collection of 900 split into 400 and 500 passes, while 400 and 450
  // make 850 and are refused, so no receipt can show a total that differs from its own lines.
  if (sumOf(lines, ({ amount }) => amount) !== collection.amount)
    throw new Error('Collection receipt allocations do not reconcile')
  return { ...collection, lines }
}

/**
 * Expects a collection that `storedCollection` has already checked, and adds up nothing itself:
 * the total printed is the stored amount. The currency code is the base currency at the time of
 * printing, since the collection passed in carries none. Company details come from the current
 * settings in the same way.
 */
export function collectionReceipt(db: Db, collection: StoredCollection): CommercialDocument {
  const title = 'Customer payment acknowledgement'
  const company = companyOf(getSettings(db), 'Business')
  const { code } = baseCurrency(db)
  // The order of the blocks is their order on the page. An empty reference is shown as a dash, so
  // that the label doesn't stand alone.
  const body = [
    labelled('facts', [[['Customer', collection.customerName]]]),
    labelled('facts', [
      [
        ['Received', localTimeOf(collection.createdAt)],
        ['By', collection.receivedBy],
      ],
    ]),
    labelled('facts', [
      [
        ['Method', collection.methodLabel],
        ['Reference', collection.reference || '—'],
      ],
    ]),
    table(
      [['Credit sale'], ['Allocated payment', 'amount']],
      collection.lines.map(({ saleNumber, amount }) => [saleNumber, formatMoney(amount, code)]),
      { total: ['Total received', formatMoney(collection.amount, code)] },
    ),
    footer(
      'This acknowledges one customer collection allocated across existing debts. It is not a new sale, fiscal invoice or proof that other outstanding debts are settled.',
    ),
  ]
  // The receipt number is the collection's own id with a prefix, so collection 12 reads `CP-12`
  // and can be looked up again by that number.
  const underHeading = [`Receipt: CP-${collection.id}`]
  return {
    html: documentPage({ company, contacts: ['phone', 'address'], heading: title, underHeading, body }),
    title,
    company,
  }
}
