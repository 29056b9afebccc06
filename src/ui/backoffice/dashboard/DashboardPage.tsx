import './dashboard.css'
import type { Answer } from '../../bridge.ts'
import { formatDayHeading } from '../../kit/format/dates.ts'
import {
  Badge,
  Button,
  EmptyState,
  Icon,
  MetricCard,
  Page,
  Panel,
  useApi,
  useLoad,
  useSession,
} from '../../kit/index.ts'
import type { PageKey } from '../../shell/navigation.ts'

const quickActions = [
  { page: 'pos', icon: 'pos', label: 'newSale' },
  { page: 'inventory', icon: 'inventory', label: 'inventory' },
  { page: 'users', icon: 'users', label: 'users' },
] as const

/** Where the owner starts: the ways into the business, and what needs buying. */
export function DashboardPage({ navigate }: { readonly navigate: (page: PageKey) => void }) {
  const api = useApi()
  const { t, lang } = useSession()
  const { data: products } = useLoad(() => api.products.list({}), [])
  const toInventory = () => navigate('inventory')
  return (
    <Page
      title={t('dashboard')}
      eyebrow={formatDayHeading(new Date(), lang)}
      actions={
        <Badge tone="good" icon="check">
          {t('localDatabase')}
        </Badge>
      }
    >
      <div className="quick-actions">
        {quickActions.map(({ page, icon, label }) => (
          <button key={page} type="button" onClick={() => navigate(page)}>
            <Icon name={icon} size={22} weight={1.75} />
            {t(label)}
          </button>
        ))}
      </div>
      <Panel
        title={t('inventoryHealth')}
        actions={
          <Button look="text" iconAfter="forward" onClick={toInventory}>
            {t('view')}
          </Button>
        }
      >
        {products?.length === 0 ? (
          <EmptyState
            title={t('noProductsYet')}
            action={
              <Button icon="add" onClick={toInventory}>
                {t('addProduct')}
              </Button>
            }
          />
        ) : (
          <InventoryHealth products={products} />
        )}
      </Panel>
    </Page>
  )
}

function InventoryHealth({ products }: { readonly products: Answer<'products', 'list'> | undefined }) {
  const { t, money } = useSession()
  const stocked = products?.filter(({ isActive }) => isActive) ?? []
  const low = stocked.filter(({ stockQuantity, lowStockThreshold }) => stockQuantity <= lowStockThreshold).length
  const out = stocked.filter(({ stockQuantity }) => stockQuantity <= 0).length
  const value = stocked.reduce((sum, { stockQuantity, costPrice = 0 }) => sum + stockQuantity * costPrice, 0)
  // Until the figures are known their places stay empty: a 0 would be read as one.
  const known = (figure: string | number) => (products ? figure : '\u00a0')
  return (
    <div className="metrics">
      <MetricCard label={t('products')} value={known(stocked.length)} />
      <MetricCard label={t('lowStock')} value={known(low)} {...(low > 0 && { tone: 'warn' })} />
      <MetricCard label={t('outOfStock')} value={known(out)} {...(out > 0 && { tone: 'danger' })} />
      <MetricCard label={t('stockValue')} value={known(money(value))} />
    </div>
  )
}
