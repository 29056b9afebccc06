/*
 * Draws those panels of the start page that need nothing beyond the day's snapshot. Each one
 * formats the fields it is given and neither loads nor keeps anything, so one can change without
 * touching the others. A few values are worked out here from several fields, above all where tax
 * has to be told apart from sales and refunds, and there the titles change along with the data.
 */
import { formatQuantity } from '../../../shared/format/numbers.ts'
import { formatDateTime } from '../../kit/format/dates.ts'
import {
  type Column,
  DataTable,
  EmptyState,
  Facts,
  Panel,
  SalesTrendChart,
  SignedAmount,
  TwoLines,
  useSession,
} from '../../kit/index.ts'
import { describeActivity } from '../activity/describeActivity.ts'
import { ActivitySign } from '../activity/signs.tsx'
import { refundsTitle } from '../reports/report.ts'
import type { DashboardSnapshot } from './records.ts'
import { PanelLink } from './watches.tsx'

interface PanelProps {
  readonly today: DashboardSnapshot
}

export function SalesTrend({ today }: PanelProps) {
  const { t, money } = useSession()
  // The sum beside the title is the snapshot's own sales figure. It is not added up from the
  // points of the chart.
  return (
    <Panel eyebrow={t('today')} title={t('salesTrend')} actions={<b className="trend-sum num">{money(today.sales)}</b>}>
      <SalesTrendChart data={today.trend} emptyLabel={t('noSalesTrend')} />
    </Panel>
  )
}

export function InventoryHealth({ today, onOpen }: PanelProps & { readonly onOpen: () => void }) {
  const { t, money } = useSession()
  // The tone is given only above zero: 3 products low on stock are marked 'warn', while 0 stays
  // plain.
  const count = (products: number, tone: string) => <span className={products > 0 ? tone : undefined}>{products}</span>
  return (
    <Panel title={t('inventoryHealth')} actions={<PanelLink label={t('view')} onOpen={onOpen} />}>
      <Facts
        rows={[
          [t('products'), today.products],
          [t('lowStock'), count(today.lowStock, 'warn')],
          [t('outOfStock'), count(today.outOfStock, 'danger')],
          [t('stockValue'), money(today.stockValue)],
        ]}
      />
    </Panel>
  )
}

export function SalesPerformance({ today }: PanelProps) {
  const { t, money } = useSession()
  // Only whether this is zero counts, as it picks the title of the sales column. With salesTax 0
  // and taxRefunds 18 it is 18, so the title still says that tax is left out, which salesTax alone
  // would miss.
  const soldTax = today.salesTax + today.taxRefunds
  const columns: Column<DashboardSnapshot['performance'][number]>[] = [
    { title: t('name'), cell: ({ fullName }) => <b className="strong">{fullName}</b> },
    { title: t(soldTax ? 'salesWithoutTax' : 'sales'), number: true, cell: ({ sales }) => money(sales) },
    { title: t('priceVariance'), number: true, cell: ({ priceVariance }) => <SignedAmount amount={priceVariance} /> },
    { title: t('transactions'), number: true, cell: ({ transactions }) => transactions },
  ]
  // A day without any sellers is left to the table, which gets its own text to show in place of
  // rows.
  return (
    <Panel flush eyebrow={t('today')} title={t('cashierPerformance')}>
      <DataTable
        label={t('cashierPerformance')}
        columns={columns}
        rows={today.performance}
        rowKey={({ id }) => id}
        empty={<EmptyState icon="reports" title={t('noEmployeeSales')} />}
      />
    </Panel>
  )
}

export function BusinessHealth({ today }: PanelProps) {
  const { t, money } = useSession()
  // Refunds without their tax: a total of 118 with 18 of tax gives 100. At zero or below the row
  // is handed undefined and not an amount. Its title is chosen by the same taxRefunds, so that the
  // words fit the figure.
  const refunds = today.refundsTotal - today.taxRefunds
  return (
    <Panel title={t('businessHealth')}>
      <Facts
        rows={[
          [t('itemsSold'), formatQuantity(today.itemsSold)],
          [t(refundsTitle(today.taxRefunds)), refunds > 0 ? money(refunds) : undefined],
          [t('damagedToday'), money(today.damagedValue)],
          [t('operatingExpenses'), money(today.operatingExpenses)],
        ]}
      />
    </Panel>
  )
}

export function RecentActivity({ today }: PanelProps) {
  const { t, lang, settings } = useSession()
  return (
    <Panel flush title={t('recentActivity')}>
      {today.activity.length === 0 ? (
        <EmptyState icon="reports" title={t('noData')} />
      ) : (
        <ul className="recent-activity">
          {today.activity.map((entry, at) => {
            // Worded at each render from the session's language and currency, so a change of
            // either rewrites the list without a new load.
            const { tone, title, summary } = describeActivity(entry, lang, settings.currency)
            return (
              // biome-ignore lint/suspicious/noArrayIndexKey: these entries carry no id, and two may be alike
              <li key={at}>
                <ActivitySign tone={tone} />
                <TwoLines title={title} detail={`${entry.userName} · ${summary}`} />
                <time className="muted small num">{formatDateTime(entry.createdAt, lang)}</time>
              </li>
            )
          })}
        </ul>
      )}
    </Panel>
  )
}
