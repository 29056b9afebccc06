/*
 * Shows one order with the actions that its status allows, its lines grouped by preparation
 * station and the lines taken off it. Actions on the order go through one path: call the server,
 * take the changed order from its answer, show it here and pass it to the caller for the list. A
 * refused change loads the order anew instead. Dialogs for the ticket, for editing and for
 * cancelling hang on a single task state, so one at most is open.
 */
import { useState } from 'react'
import { dotted } from '../../../shared/format/joined.ts'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import { isOrderEditable, isOrderOpen } from '../../../shared/orderStatus.ts'
import {
  Button,
  Dialog,
  Disclosure,
  Facts,
  Field,
  Panel,
  toast,
  useAction,
  useApi,
  useLoad,
  useSession,
} from '../../kit/index.ts'
import type { TextKey } from '../../text/index.ts'
import type { SellableProduct } from '../checkout/cart.ts'
import { EditOrderDialog } from './EditOrderDialog.tsx'
import { OrderStatus } from './OrderStatus.tsx'
import { estimatedTotal, type Order, orderTitle } from './orders.ts'
import { StationCard, TicketDialog } from './stations.tsx'

interface Props {
  readonly id: number
  /** Loads the list anew. */
  readonly onChanged: (order: Order) => Promise<void>
  readonly onCheckout: () => void
}

/**
 * Each kind carries what its dialog needs. Editing keeps its own order and products, fetched when
 * it was opened, so a later reload of the record doesn't swap them under the user's hands.
 */
type Task =
  | { readonly open: 'cancel' }
  | { readonly open: 'ticket'; readonly station: string }
  | { readonly open: 'edit'; readonly order: Order; readonly products: readonly SellableProduct[] }

/** One order, station by station, with its next step on top. */
export function OrderRecord({ id, onChanged, onCheckout }: Props) {
  const api = useApi()
  const { t, money } = useSession()
  const [run, busy] = useAction()
  const { data: order, reload, show: showOrder } = useLoad(() => api.orders.get(id), [api, id], { retries: true })
  const [task, setTask] = useState<Task>()
  // Must stay below the last hook, as React needs the same hooks at each render; a new one belongs
  // above. From here on the order is known to be there.
  if (!order) return <Panel fill>{null}</Panel>

  const close = () => setTask(undefined)
  // Updates this record at once and returns the caller's promise, so that whoever awaits it also
  // waits for the list.
  const show = (changed: Order) => {
    showOrder(changed)
    return onChanged(changed)
  }
  // The work comes as a function, so that the call starts inside run and its failure is handled
  // there. The key names the message for success.
  const change = async (work: () => Promise<Order>, done: TextKey) => {
    // When the server refuses, the steps after the call are skipped: a cancel dialog stays open
    // with its reason, and the reload below shows how the order stands.
    const isDone = await run(async () => {
      const changed = await work()
      toast.success(t(done))
      close()
      await show(changed)
    })
    // It may have been paid elsewhere, and would go on offering what was refused.
    if (!isDone) await reload()
  }
  // Concerns one station and not the whole order; the order's own status comes back with the
  // server's answer.
  const mark = (station: string, status: 'preparing' | 'ready') =>
    change(
      () => api.orders.updateStationStatus({ orderId: id, station, status }),
      status === 'ready' ? 'stationMarkedReady' : 'stationMarkedPreparing',
    )
  /** From the order as it is now: another window may have added to it, or taken its money. */
  const edit = () =>
    run(async () => {
      // The dialog needs both, so they are fetched side by side, and a failure of either opens
      // nothing.
      const [present, products] = await Promise.all([api.orders.get(id), api.catalog.listSellable()])
      // Judged by the order just fetched, not by the one on screen. If it was checked out in the
      // meantime, a message gives its number and status in place of the dialog.
      if (isOrderEditable(present.status)) setTask({ open: 'edit', order: present, products })
      else toast.info(`${present.orderNumber} · ${t(`orderStatus_${present.status}`)}`)
      // Done in both cases: behind the dialog stands the same revision that is being edited, and a
      // refused edit leaves the buttons of the new status.
      await show(present)
    })
  // Governs the footer and the marking of stations; tickets remain within reach when the order is
  // closed.
  const isOpen = isOrderOpen(order.status)
  // Checkout is offered for an open order at whatever stage, but gives up the primary look once
  // serving is the next step. Map.groupBy keeps the stations in the order of their first line:
  // lines for Kitchen, Bar, Kitchen give a Kitchen card with two lines, then a Bar card with one.
  return (
    <>
      <section className="panel record-head" aria-label={order.orderNumber}>
        <header>
          <div>
            <p>
              {t('commande')} · {t('revision')} {order.revision}
            </p>
            <h2>
              {order.orderNumber} <OrderStatus status={order.status} />
            </h2>
            <p>
              {t('takenBy')}: {order.createdBy}
            </p>
          </div>
          {order.items.length > 0 && <strong className="num">{money(estimatedTotal(order.items))}</strong>}
        </header>
        <Facts
          rows={[
            [t('orderNote'), order.note],
            [t('receipt'), order.saleNumber],
          ]}
        />
        {isOpen && (
          <footer>
            {order.status === 'ready' && (
              <Button
                look="primary"
                disabled={busy}
                onClick={() => change(() => api.orders.markServed({ orderId: id }), 'commandeMarkedServed')}
              >
                {t('markServed')}
              </Button>
            )}
            <Button look={order.status === 'ready' ? 'plain' : 'primary'} waitsWhenNew onClick={onCheckout}>
              {t('checkoutCommande')}
            </Button>
            {isOrderEditable(order.status) && (
              // Cancelled elsewhere, this order gives way to the next table's, which an impatient press would change.
              <Button waitsWhenNew disabled={busy} onClick={edit}>
                {t('editCommande')}
              </Button>
            )}
            <Button look="text danger" className="end" onClick={() => setTask({ open: 'cancel' })}>
              {t('cancelCommande')}
            </Button>
          </footer>
        )}
      </section>
      {[...Map.groupBy(order.items, (line) => line.preparationStation)].map(([station, lines]) => (
        <StationCard
          key={station}
          station={station}
          lines={lines}
          busy={busy}
          onMark={isOpen ? (status) => mark(station, status) : undefined}
          onTicket={() => setTask({ open: 'ticket', station })}
        />
      ))}
      {order.cancelledItems.length > 0 && <RemovedLines order={order} />}
      {task?.open === 'ticket' && (
        <TicketDialog order={order} station={task.station} onClose={close} onRecorded={show} />
      )}
      {task?.open === 'edit' && (
        <EditOrderDialog order={task.order} products={task.products} onClose={close} onSaved={show} />
      )}
      {task?.open === 'cancel' && (
        <CancelDialog
          order={order}
          busy={busy}
          onClose={close}
          onCancel={(reason) => change(() => api.orders.cancel({ orderId: id, reason }), 'commandeCancelled')}
        />
      )}
    </>
  )
}

