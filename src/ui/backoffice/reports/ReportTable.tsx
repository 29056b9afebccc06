import type { ReactNode } from 'react'
import { type Column, DataTable } from '../../kit/index.ts'

interface ReportTableProps<Row> {
  readonly label: string
  readonly columns: readonly Column<NoInfer<Row>>[]
  readonly rows: readonly Row[]
  readonly empty?: ReactNode
}

/** A report's rows carry no ids and never change: each is known by its place. */
export function ReportTable<Row>({ rows, empty, ...table }: ReportTableProps<Row>) {
  const places = new Map(rows.map((row, place) => [row, place]))
  return <DataTable {...table} rows={rows} rowKey={(row) => places.get(row) ?? 0} empty={empty} />
}
