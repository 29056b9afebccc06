/** The quotation as its customer gets it: the frozen figures under today's letterhead, always in English. */
import { getSettings } from '../business/settings/record.ts'
import { formatNames } from '../documents/commercial.ts'
import { type Company, companyOf } from '../documents/company.ts'
import { exportFile, safeFileName } from '../documents/export.ts'
import { withOfficeLogo } from '../documents/logo.ts'
import {
  banner,
  type Column,
  type Content,
  documentPage,
  footer,
  markup,
  measured,
  pairs,
  table,
} from '../documents/page.ts'
import { buildQuotationDocxV24, buildQuotationXlsxV24 } from '../documents/quotation.ts'
import { asText } from '../gateway/input.ts'
import type { Request, Untrusted } from '../gateway/operation.ts'
import { platform } from '../platform/platform.ts'
import { localTimeOf } from '../shared/format/dates.ts'
import { formatMinor, formatTaxRate } from '../shared/format/numbers.ts'
import { minorToDecimalStringV24 } from '../shared/money.ts'
import { lineKindNames, shownUnitPrice } from '../shared/quotations.ts'
import type { QuotationLine, QuotationMoneySnapshot } from './content.ts'
import { changedWhileExporting } from './originals.ts'
import { getQuotationV24, type Quotation } from './store.ts'

/**
 * In the customer's currency. The base currency appears just once, in the small print under the
 * totals.
 */
const amount = (money: QuotationMoneySnapshot) =>
  `${money.original_currency} ${formatMinor(money.original_amount_minor, money.original_precision)}`

/**
 * Puts a break before every line but the first: "a\nb" becomes "a", a break, "b". Windows line
 * ends count as one break.
 */
const withBreaks = (text: string) => text.split(/\r?\n/).map((line, at) => [at > 0 && markup`<br>`, line])

/** "VAT · STANDARD RATED · exclusive · VAT 18.00% (NET)" */
function policyDetail({ policy, tax }: NonNullable<QuotationLine['tax_policy_snapshot']>): string {
  // Parts that are empty are filtered out below, so a policy without components ends without a
  // loose separator.
  const components = tax.components.map(({ name, rateBps, base }) => `${name} ${formatTaxRate(rateBps)} (${base})`)
  const { name, treatment, priceMode } = policy
  return [name || treatment, treatment?.replaceAll('_', ' '), priceMode, components.join(' + ')]
    .filter(Boolean)
    .join(' · ')
}

/**
 * The order must match the cells that lineRow returns, seven in each.
 */
const columns: readonly Column[] = [
  ['#', 'code'],
  ['Item and tax treatment'],
  ['Qty', 'code'],
  ['Unit price', 'amount'],
  ['Net', 'amount'],
  ['Tax', 'amount'],
  ['Gross', 'amount'],
]

/**
 * The position counts from zero, so the printed number is one higher.
 */
function lineRow(line: QuotationLine, at: number): Content[] {
  const policy = line.tax_policy_snapshot
  // Specification and policy may be null. Such an entry passes through the map below as it is and
  // gets no element of its own.
  const details = [line.specification, lineKindNames[line.kind], policy && policyDetail(policy)]
  return [
    at + 1,
    [markup`<b>${line.product_name}</b>`, details.map((text) => text && markup`<small>${withBreaks(text)}</small>`)],
    measured(line.quantity, line.unit),
    ...[
      shownUnitPrice(line.unit_price_money_snapshot, line),
      line.net_money_snapshot,
      line.tax_money_snapshot,
      line.gross_money_snapshot,
    ].map(amount),
  ]
}

/**
 * Builds the page for the PDF only; the Office files have their own writers. Parts of the body
 * that do not apply turn into false, null or an empty string instead of markup.
 */
