/*
 * Lists the goods that came back on an order and records what is done with them. One form serves
 * four actions: receiving goods starts from a proof of delivery, while replacing, writing off and
 * repairing start from an earlier return. The chosen action decides which list is shown, which API
 * method is called and which fields must be filled. Sending goes through one retained request;
 * after success the choice is marked as used, the typed fields are emptied and the order's data is
 * reloaded.
 */
import { dotted } from '../../../../shared/format/joined.ts'
import { todayIsoDate } from '../../../kit/format/dates.ts'
import {
  Checkbox,
  DateField,
  Field,
  NumberField,
  type Option,
  SelectField,
  useApi,
  useFields,
  useSession,
} from '../../../kit/index.ts'
import { useRetainedRequest } from '../../useRetainedRequest.ts'
import { choices, Entries, Form, Task, useChosen } from '../parts.tsx'
import type { OrderReturns } from '../records.ts'
import { measured, useOrderText } from '../words.tsx'
import { type BuiltRequest, droppedByReading, type Progress, returnSources } from './progress.ts'

/**
 * 'return' is handled by `recordReturn`; the other three are passed to `returnAction` as its
 * `kind`, so their spelling is part of that call.
 */
type Action = 'return' | 'replacement' | 'writeoff' | 'repair_usable'

/**
 * What is emptied after a save. Action, date, inspector and condition are not in it and stay for
 * the next record, while the confirmation has to be given anew each time.
 */
const typed = { quantity: '', reference: '', reason: '', confirmed: false }

/**
 * `returns` is undefined until loaded, or when the parent does not load it, and is then treated as
 * an empty list.
 */
interface Props extends Progress {
  readonly returns: OrderReturns['returns'] | undefined
}