/**
 * Rendered by the record when there is at least one such line. A missing or empty reason shows as
 * a dash.
 */
function RemovedLines({ order: { cancelledItems } }: { readonly order: Order }) {
  const { t } = useSession()
  return (
    <Disclosure title={`${t('removedCommandeItems')} (${cancelledItems.length})`}>
      <ul className="order-lines">
        {cancelledItems.map(({ id, quantity, productName, cancelReason }) => (
          <li key={id}>
            {formatQuantity(quantity)} × {productName}
            <small>{cancelReason || '—'}</small>
          </li>
        ))}
      </ul>
    </Disclosure>
  )
}

interface CancelProps {
  readonly order: Order
  /**
   * The record's shared flag, so it is also set while another action on the order is running.
   */
  readonly busy: boolean
  readonly onClose: () => void
  /**
   * Gets the text as typed, with spaces at its ends still in place.
   */
  readonly onCancel: (reason: string) => void
}

function CancelDialog({ order, busy, onClose, onCancel }: CancelProps) {
  const { t } = useSession()
  // Lives as long as the dialog is open, so a reason that was given up doesn't come back at the
  // next opening.
  const [reason, setReason] = useState('')
  // A reason is compulsory: three spaces trim to '' and keep the submit button disabled.
  return (
    <Dialog
      title={dotted(t('cancelCommande'), orderTitle(order))}
      description={t('cancelCommandeHelp')}
      size="narrow"
      danger
      onClose={onClose}
      onSubmit={() => onCancel(reason)}
      submitLabel={t('confirmCancellation')}
      submitDisabled={!reason.trim()}
      busy={busy}
    >
      <Field label={t('reason')} maxLength={250} value={reason} onChange={setReason} />
    </Dialog>
  )
}
