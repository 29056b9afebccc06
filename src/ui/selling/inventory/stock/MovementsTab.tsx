import { useState } from 'react'
import type { MovementRow } from '../../../../stock/movements.ts'
import { formatDateTime } from '../../../kit/format/dates.ts'
import {
  type Column,
  DataTable,
  EmptyState,
  PaginationBar,
  Panel,
  TableToolbar,
  TwoLines,
  useApi,
  useLoad,
  usePages,
  useText,
} from '../../../kit/index.ts'
import { movementTypeTextKey } from '../../../text/codeKeys.ts'
import { StockChange } from './StockChange.tsx'

/** The search and the place in the ledger: held by the page, so that a look at another tab doesn't lose them. */
export function useMovementList() {
  const [search, setSearch] = useState('')
  return { search, setSearch, ...usePages(25, search) }
}

export function MovementsTab({ list }: { readonly list: ReturnType<typeof useMovementList> }) {
  const api = useApi()
  const { t, lang } = useText()
  const { search, page, pageSize } = list
  const { data, current } = useLoad(
    () => api.inventory.movements({ search, page, pageSize }),
    [search, page, pageSize],
    { typed: search },
  )
  const columns: Column<MovementRow>[] = [
    {
      title: `${t('productName')} / ${t('type')}`,
      cell: ({ productName, movementType }) => (
        <TwoLines title={productName} detail={t(movementTypeTextKey(movementType))} />
      ),
    },
    {
      title: t('quantity'),
      number: true,
      cell: ({ quantityDelta, unit }) => <StockChange quantity={quantityDelta} unit={unit} />,
    },
    {
      title: t('supplier'),
      cell: ({ supplierName, supplierReference }) => (
        <>
          {supplierName ?? '—'}
          <div className="muted small">{supplierReference}</div>
        </>
      ),
    },
    { title: t('reason'), cell: ({ reason }) => reason ?? '—' },
    {
      title: `${t('performedBy')} / ${t('time')}`,
      cell: ({ userName, createdAt }) => (
        <>
          {userName}
          <div className="muted small whole">{formatDateTime(createdAt, lang)}</div>
        </>
      ),
    },
  ]
  return (
    <Panel fill>
      <TableToolbar placeholder={t('searchMovements')} search={search} onSearch={list.setSearch} />
      <DataTable
        label={t('movements')}
        columns={columns}
        rows={data?.rows}
        outdated={!current}
        rowKey={({ id }) => id}
        empty={<EmptyState title={t('noData')} />}
      />
      {data && data.total > 0 && <PaginationBar {...list.bar(data.total)} />}
    </Panel>
  )
}
