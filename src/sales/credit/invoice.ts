/** The copy of a credit sale's invoice, under the name and in the language that the business had at the sale. */
import { getSettings } from '../../business/settings/record.ts'
import { saleReceiptHeaderV24 } from '../../business/tax/receiptHeader.ts'
import { all, type Db, get } from '../../db/sql.ts'
import type { CommercialDocument } from '../../documents/commercial.ts'
import { companyOf } from '../../documents/company.ts'
import { safeFileName } from '../../documents/export.ts'
import { banner, documentPage, footer, labelled, type Markup, markup, table } from '../../documents/page.ts'
import { idOf } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { localTimeOf } from '../../shared/format/dates.ts'
import { formatMinor } from '../../shared/format/numbers.ts'
import { FALLBACK_CURRENCY } from '../../shared/money.ts'
import { type CustomerCreditDebt, customerAccountGetV24 } from './accounts.ts'

interface CustomerInvoice extends CommercialDocument {
  readonly fileName: string
  readonly saleId: number
  readonly reference: string
  readonly customerName: string
  readonly asOf: string
  /** Tells two sales apart that have the same id, as after a restore. */
  readonly sourceKey: string
}

const texts = {
  title: ['Commercial invoice', 'Fagitire y’ubucuruzi'],
  reference: ['Invoice reference', 'Nimero ya fagitire'],
  saleDate: ['Sale date', 'Itariki y’igurisha'],
  due: ['Due', 'Igihe cyo kwishyura'],
  customer: ['Customer', 'Umukiriya'],
  voided: ['VOIDED SALE — historical document', 'IGURISHA RYATESHEJWE AGACIRO — inyandiko y’amateka'],
  description: ['Description', 'Ibisobanuro'],
  quantity: ['Quantity', 'Ingano'],
  unit: ['Unit', 'Igipimo'],
  unitPrice: ['Unit price', 'Igiciro kuri kimwe'],
  net: ['Net', 'Agaciro'],
  tax: ['Tax', 'Umusoro'],
  total: ['Total', 'Igiteranyo'],
  noLines: ['Saved line details unavailable', 'Amakuru y’imirongo y’igurisha ntaboneka'],
  invoiceTotal: ['Original invoice total', 'Igiteranyo cya fagitire'],
  paid: ['Recorded payments', 'Ubwishyu bwanditswe'],
  adjusted: ['Credit adjustments', 'Igabanywa ry’umwenda'],
  outstanding: ['Outstanding', 'Asigaye'],
  foreignTotal: ['Original currency total', 'Igiteranyo mu ifaranga ry’igurisha'],
  noNewRate: [
    'Account balances above use the saved base valuation; no new exchange rate is applied.',
    'Umwenda uri hejuru ukoresha agaciro kabitswe mu ifaranga shingiro; nta gipimo gishya cy’ivunjisha gikoreshwa.',
  ],
  noTax: [
    'Tax details unavailable in this historical sale; no tax has been reconstructed.',
    'Amakuru y’imisoro y’iri gurisha rya kera ntaboneka; nta musoro wongeye kubarwa.',
  ],
  asOf: ['As of', 'Kugeza kuri'],
  onlyACopy: [
    'Copy of an existing credit sale, not a fiscal invoice or proof of payment. Printing does not create another sale or change debt. Balances reflect records on this device.',
    'Kopi y’igurisha ku ideni ryanditswe, si fagitire y’ikigo cy’imisoro cyangwa icyemezo cy’ubwishyu. Gusohora ntibikora irindi gurisha cyangwa ngo bihindure umwenda. Amafaranga agaragara ni ayanditswe kuri iki gikoresho.',
  ],
} as const

type Translate = (key: keyof typeof texts) => string

interface Taxed {
  readonly net: number
  readonly tax: number
}

interface Line extends Taxed {
  readonly name: string
  readonly quantity: number
  readonly unit: string | null
  readonly unitPrice: number
  readonly gross: number
}

/** What the sale was worth, as frozen with it. */
interface Valuation {
  readonly base: string
  readonly basePrecision: number
  readonly currency: string
  readonly precision: number
  readonly amount: number
}

interface Sale extends Taxed {
  readonly lines: readonly Line[]
  readonly valuation: Valuation | undefined
}

function readSale(db: Db, saleId: number): Sale {
  return {
    ...(get(db, 'SELECT tax_net_total AS net, tax_amount AS tax FROM sales WHERE id = ?', saleId) as Taxed),
    lines: all<Line>(
      db,
      `SELECT product_name AS name, COALESCE(display_quantity, quantity) AS quantity,
         COALESCE(display_unit_snapshot, unit_snapshot) AS unit, unit_price AS unitPrice, tax_net_total AS net,
         tax_amount AS tax, COALESCE(NULLIF(tax_gross_total, 0), line_total) AS gross
       FROM sale_items WHERE sale_id = ? ORDER BY id`,
      saleId,
    ),
    valuation: get<Valuation>(
      db,
      `SELECT base_currency AS base, base_precision AS basePrecision, original_currency AS currency,
         original_precision AS precision, original_amount_minor AS amount
       FROM transaction_money_snapshots WHERE owner_type = 'sale' AND owner_id = ? AND component_key = 'customer_gross'`,
      String(saleId),
    ),
  }
}

