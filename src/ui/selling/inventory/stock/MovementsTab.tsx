/*
 * Lists the movements of stock in a table that can be searched and paged, and changes nothing
 * itself. The view that is handed in drives both the toolbar and the list hook, which returns the
 * rows, whether they are outdated and the state of the paging bar. The columns then turn each row
 * into cells, several of them with a quieter second line.
 */
import type { MovementRow } from '../../../../stock/movements.ts'
import { formatDateTime } from '../../../kit/format/dates.ts'
import {
  type Column,
  DataTable,
  EmptyState,
  type ListView,
  PaginationBar,
  Panel,
  TableToolbar,
  TwoLines,
  useApi,
  useList,
  useText,
} from '../../../kit/index.ts'
import { movementTypeTextKey } from '../../../text/codeKeys.ts'
import { StockChange } from './StockChange.tsx'

/** A sale's stands in its reason already, and a tender's dispatch has only a number of ours. */
const noteOf = ({ movementType, reason, note }: MovementRow) =>
  movementType === 'SALE' || reason === 'Tender warehouse dispatch' ? null : note

export function MovementsTab({ view }: { readonly view: ListView }) {
  const api = useApi()
  const { t, lang } = useText()
  // The request is handed over uncalled: the hook decides when to make it.
  const { rows, outdated, bar } = useList(view, api.inventory.movements)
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
      // The delta carries its own sign: 12 shows with a plus, -3 in the danger style, and 0 plain.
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
    {
      title: t('reason'),
      // Takes the whole row, because whether the note is shown depends on the type and the reason
      // too.
      cell: (movement) => (
        <>
          {movement.reason ?? '—'}
          <div className="note">{noteOf(movement)}</div>
        </>
      ),
    },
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
  // The paging bar is left out while the total is 0, so the empty state stands alone.
  return (
    <Panel fill>
      <TableToolbar placeholder={t('searchMovements')} {...view.toolbar} />
      <DataTable
        label={t('movements')}
        columns={columns}
        rows={rows}
        outdated={outdated}
        rowKey={({ id }) => id}
        empty={<EmptyState title={t('noData')} />}
      />
      {bar.total > 0 && <PaginationBar {...bar} />}
    </Panel>
  )
}
