import './restaurant.css'
import { useState } from 'react'
import { formatDateTime } from '../../kit/format/dates.ts'
import {
  Badge,
  EmptyState,
  Page,
  PaginationBar,
  Panel,
  Register,
  RegisterRows,
  TableToolbar,
  Tabs,
  useApi,
  useLoad,
  usePages,
  useSession,
} from '../../kit/index.ts'
import { OrderRecord } from './OrderRecord.tsx'
import { OrderStatus } from './OrderStatus.tsx'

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
  const [search, setSearch] = useState('')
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
        <Orders scope={scope} search={search} onSearch={setSearch} onCheckout={onCheckout} />
      </Tabs>
    </Page>
  )
}

/** It mostly names the table. A long one would push the other orders out of sight. */
const shortNote = (note: string | null) => (note && note.length > 40 ? `${note.slice(0, 40)}…` : note)

interface OrdersProps extends Props {
  readonly scope: Scope
  readonly search: string
  readonly onSearch: (text: string) => void
}

function Orders({ scope, search, onSearch, onCheckout }: OrdersProps) {
  const api = useApi()
  const { t, lang, money } = useSession()
  const { page, pageSize, bar } = usePages(25, search)
  const { data, current, reload } = useLoad(
    () => api.orders.list({ scope, search, page, pageSize }),
    [api, scope, search, page, pageSize],
    { typed: search },
  )
  const [wanted, setWanted] = useState<number>()
  const chosen = (data?.rows.find(({ id }) => id === wanted) ?? data?.rows[0])?.id
  /** Keeps to the order that was shown, for the first one may be another table's by now, or to one chosen meanwhile. */
  const loadAnew = () => {
    setWanted((now) => (now === wanted ? chosen : now))
    return reload()
  }
  return (
    <Register
      outdated={!current}
      list={
        <Panel fill title={t(titles[scope])} actions={data && <Badge>{data.total}</Badge>}>
          <TableToolbar search={search} onSearch={onSearch} placeholder={t('searchCommandes')} />
          <RegisterRows
            label={t(titles[scope])}
            rows={data?.rows}
            outdated={!current}
            chosen={chosen}
            onChoose={setWanted}
            show={(order) => ({
              title: order.orderNumber,
              figure: money(order.estimatedTotal),
              detail: [shortNote(order.note), order.createdBy, formatDateTime(order.createdAt, lang)]
                .filter(Boolean)
                .join(' · '),
              state: <OrderStatus status={order.status} />,
            })}
            empty={<EmptyState icon="sales" title={t('noCommandes')} />}
          />
          {data && (data.total > 10 || page > 1) && <PaginationBar {...bar(data.total)} />}
        </Panel>
      }
    >
      {chosen === undefined ? (
        <Panel fill>{data && <EmptyState icon="sales" title={t('selectCommande')} />}</Panel>
      ) : (
        // Anew for each order, so that no button ever stands under the wrong one.
        <OrderRecord key={chosen} id={chosen} onChanged={loadAnew} onCheckout={() => onCheckout(chosen)} />
      )}
    </Register>
  )
}
