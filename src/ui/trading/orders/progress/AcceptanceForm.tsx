/*
 * Records that a recipient has accepted goods or a service for one line of an order. The chosen
 * requirement comes from the caller, and its id leads to the order's own line, whose kind and
 * product decide which delivery routes are asked for. The route in turn decides which fields are
 * shown, what must be filled in and which of two API calls is made. After a success the choice is
 * marked as used, the fields of that one entry are emptied, and the order is refreshed before the
 * toast appears.
 */
import { dotted } from '../../../../shared/format/joined.ts'
import { todayIsoDate } from '../../../kit/format/dates.ts'
import {
  Checkbox,
  DateField,
  Field,
  Notice,
  NumberField,
  SelectField,
  toast,
  useApi,
  useFields,
  useRequestId,
} from '../../../kit/index.ts'
import { choices, Form, Task, type useChosen } from '../parts.tsx'
import type { OrderLinks } from '../records.ts'
import { measured, useOrderText } from '../words.tsx'
import type { Progress } from './progress.ts'

/** The line of which something is delivered, among those of which something is still to be. */
export type Requirement = ReturnType<typeof useChosen<OrderLinks['lines'][number]>>

/**
 * Names each line with the quantity that remains to be delivered, not the ordered one. It takes
 * only `rows` and `field`, so any form that holds a `useChosen` result can show the same choice.
 */
export function RequirementField({ rows, field }: Pick<Requirement, 'rows' | 'field'>) {
  const { l, say } = useOrderText()
  const options = choices(l('Choose line', 'Hitamo umurongo'), rows, (line) =>
    dotted(line.description, measured(line.remainingQuantity, line.unit)),
  )
  return <SelectField label={say('requirement')} options={options} {...field} />
}

interface Props extends Progress {
  /**
   * The state lives with the caller, so this form must call `markUsed` itself once an entry is
   * recorded.
   */
  readonly requirement: Requirement
  /**
   * While undefined, the select offers nothing but its empty choice, so a delivery by a supplier
   * can't be submitted yet.
   */
  readonly suppliers: readonly { readonly id: number; readonly name: string }[] | undefined
  /** This person may take this order's goods from the warehouse. */
  readonly fromStock: boolean
}

/**
 * Keeps only the user's own picks as state. The line, the route in force and the two flags below
 * are worked out anew on each render, so they follow a change of line without any effect.
 */
