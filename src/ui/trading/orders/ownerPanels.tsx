/** The two changes of a confirmed order itself. Both are the owner's, and name the revision that was in sight. */

import { useState } from 'react'
import { dotted } from '../../../shared/format/joined.ts'
import { DateField, Field, NumberField, SelectField, useApi, useFields } from '../../kit/index.ts'
import { useRetainedRequest } from '../useRetainedRequest.ts'
import { choices, Form, Task } from './parts.tsx'
import type { OwnOrder } from './records.ts'
import { measured, useOrderText } from './words.tsx'

interface Props {
  /**
   * Read again at each sending: its `id` and `revision` go into both requests as `orderId` and
   * `expectedRevision`.
   */
  readonly order: OwnOrder
  /**
   * Called with what the request resolves to. The type leaves `originalDocuments` out, so a caller
   * that needs those must keep the ones it has.
   */
  readonly onChanged: (order: Omit<OwnOrder, 'originalDocuments'>) => void
}

const SHORTEST_REASON = 5
/**
 * Blanks around the text don't count: "  ok  " has two characters and fails, "error" has five and
 * passes.
 */
const isReason = (text: string) => text.trim().length >= SHORTEST_REASON
/** Why the button waits. */
const reasonHelp = [`At least ${SHORTEST_REASON} characters.`, `Nibura inyuguti ${SHORTEST_REASON}.`] as const

/**
 * Starts from the order's present deadline and destination and sends both back with each
 * amendment, changed or not. One amendment can touch the quantity of one line at most; a second
 * line needs another amendment.
 */
export function CustomerOrderAmendmentPanel({ order, onChanged }: Props) {
  const api = useApi()
  const { l, say } = useOrderText()
  const request = useRetainedRequest(api.customerOrders.amend)
  // The inputs hold text, so a missing deadline or destination becomes an empty string here.
  const { values, field } = useFields({
    deliveryDeadline: order.deliveryDeadline ?? '',
    destination: order.destination ?? '',
    lineId: '',
    quantity: '',
    reason: '',
  })
  const { lineId, quantity, reason } = values
  // Select and number fields give text, hence the conversions: line "12" with quantity "30" is
  // sent as `[{ lineId: 12, quantity: 30 }]`, where 30 is the new quantity and not the reduction.
  // With no line chosen the list is empty, and a quantity typed earlier is ignored.
  const amend = () =>
    request.send((requestId) => ({
      orderId: order.id,
      expectedRevision: order.revision,
      requestId,
      reason,
      // Left out, the old deadline would stay.
      deliveryDeadline: values.deliveryDeadline || null,
      destination: values.destination,
      lines: lineId ? [{ lineId: Number(lineId), quantity: Number(quantity) }] : [],
    }))
  // An empty quantity would be sent as 0, because `Number('')` is 0. So `ready` asks for a
  // quantity as soon as a line is chosen, while a typed "0" does pass.
  return (
    <Task
      title={l('Owner: amend PO terms', 'Nyir’ubucuruzi: vugurura komande')}
      help={l(
        'Original terms and every reason are retained. Reduce unbilled quantities within accepted delivery limits. Invoiced quantity corrections use credit notes.',
        'Amasezerano y’umwimerere n’impamvu zose birabikwa. Gabanya ingano itarakorerwa fagitire utarenze ibyatanzwe bikemerwa. Ingano iri kuri fagitire ikosorwa n’inyandiko zo kuyigabanya.',
      )}
    >
      <Form
        submitLabel={l('Save amendment', 'Bika ivugurura')}
        ready={isReason(reason) && (!lineId || quantity !== '')}
        onSubmit={() => amend().then(onChanged)}
        retained={{
          locked: request.locked,
          retryLabel: l('Retry same amendment', 'Ongera wohereze ivugurura rimwe'),
          dropLabel: l('Edit request', 'Hindura ubusabe'),
          onDrop: request.drop,
        }}
      >
        <div className="fields">
          <DateField label={say('deadline')} min={order.orderDate} {...field('deliveryDeadline')} />
          <Field label={say('destination')} {...field('destination')} />
          <SelectField
            label={l('Optional quantity reduction', 'Kugabanya ingano niba bikenewe')}
            options={choices(l('Keep all quantities', 'Gumana ingano yose'), order.lines, (line) =>
              dotted(line.description, measured(line.quantity, line.unit)),
            )}
            {...field('lineId')}
          />
          {lineId && <NumberField label={l('New quantity', 'Ingano nshya')} {...field('quantity')} />}
          <Field
            label={l('Amendment reason', 'Impamvu y’ivugurura')}
            help={l(...reasonHelp)}
            wide
            maxLength={1000}
            {...field('reason')}
          />
        </div>
      </Form>
    </Task>
  )
}

/**
 * Needs nothing but a reason. As in the amendment, the result reaches `onChanged` only if the
 * request succeeds; a failure is rejected into `Form`, which shows it next to the button.
 */
export function CustomerOrderCancelPanel({ order, onChanged }: Props) {
  const api = useApi()
  const { l } = useOrderText()
  // `locked` disables the field through `Form`, so the reason can't change between a failed
  // sending and its retry.
  const request = useRetainedRequest(api.customerOrders.cancel)
  const [reason, setReason] = useState('')
  const cancel = () =>
    request.send((requestId) => ({
      orderId: order.id,
      expectedRevision: order.revision,
      requestId,
      reason: reason.trim(),
    }))
  return (
    <Task
      title={l('Cancel an unstarted PO', 'Hagarika komande itaratangira')}
      help={l('Owner only.', 'Nyir’ubucuruzi gusa.')}
    >
      <Form
        look="danger"
        submitLabel={l('Cancel this PO', 'Hagarika iyi komande')}
        busyLabel={l('Cancelling…', 'Irahagarikwa…')}
        ready={isReason(reason)}
        onSubmit={() => cancel().then(onChanged)}
        retained={{
          locked: request.locked,
          retryLabel: l('Retry same cancellation', 'Ongera wohereze busabe bumwe'),
          dropLabel: l('Edit reason', 'Hindura impamvu'),
          // `Form` offers this only after a sending has failed while the request is still locked.
          onDrop: () => {
            request.drop()
            // An empty reason makes `isReason` false, so the button waits until a new one is
            // typed. Dropping an amendment leaves its fields filled.
            setReason('')
          },
        }}
      >
        <Field
          label={l('Cancellation reason', 'Impamvu yo guhagarika')}
          help={l(...reasonHelp)}
          maxLength={1000}
          value={reason}
          onChange={setReason}
        />
      </Form>
    </Task>
  )
}
