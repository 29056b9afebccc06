/*
 * Shows what is owed to a supplier for one receipt and records payments against it, in the base
 * currency or another that the payable allows. The currency decides the rest of the form: the
 * limit, whether a rate is needed, and whether the cash may come from a till. After a payment the
 * debt is read again, the form is filled anew from it with an empty amount, and the result goes to
 * the parent.
 */
import { dotted } from '../../../../shared/format/joined.ts'
import { toNumber } from '../../../../shared/format/numbers.ts'
import { formatDay } from '../../../kit/format/dates.ts'
import { smallestAmount } from '../../../kit/format/numbers.ts'
import {
  Dialog,
  Field,
  MetricCard,
  NumberField,
  SelectField,
  toast,
  useAction,
  useApi,
  useFields,
  usePaymentMethod,
  useSession,
} from '../../../kit/index.ts'
import { noTill, tillRequest } from '../../purchases/delivery.ts'
import { foreignTotal, formatBooked } from '../../purchases/invoice.tsx'
import { currencyOptions, RateFields, TillFields, useTillAdvice } from '../../purchases/paymentFields.tsx'
import type { PurchaseChoices } from '../../purchases/usePurchaseChoices.ts'
import { RecordedAlready } from '../RecordedAlready.tsx'
import { PaymentHistory } from './PaymentHistory.tsx'
import { currenciesFor, outstandingInCurrency, type Payable, paymentFormFor, restIn } from './payment.ts'

interface Props {
  readonly payable: Payable
  readonly choices: PurchaseChoices
  readonly onClose: () => void
  /** Gets the debt as it stands after a payment; nothing when that could not be read. */
  readonly onPaid: (payable: Payable | undefined) => Promise<void>
}

