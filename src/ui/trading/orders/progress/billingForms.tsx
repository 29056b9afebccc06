/*
 * Lets a user bill an order in two tasks: issuing an invoice for quantities not yet invoiced, and
 * recording a payment against an invoice that still has something outstanding. Both take the same
 * path: the fields become one request, which goes out through a retained request that supplies its
 * id, and then the inputs are cleared, the panels are read again and a toast appears. If sending
 * rejects, none of those later steps run and the typed values stay. While the request is locked
 * the task is held, and giving the request up goes through a new reading of the records.
 */
import type { Settlement } from '../../../../purchase_orders/billing/balances.ts'
import { dotted } from '../../../../shared/format/joined.ts'
import { minorToDecimalStringV24 } from '../../../../shared/money.ts'
import { todayIsoDate } from '../../../kit/format/dates.ts'
import { smallestAmount } from '../../../kit/format/numbers.ts'
import { Checkbox, DateField, Field, NumberField, SelectField, toast, useApi, useFields } from '../../../kit/index.ts'
import { useRetainedRequest } from '../../useRetainedRequest.ts'
import { useCashHelp } from '../../words.tsx'
import { parseInvoiceAmountMinor } from '../amounts.ts'
import { choices, Form, Task, useChosen } from '../parts.tsx'
import type { OrderBilling } from '../records.ts'
import { invoiceMoney, measured, useOrderText } from '../words.tsx'
import { droppedByReading, type Progress } from './progress.ts'

/**
 * Two ways lead to the same request: the ticked box bills each billable line in full, while the
 * unticked one bills a single chosen line with a typed quantity. The submit button needs a
 * billable line in both cases, and a chosen line and a quantity in the second.
 */
export function InvoiceForm({ order, lines, refresh }: Progress & Pick<OrderBilling, 'lines'>) {
  const api = useApi()
  const { l } = useOrderText()
  const request = useRetainedRequest(api.customerOrders.issueInvoice)
  // The due date starts empty and may stay so: on sending, an empty string becomes undefined
  // rather than a date.
  const { values, field, set } = useFields(() => ({
    issueDate: todayIsoDate(),
    dueDate: '',
    whole: true,
    quantity: '',
  }))
  // Lines with nothing left to bill drop out here, so neither the whole invoice nor the select can
  // contain them. With billable quantities 5, 0 and 2, the first and third lines remain; with
  // none, the task isn't due and the form isn't ready.
  const billable = lines.filter(({ billableQuantity }) => billableQuantity > 0)
  const line = useChosen(billable)
  const issue = async () => {
    await request.send((requestId) => ({
      requestId,
      orderId: order.id,
      issueDate: values.issueDate,
      dueDate: values.dueDate || undefined,
      lines: values.whole
        ? billable.map(({ id, billableQuantity }) => ({ lineId: id, quantity: billableQuantity }))
        : [{ lineId: Number(line.row?.id), quantity: Number(values.quantity) }],
    }))
    // Reached only once the send has resolved. The quantity is emptied so that it can't be billed
    // again by a second click, while the dates and the box keep their values for a next invoice.
    line.markUsed()
    set({ quantity: '' })
    await refresh()
    toast.success(l('Commercial invoice recorded locally.', 'Fagitire yanditswe kuri iki gikoresho.'))
  }
  return (
    <Task
      title={l('Issue commercial invoice', 'Andika fagitire y’ubucuruzi')}
      due={billable.length > 0}
      held={request.locked}
    >
      <Form
        submitLabel={l('Issue invoice', 'Andika fagitire')}
        ready={billable.length > 0 && (values.whole || Boolean(line.row && values.quantity))}
        onSubmit={issue}
        retained={{
          ...droppedByReading(request, refresh),
          retryLabel: l('Retry same invoice request', 'Ongera wohereze busabe bumwe bwa fagitire'),
          dropLabel: l('Check invoices before editing', 'Banza ugenzure fagitire mbere yo guhindura'),
        }}
      >
        <div className="fields three">
          <DateField label={l('Issue date', 'Itariki ya fagitire')} {...field('issueDate')} />
          <DateField label={l('Due date', 'Itariki yo kwishyura')} {...field('dueDate')} />
        </div>
        <Checkbox
          label={l(
            'Invoice all accepted quantities not yet invoiced',
            'Andika ibyose byakiriwe bitarakorerwa fagitire',
          )}
          help={billable.map((line) => `${line.description} ${measured(line.billableQuantity, line.unit)}`).join(' · ')}
          {...field('whole')}
        />
        {!values.whole && (
          <div className="fields three">
            <SelectField
              label={l('Delivered line', 'Ibyatanzwe')}
              options={choices(l('Choose delivered line', 'Hitamo ibyatanzwe'), billable, (line) =>
                dotted(line.description, measured(line.billableQuantity, line.unit)),
              )}
              {...line.field}
            />
            <NumberField label={l('Invoice quantity', 'Ingano kuri fagitire')} {...field('quantity')} />
          </div>
        )}
      </Form>
    </Task>
  )
}

