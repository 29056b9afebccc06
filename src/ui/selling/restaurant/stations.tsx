import { useRef } from 'react'
import { flushSync } from 'react-dom'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import { rolledUpStatus } from '../../../shared/orderStatus.ts'
import { formatDateTime } from '../../kit/format/dates.ts'
import { unitLabel } from '../../kit/format/units.ts'
import { Button, Dialog, printOnly, toast, useAction, useApi, useSession, useText } from '../../kit/index.ts'
import { OrderStatus } from './OrderStatus.tsx'
import type { Order, OrderLine } from './orders.ts'

/** Behind what is made already: a line that was added later brings the whole list to the station again. */
function Made({ line }: { readonly line: OrderLine }) {
  const { t } = useText()
  return line.status === 'ready' && <span className="good"> ✓ {t('orderStatus_ready')}</span>
}

interface StationCardProps {
  readonly station: string
  readonly lines: readonly OrderLine[]
  readonly busy: boolean
  /** None once the order is closed. */
  readonly onMark: ((status: 'preparing' | 'ready') => void) | undefined
  readonly onTicket: () => void
}

/** What one station has to make of an order, and how far it is. */
export function StationCard({ station, lines, busy, onMark, onTicket }: StationCardProps) {
  const { t, lang } = useSession()
  const status = rolledUpStatus(lines)
  return (
    <section className="panel station" aria-label={station}>
      <header>
        <div>
          <h3>{station}</h3>
          <p>
            {lines.length} {t('lines')}
          </p>
        </div>
        <OrderStatus status={status} />
      </header>
      <ul className="order-lines">
        {lines.map((line) => (
          <li key={line.id}>
            <b>
              {formatQuantity(line.quantity)} {unitLabel(line.unit, line.quantity, lang)}
            </b>{' '}
            × {line.productName}
            <Made line={line} />
            {line.note && (
              <small>
                {t('note')}: {line.note}
              </small>
            )}
          </li>
        ))}
      </ul>
      <footer>
        <Button look="text" icon="print" onClick={onTicket}>
          {t(lines.some((line) => line.ticketPrintedAt) ? 'reprintTicket' : 'printTicket')}
        </Button>
        {onMark && status === 'sent' && (
          <Button size="small" disabled={busy} onClick={() => onMark('preparing')}>
            {t('markPreparing')}
          </Button>
        )}
        {onMark && (status === 'sent' || status === 'preparing') && (
          <Button size="small" icon="check" disabled={busy} onClick={() => onMark('ready')}>
            {t('markReady')}
          </Button>
        )}
      </footer>
    </section>
  )
}

interface TicketProps {
  readonly order: Order
  readonly station: string
}

/**
 * A ticket whose print can't be recorded is not printed: an edit would not know of that paper. What is printed is the
 * order as it was recorded, with all that another window has changed since the dialog opened.
 */
export function TicketDialog({
  order,
  station,
  onClose,
  onRecorded,
}: TicketProps & { readonly onClose: () => void; readonly onRecorded: (order: Order) => void }) {
  const api = useApi()
  const { t, l } = useSession()
  const [run, busy] = useAction()
  const paper = useRef<HTMLDivElement>(null)
  const print = () =>
    run(async () => {
      const { order: recorded } = await api.orders.recordTicketPrint({ orderId: order.id, station })
      // At once: the ticket below shows it, and is what is printed.
      flushSync(() => onRecorded(recorded))
      const ticket = paper.current?.firstElementChild
      if (!recorded.items.some((line) => line.preparationStation === station)) {
        const nothing = l('nothing is left to prepare', 'nta gisigaye cyo gutegura')
        toast.info(`${order.orderNumber} · ${station}: ${nothing}`)
        onClose()
      } else if (ticket) await printOnly(ticket)
    })
  return (
    <Dialog
      title={`${station} · ${order.orderNumber}`}
      size="narrow"
      onClose={onClose}
      // Closed before the answer, it would leave a print on record that is on no paper.
      busy={busy}
      actions={
        <>
          <Button onClick={onClose} disabled={busy}>
            {t('close')}
          </Button>
          <Button look="primary" icon="print" busy={busy} onClick={print} data-focus>
            {t('printTicket')}
          </Button>
        </>
      }
    >
      <div ref={paper} className="ticket-preview">
        <Ticket order={order} station={station} />
      </div>
    </Dialog>
  )
}

function Ticket({ order, station }: TicketProps) {
  const { t, l, lang, settings } = useSession()
  const lines = order.items.filter((line) => line.preparationStation === station)
  return (
    <article className="ticket">
      <header>
        <p>{settings.shopName}</p>
        <strong>{station}</strong>
      </header>
      <div>
        <p className="strong">
          {t('commande')}: {order.orderNumber}
        </p>
        <p>
          {t('revision')}: {order.revision}
        </p>
        {order.revision > 1 && <p className="strong">{l('Replaces any earlier ticket', 'Isimbura ticket yabanje')}</p>}
        <p>{formatDateTime(order.createdAt, lang)}</p>
        <p>
          {t('takenBy')}: {order.createdBy}
        </p>
      </div>
      <ul>
        {lines.map((line) => (
          <li key={line.id}>
            <b>
              {formatQuantity(line.quantity)} × {line.productName}
            </b>
            <Made line={line} />
            {line.note && <p>{line.note}</p>}
          </li>
        ))}
      </ul>
      {order.note && (
        <p>
          <b>{t('orderNote')}:</b> {order.note}
        </p>
      )}
      <footer>{order.orderNumber} · ORVANTA</footer>
    </article>
  )
}
