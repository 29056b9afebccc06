/** Documents that were saved, and the work on a tender. */
import { formatPlainNumber } from '../../kit/format/numbers.ts'
import { hasValue } from '../../kit/format/words.ts'
import type { Bilingual } from '../../text/texts.ts'
import { type Details, type Rule, recordOf, textOf } from './reading.ts'

/**
 * Keyed by `unknown` so that a stored kind can be looked up as it is, without checking its type
 * first. Anything that isn't listed simply finds nothing.
 */
const documentNames: ReadonlyMap<unknown, Bilingual> = new Map([
  ['invoice', ['Invoice', 'Fagitire']],
  ['quotation', ['Quotation / Devis', 'Devis']],
  ['proforma', ['Proforma invoice', 'Proforma invoice']],
  ['delivery_note', ['Delivery note', 'Inyandiko y’itangwa']],
  ['payment_acknowledgment', ['Payment receipt', 'Resi y’ubwishyu']],
  ['customer_statement', ['Customer statement', 'Inyandiko ya konti']],
  ['tender_summary', ['Tender summary', 'Incamake y’isoko']],
])

/** `usualKind` serves an entry that doesn't name the kind of its document. */
function savedDocument(usualKind?: string): Rule {
  return ({ details, title, l }) => {
    // The kind in the entry goes before the usual one, which only fills a gap.
    const names = documentNames.get(details.documentType || usualKind)
    // A kind without a name here falls back to the title of the entry.
    const name = names ? l(...names) : title
    const file = textOf(details.fileName || details.filename)
    // The stored format wins, then the ending of the file name, then “pdf”. “invoice.xlsx” gives
    // “XLSX”; with no file name the split yields an empty text, so the result is “PDF”.
    const format = textOf(details.format || file.split('.').at(-1) || 'pdf').toUpperCase()
    const collection = details.batchId && `CP-${details.batchId}`
    // The first one present is used, from the document's own number down to the file name. A batch
    // id of 12 counts as “CP-12”.
    const reference = details.documentNumber || details.saleNumber || collection || details.tenderNumber || file
    return {
      summary: [name, reference, details.customerName, format],
      status: l('Saved', 'Yabitswe'),
      tone: 'info',
      lines: [
        ['Document', 'Inyandiko', name],
        ['Reference', 'Nimero', reference],
        ['Customer', 'Umukiriya', details.customerName],
        ['Tender', 'Isoko', details.tenderNumber],
        ['Format', 'Uburyo bw’inyandiko', format],
        ['File', 'Dosiye', file],
        ['As of', 'Kugeza kuri', details.asOf],
      ],
    }
  }
}

/** "USD 1.50". A price is shown to the digit or not at all. */
function exactPrice(minor: unknown, { currencyCode: code, currencyPrecision: precision }: Details): string {
  // Fractions, numbers stored as text and integers too large to be exact are refused, as is a code
  // that isn't three capital letters. The empty result makes the row drop out.
  if (!Number.isSafeInteger(minor) || typeof code !== 'string' || !/^[A-Z]{3}$/.test(code)) return ''
  if (typeof precision !== 'number' || !Number.isInteger(precision) || precision < 0 || precision > 6) return ''
  // Pads to one digit more than the precision so that something stands before the point: 5 at
  // precision 2 becomes “005” and then “0.05”.
  const digits = String(minor).padStart(precision + 1, '0')
  // Precision 0 needs its own branch, because `slice(0, -0)` would return an empty text.
  return `${code} ${precision === 0 ? digits : `${digits.slice(0, -precision)}.${digits.slice(-precision)}`}`
}

/**
 * Serves new and changed lines alike. A new line without `before` gets an empty record, so the
 * rows for previous values drop out. The earlier price is written with the currency and precision
 * of the entry itself.
 */
const tenderLine: Rule = ({ details }) => {
  const { description, quantity, unit } = details
  const before = recordOf(details.before)
  const price = exactPrice(details.quotedUnitPriceMinor, details)
  return {
    summary: [description, hasValue(quantity) && `${formatPlainNumber(quantity)} ${textOf(unit)}`.trim(), price],
    lines: [
      ['Requirement', 'Igikenewe', description],
      ['Previous quantity', 'Ingano mbere', before.quantity],
      ['Quantity', 'Ingano', quantity],
      ['Unit', 'Igipimo', unit],
      ['Previous unit price', 'Igiciro kuri kimwe mbere', exactPrice(before.quotedUnitPriceMinor, details)],
      ['Unit price', 'Igiciro kuri kimwe', price],
      ['Previous description', 'Ibisobanuro mbere', before.description === description ? '' : before.description],
    ],
  }
}

const tenderChecklist: Rule = ({ details, l }) => {
  // Goes by truthiness, hence the `Number` around the earlier state below: a stored “0” would
  // count as complete as text. That earlier state is asked for only if `before` exists, as a
  // missing one would read as incomplete.
  const stateOf = (complete: unknown) => (complete ? l('Complete', 'Yuzuye') : l('Incomplete', 'Ituzuye'))
  const before = recordOf(details.before)
  const state = stateOf(details.isComplete)
  return {
    summary: [details.label, state],
    lines: [
      ['Document', 'Inyandiko', details.label],
      ['Previous state', 'Uko yari imeze', details.before ? stateOf(Number(before.isComplete)) : ''],
      ['State', 'Uko imeze', state],
      ['Previous file', 'Dosiye mbere', before.uri],
      ['File', 'Dosiye', recordOf(details.after).uri],
    ],
  }
}

/**
 * `savedDocument` gets a usual kind where the action itself settles what was saved. Without one,
 * an entry that names no kind is called by its title.
 */
export const tradingRules = {
  TENDER_DOCUMENT_EXPORTED: savedDocument(),
  CUSTOMER_PO_DOCUMENT_EXPORTED: savedDocument(),
  CUSTOMER_ACCOUNT_INVOICE_EXPORTED: savedDocument('invoice'),
  CUSTOMER_ACCOUNT_STATEMENT_EXPORTED: savedDocument('customer_statement'),
  CUSTOMER_COLLECTION_RECEIPT_EXPORTED: savedDocument('payment_acknowledgment'),
  TENDER_LINE_CREATED: tenderLine,
  TENDER_LINE_UPDATED: tenderLine,
  TENDER_DOCUMENT_UPDATED: tenderChecklist,
}
