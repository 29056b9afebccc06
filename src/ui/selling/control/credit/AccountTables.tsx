/*
 * Lists the sales and the payments of a customer's account as two paged tables with a print button
 * in their rows. Both are plain views of the account they are given: they keep no state, and
 * printing goes back through onSave to the dialog, which also says through busy when the buttons
 * are locked. The sales are put in a new order here, while the payments keep the order in which
 * they arrive.
 */
import type { CustomerCreditDebt, CustomerCreditPaymentLine } from '../../../../sales/credit/accounts.ts'
import { dotted } from '../../../../shared/format/joined.ts'
import { formatDateTime, formatDay } from '../../../kit/format/dates.ts'
import { Badge, Button, type Column, PagedTable, Panel, TwoLines, useSession } from '../../../kit/index.ts'

interface Saving {
  readonly busy: boolean
  /**
   * The id differs by table: a sale's id from AccountSales, a collection's id, not the payment
   * line's, from AccountPayments.
   */
  readonly onSave: (id: number) => void
}

export function AccountSales({ debts, busy, onSave }: Saving & { readonly debts: readonly CustomerCreditDebt[] }) {
  const { t, l, money } = useSession()
  const print = l('Print invoice', 'Sohora fagitire')
  // The paid column adds adjustments to the money received, so a sale with 3000 paid and 500
  // adjusted shows 3500.
  const columns: Column<CustomerCreditDebt>[] = [
    {
      title: l('Sale', 'Igurisha'),
      cell: ({ saleNumber, salesperson, creditNote }) => (
        <TwoLines title={saleNumber} detail={dotted(`${t('soldBy')} ${salesperson}`, creditNote)} />
      ),
    },
    {
      title: l('Due', 'Igihe ntarengwa'),
      // Without it a voided sale would show a total that is neither paid nor owed.
      cell: ({ status, dueDate }) =>
        status === 'voided' ? <Badge>{t('voided')}</Badge> : dueDate ? formatDay(dueDate) : '—',
    },
    { title: t('total'), number: true, cell: ({ total }) => money(total) },
    { title: t('paid'), number: true, cell: ({ paid, adjusted }) => money(paid + adjusted) },
    { title: t('outstanding'), number: true, cell: ({ outstanding }) => <b>{money(outstanding)}</b> },
    {
      title: l('Document', 'Inyandiko'),
      actions: true,
      // The visible text is the same in each row, so the label adds the sale number to tell the
      // buttons apart for a screen reader.
      cell: ({ saleId, saleNumber }) => (
        <Button look="text" aria-label={`${print} ${saleNumber}`} disabled={busy} onClick={() => onSave(saleId)}>
          {print}
        </Button>
      ),
    },
  ]
  // The sort below works on a copy, as the prop is read-only, and it is stable: within the owed
  // and the settled sales the given order remains. Outstanding amounts of 0, 300, 0, 50 come out
  // as 300, 50, 0, 0.
  const title = l('Credit sales and balances', 'Amagurisha ku ideni n’asigaye')
  // Else an old customer's first pages hold only what was paid long ago.
  const owedFirst = debts.toSorted((one, other) => Number(other.outstanding > 0) - Number(one.outstanding > 0))
  return (
    <Panel flush title={title}>
      <PagedTable label={title} columns={columns} rows={owedFirst} empty={null} />
    </Panel>
  )
}

type PaymentsProps = Saving & { readonly payments: readonly CustomerCreditPaymentLine[] }

export function AccountPayments({ payments, busy, onSave }: PaymentsProps) {
  const { t, l, lang, money } = useSession()
  const columns: Column<CustomerCreditPaymentLine>[] = [
    { title: t('date'), cell: ({ createdAt }) => formatDateTime(createdAt, lang) },
    { title: l('Sale', 'Igurisha'), cell: ({ saleNumber }) => <span className="credit-code">{saleNumber}</span> },
    { title: t('amount'), number: true, cell: ({ amount }) => <b>{money(amount)}</b> },
    { title: l('Collected by', 'Uwakiriye'), cell: ({ receivedBy }) => receivedBy },
    {
      title: l('Reference', 'Nimero'),
      // The note is compared with the exact stored text, so a change of that wording where the
      // sale is recorded must be made here too. On a match the result is false, which React
      // renders as nothing.
      cell: ({ reference, note }) => (
        <>
          <span className="credit-reference">{reference || '—'}</span>
          {/* What the sale itself writes there is English, and no person’s note. */}
          <div className="note">{note !== 'Initial payment at sale' && note}</div>
        </>
      ),
    },
    {
      title: l('Document', 'Inyandiko'),
      actions: true,
      // One receipt serves all the sales that a collection paid.
      cell: ({ id, collectionId }) =>
        collectionId &&
        payments.find((payment) => payment.collectionId === collectionId)?.id === id && (
          <Button look="text" className="credit-receipt" disabled={busy} onClick={() => onSave(collectionId)}>
            {`${l('Print payment receipt', 'Sohora resi y’ubwishyu')} CP-${collectionId}`}
          </Button>
        ),
    },
  ]
  const title = l('Collection history', 'Amateka y’ubwishyu')
  const none = l('No payments yet', 'Nta bwishyu bwanditswe')
  return (
    <Panel flush title={title}>
      <PagedTable label={title} columns={columns} rows={payments} empty={<p className="panel-body muted">{none}</p>} />
    </Panel>
  )
}
