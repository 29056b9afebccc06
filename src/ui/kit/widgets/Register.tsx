import { type ReactNode, useInsertionEffect, useRef } from 'react'
import { usePageError } from '../hooks/pageError.tsx'

interface RegisterProps {
  /** A `Panel` with `fill`: its toolbar, `RegisterRows` and paging. */
  readonly list: ReactNode
  /** As of the rows: the record may not be among those that are looked for. */
  readonly outdated?: boolean
  /** The panels of the chosen record. */
  readonly children: ReactNode
}

/** A list, and beside it the record that is chosen. Both fill the height and scroll by themselves. */
export function Register({ list, outdated, children }: RegisterProps) {
  return (
    <div className="register">
      {list}
      <div className="register-record" data-outdated={outdated || undefined}>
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
  const list = useRef<HTMLUListElement>(null)
  const shown = rows?.find(({ id }) => id === chosen)
  const name = shown && show(shown).title
  // Another record begins at its top. One that comes back with its page stays where it was.
  useInsertionEffect(() => {
    if (name) list.current?.closest('.register')?.lastElementChild?.scrollTo(0, 0)
  }, [name])
  if (rows?.length === 0) return empty
  return (
    <ul ref={list} className="register-rows" aria-label={label} aria-busy={busy} data-outdated={outdated || undefined}>
      {waiting && [62, 46, 70, 54].map((width) => <li key={width} className="bone" style={{ width: `${width}%` }} />)}
      {rows?.map((row) => {
        const { title, detail, figure, state, dimmed } = show(row)
        return (
          <li key={row.id} className={dimmed ? 'muted' : undefined}>
            <button type="button" aria-current={row.id === chosen || undefined} onClick={() => onChoose(row.id)}>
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
