/*
 * Shows the money side of a customer order: invoice balances with document downloads, forms for
 * new invoices and payments, the owner's corrections, and the payments recorded so far. Nothing is
 * fetched here: `billing` and `loading` come from the parent, and the same `refresh` goes to the
 * balance panel and the forms. Until `billing` arrives only the balance panel is drawn, so the
 * parts below it can rely on having its data. The list of payments is derived from the invoices
 * and has no source of its own.
 */
import { useState } from 'react'
import type { DocumentFormat } from '../../../../shared/format/documentFormat.ts'
import { dotted } from '../../../../shared/format/joined.ts'
import { formatDay } from '../../../kit/format/dates.ts'
import {
  Button,
  type Column,
  DocumentFormatSelect,
  Notice,
  PagedTable,
  PageErrorProvider,
  Panel,
  saveExport,
  useAction,
  useApi,
  usePageError,
  useSession,
} from '../../../kit/index.ts'
import { Entries } from '../parts.tsx'
import type { OrderBilling, OrderInvoice } from '../records.ts'
import { invoiceMoney, OrderBadge, stateLabel, useOrderText } from '../words.tsx'
import { InvoiceForm, PaymentForm } from './billingForms.tsx'
import { CustomerOrderCorrectionsPanel } from './CorrectionsPanel.tsx'
import type { Progress } from './progress.ts'

/**
 * `billing` is undefined until the parent has it, and `loading` may be true while older billing is
 * still on screen.
 */
interface Props extends Progress {
  readonly billing: OrderBilling | undefined
  readonly loading: boolean
}

/**
 * `billing` is spread after `props`, so its fields win where names meet. Only `Invoices` stands
 * inside the `PageErrorProvider`, and its `usePageError` call is made there; the forms are outside
 * it. Corrections are drawn for the owner role alone.
 */
export function CustomerOrderBillingPanel(props: Props) {
  const { user } = useSession()
  const { billing } = props
  return (
    <>
      <PageErrorProvider>
        <Invoices {...props} />
      </PageErrorProvider>
      {billing && (
        <>
          <InvoiceForm {...props} {...billing} />
          <PaymentForm {...props} {...billing} />
          {user.role === 'owner' && <CustomerOrderCorrectionsPanel {...props} {...billing} />}
          <Payments invoices={billing.invoices} />
        </>
      )}
    </>
  )
}

function Invoices({ order: { id: orderId }, billing, loading, refresh }: Props) {
  const api = useApi()
  const { l } = useOrderText()
  const { error } = usePageError()
  // One `busy` flag covers the statement and the invoice downloads, so the format choice and the
  // download buttons are disabled together while one export runs.
  const [run, busy] = useAction()
  const [format, setFormat] = useState<DocumentFormat>('pdf')
  /** Without an invoice, the statement. */
  const download = (invoiceId?: number) => {
    // With id 12 this gives type 'invoice' and `invoiceId` 12; without an id it gives
    // 'customer_statement' and an undefined `invoiceId`. `as const` keeps the type as those two
    // literals instead of a plain string.
    const paper = { orderId, documentType: invoiceId ? 'invoice' : 'customer_statement', invoiceId } as const
    const { exportPdf, exportDocument } = api.customerOrders
    const saved = l('Document saved.', 'Inyandiko yabitswe.')
    // PDF has an API call of its own that takes no format; the other formats share one call and
    // must name theirs. The choice is made when the button is pressed, from the format then
    // selected.
    return run(() => saveExport(format === 'pdf' ? exportPdf(paper) : exportDocument({ ...paper, format }), saved))
  }
  // The loading notice needs both a running load and no billing. During a refresh with billing
  // still present the table stays, and only the button shows that work is going on.
  return (
    <Panel
      flush
      title={l('PO invoices & payments', 'Fagitire n’ubwishyu bya komande')}
      description={l(
        'Local commercial invoices for accepted deliveries. Stock is not deducted again. Fiscal invoice issuance is separate. Connected publication requires Owner branch activation.',
        'Fagitire z’ubucuruzi ku byatanzwe bikemerwa, zibitswe hano. Stock ntigabanywa ubwa kabiri. Fagitire yemewe n’ikigo cy’imisoro itangwa ukwabyo. Kohereza ku bindi bikoresho bisaba ko nyir’ubucuruzi abyemeza ku ishami.',
      )}
      actions={
        <Button busy={loading} onClick={refresh}>
          {l('Refresh balances', 'Vugurura amafaranga')}
        </Button>
      }
    >
      {!billing && loading && <Notice type="info" message={l('Loading invoice balances…', 'Fagitire zirafungurwa…')} />}
      <Notice message={error} />
      {billing && (
        <>
          <div className="form-part row wrap">
            <DocumentFormatSelect value={format} onChange={setFormat} disabled={busy} />
            <Button look="text" icon="download" disabled={busy} onClick={() => download()}>
              {l('Download statement ', 'Bika incamake muri ') + format.toUpperCase()}
            </Button>
          </div>
          <InvoiceBalanceTable invoices={billing.invoices} {...{ format, busy }} onExport={download} />
        </>
      )}
    </Panel>
  )
}

