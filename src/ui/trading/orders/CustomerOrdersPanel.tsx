/*
 * Shows the register of customer orders to those who may view it, and switches between the list,
 * one opened order and the form for a new one. Two states pick the face: a chosen id shows that
 * order, sources without a chosen id show the form, and neither leaves the list. Moves between
 * them go through show, which sets both states together, except that the form opens when its
 * sources arrive. The list is loaded here and reloaded after a capture, a cancelled form or a
 * change to an order.
 */
import '../lineForm.css'
import './orders.css'
import { useEffectEvent, useState } from 'react'
import { type TenderAccess, tenderAccessV24 } from '../../../shared/tenders/access.ts'
import { formatDay } from '../../kit/format/dates.ts'
import {
  Button,
  type Column,
  EmptyState,
  PagedTable,
  PageErrorProvider,
  Panel,
  toast,
  useAction,
  useApi,
  useLoad,
  usePageError,
  useSession,
} from '../../kit/index.ts'
import { CaptureForm } from './CaptureForm.tsx'
import { OrderRecord } from './OrderRecord.tsx'
import type { OpenTender } from './progress/progress.ts'
import type { ListedOrder, OrderSources } from './records.ts'
import { OrderBadge, originLabels, useOrderText } from './words.tsx'

interface Props {
  readonly onOpenTender: OpenTender
}

/**
 * The key holds the right to capture, so when that right changes, say from 'true' to 'false', the
 * register is mounted afresh. An open form goes with it, because its sources are state of the old
 * one.
 */
export function CustomerOrdersPanel(props: Props) {
  const { user, settings } = useSession()
  const access = tenderAccessV24(settings, user.role)
  return access.canView ? (
    <CustomerOrdersRegister key={`${access.canCaptureCustomerPo}`} {...props} access={access} />
  ) : null
}

/** Three faces: the list, one order, and the form for a new one. */
function CustomerOrdersRegister({ access, onOpenTender }: Props & { readonly access: TenderAccess }) {
  const api = useApi()
  const { l, say } = useOrderText()
  const { error, clearError } = usePageError()
  const [run, busy] = useAction()
  // The same rows fill the table and are handed to the capture form as orders.
  const { data, loading, reload } = useLoad(() => api.customerOrders.list({ summary: true }), [api])
  // Undefined means that no order is open. The tests compare with undefined and not by truthiness,
  // so they hold for whatever value an id has.
  const [chosen, setChosen] = useState<ListedOrder['id']>()
  // Asked only when the form opens: they hold the catalogue and every open offer.
  const [sources, setSources] = useState<OrderSources>()
  // Back in sight, the form offers what there is by now.
  const offerAnew = useEffectEvent(async () => {
    // On the first run no form is open, so nothing is requested. As an effect event this reads the
    // current sources, although the load that calls it has no dependencies.
    if (!sources) return
    const present = await api.customerOrders.sources()
    // The form may have been closed while the answer was on its way. The updater looks at the
    // state again: if it is undefined by now it stays so, and a late answer does not reopen the
    // form.
    setSources((old) => old && present)
  })
  useLoad(() => offerAnew(), [])

  // Without an id this leads back to the list. Sources that arrived while an order was open wait
  // unused in the state; clearing them here keeps the form from springing up when that order is
  // left.
  const show = (id?: ListedOrder['id']) => {
    clearError()
    setSources(undefined)
    setChosen(id)
  }
  // Opens the new order straight away, which also closes the form, and reloads so that the hidden
  // list holds it on the way back.
  const captured = (id: number) => {
    show(id)
    toast.success(l('Customer PO captured locally.', 'Komande y’umukiriya yabitswe kuri iki gikoresho.'))
    reload()
  }
  const cancelled = () => {
    show()
    // A save whose answer was lost may have been recorded.
    reload()
  }
  const title = l('Customer POs', 'Komande z’abakiriya')
  const columns = useColumns()
  // The sources may come late: whoever has opened an order meanwhile may be typing there.
  if (sources && chosen === undefined)
    return (
      // Its refusals stay in the form: the page's error line offers a retry that would save nothing.
      <PageErrorProvider>
        <CaptureForm sources={sources} orders={data} onCaptured={captured} onCancel={cancelled} />
      </PageErrorProvider>
    )
  // The key gives each order a record of its own, so nothing typed for one carries over to
  // another. Capturing is barred while the list loads, while an action runs and while a page error
  // stands.
  return (
    <>
      {chosen !== undefined && (
        <OrderRecord
          key={chosen}
          orderId={chosen}
          {...{ access, onOpenTender }}
          onChanged={reload}
          onBack={() => show()}
        />
      )}
      {/* Hidden, not removed: the list comes back on the page where it was left. */}
      <div className="order-list" hidden={chosen !== undefined}>
        <Panel
          flush
          title={title}
          description={l(
            'Local records available on this device. Capture the actual quantities ordered by the customer.',
            'Amakuru aboneka kuri iki gikoresho. Andika ingano nyayo umukiriya yatumije.',
          )}
          actions={
            <div className="row wrap">
              <Button disabled={loading || busy} onClick={() => run(reload)}>
                {say('refresh')}
              </Button>
              {access.canCaptureCustomerPo && (
                <Button
                  look="primary"
                  icon="add"
                  disabled={loading || busy || error !== undefined}
                  onClick={() => run(async () => setSources(await api.customerOrders.sources()))}
                >
                  {say('capture')}
                </Button>
              )}
            </div>
          }
        >
          <p role="status" className="unseen">
            {loading && l('Loading local customer orders…', 'Komande z’abakiriya zirimo gufungurwa…')}
          </p>
          <PagedTable
            label={title}
            columns={columns}
            rows={data}
            onOpen={({ id }) => show(id)}
            empty={
              <EmptyState
                icon="orders"
                title={l(
                  'No customer orders captured on this device.',
                  'Nta komande z’abakiriya zirabikwa kuri iki gikoresho.',
                )}
              />
            }
          />
        </Panel>
      </div>
    </>
  )
}

function useColumns(): Column<ListedOrder>[] {
  const { l, say } = useOrderText()
  return [
    {
      title: l('Customer PO', 'Komande'),
      // Only a cancelled order carries a badge here; for any other status the number stands alone.
      cell: ({ orderNumber, status }) => (
        <>
          <span className="order-number" title={orderNumber}>
            {orderNumber}
          </span>{' '}
          {status === 'cancelled' && <OrderBadge state={status} />}
        </>
      ),
    },
    { title: say('customer'), cell: ({ customerName }) => <b className="strong">{customerName}</b> },
    { title: l('Reference', 'Nimero'), cell: ({ customerReference }) => customerReference },
    { title: l('Order date', 'Itariki'), cell: ({ orderDate }) => formatDay(orderDate) },
    { title: say('origin'), cell: ({ originKind }) => l(...originLabels[originKind]) },
  ]
}