/** "RWF 9000", "USD 1234.56". */
function moneyText(minor: number, code: string, precision: number): string {
  const isPrecision = Number.isInteger(precision) && precision >= 0 && precision <= 6
  if (!Number.isSafeInteger(minor) || !isPrecision || !/^[A-Z]{3}$/.test(code))
    throw new Error('Invalid saved invoice money')
  return `${code} ${formatMinor(minor, precision).replaceAll(',', '')}`
}

const addsUp = ({ net, tax }: Taxed, gross: number) => net + tax === gross

function invoiceBody(debt: CustomerCreditDebt, sale: Sale, asOf: string, t: Translate) {
  const { valuation } = sale
  const money = (minor: number) => moneyText(minor, valuation?.base ?? FALLBACK_CURRENCY, valuation?.basePrecision ?? 0)
  // Old sales kept no tax figures, and none are made up for them.
  const taxed = (parts: Taxed, gross: number) =>
    addsUp(parts, gross) ? ([money(parts.net), money(parts.tax)] as const) : (['—', '—'] as const)
  const [net, tax] = taxed(sale, debt.total)
  const amounts = (['unitPrice', 'net', 'tax', 'total'] as const).map((key) => [t(key), 'num'] as const)
  return [
    labelled('facts', [
      [[t('reference'), debt.saleNumber]],
      [
        [t('saleDate'), localTimeOf(debt.createdAt)],
        [t('due'), debt.dueDate || '—'],
      ],
    ]),
    labelled('facts', [[[t('customer'), markup`${debt.customerName}<br><small>${debt.customerPhone}</small>`]]]),
    debt.status === 'voided' && banner(markup`<b>${t('voided')}</b>`),
    table(
      [[t('description')], [t('quantity'), 'code'], [t('unit'), 'code'], ...amounts],
      sale.lines.map((line) => [
        line.name,
        line.quantity,
        line.unit || '—',
        money(line.unitPrice),
        ...taxed(line, line.gross),
        money(line.gross),
      ]),
      { empty: t('noLines') },
    ),
    labelled('totals', [
      [
        [t('net'), net],
        [t('tax'), tax],
        [t('invoiceTotal'), money(debt.total)],
      ],
    ]),
    labelled('totals', [
      [
        [t('paid'), money(debt.paid)],
        [t('adjusted'), money(debt.adjusted)],
      ],
      [[t('outstanding'), money(debt.outstanding), 'grand']],
    ]),
    valuation && valuation.currency !== valuation.base && foreignTotal(valuation, t),
    footer(!addsUp(sale, debt.total) && t('noTax'), markup`${t('asOf')}: ${localTimeOf(asOf)}<br>${t('onlyACopy')}`),
  ]
}

function foreignTotal({ amount, currency, precision }: Valuation, t: Translate): Markup {
  const total = moneyText(amount, currency, precision)
  return markup`<p>${t('foreignTotal')}: <b>${total}</b><br><small>${t('noNewRate')}</small></p>`
}

export function buildCustomerInvoiceDocumentV24(
  db: Db,
  input: Untrusted<{ accountId: string; saleId: number }>,
): CustomerInvoice {
  const saleId = idOf(input.saleId)
  if (!saleId) throw new Error('Invalid credit sale invoice')
  const { accountId, debts, asOf } = customerAccountGetV24(db, input.accountId)
  const debt = debts.find((one) => one.saleId === saleId)
  if (!debt) throw new Error('Invoice does not belong to this customer account')
  const business = { ...getSettings(db), ...saleReceiptHeaderV24(db, saleId) }
  const company = companyOf(business, 'ORVANTA Business')
  const lang = business.language === 'rw' ? 'rw' : 'en'
  const t: Translate = (key) => texts[key][lang === 'rw' ? 1 : 0]
  const title = t('title')
  const body = invoiceBody(debt, readSale(db, saleId), asOf, t)
  return {
    html: documentPage({ title, lang, company, contacts: ['address', 'phone', 'email'], heading: title, body }),
    title,
    company,
    fileName: `${safeFileName(debt.saleNumber)}-invoice.pdf`,
    saleId,
    reference: debt.saleNumber,
    customerName: debt.customerName,
    asOf,
    sourceKey: JSON.stringify([saleId, debt.saleNumber, debt.createdAt, accountId]),
  }
}
