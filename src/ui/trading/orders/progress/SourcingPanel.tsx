/*
 * Tracks who is to buy the goods an order needs, how far they have got with suppliers, and which
 * received purchases cover the need. One form handles three actions, and the action picks the
 * visible fields, the required ones, the rows that must be chosen and the API method. Assigning
 * starts from an order line; reporting and linking start from an existing assignment, and linking
 * also needs a receipt item. After a successful save the rows used are marked, the typed fields
 * emptied and the order's data reloaded.
 */
import { dotted } from '../../../../shared/format/joined.ts'
import { Field, NumberField, type Option, SelectField, useApi, useFields, useSession } from '../../../kit/index.ts'
import { useRetainedRequest } from '../../useRetainedRequest.ts'
import { choices, Entries, Form, Task, useChosen } from '../parts.tsx'
import type { OrderSourcing } from '../records.ts'
import { measured, stateLabel, useOrderText } from '../words.tsx'
import { type BuiltRequest, droppedByReading, type Progress } from './progress.ts'

/**
 * The names are those of the API methods, and they also key `required`, the calls in `build` and
 * `subjects`. A new action needs an entry in each.
 */
type Action = 'assignSourcing' | 'updateSourcing' | 'linkReceipt'

/**
 * Serves as the list of options in the form and, through `as const`, as the type of `status`, so
 * the two cannot drift apart.
 */
const reports = ['contacted', 'ordered', 'unavailable'] as const
/**
 * The fields emptied after a save. Action, staff member, suppliers and status keep their values
 * for the next entry.
 */
const typed = { quantity: '', reference: '', notes: '' }
/**
 * Reporting is the starting action because it is the one offered to every role.
 */
const blank = {
  ...typed,
  action: 'updateSourcing' as Action,
  assignedUserId: '',
  supplierId: '',
  /** Apart from that of a new assignment, which would begin with it. */
  reportedSupplierId: '',
  status: 'contacted' as (typeof reports)[number],
}

/**
 * Fields that may not be left empty, by action. Notes are needed for a report but optional for an
 * assignment, and the supplier is optional in both. Chosen rows are checked separately through
 * `subjects`.
 */
const required: Readonly<Record<Action, readonly (keyof typeof blank)[]>> = {
  assignSourcing: ['assignedUserId', 'quantity'],
  updateSourcing: ['reference', 'notes'],
  linkReceipt: ['quantity'],
}

interface Props extends Progress {
  readonly sourcing: OrderSourcing | undefined
}

