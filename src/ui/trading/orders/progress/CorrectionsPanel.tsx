/*
 * Lets an invoice be corrected in two ways: a credit note on one of its lines, and a record of
 * money paid back through the bank. Both forms work on the one invoice chosen above them and keep
 * their fields in one shared store. Each has its own retained request, and while either is locked
 * the invoice choice and the other form are disabled. After a successful send the form's own
 * fields are emptied, the order's records are reloaded, and then the success message appears.
 */
import { dotted } from '../../../../shared/format/joined.ts'
import { todayOrLater } from '../../../kit/format/dates.ts'
import { smallestAmount } from '../../../kit/format/numbers.ts'
import { Field, NumberField, SelectField, toast, useApi, useFields } from '../../../kit/index.ts'
import { useRetainedRequest } from '../../useRetainedRequest.ts'
import { parseInvoiceAmountMinor } from '../amounts.ts'
import { choices, Form, Task, useChosen } from '../parts.tsx'
import type { OrderBilling } from '../records.ts'
import { measured, useOrderText } from '../words.tsx'
import { droppedByReading, type Progress } from './progress.ts'

export function CustomerOrderCorrectionsPanel({ order, invoices, refresh }: Progress & Pick<OrderBilling, 'invoices'>) {
  const api = useApi()
  const { l, say } = useOrderText()
  // Two requests, so each form has its own lock and its own retry. They are checked crosswise
  // below because both build their input from the same `invoiceId`.
  const credit = useRetainedRequest(api.customerOrders.creditInvoice)
  const refund = useRetainedRequest(api.customerOrders.refundInvoice)
  const { values, field, set } = useFields({
    invoiceId: '',
    quantity: '',
    reason: '',
    amount: '',
    reference: '',
  })
  const { quantity, reason, amount, reference } = values
  // Select values are strings while invoice ids are numbers, so the conversion must come before
  // the strict comparison in `find`. Both requests start from this head.
  const head = { orderId: order.id, invoiceId: Number(values.invoiceId) }
  const invoice = invoices.find(({ id }) => id === head.invoiceId)
  // No correction may come before its invoice, which may be dated ahead.
  const day = () => todayOrLater(invoice?.issueDate)
  // `useChosen` works on rows with an `id`, but invoice lines carry `lineId`, so it is copied
  // across. The `id` read back in `sendCredit` is therefore the line's `lineId`. With no invoice
  // chosen there are no lines to offer.
  const line = useChosen(invoice?.lines.map((one) => ({ ...one, id: one.lineId })))

  // A credit note sends one line and a quantity, not an amount of money. The input is built inside
  // the callback because it needs the `requestId` that the hook hands over.
  const sendCredit = () =>
    credit.send((requestId) => ({
      ...head,
      requestId,
      creditDate: day(),
      reason,
      lines: [{ lineId: Number(line.row?.id), quantity: Number(quantity) }],
    }))
  // The amount leaves as minor units, parsed from the typed text with the order's currency
  // precision, the same precision that sets the step of the amount field. The method is fixed to
  // 'bank'.
  const sendRefund = () =>
    refund.send((requestId) => ({
      ...head,
      requestId,
      paymentDate: day(),
      paymentMethod: 'bank',
      reference,
      amountMinor: parseInvoiceAmountMinor(amount, order.currencyPrecision),
    }))
  /** Empties what was sent, and not the other form. */
  const recorded = (sent: Partial<typeof values>) => async () => {
    // The outer call only notes which fields to empty; the returned function runs after the send
    // has resolved. A failed send skips it, so what was typed stays in the form. The message waits
    // for the reload and does not appear if that rejects.
    set(sent)
    await refresh()
    toast.success(l('Correction recorded once.', 'Ikosora ryanditswe rimwe.'))
  }
  const dropLabel = l('Check records before editing request', 'Banza ugenzure ibyanditswe mbere yo guhindura')
  // The credit form is ready with a line, a quantity and a reason; the refund form needs an
  // invoice, an amount and a reference. Trimming is part of the check alone, so spaces do not
  // count as a reason, but the text is sent as typed.
  return (
    <Task
      title={l('Owner: credit notes & refunds', 'Nyir’ubucuruzi: kugabanya fagitire no gusubiza amafaranga')}
      help={l(
        'Credit notes correct invoice debt. Record physical goods returns separately. Refunds require a recorded credit and actual outgoing payment evidence.',
        'Ikosora rigabanya umwenda wa fagitire. Gusubiza ibicuruzwa byandikwa ukwabyo. Amafaranga asubizwa nyuma y’ikosora kandi ubwishyu bukagira gihamya.',
      )}
    >
      <SelectField
        label={say('invoice')}
        options={choices(say('chooseInvoice'), invoices, (one) => dotted(one.invoiceNumber, one.currencyCode))}
        disabled={credit.locked || refund.locked}
        value={values.invoiceId}
        onChange={(invoiceId) => {
          // The chosen line belongs to the invoice chosen before, so it is cleared together with
          // the change. Otherwise a line id from one invoice could stay selected under another.
          set({ invoiceId })
          line.field.onChange('')
        }}
      />
      <Form
        look="plain"
        submitLabel={l('Record credit note', 'Andika ikosora rya fagitire')}
        ready={Boolean(line.row && quantity && reason.trim())}
        disabled={refund.locked}
        onSubmit={() =>
          sendCredit()
            // The invoice stays, for its refund. If there are others, the next credit may be for one of them.
            .then(() => (invoices.length > 1 ? line.field.onChange('') : line.markUsed()))
            .then(recorded({ quantity: '', reason: '' }))
        }
        retained={{ ...droppedByReading(credit, refresh), dropLabel }}
      >
        <div className="fields three">
          <SelectField
            label={l('Credit line', 'Umurongo wo gukosora')}
            options={choices(
              l('Choose invoiced line', 'Hitamo umurongo wa fagitire'),
              line.rows,
              ({ snapshot, quantity }) => dotted(snapshot.description, measured(quantity, snapshot.unit)),
            )}
            {...line.field}
          />
          <NumberField label={l('Credit quantity', 'Ingano igabanyijwe')} {...field('quantity')} />
          <Field label={say('reason')} maxLength={1000} {...field('reason')} />
        </div>
      </Form>
      <Form
        look="plain"
        submitLabel={l('Record bank refund', 'Andika amafaranga yasubijwe')}
        ready={Boolean(invoice && amount && reference.trim())}
        disabled={credit.locked}
        onSubmit={() => sendRefund().then(recorded({ amount: '', reference: '' }))}
        retained={{ ...droppedByReading(refund, refresh), dropLabel }}
      >
        <div className="fields">
          <NumberField
            label={dotted(l('Actual bank refund amount', 'Amafaranga yasubijwe kuri banki'), invoice?.currencyCode)}
            step={smallestAmount(order.currencyPrecision)}
            {...field('amount')}
          />
          <Field
            label={l('Bank transfer reference', 'Nimero y’ubwishyu bwa banki')}
            maxLength={180}
            {...field('reference')}
          />
        </div>
      </Form>
    </Task>
  )
}