export function PayableDialog({ payable, choices, onClose, onPaid }: Props) {
  const api = useApi()
  const { t, l, money } = useSession()
  const [run, busy] = useAction()
  const method = usePaymentMethod()
  const tillAdvice = useTillAdvice()
  // Starts from values made for this payable. The function form lets them be made for the first
  // render instead of on each one; later changes go through set.
  const { values, field, set } = useFields(() => paymentFormFor(payable, choices))
  const { base } = choices
  const { receiptId, outstanding } = payable
  const currencies = currenciesFor(payable, choices)
  // A code that is not among the currencies falls back to the base currency, so there is a
  // currency to work with in any case.
  const currencyOf = (wanted: string) => currencies.find(({ code }) => code === wanted) ?? base
  const currency = currencyOf(values.currency)
  // Compares the objects, not their codes, so the entry for the base currency in the list has to
  // be the very object in choices.
  const isForeign = currency !== base
  // A till can be offered only for cash in the base currency, and only to someone who may pay from
  // it. The same flag shows the till fields, makes a shift necessary and goes into the request.
  const offersTill = choices.mayPayFromTill && !isForeign && method.value === 'cash'
  // The debt in the currency of the payment, so it can be compared with the typed amount directly.
  const limit = toNumber(outstandingInCurrency(payable, currency, base))
  const amount = toNumber(values.amount)
  // The amount must be above 0 and at most the limit; with a limit of 250, 250 passes and 250.01
  // does not. A foreign payment also needs a rate above 0, and one from a till needs a chosen
  // shift. The last condition looks at offersTill first, so a till choice that is no longer
  // offered can't block the button.
  const isReady =
    amount > 0 &&
    amount <= limit &&
    !(isForeign && toNumber(values.exchangeRate) <= 0) &&
    !(offersTill && values.fromTill && !values.shiftId)

  // Checks the method alone, since the submit button is disabled until isReady holds.
  const pay = () => {
    const paymentMethod = method.value
    if (!paymentMethod) return
    run(async () => {
      // Amount and rate are sent as typed strings. A payment in the base currency gets the rate
      // '1' whatever the rate field held before. If this call fails, nothing below runs and the
      // form stays as it was.
      const paid = await api.payables.recordPayment({
        receiptId,
        amount: values.amount,
        paymentCurrency: currency.code,
        paymentExchangeRate: isForeign ? values.exchangeRate : '1',
        rateSource: values.rateSource,
        paymentMethod,
        reference: values.reference,
        note: values.note,
        ...tillRequest(values, offersTill),
      })
      toast.success(`${t('supplierPaymentRecorded')} · ${formatBooked(paid.originalAmount, paid.paymentCurrency)}`)
      // What a supplier lets off is entered so. The next payment is mostly money again, which a till may have to give.
      if (paymentMethod === 'other') method.onChange('cash')
      // A form that is filled, be it with the rest, would invite paying twice. Without the new balance it closes.
      const after = await api.payables.get(receiptId).catch(() => undefined)
      // The payment is already recorded here, so a failure to read the debt is caught above and
      // becomes undefined instead of an error that looks like a failed payment. When the read
      // succeeds, the form is built from the new debt, but the amount it suggests is blanked.
      if (after) set({ ...paymentFormFor(after, choices), amount: '' })
      // Comes last and is awaited, so the dialog stays busy until the parent has dealt with the
      // new debt or with its absence.
      await onPaid(after)
    })
  }

  // Has a value when the invoice was in a foreign currency. It then leads the first card with the
  // base total as its caption; otherwise the base total stands there alone.
  const invoiced = foreignTotal(payable)
  const total = money(payable.totalPurchaseValue)
  const invoiceCode = payable.originalCurrency
  const help = invoiced
    ? l(
        `Invoice currency is ${invoiceCode}. Orvanta freezes each payment's own FX snapshot while keeping the payable ledger in ${base.code}.`,
        `Umwenda wanditswe muri ${invoiceCode}; Orvanta ibika ivunjisha rya buri kwishyura kandi igakomeza gukurikirana umwenda mu ${base.code}.`,
      )
    : t('balanceReferenceHelp')
  // A settled debt gets neither the submit handler nor the form, which leaves the figures and the
  // payment history.
  return (
    <Dialog
      eyebrow={payable.receiptNumber ?? ''}
      title={payable.supplier}
      description={dotted(
        payable.supplierReference ?? t('noReference'),
        `${t('recordedBy')} ${payable.receivedBy}`,
        payable.creditNote,
      )}
      size="wide"
      onClose={onClose}
      {...(outstanding > 0 && { onSubmit: pay })}
      // It can't be taken back, and Enter is a habit at the end of a field.
      sentByButton
      submitLabel={t('recordPayment')}
      submitDisabled={!isReady || !method.value}
      busy={busy}
      busyLabel={t('processing')}
    >
      <div className="metrics">
        <MetricCard label={t('originalPayable')} value={invoiced ?? total} caption={invoiced && total} />
        <MetricCard label={t('supplierPaid')} value={money(payable.paid)} />
        <MetricCard label={t('outstanding')} value={money(outstanding)} />
        <MetricCard
          label={t('dueDate')}
          value={payable.dueDate ? formatDay(payable.dueDate) : '—'}
          tone={payable.overdue ? 'danger' : undefined}
        />
      </div>
      {outstanding > 0 && (
        <section className="stack">
          <div>
            <h3>{t('recordSupplierPayment')}</h3>
            <p className="muted small">{help}</p>
          </div>
          <div className="fields three">
            <NumberField
              label={`${t('amount')} (${currency.code})`}
              error={amount > limit ? l(`At most ${limit}.`, `Ntibirenze ${limit}.`) : undefined}
              min={smallestAmount(currency.decimalPrecision)}
              step={smallestAmount(currency.decimalPrecision)}
              data-focus
              {...field('amount')}
            />
            <SelectField
              label={l('Payment currency', 'Ifaranga ryo kwishyura')}
              help={
                invoiced &&
                !isForeign &&
                l(
                  `Counts at the invoice’s rate. If you pay at another one, choose ${invoiceCode} and enter it.`,
                  `Abarirwa ku ivunjisha rya fagitire. Niba wishyura ku rindi, hitamo ${invoiceCode} maze uryandike.`,
                )
              }
              options={currencyOptions(currencies)}
              value={currency.code}
              onChange={(code) => {
                // The rest of the debt is worked out in the new currency, and its amount is used
                // only if the old one was the full limit. With a limit of 1000, a typed 1000
                // becomes the whole rest in the new currency, while a typed 400 is blanked. The
                // spread of noTill comes last, so a till chosen under the former currency is not
                // carried over.
                const rest = restIn(payable, currencyOf(code), base)
                // A part that was typed must not become the whole debt.
                set({ ...rest, ...(amount !== limit && { amount: '' }), ...noTill })
              }}
            />
            <SelectField
              label={t('paymentMethod')}
              help={method.value === 'cash' && tillAdvice}
              {...method}
              onChange={(code) => {
                // Stands after the spread of method to replace its onChange, so it has to call
                // that one itself. The till choice is reset because it belonged to the former
                // method.
                method.onChange(code)
                set(noTill)
              }}
            />
            <Field
              label={t('supplierPaymentReference')}
              placeholder={t('supplierPaymentReferenceHelp')}
              help={<RecordedAlready reference={values.reference} earlier={payable.supplierReferences} />}
              maxLength={160}
              {...field('reference')}
            />
            {isForeign && (
              <RateFields
                label={`${l('Payment FX', 'Ivunjisha')}: 1 ${currency.code} = ? ${base.code}`}
                help={l(
                  'Record the actual FX rate used for this payment.',
                  'Andika ivunjisha ryakoreshejwe kuri uku kwishyura.',
                )}
                terms={values}
                set={set}
              />
            )}
            {offersTill && <TillFields terms={values} set={set} />}
            <Field label={t('supplierPaymentNote')} wide maxLength={300} {...field('note')} />
          </div>
        </section>
      )}
      <PaymentHistory payments={payable.payments} />
    </Dialog>
  )
}
