import './restaurant.css'
import { useState } from 'react'
import { dotted } from '../../../shared/format/joined.ts'
import { formatDateTime } from '../../kit/format/dates.ts'
import {
  Badge,
  EmptyState,
  type ListView,
  Page,
  PaginationBar,
  Panel,
  Register,
  RegisterRows,
  TableToolbar,
  Tabs,
  useApi,
  useList,
  useListView,
  useSession,
} from '../../kit/index.ts'
import { OrderRecord } from './OrderRecord.tsx'
import { OrderStatus } from './OrderStatus.tsx'
import { type Order, orderTitle } from './orders.ts'

const titles = { active: 'activeCommandes', history: 'commandeHistory' } as const
type Scope = keyof typeof titles

interface Props {
  /** Takes the order to the till. */
  readonly onCheckout: (orderId: number) => void
}

/** Where the orders that the till has sent are followed, from their stations to their payment. */
export function CommandesPage({ onCheckout }: Props) {
  const { t } = useSession()
  const [scope, setScope] = useState<Scope>('active')
  const view = useListView({ scope })
  return (
    <Page eyebrow={t('preparationRouting')} title={t('commandes')} subtitle={t('commandesSubtitle')}>
      <Tabs
        label={t('commandes')}
        options={[
          ['active', t(titles.active)],
          ['history', t(titles.history)],
        ]}
        value={scope}
        onChange={setScope}
      >
        <Orders view={view} onCheckout={onCheckout} />
      </Tabs>
    </Page>
  )
}

type OrdersView = ListView<{ readonly scope: Scope }>

/** The order beside the list. */
interface Shown {
  /** What the list was asked when it was chosen. */
  readonly asked: OrdersView['asked']
  /** None is the first of the list. */
  readonly id?: number | undefined
  /** Also once it was paid elsewhere and is no longer listed: its other stations still need their tickets. */
  readonly stays?: boolean
}

interface OrdersProps extends Props {
  readonly view: OrdersView
}

function Orders({ view, onCheckout }: OrdersProps) {
  const api = useApi()
  const { t, lang, money } = useSession()
  const { rows, outdated, bar, reload } = useList(view, api.orders.list)
  const { asked } = view
  const title = t(titles[asked.scope])
  const [shown, setShown] = useState<Shown>({ asked })
  const isKept = shown.stays || outdated || rows?.some(({ id }) => id === shown.id)
  const chosen = (isKept ? shown.id : undefined) ?? rows?.[0]?.id
  if (JSON.stringify(shown.asked) !== JSON.stringify(asked)) {
    // What a search has shown stays when it is cleared, or what stood there before one that found nothing: also if the
    // list has it on another page. Whoever looks for the same table later wants its next party, not the one that has paid.
    setShown({ asked, id: chosen, stays: shown.asked.search !== '' && asked.search === '' })
  } else if (asked.search && !outdated && chosen !== undefined && chosen !== shown.id) {
    setShown({ asked, id: chosen })
  }
  /** Keeps to the order that was shown, or to one chosen meanwhile. A cancelled one gives way. */
  const loadAnew = async ({ id, status }: Order) => {
    const isCancelled = status === 'cancelled'
    setShown((now) => (now === shown ? { asked, id: chosen, stays: !isCancelled } : now))
    await reload()
    // Else the next search would bring it back.
    if (isCancelled) setShown((now) => (now.id === id ? { asked: now.asked } : now))
  }
  return (
    <Register
      outdated={outdated}
      list={
        <Panel fill title={title} actions={rows && <Badge>{bar.total}</Badge>}>
          <TableToolbar {...view.toolbar} placeholder={t('searchCommandes')} />
          <RegisterRows
            label={title}
            rows={rows}
            outdated={outdated}
            chosen={chosen}
            onChoose={(id) => setShown({ asked, id, stays: true })}
            show={(order) => ({
              title: orderTitle(order),
              figure: money(order.estimatedTotal),
              detail: dotted(order.createdBy, formatDateTime(order.createdAt, lang)),
              state: <OrderStatus status={order.status} />,
            })}
            empty={<EmptyState icon="sales" title={t('noCommandes')} />}
          />
          {(bar.total > 10 || bar.page > 1) && <PaginationBar {...bar} />}
        </Panel>
      }
    >
      {chosen === undefined ? (
        <Panel fill>{rows && <EmptyState icon="sales" title={t('selectCommande')} />}</Panel>
      ) : (
        // Anew for each order, so that no button ever stands under the wrong one.
        <OrderRecord key={chosen} id={chosen} onChanged={loadAnew} onCheckout={() => onCheckout(chosen)} />
      )}
    </Register>
  )
}
