/*
 * Shows a single credit sale with its balances and payment history, and takes a payment for that
 * sale alone. The typed values live in the form here, while the sale comes from the parent and is
 * not changed locally: after a payment the form is emptied and onPaid has the parent read the new
 * state. The same isPayable result drives both the error at the amount and the lock on the submit
 * button, so the two can't disagree.
 */
import type { CustomerSale } from '../../../../sales/credit/accounts.ts'
import type { CreditPayment } from '../../../../sales/credit/payments.ts'
import { dotted } from '../../../../shared/format/joined.ts'
import { formatDateTime } from '../../../kit/format/dates.ts'
import {
  type Column,
  Dialog,
  Field,
  goOnByEnter,
  MetricCard,
  NumberField,
  PagedTable,
  Panel,
  SelectField,
  toast,
  useAction,
  useApi,
  useFields,
  usePaymentMethod,
  useSession,
} from '../../../kit/index.ts'
import { RecordedAlready } from '../RecordedAlready.tsx'
import { isPayable } from './collection.ts'
import { useOwnTillAdvice } from './useOwnTillAdvice.ts'

interface Props {
  readonly sale: CustomerSale
  /**
   * Awaited inside the payment action, so the dialog stays busy until the parent's promise
   * settles.
   */
  readonly onPaid: () => Promise<unknown>
  readonly onClose: () => void
}

/**
 * These keys go into the request as they stand, since the values are spread into it. A field added
 * here is sent along.
 */
const emptyPayment = { amount: '', reference: '', note: '' }

export function CreditSaleDialog({ sale, onPaid, onClose }: Props) {
  const api = useApi()
  const { t, l, lang, money } = useSession()
  const { values, field, set } = useFields(emptyPayment)
  const method = usePaymentMethod()
  const [run, busy] = useAction()
  // Follows the chosen method, as the advice to an owner is dropped for methods other than cash.
  const tillAdvice = useOwnTillAdvice(method)
  const { saleId, outstanding } = sale
  // With 1200 outstanding, '1200' is accepted, while '1201', '12.5' and an empty amount are not.
  const payable = isPayable(values.amount, outstanding)

  // Relies on the disabled submit button for the amount and checks just the method itself, which
  // also lets the async callback use it as present.
  const record = () => {
    const paymentMethod = method.value
    if (!paymentMethod) return
    run(async () => {
      // The amount is sent as the typed string, unlike in the payment for a whole account, which
      // turns it into a number first.
      const paid = await api.credit.recordPayment({ saleId, ...values, paymentMethod })
      toast.success(dotted(t('creditPaymentRecorded'), money(paid.amount), paid.paymentMethodLabel))
      // Runs only after the payment has been recorded. When the request fails, this is skipped and
      // the typed values stay. Emptying comes before the reload, so the old amount doesn't stand
      // ready to be sent again while the new balance is fetched.
      set(emptyPayment)
      await onPaid()
    })
  }

  // The history shows the sale's payments in the order given. Missing references and notes become
  // a dash, whether they are empty or null.
  const columns: Column<CreditPayment>[] = [
    { title: t('date'), cell: ({ createdAt }) => formatDateTime(createdAt, lang) },
    { title: t('amount'), number: true, cell: ({ amount }) => <b>{money(amount)}</b> },
    { title: t('paymentMethod'), cell: ({ paymentMethodLabel }) => paymentMethodLabel },
    { title: t('paymentReference'), cell: ({ reference }) => reference || '—' },
    { title: t('receivedBy'), cell: ({ receivedBy }) => receivedBy },
    { title: t('note'), cell: ({ note }) => note || '—' },
  ]
  // Shown once something is typed, so the form doesn't open with an error.
  const outOfRange = l('Enter a whole amount, at most the amount due.', 'Andika amafaranga atarenze umwenda.')

  // A settled sale gets neither the submit handler nor the payment panel, and the dialog serves as
  // a record to read. The same happens while it is open: paying 1200 of 1200 removes the form once
  // the parent passes the reloaded sale.
  return (
    <Dialog
      size="wide"
      eyebrow={sale.saleNumber}
      title={`${t('customerCredit')} · ${sale.customerName}`}
      description={dotted(sale.customerPhone || t('noPhone'), `${t('soldBy')} ${sale.salesperson}`, sale.creditNote)}
      onClose={onClose}
      {...(outstanding > 0 && { onSubmit: record })}
      // It can't be taken back, and Enter is a habit at the end of a field.
      sentByButton
      submitLabel={t('recordPayment')}
      submitDisabled={!payable || !method.value}
      busy={busy}
      busyLabel={t('processing')}
    >
      <div className="credit-books">
        <div className="metrics">
          <MetricCard label={t('originalCredit')} value={money(sale.total)} />
          <MetricCard label={t('creditCollected')} value={money(sale.paid)} />
          <MetricCard label={t('creditAdjusted')} value={money(sale.creditAdjustments)} />
          <MetricCard
            label={t('outstanding')}
            value={money(outstanding)}
            {...(outstanding > 0 && { tone: 'danger' })}
          />
        </div>
        {outstanding > 0 && (
          <Panel title={t('recordPayment')}>
            <div className="fields three">
              <NumberField
                label={t('amount')}
                help={`${t('amountDue')}: ${money(outstanding)}`}
                error={values.amount && !payable ? outOfRange : undefined}
                min={1}
                max={outstanding}
                step={1}
                onKeyDown={goOnByEnter}
                {...field('amount')}
              />
              <SelectField label={t('paymentMethod')} help={tillAdvice} {...method} />
              <Field
                label={t('paymentReference')}
                placeholder={t('paymentReference')}
                help={<RecordedAlready reference={values.reference} earlier={sale.customerReferences} />}
                maxLength={160}
                onKeyDown={goOnByEnter}
                {...field('reference')}
              />
              <Field wide label={t('note')} placeholder={t('creditPaymentNote')} maxLength={250} {...field('note')} />
            </div>
          </Panel>
        )}
        <Panel flush title={t('paymentHistory')}>
          <PagedTable
            label={t('paymentHistory')}
            columns={columns}
            rows={sale.payments}
            empty={<p className="panel-body muted">{t('noCreditPayments')}</p>}
          />
        </Panel>
      </div>
    </Dialog>
  )
}
