import type { ComponentProps } from 'react'
import { usePaged } from '../hooks/lists.ts'
import { DataTable, PaginationBar } from './lists.tsx'

const USUAL_PAGE = 25

/** Absent under a short list, unless smaller pages were chosen: it is then the only way to the other rows. */
export function Pager(bar: ComponentProps<typeof PaginationBar>) {
  return bar.total > Math.min(USUAL_PAGE, bar.pageSize) && <PaginationBar {...bar} />
}

/** For lists that are mostly short, while a few have 500 rows. Rows without an id are told apart by their place. */
export function PagedTable<Row extends object>({
  rows,
  ...table
}: Omit<ComponentProps<typeof DataTable<Row>>, 'rowKey'>) {
  const { visible, bar } = usePaged(rows ?? [])
  const rowKey = (row: Row) => String('id' in row ? row.id : rows?.indexOf(row))
  return (
    <>
      <DataTable {...table} rows={rows && visible} rowKey={rowKey} />
      <Pager {...bar} />
    </>
  )
}