export function CustomerOrderSourcingPanel({ order, sourcing, refresh }: Props) {
  const api = useApi()
  const { user } = useSession()
  const { l, lang, say } = useOrderText()
  const { values, field, set } = useFields(blank)
  const request = useRetainedRequest(({ send }: BuiltRequest) => send())
  const { action, status, reference, notes } = values
  // The select and `build` both go through this name, so the supplier sent is the one shown for
  // the current action.
  const supplierField = action === 'assignSourcing' ? 'supplierId' : 'reportedSupplierId'

  // Refers to `line`, `assignment` and `item`, which are declared further down. That works because
  // it runs on submit, when the render has passed those declarations; calling it earlier in the
  // render would throw.
  const build = (requestId: string) => {
    const head = { orderId: order.id, requestId }
    const quantity = Number(values.quantity)
    const assignmentId = Number(assignment.row?.id)
    // With no supplier chosen the conversion gives no usable id, and `|| undefined` leaves the
    // supplier out instead of sending 0 or NaN.
    const supplierId = Number(values[supplierField]) || undefined
    const share = { lineId: Number(line.row?.id), assignedUserId: Number(values.assignedUserId) }
    const { assignSourcing, updateSourcing, linkReceipt } = api.customerOrders
    // Three closures are made but none is called; the one for the current action is returned.
    // Values that do not apply, such as `assignmentId` for a new assignment, may be NaN here and
    // are not used by the chosen call.
    return {
      assignSourcing: () => assignSourcing({ ...head, ...share, quantity, supplierId, notes }),
      updateSourcing: () => updateSourcing({ ...head, assignmentId, status, supplierId, reference, notes }),
      linkReceipt: () => linkReceipt({ ...head, assignmentId, receiptItemId: Number(item.row?.id), quantity }),
    }[action]
  }
  const save = async () => {
    // If this rejects, nothing below runs, so the choices and the typed text are kept.
    await request.send((requestId) => ({ send: build(requestId) }))
    // Linking a receipt uses up two choices, the assignment and the item; the other actions use
    // one.
    for (const subject of subjects) subject.markUsed()
    set(typed)
    await refresh()
  }

  const owner = user.role === 'owner'
  // An action that the role may not take becomes false and is filtered out before the select sees
  // it. A salesperson is left with reporting alone, an owner has all three, and other roles have
  // reporting and linking.
  const actions: (Option<Action> | false)[] = [
    owner && ['assignSourcing', l('Assign sourcing', 'Ha umukozi ibikenewe')],
    ['updateSourcing', l('Report supplier progress', 'Andika aho gushaka ibikenewe bigeze')],
    user.role !== 'salesperson' && ['linkReceipt', l('Link received purchase', 'Huza ibyaguzwe byakiriwe')],
  ]
  // Accepts undefined, so it can be asked before an assignment is chosen, and then finds no line.
  const lineOf = (lineId?: number) => order.lines.find(({ id }) => id === lineId)
  const describe = (lineId: number) => lineOf(lineId)?.description
  const assignments = sourcing?.assignments ?? []
  /** What the order asks for since it was reduced: less may have to be bought than was assigned. */
  const reducedTo = (lineId: number) => {
    // A line cut from 10 to 6 gives a text with 6; an unchanged one gives false. A line that is
    // not found counts as 0 of 0, so it gives false too.
    const { quantity = 0, originalQuantity = 0 } = lineOf(lineId) ?? {}
    return quantity < originalQuantity && `${say('orderedQuantity')}: ${measured(quantity)}`
  }
  // Staff report only on their own assignments: user 7 is offered those with `assignedUserId` 7.
  // Owners may report on any, and linking a receipt is open to all assignments. The list above the
  // form is not narrowed this way.
  const offered = assignments.filter((one) => owner || action === 'linkReceipt' || one.assignedUserId === user.id)
  const line = useChosen(order.lines)
  const assignment = useChosen(offered)
  // Used in place of the field's own handler because choosing an assignment must also set the
  // reported supplier.
  const chooseAssignment = (id: string) => {
    assignment.field.onChange(id)
    // The select hands over a string, so ids are compared as strings here.
    const assigned = offered.find((one) => String(one.id) === id)?.supplierId
    // A report that names no supplier would take the assigned one off the entry.
    set({ reportedSupplierId: String(sourcing?.suppliers.find((supplier) => supplier.id === assigned)?.id ?? '') })
  }
  // Follows from the chosen assignment through its order line, so picking another assignment can
  // change which receipt items are offered.
  const wanted = lineOf(assignment.row?.lineId)?.productId
  // The items of one receipt read alike, so only those of the assignment's product are offered.
  const item = useChosen(sourcing?.receiptItems.filter(({ productId }) => productId === wanted))
  // The rows the current action depends on. The form is ready only when each of them is chosen,
  // and `save` marks the same ones as used.
  const subjects = { assignSourcing: [line], updateSourcing: [assignment], linkReceipt: [assignment, item] }[action]
  const title = l('Staff sourcing & supplier receipts', 'Abakozi bashaka ibikenewe n’ibyakiriwe ku batanga ibicuruzwa')
  // For a link, ready means an assignment, a receipt item and a quantity; for a report, an
  // assignment, evidence and notes. The supplier select is left out when linking, since the
  // receipt item already shows its supplier.
  return (
    <Task
      title={title}
      help={l(
        'Receive purchases through Inventory first, then link the posted receipt here. Linking never adds stock or supplier debt again.',
        'Banza wakire ibyaguzwe mu Bubiko, hanyuma uhuze inyemezabwishyu hano. Guhuza ntibyongera stock cyangwa umwenda ubwa kabiri.',
      )}
    >
      <Entries
        label={title}
        entries={assignments.map((one) => ({
          title: dotted(describe(one.lineId), one.assignedUserName),
          detail: dotted(
            measured(one.quantity),
            reducedTo(one.lineId),
            `${say('received')}: ${measured(one.receivedQuantity)}`,
            one.supplierName,
            one.notes,
            one.updates.at(-1)?.notes,
          ),
          state: one.status,
        }))}
      />
      <Form
        submitLabel={l('Save sourcing record', 'Bika amakuru y’ibikenewe')}
        ready={subjects.every(({ row }) => row) && required[action].every((name) => values[name] !== '')}
        onSubmit={save}
        retained={{ ...droppedByReading(request, refresh), retryLabel: say('retry'), dropLabel: say('checkFirst') }}
      >
        <div className="fields three">
          <SelectField label={say('action')} options={actions.filter((one) => one !== false)} {...field('action')} />
          {action === 'assignSourcing' ? (
            <>
              <SelectField
                label={say('requirement')}
                options={choices(
                  l('Choose requirement', 'Hitamo igikenewe'),
                  line.rows,
                  ({ description }) => description,
                )}
                {...line.field}
              />
              <SelectField
                label={l('Assigned staff', 'Umukozi ubishinzwe')}
                options={choices(l('Choose employee', 'Hitamo umukozi'), sourcing?.staff, ({ name }) => name)}
                {...field('assignedUserId')}
              />
            </>
          ) : (
            <SelectField
              label={l('Assignment', 'Ibyahawe umukozi')}
              options={choices(l('Choose assignment', 'Hitamo ibyahawe umukozi'), assignment.rows, (one) =>
                dotted(one.assignedUserName, describe(one.lineId)),
              )}
              value={assignment.field.value}
              onChange={chooseAssignment}
            />
          )}
          {action !== 'updateSourcing' && <NumberField label={say('quantity')} {...field('quantity')} />}
          {action === 'linkReceipt' ? (
            <SelectField
              label={l('Posted warehouse receipt', 'Inyemezabwishyu y’ibyakiriwe muri stock')}
              wide
              options={choices(l('Choose receipt item', 'Hitamo ibyanditswe ku nyemezabwishyu'), item.rows, (one) =>
                dotted(one.receiptNumber, one.supplierName, measured(one.quantity)),
              )}
              {...item.field}
            />
          ) : (
            <SelectField
              label={say('supplier')}
              options={choices(l('Not selected yet', 'Ntaratoranywa'), sourcing?.suppliers, ({ name }) => name)}
              {...field(supplierField)}
            />
          )}
          {action === 'updateSourcing' && (
            <>
              <SelectField
                label={l('Progress', 'Aho bigeze')}
                options={reports.map((report) => [report, stateLabel(report, lang)] as const)}
                {...field('status')}
              />
              <Field label={say('evidence')} maxLength={180} {...field('reference')} />
            </>
          )}
          {action !== 'linkReceipt' && <Field label={say('notes')} maxLength={500} {...field('notes')} />}
        </div>
      </Form>
    </Task>
  )
}
