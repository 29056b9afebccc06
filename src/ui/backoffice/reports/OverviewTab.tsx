/*
 * Lays out a period's report at a glance: three charts, the prepared menu unless the business is
 * retail, then sellers beside low stock. Everything is drawn from the one report passed in, and
 * nothing is loaded here. Which sellers the table lists is decided by the parent, which passes the
 * list, the filter and its setter. The panels take their column builders from columnKinds, so
 * figures of one kind look alike.
 */
import { formatQuantity } from '../../../shared/format/numbers.ts'
import { formatDay } from '../../kit/format/dates.ts'
import {
  Badge,
  EmptyState,
  PagedTable,
  Panel,
  SalesTrendChart,
  Segmented,
  TopItemsBarChart,
  TwoLines,
  useSession,
} from '../../kit/index.ts'
import { columnKinds } from './columns.tsx'
import { ReportTable } from './ReportTable.tsx'
import { hasSold, type PeriodReport, type SellersFilter, salesTitle } from './report.ts'

interface SellersProps {
  readonly report: PeriodReport
  /**
   * Already narrowed by the parent. The filter below only shows which choice is active, so the two
   * must be changed together.
   */
  readonly sellers: PeriodReport['byEmployee']
  readonly filter: SellersFilter
  readonly onFilter: (filter: SellersFilter) => void
}

/**
 * The employee chart doesn't follow the sellers switch: it takes everyone in the report for whom
 * hasSold holds, while the table below gets the parent's list.
 */
export function OverviewTab({ report, ...sellers }: SellersProps) {
  const { t, settings } = useSession()
  return (
    <>
      <div className="report-charts">
        <Panel
          eyebrow={t('reportOverview')}
          title={t('salesTrend')}
          actions={<Badge>{`${formatDay(report.from)} → ${formatDay(report.to)}`}</Badge>}
        >
          <SalesTrendChart data={report.trend} emptyLabel={t('noSalesTrend')} />
        </Panel>
        <Panel title={t('topProducts')}>
          <TopItemsBarChart
            data={report.products.map(({ productName, sales }) => ({ label: productName, value: sales }))}
            emptyLabel={t('noProductsSold')}
          />
        </Panel>
        <Panel title={t('salesByEmployee')}>
          <TopItemsBarChart
            data={report.byEmployee.filter(hasSold).map(({ fullName, sales }) => ({ label: fullName, value: sales }))}
            emptyLabel={t('noEmployeeSales')}
          />
        </Panel>
      </div>
      {settings.businessType !== 'retail' && (
        // Another period begins on its first page.
        <PreparedMenu key={[report.from, report.to].join()} lines={report.preparedMenu} />
      )}
      <div className="report-pair">
        <Sellers {...sellers} report={report} />
        <LowStock products={report.lowStock} />
      </div>
    </>
  )
}

/**
 * Shows at most ten sellers, without paging. Nothing is sorted here, so which ten appear depends
 * on the order in which the parent passes them: of 14 sellers, the last four are left out.
 */
function Sellers({ report, sellers, filter, onFilter }: SellersProps) {
  const session = useSession()
  const { t } = session
  // Each builder takes a column title and the name of the row's field. The session goes in whole,
  // as columnKinds expects it.
  const { name, count, amount, variance } = columnKinds(session)
  const filters = [
    ['active', t('activeSellers')],
    ['all', t('allSellers')],
  ] as const
  return (
    <Panel
      flush
      title={t('cashierPerformance')}
      actions={
        <Segmented size="small" label={t('cashierPerformance')} options={filters} value={filter} onChange={onFilter} />
      }
    >
      <ReportTable
        label={t('cashierPerformance')}
        rows={sellers.slice(0, 10)}
        columns={[
          name(t('name'), 'fullName'),
          count(t('transactions'), 'transactions'),
          amount(t(salesTitle(report, 'sales')), 'sales'),
          variance(t('priceVariance'), 'priceVariance'),
        ]}
        empty={<EmptyState icon="reports" title={t('noEmployeeSales')} />}
      />
    </Panel>
  )
}

