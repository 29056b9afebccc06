/*
 * Lays out one customer order as a document to read: heading, facts, priced lines, amendments and
 * stored originals. Orders of this device and connected copies share the view. isPeers tells them
 * apart once, and for a copy own stays undefined, which leaves out the total, the notes, the
 * amendments and the originals. Nothing here alters the order; the one action fetches a copy of an
 * original through the API.
 */
import { dotted } from '../../../shared/format/joined.ts'
import { formatDay } from '../../kit/format/dates.ts'
import {
  Badge,
  Button,
  type Column,
  Facts,
  PagedTable,
  saveExport,
  TwoLines,
  useAction,
  useApi,
} from '../../kit/index.ts'
import { Entries } from './parts.tsx'
import { isPeers, type OwnOrder, type ShownOrder } from './records.ts'
import { formatOrderMoney, measured, OrderBadge, originLabels, useOrderText } from './words.tsx'

type Line = ShownOrder['lines'][number]

/** The order as the customer gave it, with its latest amendment. */
export function CustomerOrderDocumentView({ order }: { readonly order: ShownOrder }) {
  const { t, l, say } = useOrderText()
  // Whatever only an own order has must be read through own, never through order, so that the
  // compiler insists on the check for a copy.
  const own = isPeers(order) ? undefined : order
  const { originKind, deliveryDeadline } = order
  // Amounts come in minor units and are shown with the order's own currency and decimals. A
  // missing amount is passed on as it is, so formatOrderMoney decides what stands in its place.
  const money = (minor: number | null | undefined) =>
    formatOrderMoney(minor, order.currencyCode, order.currencyPrecision)
  const columns: Column<Line>[] = [
    {
      title: say('description'),
      cell: ({ description, specification }) => <TwoLines title={description} detail={specification} />,
    },
    { title: say('orderedQuantity'), number: true, cell: ({ quantity, unit }) => measured(quantity, unit) },
    { title: say('unitPrice'), number: true, cell: ({ unitPriceMinor }) => money(unitPriceMinor) },
    { title: t('tax'), number: true, cell: ({ taxMinor }) => money(taxMinor) },
    { title: l('Gross amount', 'Igiteranyo'), number: true, cell: ({ grossMinor }) => money(grossMinor) },
  ]
  // Serves both as the label of the whole list and as the start of each title, so revision 2 is
  // headed 'Amendment 2'.
  const amendment = l('Amendment', 'Ivugurura')
  // A missing deadline is passed on without calling formatDay, and a copy's notes come out as
  // undefined. Originals is mounted only when there is at least one document, so it need not deal
  // with an empty list.
  return (
    <section className="panel record-head order-document" aria-label={order.orderNumber}>
      <header>
        <div>
          <p>{dotted(l('Customer PO', 'Komande y’umukiriya'), order.orderNumber)}</p>
          <h2>
            {dotted(order.customerName, order.customerReference)} <OrderBadge state={order.status} />
            <Badge tone={own ? undefined : 'info'}>
              {own
                ? l('Captured locally', 'Yabitswe kuri iki gikoresho')
                : l('Connected copy · read only', 'Kopi ihujwe · gusoma gusa')}
            </Badge>
          </h2>
        </div>
        {own && <strong>{money(own.grossMinor)}</strong>}
      </header>
      <Facts
        rows={[
          [say('origin'), originKind === 'direct' ? say('direct') : l(...originLabels[originKind])],
          [say('orderDate'), formatDay(order.orderDate)],
          [say('deadline'), deliveryDeadline && formatDay(deliveryDeadline)],
          [say('destination'), order.destination],
          [say('notes'), own?.notes],
        ]}
      />
      <PagedTable<Line> label={say('lines')} columns={columns} rows={order.lines} empty={null} />
      {own && (
        <Entries
          label={amendment}
          entries={own.amendments.map(({ revision, reason }) => ({
            title: `${amendment} ${revision}`,
            detail: reason,
          }))}
        />
      )}
      {own && own.originalDocuments.length > 0 && <Originals order={own} />}
    </section>
  )
}

function Originals({ order }: { readonly order: OwnOrder }) {
  const api = useApi()
  const { l } = useOrderText()
  // One busy flag serves all rows: while one original is being saved, the buttons of the others
  // are disabled too.
  const [run, busy] = useAction()
  // The API needs the order's id as well as the attachment's. The result of saveExport is
  // returned, not dropped, so that run can follow the download to its end.
  const save = (attachmentId: number) =>
    saveExport(
      api.customerOrders.exportOriginal({ orderId: order.id, attachmentId }),
      l('Original downloaded', 'Umwimerere wasohowe'),
    )
  return (
    <div className="order-entries">
      <ul>
        {order.originalDocuments.map(({ id, name }) => (
          <li key={id} className="row">
            <TwoLines
              title={name}
              detail={l('Original stored on this device', 'Umwimerere ubitswe kuri iki gikoresho')}
            />
            <Button look="text" icon="download" disabled={busy} onClick={() => run(() => save(id))}>
              {l('Save original copy', 'Bika kopi y’umwimerere')}
            </Button>
          </li>
        ))}
      </ul>
    </div>
  )
}