/**
 * `format` only words the button here; the download itself uses the parent's format. `onExport`
 * demands an id, so a row cannot ask for the statement by leaving it out.
 */
interface TableProps {
  readonly invoices: readonly OrderInvoice[]
  readonly format: DocumentFormat
  readonly busy: boolean
  readonly onExport: (invoiceId: number) => void
}

function InvoiceBalanceTable({ invoices, format, busy, onExport }: TableProps) {
  const { l, lang, say } = useOrderText()
  // A zero or negative amount yields false, which React renders as nothing, so a plain invoice
  // carries no empty remark lines.
  const remark = (invoice: OrderInvoice, state: string, amount: number) =>
    amount > 0 && (
      <p className="order-remark muted small">
        {stateLabel(state, lang)}: <span className="whole">{invoiceMoney(invoice, amount)}</span>
      </p>
    )
  const title = l('Commercial invoice', 'Fagitire y’ubucuruzi')
  // Built again on each render, so the cells see the current language, format and busy flag.
  const columns: Column<OrderInvoice>[] = [
    {
      title,
      cell: ({ id, invoiceNumber }) => (
        <div className="order-invoice">
          <span className="order-number">{invoiceNumber}</span>
          <Button look="text" icon="download" disabled={busy} onClick={() => onExport(id)}>
            {l('Download ', 'Bika ') + format.toUpperCase()}
          </Button>
        </div>
      ),
    },
    { title: l('Due', 'Igihe cyo kwishyura'), cell: ({ dueDate }) => (dueDate ? formatDay(dueDate) : '—') },
    {
      title: l('Invoiced', 'Yanditswe'),
      number: true,
      // The main figure is the net billed amount, with up to two remarks below it. An invoice with
      // 500 credited and 0 refund due gets the credited remark only.
      cell: (invoice) => (
        <>
          {invoiceMoney(invoice, invoice.netBilledMinor)}
          {remark(invoice, 'credited', invoice.creditedMinor)}
          {remark(invoice, 'refund_due', invoice.refundDueMinor)}
        </>
      ),
    },
    { title: l('Paid', 'Yishyuwe'), number: true, cell: (invoice) => invoiceMoney(invoice, invoice.paidMinor) },
    { title: say('outstanding'), number: true, cell: (invoice) => invoiceMoney(invoice, invoice.outstandingMinor) },
    { title: say('status'), cell: ({ status }) => <OrderBadge state={status} /> },
  ]
  return <PagedTable label={title} columns={columns} rows={invoices} empty={null} />
}

function Payments({ invoices }: { readonly invoices: readonly OrderInvoice[] }) {
  const { l } = useOrderText()
  // Flattens the payments while keeping each one's invoice at hand for its number and money
  // format. Invoices with two and one payments give three entries, in invoice order and not sorted
  // by payment date.
  const entries = invoices.flatMap((invoice) =>
    invoice.payments.map(({ reference, paymentDate, amountMinor }) => ({
      title: reference,
      detail: dotted(invoice.invoiceNumber, formatDay(paymentDate)),
      figure: invoiceMoney(invoice, amountMinor),
    })),
  )
  // Without payments there is no panel at all, not one with a title and nothing in it. The return
  // comes after the hook call, so the hooks run the same on every render.
  if (entries.length === 0) return null
  const title = l('Recorded payments', 'Ubwishyu bwanditswe')
  return (
    <Panel flush title={title}>
      <Entries label={title} entries={entries} />
    </Panel>
  )
}
