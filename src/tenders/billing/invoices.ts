/** An invoice is frozen when it is issued. A credit note or a refund is a fact of its own beside it. */
import { shareHalfUp } from '../../business/money/exact.ts'
import { sqlTime } from '../../db/clock.ts'
import { type Db, insert, unlessTaken, update, value } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { fingerprintOf, writtenBefore } from '../../gateway/fingerprint.ts'
import { asNumber, dateOrNone, isGiven, optionalText, plausibleAmount, reqText } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { isMinorAmount } from '../../shared/money.ts'
import { taxPartsV24 } from '../../shared/tax/flat.ts'
import type { TaxParts } from '../../shared/tax/policy.ts'
import type { FullTenderHead, TenderInvoiceBalance } from '../../shared/tenders/records.ts'
import { type Actor, numberOf, tenderRow, touch } from '../rows.ts'
import { type CurrencyTerms, convertMinor, currencyColumns, minor, positiveMinor, readConversion } from '../values.ts'
import { tenderInvoiceBalanceV24 } from './balances.ts'

/** In the tender's own currency, the rate and the gross amount may be left to the tender. */
interface InvoiceDraft extends CurrencyTerms {
  readonly tenderId: number
  readonly grossMinor?: number
  /** Only both together; else the tender's tax rate splits the gross amount, unless that is the whole bid. */
  readonly netMinor?: number
  readonly taxMinor?: number
  readonly dueDate?: string | null
  readonly notes?: string
  /** How many the person saw who asks for one more. */
  readonly expectedInvoices?: number
}

function readAmounts(input: Untrusted<InvoiceDraft>, tender: FullTenderHead, currency: string): TaxParts {
  const quoted = currency === tender.currencyCode ? tender.quotedGrossMinor : undefined
  const gross = minor(input.grossMinor ?? quoted, 'Invoice gross amount')
  if (!isGiven(input.netMinor) || !isGiven(input.taxMinor)) {
    // The bid was rounded line by line: split anew, its sum has another tax than the lines on the invoice.
    if (gross === quoted) return { net: tender.quotedNetMinor, tax: tender.quotedTaxMinor, gross }
    return taxPartsV24(gross, tender.taxRateBps, 'inclusive')
  }
  const net = minor(input.netMinor, 'Invoice net amount')
  const tax = minor(input.taxMinor, 'Invoice tax amount')
  if (net + tax !== gross) throw new Error('Invoice net plus tax must equal gross')
  return { net, tax, gross }
}

/** A tender is billed in any number of stages, whatever was quoted. */
export function createTenderInvoiceV24(db: Db, input: Untrusted<InvoiceDraft>, { userId }: Actor): number {
  const tender = tenderRow(db, input.tenderId)
  if (tender.status !== 'won' && tender.status !== 'closed')
    throw new Error('Invoice can be created after the tender is Won')
  const issued = value<number>(db, 'SELECT COUNT(*) FROM tender_invoices WHERE tender_id = ?', tender.id) ?? 0
  // An invoice can't be taken back, and two windows would propose the same amount.
  if (isGiven(input.expectedInvoices) && issued > asNumber(input.expectedInvoices))
    throw new Error('This tender has been billed meanwhile. Press “Try again” to see what is left to bill.')
  const conversion = readConversion(db, input, tender)
  const currency = conversion.currencyCode
  const { net, tax, gross } = readAmounts(input, tender, currency)
  const grossBase = plausibleAmount(convertMinor(gross, conversion))
  const id = insert(db, 'tender_invoices', {
    tender_id: tender.id,
    ...currencyColumns(conversion, input.rateSource || tender.rateSource, input.rateEffectiveAt),
    net_minor: net,
    tax_minor: tax,
    gross_minor: gross,
    net_base: convertMinor(net, conversion),
    tax_base: convertMinor(tax, conversion),
    gross_base: grossBase,
    due_date: dateOrNone(input.dueDate),
    notes: optionalText(input.notes, 600),
    created_by: userId,
    created_at: sqlTime(),
  })
  const invoiceNumber = numberOf('INV-T', id, 5)
  update(db, 'tender_invoices', id, { invoice_number: invoiceNumber })
  touch(db, tender.id, userId)
  const details = { tenderId: tender.id, invoiceNumber, currency, grossMinor: gross, grossBase }
  audit(db, { user: userId, action: 'TENDER_INVOICE_CREATED', type: 'tender_invoice', id, details })
  return tender.id
}

