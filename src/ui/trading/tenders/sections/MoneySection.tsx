/*
 * Shows the invoices of the open tender with what was paid and what is still owed, and puts the
 * forms that change those sums beneath them. The tender, the user's rights and the base-currency
 * formatter come from the workspace, so the parts share no state of their own and pass nothing to
 * one another. Reading needs no right here, while the forms and the per-payment exports each
 * depend on a right or on being the owner.
 */
import { formatMinorExact } from '../../../../shared/format/numbers.ts'
import type { TenderInvoiceBalance } from '../../../../shared/tenders/records.ts'
import { type Column, PagedTable, Panel, TwoLines } from '../../../kit/index.ts'
import { StateBadge, useTenderText } from '../words.tsx'
import { useWorkspace } from '../workspace.ts'
import { CollectionEditor, CorrectionEditor, InvoiceEditor } from './moneyEditors.tsx'
import { ExportButton } from './parts.tsx'

export function MoneySection() {
  const { access, isOwner, guided } = useWorkspace()
  // The rights are nested by block: invoices and collections need canFinancial, corrections need
  // the owner, and the acknowledgments also stay away in the guided view. An owner without
  // canFinancial would thus see the correction form but not the other two.
  return (
    <>
      <Invoices />
      {access.canFinancial && (
        <>
          <InvoiceEditor />
          <CollectionEditor />
        </>
      )}
      {isOwner && <CorrectionEditor />}
      {isOwner && !guided && <Acknowledgments />}
    </>
  )
}

function Invoices() {
  const { l, say } = useTenderText()
  const { tender, access, baseMoney } = useWorkspace()
  // The comparison yields false for zero, which React leaves out. With the bare amount before the
  // "&&", a 0 would be printed under the invoice.
  const remark = (text: 'Credit:' | 'Refund due:', amount: number) =>
    amount > 0 && (
      <p className="muted small">
        {say(text)} <span className="whole">{baseMoney(amount)}</span>
      </p>
    )
  // Two columns hold two things each, or what is outstanding would be out of sight in a small window.
  const columns: Column<TenderInvoiceBalance>[] = [
    {
      title: `${say('Invoice')} / ${say('Status')}`,
      cell: (invoice) => (
        <>
          <p className="strong whole">{invoice.invoice_number}</p>
          <StateBadge state={invoice.status} />
          {remark('Credit:', invoice.credited_base)}
          {remark('Refund due:', invoice.refund_due_base)}
        </>
      ),
    },
    {
      title: `${say('Gross')} / ${say('Base value')}`,
      number: true,
      // The gross is in the invoice's own currency and needs that currency's precision: 12500 at
      // precision 2 stands for 125.00. The base value follows only where the currencies differ, or
      // the same sum would stand there twice.
      cell: (invoice) => (
        <TwoLines
          title={formatMinorExact(invoice.gross_minor, invoice.currency_code, invoice.currency_precision)}
          detail={invoice.currency_code !== tender.baseCurrency && baseMoney(invoice.gross_base)}
        />
      ),
    },
    { title: say('Paid'), number: true, cell: (invoice) => baseMoney(invoice.paid_base) },
    { title: say('Outstanding'), number: true, cell: (invoice) => baseMoney(invoice.outstanding_base) },
    {
      title: say('Document'),
      actions: true,
      hidden: !access.canFinancial,
      cell: ({ id }) => <ExportButton kind="invoice" recordId={id} />,
    },
  ]
  const title = l('Invoices and collection', 'Fagitire n’ubwishyu')
  // The table gets null for its empty state because the description already says that there are no
  // invoices.
  return (
    <Panel
      flush
      title={title}
      description={tender.invoices.length === 0 && l('No invoices yet.', 'Nta fagitire irakorwa.')}
      actions={<ExportButton kind="customer_statement">{say('Export customer statement')}</ExportButton>}
    >
      <PagedTable label={title} columns={columns} rows={tender.invoices} empty={null} />
    </Panel>
  )
}

function Acknowledgments() {
  const { l } = useTenderText()
  // Each collection is shown with its original amount, in the currency and precision stored with
  // it, not converted to the base currency.
  const { collections } = useWorkspace().tender
  return (
    <Panel title={l('Payment acknowledgments', 'Inyandiko zemeza ubwishyu')}>
      <div className="row wrap">
        {collections.map(({ id, original_amount_minor, currency_code, currency_precision }) => (
          <ExportButton key={id} kind="payment_acknowledgment" recordId={id}>
            {l('Recorded payment', 'Ubwishyu bwanditswe')} #{id} ·{' '}
            {formatMinorExact(original_amount_minor, currency_code, currency_precision)}
          </ExportButton>
        ))}
        {collections.length === 0 && (
          <p className="muted">{l('No collections recorded.', 'Nta bwishyu burandikwa.')}</p>
        )}
      </div>
    </Panel>
  )
}
