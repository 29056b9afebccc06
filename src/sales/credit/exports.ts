/** Saving the papers of an account. None of them changes a debt: each leaves a file and an entry in the log. */
import { getSettings } from '../../business/settings/record.ts'
import { commercialFile, formatNames } from '../../documents/commercial.ts'
import { companyOf } from '../../documents/company.ts'
import { type ExportEntry, exportFile, type FileExport, type WrittenFile } from '../../documents/export.ts'
import { asText, isAmong, isRecord } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { type DocumentFormat, documentFormats } from '../../shared/format/documentFormat.ts'
import { customerAccountGetV24 } from './accounts.ts'
import { buildCustomerInvoiceDocumentV24 } from './invoice.ts'
import { collectionReceipt, storedCollection } from './receipt.ts'
import { statementFile } from './statement.ts'

interface Paper {
  /** Without an extension. */
  readonly name: string
  readonly format: DocumentFormat
  readonly filterName: string
  readonly build: FileExport['build']
  readonly action: ExportEntry['action']
  readonly accountId: string
  details(file: WrittenFile): object
}

async function save(request: Request, paper: Paper) {
  const { format, action } = paper
  const result = await exportFile(request, {
    fileName: `${paper.name}.${format}`,
    filter: { name: paper.filterName, extension: format, append: true },
    changed: 'Business changed while exporting. Reopen the customer account.',
    build: paper.build,
    audit: (file) => ({
      action,
      type: 'customer_account',
      id: paper.accountId,
      details: { ...paper.details(file), format, actorRole: request.session.role },
    }),
  })
  return result.canceled ? result : { ...result, format }
}

function readFormat(value: unknown, refusal: string): DocumentFormat {
  if (!isAmong(documentFormats, value)) throw new Error(refusal)
  return value
}

export function exportInvoice(
  request: Request,
  input: Untrusted<{ accountId: string; saleId: number; format?: DocumentFormat }>,
) {
  const format = readFormat(input.format || 'pdf', 'Unsupported customer invoice format')
  let invoice = buildCustomerInvoiceDocumentV24(request.db, input)
  return save(request, {
    name: invoice.fileName.replace(/\.pdf$/, ''),
    format,
    filterName: `${format.toUpperCase()} invoice`,
    build() {
      // A payment may have come in while the dialog was open.
      const { sourceKey } = invoice
      invoice = buildCustomerInvoiceDocumentV24(request.db, input)
      if (invoice.sourceKey !== sourceKey)
        throw new Error('Invoice changed while exporting. Reopen the customer account.')
      return commercialFile(invoice, format)
    },
    action: 'CUSTOMER_ACCOUNT_INVOICE_EXPORTED',
    accountId: asText(input.accountId),
    details: (file) => ({
      saleId: invoice.saleId,
      saleNumber: invoice.reference,
      customerName: invoice.customerName,
      documentType: 'invoice',
      fileName: file.name,
      documentHash: file.sha256,
      asOf: invoice.asOf,
    }),
  })
}

export function exportCollectionReceipt(
  request: Request,
  input: Untrusted<{ batchId: number; format?: DocumentFormat }>,
) {
  const format = readFormat(input.format || 'pdf', 'Unsupported customer receipt format')
  const collection = storedCollection(request.db, input.batchId)
  const receipt = collectionReceipt(request.db, collection)
  return save(request, {
    name: `Orvanta-Collection-CP-${collection.id}`,
    format,
    filterName: `${format.toUpperCase()} payment acknowledgement`,
    build: () => commercialFile(receipt, format),
    action: 'CUSTOMER_COLLECTION_RECEIPT_EXPORTED',
    accountId: collection.accountId,
    details: (file) => ({
      batchId: collection.id,
      customerName: collection.customerName,
      payment: collection.amount,
      allocations: collection.lines.length,
      documentType: 'payment_acknowledgment',
      fileName: file.name,
      documentHash: file.sha256,
    }),
  })
}

/** The account's key alone asks for CSV. */
export type StatementInput = string | { readonly accountId: string; readonly format?: DocumentFormat }

export function exportStatement(request: Request, asked: unknown) {
  const { db } = request
  const input: Untrusted = isRecord(asked) ? asked : { accountId: asked }
  const format = readFormat(input.format || 'csv', 'Choose CSV, PDF, Excel or Word')
  let account = customerAccountGetV24(db, input.accountId)
  return save(request, {
    name: `Orvanta-Customer-Statement-${account.accountId.slice(0, 12)}`,
    format,
    filterName: formatNames[format],
    build() {
      account = customerAccountGetV24(db, account.accountId)
      return statementFile(account, companyOf(getSettings(db), 'ORVANTA Business'), format)
    },
    action: 'CUSTOMER_ACCOUNT_STATEMENT_EXPORTED',
    accountId: account.accountId,
    details: (file) => ({
      filename: file.name,
      sales: account.debts.length,
      collections: account.payments.length,
      asOf: account.asOf,
      scope: account.source,
      customerName: account.customerName,
    }),
  })
}
