import type { ReactElement, ReactNode } from 'react'
import { usePageError } from '../hooks/pageError.tsx'

interface RegisterProps {
  /** A `Panel` with `fill`: its toolbar, `RegisterRows` and paging. */
  readonly list: ReactNode
  /** As of the rows: the record may not be among those that are looked for. */
  readonly outdated?: boolean
  /** The panels of the chosen record. One with another key begins at its top. */
  readonly children: ReactElement
}

/** A list, and beside it the record that is chosen. Both fill the height and scroll by themselves. */
export function Register({ list, outdated, children }: RegisterProps) {
  return (
    <div className="register">
      {list}
      <div key={children.key} className="register-record" data-outdated={outdated || undefined}>
        {children}
      </div>
    </div>
  )
}

interface RegisterRow {
  readonly title: string
  readonly detail: string
  readonly figure: string
  /** A `Badge`. */
  readonly state?: ReactNode
  /** No longer in use. */
  readonly dimmed?: boolean
}

interface RegisterRowsProps<Row> {
  readonly label: string
  /** None while the first answer is awaited. */
  readonly rows: readonly Row[] | undefined
  /** They don't answer yet what is looked for: they stay in sight, and nothing can be pressed there. */
  readonly outdated?: boolean
  readonly show: (row: Row) => RegisterRow
  readonly chosen: number | undefined
  readonly onChoose: (id: number) => void
  readonly empty: ReactNode
}

export function RegisterRows<Row extends { readonly id: number }>(props: RegisterRowsProps<Row>) {
  const { label, rows, outdated, show, chosen, onChoose, empty } = props
  const { error } = usePageError()
  const busy = (error === undefined && (rows === undefined || outdated)) || undefined
  const waiting = busy && rows === undefined
  if (rows?.length === 0) return empty
  return (
    <ul className="register-rows" aria-label={label} aria-busy={busy} data-outdated={outdated || undefined}>
      {waiting && [62, 46, 70, 54].map((width) => <li key={width} className="bone" style={{ width: `${width}%` }} />)}
      {rows?.map((row) => {
        const { title, detail, figure, state, dimmed } = show(row)
        return (
          <li key={row.id} className={dimmed ? 'muted' : undefined}>
            <button
              type="button"
              aria-current={row.id === chosen || undefined}
              onClick={({ currentTarget }) => {
                onChoose(row.id)
                // Another record begins at its top.
                currentTarget.closest('.register')?.lastElementChild?.scrollTo(0, 0)
              }}
            >
              <b>{title}</b>
              <b className="num">{figure}</b>
              <span>
                <small>{detail}</small>
                {state}
              </span>
            </button>
          </li>
        )
      })}
    </ul>
  )
}
