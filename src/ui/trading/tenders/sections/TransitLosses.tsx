/*
 * Records goods that were lost between dispatch and arrival, and lists the losses already known.
 * The goods on offer are worked out from the tender's delivery lines on each render, so the choice
 * shrinks as deliveries arrive. What is typed is held as text and becomes numbers only when it is
 * sent.
 */
import { formatQuantity } from '../../../../shared/format/numbers.ts'
import type { TenderDeliveryLine } from '../../../../shared/tenders/records.ts'
import {
  Disclosure,
  Field,
  NumberField,
  type Option,
  SelectField,
  useApi,
  useFields,
  useRequestId,
  useUnsaved,
} from '../../../kit/index.ts'
import { withId } from '../suggestions.ts'
import { useTenderText } from '../words.tsx'
import { useWorkspace } from '../workspace.ts'
import { Editor } from './parts.tsx'

/**
 * Serves as the starting values and, after a recorded loss, as the reset.
 */
const blankLoss = { deliveryLineId: '', quantity: '', reason: '', reference: '' }

export function TransitLosses() {
  const api = useApi()
  const { l, say } = useTenderText()
  const { tender, change } = useWorkspace()
  const { values, field, set } = useFields(blankLoss)
  const requestId = useRequestId(values)
  // All three must hold: the delivery has left, its stock was booked out, and something of it
  // remains to be lost.
  const onTheWay = tender.deliveryLines.filter(
    (goods) => goods.delivery_status === 'dispatched' && goods.stock_mutated && goods.quantity > 0,
  )
  // With goods chosen, those very goods must still be on the way; with none chosen yet, one line
  // on the way is enough.
  const { deliveryLineId, quantity, reason, reference } = values
  // What was typed of goods that have arrived since can't be recorded any more.
  const mayRecord = deliveryLineId ? withId(onTheWay, deliveryLineId) : onTheWay[0]
  // Stands before the early return because it is a hook.
  useUnsaved(mayRecord !== undefined && Boolean(quantity || reason || reference))
  // Earlier losses keep the section visible after the last delivery has arrived.
  if (onTheWay.length === 0 && tender.transitLosses.length === 0) return null

  const option = (goods: TenderDeliveryLine): Option => {
    const line = tender.lines.find(({ id }) => id === goods.tender_line_id)
    const left = `${formatQuantity(goods.quantity)} ${goods.unit} ${say('remaining')}`
    // Gives, for example, "D-3 · Desk · 5 pcs remaining".
    return [String(goods.id), [goods.delivery_number, line?.description, left].join(' · ')]
  }
  // The spread has to come first: the converted id and quantity then replace their text versions,
  // while reason and reference pass as typed.
  const record = () =>
    api.tenders.transitLoss({
      ...values,
      deliveryLineId: Number(values.deliveryLineId),
      quantity: Number(values.quantity),
      requestId,
    })
  return (
    <Disclosure title={l('Report loss in transit', 'Andika ibyangiritse mu gutwara')}>
      <Editor
        title={l('Loss in transit', 'Ibyangiritse mu gutwara')}
        description={say(
          'The lost quantity remains out of stock. Its cost is retained and replacement delivery becomes available.',
        )}
        submitLabel={say('Record loss')}
        ready={Boolean(values.deliveryLineId && values.reason.trim() && values.reference.trim())}
        onSubmit={() => change(say('Transit loss recorded'), record, () => set(blankLoss))}
      >
        <div className="fields">
          <SelectField
            label={say('Dispatched goods')}
            options={[['', say('Choose goods')], ...onTheWay.map(option)]}
            {...field('deliveryLineId')}
          />
          <NumberField label={say('Lost quantity')} {...field('quantity')} />
          <Field label={say('Reason')} {...field('reason')} />
          <Field label={say('Incident reference')} {...field('reference')} />
        </div>
      </Editor>
      {tender.transitLosses.map(({ id, quantity, reference, reason }) => (
        <p key={id}>{`${formatQuantity(quantity)} ${say('lost ·')} ${reference} · ${reason}`}</p>
      ))}
    </Disclosure>
  )
}