export function AcceptanceForm({ order, links, refresh, requirement, suppliers, fromStock }: Props) {
  const api = useApi()
  const { l, say } = useOrderText()
  // An empty `route` means that none was picked by hand, which is not the same as no route being
  // in force: see `route` below.
  const { values, field, set } = useFields(() => ({
    route: '' as '' | 'direct_supplier' | 'warehouse',
    supplierId: '',
    quantity: '',
    recipientName: '',
    proofReference: '',
    proofLineNumber: '1',
    acceptedDate: todayIsoDate(),
    accepted: false,
  }))
  const requestId = useRequestId(values)
  const { supplierId, quantity, recipientName, proofReference, acceptedDate, accepted } = values
  // The requirement row gives the id; kind and product are read from the order's line. It is
  // undefined while nothing is chosen, and `ready` then blocks the form, so `Number(line?.id)` is
  // never sent as NaN.
  const line = order.lines.find(({ id }) => id === requirement.row?.id)
  const service = line?.kind === 'service'
  // Taken for a supplier's delivery unread, goods that have left our shelves would stay in the books.
  const asksRoute = fromStock && (!line || Boolean(line.productId))
  // A hand-picked route wins. Otherwise a user without `fromStock` gets 'direct_supplier' at once,
  // as does a line without a product. A user with `fromStock` and a product line gets '', which
  // keeps the form from being ready until a route is picked.
  const route = values.route || (asksRoute ? '' : 'direct_supplier')
  // A service overrules the route: even if 'warehouse' was picked for an earlier line, both flags
  // are false, so it goes through `recordAcceptance` and needs no supplier.
  const dispatching = route === 'warehouse' && !service
  const bySupplier = route === 'direct_supplier' && !service

  // Shown under the supplier field to those who can't pick the warehouse route, to tell them where
  // such goods are recorded instead.
  const ownStockHelp =
    order.originKind === 'tender'
      ? l(
          'Goods from your own stock are delivered in the tender, and then linked above.',
          'Ibiva mu bubiko bwawe bitangirwa mu isoko, hanyuma bigahuzwa hejuru.',
        )
      : l(
          'Goods from your own stock are recorded by the Owner or the Inventory Manager.',
          'Ibiva mu bubiko bwawe byandikwa na nyir’ubucuruzi cyangwa ushinzwe ububiko.',
        )

  // If the call fails, nothing below it runs: the choice and the typed values stay as they were
  // for another try.
  const record = async () => {
    await api.customerOrders[dispatching ? 'dispatchWarehouse' : 'recordAcceptance']({
      requestId,
      orderId: order.id,
      lineId: Number(line?.id),
      kind: service ? 'service' : 'direct_supplier',
      ...(bySupplier && { supplierId: Number(supplierId) }),
      quantity: Number(quantity),
      recipientName,
      proofReference,
      proofLineNumber: Number(values.proofLineNumber),
      acceptedDate,
      accepted,
    })
    // With several rows left, this clears the choice, so the next quantity needs a line chosen
    // afresh. A single remaining row stays chosen.
    requirement.markUsed()
    // Supplier, recipient, document line number and date stay for the next entry. A warehouse
    // route stays too, but a supplier route goes back to '' and is asked for again where it
    // matters. Clearing `accepted` means that each entry is confirmed on its own.
    set({ quantity: '', proofReference: '', accepted: false, route: route === 'warehouse' ? route : '' })
    await refresh()
    toast.success(l('Delivery accepted', 'Iyakira ryemejwe'))
  }
  // Opens by itself while lines remain to be delivered, except for an order from a tender, which
  // starts folded. Changing the route also clears `accepted`, since the confirmation was given for
  // the other route. A supplier is required only when `bySupplier` holds, the same condition that
  // shows its field.
  return (
    <Task
      title={l('Record accepted delivery / service', 'Andika ibyatanzwe cyangwa serivisi byemejwe')}
      help={l(
        'Choose the actual delivery route. Supplier-direct goods and services do not change stock. Warehouse goods require a mapped inventory product in the same base unit. Enter the signed document reference and line number.',
        'Hitamo uburyo ibicuruzwa byatanzwemo. Ibyatanzwe n’utanga ibicuruzwa na serivisi ntibigabanya stock. Ibiva mu bubiko bigomba guhuzwa n’igicuruzwa n’igipimo cya stock. Andika nimero y’inyandiko yasinywe n’umurongo wayo.',
      )}
      due={order.originKind !== 'tender' && requirement.rows.length > 0}
    >
      <Form
        submitLabel={l('Record acceptance', 'Bika iyakira')}
        ready={Boolean(
          line && route && accepted && quantity && proofReference && recipientName && (supplierId || !bySupplier),
        )}
        onSubmit={record}
      >
        <div className="fields three">
          {fromStock && (
            <SelectField
              label={l('Goods delivery route', 'Uburyo bwo gutanga ibicuruzwa')}
              options={[
                ...(asksRoute ? [['', l('Choose how they were delivered', 'Hitamo uko byatanzwe')] as const] : []),
                ['direct_supplier', l('Supplier directly to customer', 'Utanga ibicuruzwa abigeza ku mukiriya')],
                [
                  'warehouse',
                  l('From our warehouse — deduct stock', 'Biva mu bubiko bwacu — bigabanya stock'),
                  links.postedSales.length > 0,
                ],
              ]}
              value={route}
              onChange={(route) => set({ route, accepted: false })}
              help={
                bySupplier &&
                line?.productId &&
                links.postedSales.length === 0 &&
                l(
                  'If you enter the supplier’s invoice as a delivery, choose “From our warehouse”.',
                  'Niba wandika fagitire y’uwabitanze nk’ibyakiriwe, hitamo “Biva mu bubiko bwacu”.',
                )
              }
            />
          )}
          <RequirementField {...requirement} />
          {bySupplier && (
            <SelectField
              label={say('supplier')}
              options={choices(l('Choose supplier', 'Hitamo utanga ibicuruzwa'), suppliers, ({ name }) => name)}
              {...field('supplierId')}
              help={!fromStock && ownStockHelp}
            />
          )}
          <NumberField label={l('Accepted quantity', 'Ingano yakiriwe')} {...field('quantity')} />
          <Field label={l('Receiving person', 'Uwakiriye')} {...field('recipientName')} />
          <Field
            label={l('Acceptance document reference', 'Nimero y’inyandiko y’iyakira')}
            {...field('proofReference')}
          />
          <NumberField
            label={l('Document line number', 'Umurongo ku nyandiko')}
            step="1"
            {...field('proofLineNumber')}
          />
          <DateField
            label={l('Acceptance date', 'Itariki byakiriweho')}
            min={order.orderDate}
            {...field('acceptedDate')}
          />
        </div>
        {dispatching && (
          <Notice
            type="info"
            message={l(
              'Warehouse dispatch deducts the mapped inventory product now. Confirm the goods left our stock and the recipient accepted them. Tender-reserved quantities remain protected. Leave out till sales.',
              'Itangwa rigabanya stock y’igicuruzwa gihujwe. Emeza ko ibicuruzwa byavuye mu bubiko kandi byakiriwe. Ibyabikiwe amasoko birarindwa. Ntushyiremo ibyagurishijwe kuri till.',
            )}
          />
        )}
        <Checkbox
          label={l(
            'Goods dispatched / service completed and recipient accepted',
            'Ibicuruzwa byatanzwe / serivisi yarangiye kandi byemejwe n’uwakiriye',
          )}
          {...field('accepted')}
        />
      </Form>
    </Task>
  )
}
