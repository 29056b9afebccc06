/** The forms that tie to an order what was recorded elsewhere: a tender's deliveries and invoices, and a till's sale. */

import { useState } from 'react'
import { dotted } from '../../../../shared/format/joined.ts'
import { formatDateTime } from '../../../kit/format/dates.ts'
import { Button, Checkbox, Field, NumberField, SelectField, useApi, useFields } from '../../../kit/index.ts'
import { choices, Form, Task } from '../parts.tsx'
import type { OrderLinks } from '../records.ts'
import { measured, useOrderText } from '../words.tsx'
import { type Requirement, RequirementField } from './AcceptanceForm.tsx'
import type { OpenTender, Progress } from './progress.ts'

/**
 * Opening the Tender is left to the parent, because what these forms link is recorded there and
 * not on the order.
 */
interface TenderProps extends Progress {
  readonly onOpenTender: OpenTender
}

/**
 * The chosen requirement comes from outside, so this form reads and changes a selection that it
 * doesn't own.
 */
interface AllocationProps extends TenderProps {
  readonly requirement: Requirement
}

/**
 * Links part of an accepted delivery note to one line of the order. The requirement narrows the
 * notes on offer, and the chosen note and quantity then make the allocation.
 */
export function AllocationForm({ order, links, refresh, requirement, onOpenTender }: AllocationProps) {
  const api = useApi()
  const { l } = useOrderText()
  // Serves both as the starting values and as the reset after a link, so the two can't drift
  // apart.
  const blank = { deliveryLineId: '', quantity: '' }
  const { values, field, set } = useFields(blank)
  const line = order.lines.find(({ id }) => id === requirement.row?.id)
  const notes = links.availableDeliveries.filter(
    ({ id, sourceLineId }) =>
      String(sourceLineId) === line?.sourceLineId &&
      !links.deliveries.some(({ orderLineId, deliveryLineId }) => orderLineId === line.id && deliveryLineId === id),
  )
  // An empty choice becomes 0. The form is ready only if the number is among the notes on offer,
  // so a note that has left the list can't be submitted either.
  const deliveryLineId = Number(values.deliveryLineId)
  const allocate = async () => {
    await api.customerOrders.allocateDelivery({
      orderId: order.id,
      lineId: Number(line?.id),
      deliveryLineId,
      quantity: Number(values.quantity),
    })
    // The inputs are cleared after the call has succeeded and before the new reading. A failed
    // allocation therefore leaves the choice and quantity in place for another try.
    requirement.markUsed()
    set(blank)
    await refresh()
  }
  return (
    <Task title={l('Allocate accepted delivery', 'Huza ibyatanzwe bikemerwa')} due={requirement.rows.length > 0}>
      <Form
        submitLabel={l('Link delivery', 'Huza itangwa')}
        ready={notes.some(({ id }) => id === deliveryLineId) && values.quantity !== ''}
        onSubmit={allocate}
        actions={
          <Button iconAfter="open" onClick={() => onOpenTender(Number(order.originId), 'delivery')}>
            {l('Open Tender deliveries', 'Fungura itangwa ry’isoko')}
          </Button>
        }
      >
        <div className="fields three">
          <RequirementField
            rows={requirement.rows}
            field={{
              ...requirement.field,
              // Overrides the handler spread in just above it, so it has to come after that
              // spread.
              onChange(lineId) {
                requirement.field.onChange(lineId)
                // The notes depend on the order line, so a note chosen for the previous line is
                // dropped. The typed quantity stays.
                set({ deliveryLineId: '' })
              },
            }}
          />
          <SelectField
            label={l('Accepted delivery note', 'Inyandiko y’ibyakiriwe')}
            options={choices(l('Choose evidence', 'Hitamo inyandiko'), notes, (note) =>
              dotted(note.deliveryNumber, measured(note.availableQuantity, line?.unit)),
            )}
            {...field('deliveryLineId')}
          />
          <NumberField
            label={l('Quantity allocated to this PO', 'Ingano ihujwe n’iyi komande')}
            {...field('quantity')}
          />
        </div>
      </Form>
    </Task>
  )
}

/**
 * Links an invoice that the Tender already has. Nothing is typed but the choice itself, so one
 * state value is enough and an empty string means that none is chosen.
 */
