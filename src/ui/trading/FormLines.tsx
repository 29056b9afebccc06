import type { ReactNode } from 'react'
import { type Column, DataTable, IconButton, Pager, removal, usePaged, useText } from '../kit/index.ts'

export interface LineRow<Line> {
  readonly line: Line
  /** Its place in the whole draft. */
  readonly index: number
}

interface FormLinesProps<Line> {
  readonly title: string
  readonly className: string
  readonly lines: readonly Line[]
  /** Where they come from. Those of another source begin on their first page. */
  readonly source?: unknown
  readonly onLines: (lines: readonly Line[]) => void
  readonly isBlank: (line: Line) => boolean
  readonly columns: readonly Column<LineRow<Line>>[]
  /** So many lines can't be removed. */
  readonly fewest?: number
  /** Beside the title. */
  readonly actions: ReactNode
  /** The `AddLine` buttons below the table, if any. `grow` takes the lines with one more, and turns to it. */
  readonly additions: false | ((grow: (lines: readonly Line[]) => void) => ReactNode)
  /** Between the title and the table. */
  readonly children: ReactNode
}

/** The lines of a quotation or an order while they are typed. */
export function FormLines<Line>(props: FormLinesProps<Line>) {
  const { title, className, lines, source, onLines, isBlank, columns, fewest = 0, actions, additions, children } = props
  const { l } = useText()
  const { visible, bar } = usePaged(
    lines.map((line, index) => ({ line, index })),
    25,
    source,
  )
  const grow = (longer: readonly Line[]) => {
    onLines(longer)
    bar.onPage(Math.ceil(longer.length / bar.pageSize))
  }
  const last: Column<LineRow<Line>> = {
    actions: true,
    hidden: lines.length <= fewest,
    cell: ({ line, index }) => (
      <IconButton
        icon="close"
        label={l('Remove', 'Kuraho')}
        // The next line takes its place, under the same mouse.
        data-press="waits"
        {...removal(() => onLines(lines.toSpliced(index, 1)), !isBlank(line))}
      />
    ),
  }
  return (
    <div className={className}>
      <div className="form-part stack">
        <div className="row wrap">
          <h3 className="grow">{title}</h3>
          {actions}
        </div>
        {children}
      </div>
      <DataTable label={title} columns={[...columns, last]} rows={visible} rowKey={({ index }) => index} empty={null} />
      {additions && <div className="table-additions row wrap">{additions(grow)}</div>}
      <Pager {...bar} />
    </div>
  )
}