export function CustomerOrderReturnsPanel({ order, links, returns = [], refresh }: Props) {
  const api = useApi()
  const { user } = useSession()
  const { l, say } = useOrderText()
  // The casts keep `action` and `condition` as their unions; without them the literals would widen
  // to plain strings.
  const { values, field, set } = useFields(() => ({
    ...typed,
    action: 'return' as Action,
    eventDate: todayIsoDate(),
    recipientName: '',
    condition: 'usable' as 'usable' | 'damaged',
  }))
  // The request carries its own `send`, so one hook, with one lock and one retry, can serve two
  // different API methods.
  const request = useRetainedRequest(({ send }: BuiltRequest) => send())
  const { action, quantity, reference, reason, confirmed, eventDate, recipientName, condition } = values
  // Both choices exist on every render, as hooks must, and are kept apart: a delivery picked for a
  // return is never taken for a return receipt.
  const source = useChosen(returnSources({ order, links }))
  const receipt = useChosen(returns)
  const receiving = action === 'return'
  // The one choice that counts for the current action. The ready check and `markUsed` go through
  // it and so leave the other list alone.
  const subject = receiving ? source : receipt
  const describe = (lineId: number) => order.lines.find(({ id }) => id === lineId)?.description

  // Returns a function and does not call the API itself. The form's values are captured at this
  // point, so later edits to the fields do not alter a request already built.
  const build = (requestId: string) => {
    const head = { orderId: order.id, requestId, quantity: Number(quantity), reference, eventDate, reason }
    const { recordReturn, returnAction } = api.customerOrders
    // The same checkbox is sent as `confirmed` here and as `received` for a return.
    if (!receiving) return () => returnAction({ ...head, returnId: Number(receipt.row?.id), kind: action, confirmed })
    // The ready check already asks for a chosen row, so this guards a call that gets past it. It
    // throws before a request is sent and assures the compiler that the row exists below.
    if (!source.row) throw new Error(l('Choose delivery proof', 'Hitamo gihamya y’itangwa'))
    const { input } = source.row
    // `input` is spread after `head` and so wins if both hold a field of the same name. Condition
    // and inspector are sent only on this path.
    return () => recordReturn({ ...head, ...input, condition, recipientName, received: confirmed })
  }
  const save = async () => {
    // Must come first: if it rejects, the lines below are skipped, and the choice and the typed
    // values remain for another try.
    await request.send((requestId) => ({ send: build(requestId) }))
    subject.markUsed()
    set(typed)
    await refresh()
  }

  const actions: Option<Action>[] = [
    ['return', l('Receive returned goods', 'Kwakira ibyasubijwe')],
    ['replacement', l('Warehouse replacement accepted', 'Ibisimbura byemejwe ko byakiriwe')],
  ]
  // Added to the select for the owner role, who thus sees four actions where others see two.
  const ownersActions: Option<Action>[] = [
    ['writeoff', l('Write off damaged quarantine', 'Kurangiza ibyapfuye biri ukwabyo')],
    ['repair_usable', l('Repaired and inspected usable', 'Byarasanwe kandi byemejwe ko ari bizima')],
  ]
  const title = l('Returns, quarantine & replacements', 'Ibyasubijwe, ibyashyizwe ukwabyo n’ibisimbura')
  // The inspector's name is demanded only when goods are received. A replacement is ready without
  // it, because the field is hidden then and its value is not sent.
  return (
    <Task
      title={title}
      help={l(
        'Confirm actual receipt and inspection. Damaged goods stay out of available stock. Credit notes and bank refunds are recorded separately.',
        'Emeza ko ibicuruzwa byakiriwe kandi byasuzumwe. Ibyangiritse ntibijya muri stock iboneka. Ikosora rya fagitire n’amafaranga asubijwe byandikwa ukwabyo.',
      )}
    >
      <Entries
        label={title}
        entries={returns.map((one) => ({
          title: dotted(one.reference, measured(one.quantity)),
          detail: dotted(
            describe(one.lineId),
            `${say('replaced')}: ${measured(one.replacedQuantity)}`,
            `${l('Still quarantined', 'Biri ukwabyo')}: ${measured(one.quarantinedQuantity)}`,
          ),
          state: one.condition,
        }))}
      />
      <Form
        submitLabel={l('Record completed action', 'Bika igikorwa cyarangiye')}
        ready={Boolean(confirmed && quantity && reference && reason && subject.row && (recipientName || !receiving))}
        onSubmit={save}
        retained={{ ...droppedByReading(request, refresh), retryLabel: say('retry'), dropLabel: say('checkFirst') }}
      >
        <div className="fields three">
          <SelectField
            label={say('action')}
            options={user.role === 'owner' ? [...actions, ...ownersActions] : actions}
            {...field('action')}
          />
          {receiving ? (
            <SelectField
              label={l('Accepted delivery', 'Ibyatanzwe bikemerwa')}
              options={choices(l('Choose delivery proof', 'Hitamo gihamya y’itangwa'), source.rows, (one) =>
                dotted(one.name, measured(one.quantity), describe(one.input.lineId)),
              )}
              {...source.field}
            />
          ) : (
            <SelectField
              label={l('Return receipt', 'Inyemezabwishyu y’ibyasubijwe')}
              options={choices(l('Choose return', 'Hitamo ibyagarutse'), returns, (one) =>
                dotted(one.reference, measured(one.quantity), describe(one.lineId)),
              )}
              {...receipt.field}
            />
          )}
          <NumberField label={say('quantity')} {...field('quantity')} />
          <Field label={say('evidence')} maxLength={180} {...field('reference')} />
          <DateField label={l('Date', 'Itariki')} {...field('eventDate')} />
          <Field label={say('reason')} maxLength={500} {...field('reason')} />
          {receiving && (
            <>
              <Field
                label={l('Receiving inspector', 'Uwakiriye akanagenzura')}
                maxLength={180}
                {...field('recipientName')}
              />
              <SelectField
                label={l('Inspected condition', 'Uko bimeze nyuma y’isuzuma')}
                options={[
                  ['usable', l('Usable: return to stock', 'Bizima: subiza muri stock')],
                  ['damaged', l('Damaged: quarantine', 'Byangiritse: bishyire ukwabyo')],
                ]}
                {...field('condition')}
              />
            </>
          )}
        </div>
        <Checkbox
          label={l('Physical action completed and evidence verified', 'Igikorwa cyarangiye kandi gihamya yagenzuwe')}
          {...field('confirmed')}
        />
      </Form>
    </Task>
  )
}