function quotationPage({ payload, status, createdAt }: Quotation, company: Company, title: string): string {
  const { quote_number: number, gross_money_snapshot: gross } = payload
  const isDraft = status === 'draft'
  // Empty when neither phone nor email is known, which also drops the small line under the
  // customer's name.
  const contact = [payload.customer_phone, payload.customer_email].filter(Boolean).join(' ')
  // Needs the precision of the base currency, which can differ from that of the customer's: 1500
  // minor units are 15.00 at precision 2 but 1500 at precision 0.
  const base = minorToDecimalStringV24(gross.base_amount_minor, gross.base_precision)
  return documentPage({
    title,
    company,
    heading: isDraft ? 'DRAFT QUOTATION' : 'QUOTATION',
    underHeading: [
      markup`<b>${number}</b>`,
      status.toUpperCase(),
      `Prepared: ${localTimeOf(createdAt).slice(0, 10) || '—'}`,
    ],
    body: [
      isDraft && banner(markup`<b>Draft only — not yet presented to the customer.</b>`),
      pairs('grid', [
        ['Quote', number],
        ['Status', status],
        ['Customer', [payload.customer_name || 'Not linked', contact && markup`<small>${contact}</small>`]],
        ['Valid until', payload.valid_until || '—'],
      ]),
      table(columns, payload.lines.map(lineRow)),
      pairs('totals', [
        ['Net', amount(payload.net_money_snapshot)],
        [payload.tax_name || 'Tax', amount(payload.tax_money_snapshot)],
        ['Total', amount(gross), 'grand'],
      ]),
      markup`<small>Base equivalent: ${gross.base_currency} ${base} · Historical FX source: ${gross.rate_source} · ${localTimeOf(gross.rate_effective_at)}</small>`,
      payload.lines.some((line) => line.tax_policy_snapshot) &&
        markup`<small>Product-level tax treatments and component rates are frozen with this quotation. Not an EBM/EIS fiscal invoice.</small>`,
      payload.notes && markup`<h3>Notes</h3><p>${withBreaks(payload.notes)}</p>`,
      footer(
        `Official commercial quotation issued by ${company.name}. Generated with Orvanta; not a fiscal invoice or proof of payment.`,
      ),
    ],
  })
}

/**
 * The keys give the type of the accepted formats as well as the writer for each. A new one also
 * needs its name in formatNames and a place in the check of exportDocument, which lists the
 * formats by hand.
 */
const officeWriters = { docx: buildQuotationDocxV24, xlsx: buildQuotationXlsxV24 }
export type QuotationFormat = 'pdf' | keyof typeof officeWriters

/**
 * The common path of both exports. The quotation is read once, so file name, title, figures and
 * audit entry all come from the same state of it.
 */
async function exportQuotation(request: Request, quotationId: unknown, format: QuotationFormat) {
  const quote = getQuotationV24(request.db, quotationId)
  const company = companyOf(getSettings(request.db), 'Business')
  const title = `Quotation ${quote.quoteNumber}`
  const isPdf = format === 'pdf'
  const saved = await exportFile(request, {
    fileName: `${safeFileName(quote.quoteNumber) || 'Quotation'}.${format}`,
    filter: { name: formatNames[format], extension: format, append: !isPdf },
    changed: changedWhileExporting,
    // Handed over as a function, so exportFile decides when the content is made. The office logo
    // is fetched only for the Office formats.
    build: async () =>
      isPdf
        ? platform().printToPdf(quotationPage(quote, company, title))
        : officeWriters[format]({ quote, company: await withOfficeLogo(company) }),
    // Logs the name that comes back from the export, which need not be the one proposed above.
    // Only the Office formats are named in the details.
    audit: ({ name: fileName }) => ({
      action: 'QUOTATION_EXPORTED',
      type: 'quotation',
      id: quote.entityId,
      details: isPdf ? { fileName } : { format, fileName },
    }),
  })
  // A cancelled export goes back as it came, without a title.
  return saved.canceled ? saved : { ...saved, title }
}

export function exportPdf(request: Request, input: Untrusted<{ quotationId: number }>) {
  return exportQuotation(request, input.quotationId, 'pdf')
}

export function exportDocument(
  request: Request,
  input: Untrusted<{ quotationId: number; format: keyof typeof officeWriters }>,
) {
  // The declared type proves nothing about what arrives, so the value is turned into text and
  // checked. "DOCX" is accepted as "docx".
  const format = asText(input.format).toLowerCase()
  // Refuses "pdf" too, which has its own entry point. Past this check the lookup in officeWriters
  // always finds a writer.
  if (format !== 'docx' && format !== 'xlsx') throw new Error('Unsupported quotation document format')
  return exportQuotation(request, input.quotationId, format)
}