export function InvoiceLinkForm({ order, links: { availableInvoices }, refresh, onOpenTender }: TenderProps) {
  const api = useApi()
  const { l, say } = useOrderText()
  const [invoiceId, setInvoiceId] = useState('')
  const link = async () => {
    await api.customerOrders.linkInvoice({ orderId: order.id, invoiceId: Number(invoiceId) })
    // Emptied before the new reading, so the select doesn't hold on to an invoice that the reading
    // may no longer offer.
    setInvoiceId('')
    await refresh()
  }
  return (
    <Task title={l('Invoices & collections', 'Fagitire n’ubwishyu')} due={availableInvoices.length > 0}>
      <Form
        submitLabel={l('Link invoice', 'Huza fagitire')}
        ready={invoiceId !== ''}
        onSubmit={link}
        actions={
          <Button iconAfter="open" onClick={() => onOpenTender(Number(order.originId), 'money')}>
            {l('Record invoice / collection', 'Andika fagitire / ubwishyu')}
          </Button>
        }
      >
        <SelectField
          label={l('Existing source Tender invoice', 'Fagitire isanzwe y’isoko')}
          options={choices(say('chooseInvoice'), availableInvoices, ({ invoiceNumber }) => invoiceNumber)}
          value={invoiceId}
          onChange={setInvoiceId}
        />
      </Form>
    </Task>
  )
}

/**
 * Works in two steps: a search may replace the sales on offer, and a second form links one of them
 * once the user has confirmed that the sale belongs to this order alone.
 */
export function SaleLinkForm({ order: { id: orderId }, links, refresh }: Progress) {
  const api = useApi()
  const { l, lang } = useOrderText()
  // Leaves out the search text, so a reset keeps it. It is also spread whenever another sale is
  // chosen, which unticks the confirmation: it was given for the previous sale and must be given
  // again.
  const blank = { saleId: '', dedicatedSaleConfirmed: false }
  const { values, field, set } = useFields({ ...blank, search: '' })
  const { search, dedicatedSaleConfirmed } = values
  // What a search found gives way to the next reading of the order.
  const [found, setFound] = useState<{ readonly over: OrderLinks; readonly sales: OrderLinks['availableSales'] }>()
  // Found sales count only while the links are the very object they were searched over. A refresh
  // that brings a new object makes the comparison fail, and the list falls back to the sales of
  // that reading, with no effect needed to clear the old result.
  const sales = found?.over === links ? found.sales : links.availableSales
  const saleId = Number(values.saleId)

  // Keeps the links as they were when the search began. If they are replaced while it runs, the
  // late answer is stored under the old object and is ignored.
  const find = async () => setFound({ over: links, sales: await api.customerOrders.eligibleSales({ orderId, search }) })
  const link = async () => {
    await api.customerOrders.linkSale({ orderId, saleId, dedicatedSaleConfirmed })
    set(blank)
    await refresh()
  }
  return (
    <Task
      title={l('Link an existing dedicated POS sale', 'Huza igurisha risanzwe ry’iyi komande')}
      help={l(
        'Links financial evidence only. It creates no sale, fiscal invoice, payment or stock deduction and does not mark delivery complete. Existing deposits and collections are counted once. Use existing sales history to record payments or returns.',
        'Guhuza ni ukwifashisha amakuru y’igurisha. Nta gurisha, fagitire, ubwishyu cyangwa igabanuka rya stock bishya byandikwa kandi ntibyemeza ko byatanzwe. Avansi n’ubwishyu bibarwa rimwe. Ubwishyu n’ibyasubijwe byandikwa mu mateka y’igurisha.',
      )}
    >
      <Form look="plain" submitLabel={l('Search sales', 'Shaka igurisha')} ready onSubmit={find}>
        <Field
          label={l('Find sale number (up to 100 matches)', 'Shaka nimero y’igurisha (agera kuri 100)')}
          {...field('search')}
        />
      </Form>
      <Form
        submitLabel={l('Link posted sale', 'Huza igurisha ryanditswe')}
        ready={dedicatedSaleConfirmed && sales.some(({ id }) => id === saleId)}
        onSubmit={link}
      >
        <SelectField
          label={l('Completed sale for this customer', 'Igurisha ry’uyu mukiriya ryanditswe')}
          options={choices(l('Choose posted sale', 'Hitamo igurisha ryanditswe'), sales, (sale) =>
            dotted(sale.saleNumber, formatDateTime(sale.postedAt, lang)),
          )}
          value={values.saleId}
          onChange={(saleId) => set({ ...blank, saleId })}
        />
        <Checkbox
          label={l(
            'The entire sale belongs only to this PO; no separate PO warehouse dispatch was recorded.',
            'Igurisha ryose ni iry’iyi komande gusa; nta tanga rindi ryo mu bubiko ryanditswe kuri iyi komande.',
          )}
          {...field('dedicatedSaleConfirmed')}
        />
      </Form>
    </Task>
  )
}
