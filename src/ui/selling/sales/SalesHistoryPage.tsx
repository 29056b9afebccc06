/*
 * Lists the sales of a chosen period in a searchable, paged table and opens one of them in a
 * drawer. The period being edited is kept apart from the applied one, and only the applied one
 * drives the list. A search applies the edited period as well, so both take effect together.
 * Opening a row fetches the full sale by its id, and the drawer shows once that has arrived.
 */
import './sales.css'
import { useState } from 'react'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import type { Answer } from '../../bridge.ts'
import { formatDateTime, todayIsoDate } from '../../kit/format/dates.ts'
import {
  Badge,
  Button,
  type Column,
  DataTable,
  EmptyState,
  Page,
  PaginationBar,
  Panel,
  PeriodFilter,
  SignedAmount,
  TableToolbar,
  useApi,
  useList,
  useListView,
  useOpening,
  useSession,
} from '../../kit/index.ts'
import { SaleDrawer } from './SaleDrawer.tsx'

/**
 * One row of the list's answer. The drawer needs the fuller answer of api.sales.get, so a row
 * can't be handed to it directly.
 */
type Sale = Answer<'sales', 'list'>['rows'][number]

/** The owner looks through the sales of some days and prints a receipt again. */
export function SalesHistoryPage() {
  const api = useApi()
  const { t, l, lang, money } = useSession()
  // Days picked in the filter but not applied yet. The initializer function reads today's date on
  // the first render only, so a page left open past midnight keeps the day it started with.
  const [period, setPeriod] = useState(() => ({ from: todayIsoDate(), to: todayIsoDate() }))
  const [applied, setApplied] = useState(period)
  const view = useListView(applied)
  // The search text travels with its own answer. The empty state reads it from there, so its
  // message fits the rows that were really asked for and not what has been typed since.
  const read = async (asked: typeof view.asked) => ({ ...(await api.sales.list(asked)), search: asked.search })
  // "Apply" also reads the same days again.
  const { data: sales, rows, outdated, loading, bar } = useList(view, read, applied)
  const { opened: shown, open, close } = useOpening(({ id }: Sale) => api.sales.get(id), [view.toolbar, applied])
  // The copy matters: setting the very same object again would make React skip the update, and
  // pressing "Apply" for unchanged days would do nothing.
  const apply = () => setApplied({ ...period })

  const returnedText = l('Returned', 'Ibyagaruwe')
  // The first match wins. With a total of 5000, returned 5000 and nothing outstanding, the sale
  // reads as returned, not paid; with only 2000 returned it reads as paid. The check for returned
  // > 0 keeps a sale with a total of zero from counting as returned.
  const debtState = ({ status, outstanding, returned, total }: Sale) => {
    if (status === 'voided') return t('voided')
    if (returned > 0 && returned >= total) return returnedText
    if (outstanding <= 0) return t('paid')
    return (
      <>
        {t('outstanding')}: <span className="whole">{money(outstanding)}</span>
      </>
    )
  }
  const columns: Column<Sale>[] = [
    { title: t('date'), cell: ({ createdAt }) => <span className="sale-time">{formatDateTime(createdAt, lang)}</span> },
    {
      title: '#',
      cell: ({ saleNumber, status }) => (
        <span className="row wrap">
          <b className="sale-number">{saleNumber}</b>
          {status === 'voided' && <Badge tone="danger">{t('voided')}</Badge>}
        </span>
      ),
    },
    { title: t('salespersonName'), cell: ({ salesperson }) => salesperson },
    {
      title: t('paymentMethod'),
      // The debt state stands only beside a credit customer's name, so other sales show just their
      // payment method.
      cell: (sale) => (
        <div className="sale-payment">
          {sale.paymentMethodLabel}
          {sale.creditCustomerName && (
            <p className="small muted">
              {sale.creditCustomerName} · {debtState(sale)}
            </p>
          )}
        </div>
      ),
    },
    { title: t('itemsSold'), number: true, cell: ({ itemsSold }) => formatQuantity(itemsSold) },
    {
      title: t('total'),
      number: true,
      cell: ({ total, returned }) => (
        <>
          <b className="strong">{money(total)}</b>
          {returned > 0 && (
            <p className="small muted sale-returned">
              {returnedText} <span className="whole">{money(returned)}</span>
            </p>
          )}
        </>
      ),
    },
    { title: t('priceVariance'), number: true, cell: (sale) => <SignedAmount amount={sale.priceVarianceTotal} /> },
    {
      actions: true,
      cell: (sale) => (
        <Button look="text" onClick={() => open(sale)}>
          {t('view')}
        </Button>
      ),
    },
  ]
  return (
    <Page
      eyebrow={t('ownerOnly')}
      title={t('sales')}
      actions={<PeriodFilter period={period} onChange={setPeriod} onApply={apply} busy={loading} />}
    >
      <Panel fill>
        <TableToolbar
          search={view.toolbar.search}
          onSearch={(text) => {
            // The search goes to the list view first, then the edited period is applied with it.
            view.toolbar.onSearch(text)
            // Nobody presses "Apply" for the days that he reads beside his search.
            apply()
          }}
          placeholder={t('searchSales')}
        >
          <span className="end row">
            {t('sales')} <Badge>{formatQuantity(sales?.total)}</Badge>
          </span>
        </TableToolbar>
        <DataTable
          label={t('sales')}
          columns={columns}
          rows={rows}
          outdated={outdated}
          rowKey={({ id }) => id}
          onOpen={open}
          currentKey={shown?.id}
          empty={
            sales?.search ? (
              <EmptyState icon="search" title={t('noMatchingRows')} />
            ) : (
              <EmptyState icon="sales" title={t('noSalesYet')} description={t('noSalesYetHelp')} />
            )
          }
        />
        {bar.total > 0 && <PaginationBar {...bar} />}
      </Panel>
      {shown && <SaleDrawer sale={shown} onClose={close} />}
    </Page>
  )
}
