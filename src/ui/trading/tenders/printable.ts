/*
 * Works out which papers can be printed for one tender, from the tender's state and the viewer's
 * access flags. Each group of papers is paired with the condition under which it is offered, and
 * the groups that pass are flattened into one list in the order they are written here. Papers
 * about one invoice, delivery or collection carry that record's id, while the others speak of the
 * tender as a whole.
 */
import type { TenderAccess } from '../../../shared/tenders/access.ts'
import type { TenderDetail } from '../../../shared/tenders/records.ts'
import { isWithBuyer, needsPrice, type TenderDocumentType } from '../../../shared/tenders/vocabulary.ts'
import type { Bilingual } from '../../text/texts.ts'

interface Printable {
  readonly kind: TenderDocumentType
  readonly label: Bilingual
  /** Of the invoice, delivery or collection. */
  readonly recordId?: number
}

/** An offer is printed once it is whole, and until it has been billed. */
function hasOffer({ status, lines, invoices }: TenderDetail): boolean {
  // The length test is needed because every() is true for an empty list, so a tender without lines
  // would count as priced.
  const priced = lines.length > 0 && lines.every((line) => line.quantity > 0 && !needsPrice(line))
  return priced && (status === 'draft' || isWithBuyer(status) || (status === 'won' && invoices.length === 0))
}

function paper(kind: TenderDocumentType, english: string, kinyarwanda: string, recordId?: number): Printable {
  return { kind, label: [english, kinyarwanda], recordId }
}

export function availableTenderDocuments(tender: TenderDetail, access: TenderAccess): Printable[] {
  const { invoices, deliveries, collections } = tender
  const groups: readonly (readonly [offered: boolean, Printable[]])[] = [
    [
      access.canPrice && hasOffer(tender),
      [paper('quotation', 'Quotation / Devis', 'Devis'), paper('proforma', 'Proforma invoice', 'Proforma invoice')],
    ],
    [
      access.canFinancial,
      invoices.map(({ id, invoice_number: number }) => paper('invoice', `Invoice ${number}`, `Fagitire ${number}`, id)),
    ],
    [
      access.canSource,
      deliveries.map(({ id, delivery_number: number }) =>
        paper('delivery_note', `Delivery note ${number}`, `Inyandiko y’itangwa ${number}`, id),
      ),
    ],
    [
      access.canFinancial,
      collections.map(({ id }) =>
        paper('payment_acknowledgment', `Payment receipt #${id}`, `Resi y’ubwishyu #${id}`, id),
      ),
    ],
    [
      access.canFinancial && invoices.length > 0,
      [paper('customer_statement', 'Customer statement', 'Inyandiko ya konti y’umukiriya')],
    ],
    [access.canView, [paper('tender_summary', 'Tender summary', 'Incamake y’isoko')]],
  ]
  // With canFinancial as the only flag, two invoices and one collection give four papers: both
  // invoices, the receipt and the customer statement.
  return groups.flatMap(([offered, papers]) => (offered ? papers : []))
}