/**
 * The badge counts all the products passed in, not just those on the table's current page.
 */
function LowStock({ products }: { readonly products: PeriodReport['lowStock'] }) {
  const { t } = useSession()
  return (
    <Panel flush title={t('lowStock')} actions={<Badge>{products.length}</Badge>}>
      <PagedTable
        label={t('lowStock')}
        rows={products}
        columns={[
          { title: t('productName'), cell: ({ name }) => name },
          {
            title: t('currentStock'),
            number: true,
            cell: ({ stockQuantity, unit }) => (
              <b className="warn strong">{`${formatQuantity(stockQuantity)} ${unit}`}</b>
            ),
          },
        ]}
        empty={<EmptyState icon="inventory" title={t('noLowStock')} />}
      />
    </Panel>
  )
}

/**
 * One row for each closing line, comparing what should be left with what was counted. The parent
 * gives it a key made of the two dates, so another period mounts it anew.
 */
function PreparedMenu({ lines }: { readonly lines: PeriodReport['preparedMenu'] }) {
  const session = useSession()
  const { t, l } = session
  const { text, day, quantity } = columnKinds(session)
  const title = l('Prepared, sold, remaining & waste', 'Ibisigaye, ibyagurishijwe n’ibyangiritse')
  // Typed by plain string rather than by the known values, so that a lookup can miss; the cell
  // below then supplies its own wording.
  const dispositions: Readonly<Record<string, string>> = {
    expires_today: l('Same-day perishable', 'Birangira uwo munsi'),
    carry_forward: l('Carry forward', 'Bijya ku munsi ukurikiye'),
  }
  return (
    <Panel
      flush
      eyebrow={l('PREPARED MENU', 'MENU YATEGUWE')}
      title={title}
      description={l(
        'This is the closing count submitted from café operations by the salesperson/Owner.',
        'Iyi raporo iva mu ibarura rya closing ryakozwe n’umukozi wagurishije.',
      )}
      actions={<Badge>{lines.length}</Badge>}
    >
      <PagedTable
        label={title}
        rows={lines}
        columns={[
          day(t('date'), 'businessDate'),
          {
            title: l('Menu item', 'Menu'),
            // Any disposition other than the two listed above reads as a manual decision, so a new
            // kind shows up under that label until it gets an entry.
            cell: ({ name, disposition }) => (
              <TwoLines title={name} detail={dispositions[disposition] ?? l('Manual decision', 'Owner abigena')} />
            ),
          },
          quantity(l('Prepared', 'Byateguwe'), 'preparedQuantity'),
          quantity(l('Sold', 'Byagurishijwe'), 'soldQuantity'),
          quantity(l('Expected', 'Biteganyijwe'), 'expectedRemaining'),
          quantity(l('Physical remaining', 'Ibisigaye'), 'physicalRemaining'),
          {
            title: l('Waste', 'Byangiritse'),
            number: true,
            // Waste is highlighted as soon as it is above zero; a zero is still printed, in the
            // normal colour.
            cell: ({ wasteQuantity: waste }) => (
              <span className={waste > 0 ? 'warn' : undefined}>{formatQuantity(waste)}</span>
            ),
          },
          {
            title: l('Variance', 'Itandukaniro'),
            number: true,
            // Quantities can be fractions, and sums of them leave tiny remainders: 0.1 + 0.2 - 0.3
            // gives about 0.00000000000000006 and not 0. Anything nearer to zero than 0.0001
            // therefore counts as a match. A surplus is marked as danger just like a shortage: 2
            // and -2 both get that class, and the plus is put before the 2 by hand.
            cell: ({ varianceQuantity: variance }) => (
              <span className={Math.abs(variance) < 0.0001 ? 'good' : 'danger'}>
                {variance > 0 && '+'}
                {formatQuantity(variance)}
              </span>
            ),
          },
          text(l('Submitted by', 'Yoherejwe na'), 'submittedBy'),
        ]}
        empty={
          <EmptyState
            icon="menu"
            title={l('No prepared-menu closing in this period', 'Nta raporo ya menu yateguwe muri iki gihe')}
          />
        }
      />
    </Panel>
  )
}