/**
 * The amount follows the chosen invoice until someone types one. From then on a change of invoice
 * leaves it alone, unless the field has been emptied.
 */
export function PaymentForm({ order, invoices, refresh }: Progress & Pick<OrderBilling, 'invoices'>) {
  const api = useApi()
  const { l, say } = useOrderText()
  const cashHelp = useCashHelp()
  const request = useRetainedRequest(api.customerOrders.collectInvoice)
  const { values, field, set } = useFields(() => ({
    amount: '',
    /** Else it is what the chosen invoice has put there. */
    isTyped: false,
    paymentDate: todayIsoDate(),
    paymentMethod: 'bank' as Settlement['paymentMethod'],
    reference: '',
  }))
  const { amount, paymentDate, paymentMethod, reference } = values
  // A held payment may have settled its invoice already: the field still shows what would be sent.
  const unpaid = invoices.filter(
    ({ id, outstandingMinor }) => outstandingMinor > 0 || id === request.pending?.invoiceId,
  )
  // The choice is made among the filtered invoices, so a settled one can't be paid from here,
  // except the one that a held request still names.
  const { row: invoice, field: invoiceField, markUsed } = useChosen(unpaid)

  // Stands in for the field's own handler and must pass the choice on to it first, or the select
  // would not move. Then it decides whether the amount follows.
  const choose = (invoiceId: string) => {
    invoiceField.onChange(invoiceId)
    // That is what was paid, whichever invoice it is for.
    if (amount && values.isTyped) return
    const chosen = unpaid.find(({ id }) => id === Number(invoiceId))
    // An invoice with 12550 minor units outstanding at precision 2 puts 125.50 in the field.
    // Choosing the empty option finds no invoice and clears the amount.
    const rest = chosen ? minorToDecimalStringV24(chosen.outstandingMinor, chosen.currencyPrecision) : ''
    // The flag is reset along with the amount, so the next choice may replace this filled-in value
    // again.
    set({ amount: rest, isTyped: false })
  }
  const record = async () => {
    await request.send((requestId) => ({
      requestId,
      orderId: order.id,
      invoiceId: Number(invoice?.id),
      amountMinor: parseInvoiceAmountMinor(amount, order.currencyPrecision),
      paymentDate,
      paymentMethod,
      reference,
    }))
    markUsed()
    // The typed flag may stay true here, because an empty amount alone lets the next choice fill
    // the field. Emptying the reference also keeps the form from being ready until a new one is
    // entered.
    set({ amount: '', reference: '' })
    await refresh()
    toast.success(l('Payment recorded once.', 'Ubwishyu bwanditswe rimwe.'))
  }
  return (
    <Task
      title={l('Record invoice payment', 'Andika ubwishyu bwa fagitire')}
      due={unpaid.length > 0}
      held={request.locked}
    >
      <Form
        submitLabel={l('Record payment', 'Andika ubwishyu')}
        ready={Boolean(invoice && amount && reference.trim())}
        onSubmit={record}
        retained={{
          ...droppedByReading(request, refresh),
          retryLabel: l('Retry same payment request', 'Ongera wohereze busabe bumwe bw’ubwishyu'),
          dropLabel: l(
            'Check recorded payments before editing',
            'Banza ugenzure ubwishyu bwanditswe mbere yo guhindura',
          ),
        }}
      >
        <div className="fields">
          <SelectField
            label={say('invoice')}
            wide
            options={choices(l('Choose unpaid invoice', 'Hitamo fagitire itarishyurwa'), unpaid, (one) =>
              dotted(one.invoiceNumber, invoiceMoney(one, one.outstandingMinor)),
            )}
            value={invoiceField.value}
            onChange={choose}
          />
          <NumberField
            label={dotted(
              l('Amount in invoice currency', 'Amafaranga mu ifaranga rya fagitire'),
              invoice?.currencyCode,
            )}
            step={smallestAmount(order.currencyPrecision)}
            value={amount}
            onChange={(amount) => set({ amount, isTyped: true })}
          />
          <DateField label={l('Payment date', 'Itariki y’ubwishyu')} {...field('paymentDate')} />
          <SelectField
            label={l('Method', 'Uburyo')}
            options={[
              ['bank', l('Bank', 'Banki')],
              ['cash', l('Cash', 'Amafaranga')],
              ['momo', l('Mobile money', 'Mobile Money')],
              ['card', l('Card', 'Ikarita')],
              ['other', l('Other', 'Ubundi')],
            ]}
            help={paymentMethod === 'cash' && cashHelp}
            {...field('paymentMethod')}
          />
          <Field
            label={l('Unique receipt / bank reference', 'Nimero yihariye y’inyemezabwishyu / banki')}
            maxLength={180}
            {...field('reference')}
          />
        </div>
      </Form>
    </Task>
  )
}