/** Readers derive the status anew; the stored one serves those who only filter. */
export function storeStatus(db: Db, invoiceId: number): void {
  update(db, 'tender_invoices', invoiceId, { status: tenderInvoiceBalanceV24(db, invoiceId).status })
}

interface CorrectionDraft {
  readonly invoiceId: number
  readonly kind: 'credit' | 'refund'
  /** A credit is in the invoice's currency, a refund in the base currency. */
  readonly amountMinor: number
  readonly reason: string
  readonly reference: string
  readonly requestId: string
}

/** Each credit is the share of all credits so far less the earlier ones: together they come to the invoice exactly. */
function credit(invoice: TenderInvoiceBalance, amount: number): TaxParts {
  if (amount > invoice.net_gross_minor) throw new Error('Credit exceeds remaining invoice amount')
  const share = (whole: number, left: number) =>
    shareHalfUp(whole, invoice.credited_minor + amount, invoice.gross_minor) - (whole - left)
  return {
    net: share(invoice.net_base, invoice.net_net_base),
    tax: share(invoice.tax_base, invoice.net_tax_base),
    gross: share(invoice.gross_base, invoice.net_gross_base),
  }
}

function refund(invoice: TenderInvoiceBalance, amount: number): TaxParts {
  if (amount > invoice.refund_due_base) throw new Error('Refund exceeds credit-generated refundable balance')
  return { net: 0, tax: 0, gross: amount }
}

export function correctTenderInvoiceV24(db: Db, input: Untrusted<CorrectionDraft>, { userId, role }: Actor): number {
  if (role !== 'owner') throw new Error('Only the Owner can credit or refund a Tender invoice')
  const invoiceId = positiveMinor(input.invoiceId, 'Invoice')
  const { kind } = input
  if (kind !== 'credit' && kind !== 'refund') throw new Error('Choose credit or refund')
  const amount = positiveMinor(input.amountMinor, 'Correction amount')
  const reason = reqText(input.reason, 'Reason', 500)
  const reference = reqText(input.reference, 'Credit note or bank refund reference', 160)
  const requestId = reqText(input.requestId, 'Request ID', 160)
  const request = { request_id: requestId }
  const content = { fingerprint: fingerprintOf({ invoiceId, kind, amount, reason, reference }) }
  const invoice = tenderInvoiceBalanceV24(db, invoiceId)
  const differs = 'Request already used with different correction values'
  if (writtenBefore(db, 'tender_invoice_corrections_v24', request, content, differs)) return invoice.tender_id
  if (invoice.status === 'cancelled') throw new Error('Cancelled invoice cannot be corrected')
  const { net, tax, gross } = kind === 'credit' ? credit(invoice, amount) : refund(invoice, amount)
  if (![net, tax, gross].every(isMinorAmount)) throw new Error('Invalid correction amount')

  unlessTaken('This reference is already recorded', () =>
    insert(db, 'tender_invoice_corrections_v24', {
      invoice_id: invoiceId,
      kind,
      amount_minor: amount,
      net_base: net,
      tax_base: tax,
      gross_base: gross,
      reason,
      reference,
      ...request,
      ...content,
      recorded_by: userId,
      created_at: sqlTime(),
    }),
  )
  storeStatus(db, invoiceId)
  touch(db, invoice.tender_id, userId)
  const action = kind === 'credit' ? 'TENDER_INVOICE_CREDIT' : 'TENDER_INVOICE_REFUND'
  const currency = kind === 'credit' ? invoice.currency_code : invoice.base_currency
  const details = { requestId, amountMinor: amount, currency, grossBase: gross, reason, reference, stockPosted: false }
  audit(db, { user: userId, action, type: 'tender_invoice', id: invoiceId, details })
  return invoice.tender_id
}
