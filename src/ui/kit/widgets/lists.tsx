import { type ComponentProps, type KeyboardEvent, type MouseEvent, type ReactNode, useEffect, useId } from 'react'
import { usePageError } from '../hooks/pageError.tsx'
import { Button } from './Button.tsx'
import { Select } from './fields.tsx'
import { Icon, type IconName } from './Icon.tsx'

interface SearchFieldProps extends Pick<ComponentProps<'input'>, 'ref' | 'autoFocus'> {
  readonly value: string
  readonly onChange: (value: string) => void
  readonly placeholder: string
  /** Its name for readers, where the placeholder gives examples. */
  readonly label?: string
  readonly large?: boolean
  readonly onEnter?: () => void
}

export function SearchField({ value, onChange, placeholder, label, large, onEnter, ...input }: SearchFieldProps) {
  return (
    <label className={large ? 'search large' : 'search'}>
      <Icon name="search" size={large ? 20 : 17} />
      <input
        {...input}
        type="search"
        value={value}
        placeholder={placeholder}
        aria-label={label ?? placeholder}
        autoComplete="off"
        spellCheck={false}
        onChange={({ target }) => {
          onChange(target.value)
          // What is found is read from its first row on.
          target.closest('.panel')?.querySelector('.table-scroll, .register-rows')?.scrollTo(0, 0)
        }}
        onKeyDown={(event) => {
          if (event.key !== 'Enter') return
          event.preventDefault()
          if (onEnter) onEnter()
          // The next code that is scanned takes the place of this one.
          else event.currentTarget.select()
        }}
      />
    </label>
  )
}

interface TableToolbarProps {
  readonly search: string
  readonly onSearch: (text: string) => void
  readonly placeholder: string
  /** The filters, and at the end the list's main action in `.end`. */
  readonly children?: ReactNode
}

export function TableToolbar({ search, onSearch, placeholder, children }: TableToolbarProps) {
  return (
    <div className="toolbar">
      <SearchField value={search} onChange={onSearch} placeholder={placeholder} />
      {children && <div className="filters">{children}</div>}
    </div>
  )
}

export interface Column<Row> {
  readonly title?: string
  /** What can be chosen for the whole column, under its title. */
  readonly choice?: ReactNode
  readonly cell: (row: Row) => ReactNode
  /** Figures stand at the right, digit under digit. */
  readonly number?: boolean
  readonly hidden?: boolean
  /** What can be done with the row: stays in sight when the table scrolls sideways. */
  readonly actions?: boolean
  /** Under the column, in the closing row. */
  readonly total?: ReactNode
}

interface DataTableProps<Row> {
  readonly label: string
  readonly columns: readonly Column<Row>[]
  /** None while the first answer is awaited: grey bars stand in for the rows. */
  readonly rows: readonly Row[] | undefined
  /** They don't answer yet what is looked for: they stay in sight, and nothing can be pressed there. */
  readonly outdated?: boolean
  readonly rowKey: (row: Row) => string | number
  /** Makes each row a way to its details. */
  readonly onOpen?: (row: Row) => void
  /** The row whose details are open. */
  readonly currentKey?: string | number | undefined
  /** Stands in the place of a table without rows. */
  readonly empty: ReactNode
}

export function DataTable<Row>(props: DataTableProps<Row>) {
  const { label, columns, rows, outdated, rowKey, onOpen, currentKey, empty } = props
  const shown = columns.filter((column) => !column.hidden)
  const { error } = usePageError()
  // After a failure, which is told, nobody knows when the rows will come.
  const busy = (error === undefined && (rows === undefined || outdated)) || undefined
  const waiting = busy && rows === undefined

  if (rows?.length === 0) return empty
  const className = (column: Column<Row>) => (column.actions ? 'row-actions' : column.number ? 'num' : undefined)
  const hasTotals = shown.some((column) => column.total !== undefined)
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a list that scrolls must scroll by keyboard too
    <section ref={markWide} className="table-scroll" tabIndex={0} aria-label={label} aria-busy={busy}>
      <table className="table">
        <thead>
          <tr>
            {shown.map((column, index) => (
              <th key={column.title ?? index} scope="col" className={className(column)}>
                {column.title}
                {column.choice}
              </th>
            ))}
          </tr>
        </thead>
        <tbody data-outdated={outdated || undefined}>
          {waiting &&
            [46, 62, 38, 54, 70, 42].map((width) => (
              <tr key={width}>
                {shown.map((column, index) => (
                  <td key={column.title ?? index} className={column.number ? 'num' : undefined}>
                    <span className="bone" style={{ width: `${index === 0 ? width + 20 : width}%` }} />
                  </td>
                ))}
              </tr>
            ))}
          {rows?.map((row) => (
            <tr
              key={rowKey(row)}
              aria-current={rowKey(row) === currentKey || undefined}
              {...(onOpen && opens(() => onOpen(row)))}
            >
              {shown.map((column, index) => (
                <td key={column.title ?? index} className={className(column)}>
                  {column.actions ? <div>{column.cell(row)}</div> : column.cell(row)}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
        {hasTotals && rows && (
          <tfoot>
            <tr>
              {shown.map((column, index) => (
                <td key={column.title ?? index} className={className(column)}>
                  {column.total}
                </td>
              ))}
            </tr>
          </tfoot>
        )}
      </table>
    </section>
  )
}

/** Marks a table that is wider than its place. */
function markWide(element: HTMLElement | null) {
  if (!element) return
  const observer = new ResizeObserver(() =>
    element.toggleAttribute('data-wide', element.scrollWidth > element.clientWidth),
  )
  observer.observe(element)
  for (const child of element.children) observer.observe(child)
  return () => observer.disconnect()
}

/** A press on a button inside the row is that button's alone. */
function opens(open: () => void) {
  const own = (target: EventTarget) => target instanceof Element && target.closest('button, a, input, select') !== null
  return {
    tabIndex: 0,
    'data-opens': true,
    onClick: (event: MouseEvent) => {
      if (!own(event.target)) open()
    },
    onKeyDown: (event: KeyboardEvent<HTMLElement>) => {
      if (event.key !== 'Enter' || own(event.target)) return
      // What opens may take the focus, and the rest of this key would press it.
      event.preventDefault()
      event.currentTarget.click()
    },
  }
}

/** The main cell of a row: what it is, and what tells it from its like. */
export function TwoLines({ title, detail }: { readonly title: ReactNode; readonly detail?: ReactNode }) {
  return (
    <span className="two-lines">
      <b>{title}</b>
      {detail && detail !== title && <small>{detail}</small>}
    </span>
  )
}

interface PageStepsProps {
  /** From 1. */
  readonly page: number
  readonly pages: number
  readonly onPage: (page: number) => void
  readonly names: readonly [previous: string, next: string]
  readonly children?: ReactNode
}

/**
 * Whoever turns the page stands below the last row, and reads on from the first one. By mouse, only the list itself moves:
 * under a hand that presses "Next" once more, the page would bring a row's button.
 */
function showFirstRow({ currentTarget, detail }: MouseEvent): void {
  let list = currentTarget.closest('.pagination, .row')?.previousElementSibling
  while (list && !list.matches('.table-scroll, ul')) list = list.previousElementSibling
  list?.scrollTo(0, 0)
  if (detail === 0) list?.querySelector('tr, li')?.scrollIntoView({ block: 'nearest' })
}

/** "Previous" and "Next", around whatever tells the page. Every quick press turns one. */
export function PageSteps({ page, pages, onPage, names: [previous, next], children }: PageStepsProps) {
  const turnBy = (step: number) => (event: MouseEvent) => {
    onPage(page + step)
    showFirstRow(event)
  }
  return (
    <>
      <Button size="small" data-press="often" disabled={page <= 1} onClick={turnBy(-1)}>
        {previous}
      </Button>
      {children}
      <Button size="small" data-press="often" disabled={page >= pages} onClick={turnBy(1)}>
        {next}
      </Button>
    </>
  )
}

interface PaginationBarProps {
  readonly page: number
  readonly total: number
  readonly pageSize: number
  readonly onPage: (page: number) => void
  readonly onPageSize: (size: number) => void
  readonly showingLabel: string
  readonly ofLabel: string
  readonly previousLabel: string
  readonly nextLabel: string
  readonly rowsLabel: string
}

export function PaginationBar({ page, total, pageSize, onPage, onPageSize, ...labels }: PaginationBarProps) {
  const sizeId = useId()
  const pages = Math.max(1, Math.ceil(total / pageSize))
  const current = Math.min(page, pages)
  // The only row of the last page has gone, and taken the page with it. A list that is still loading counts 0.
  useEffect(() => {
    if (total > 0 && page > pages) onPage(pages)
  })
  const first = total === 0 ? 0 : (current - 1) * pageSize + 1
  const start = Math.max(1, Math.min(current - 2, pages - 4))
  const numbers = Array.from({ length: Math.min(5, pages) }, (_, index) => start + index)
  return (
    <div className="pagination">
      <span>
        {labels.showingLabel}{' '}
        <b className="num">
          {first}–{Math.min(total, current * pageSize)}
        </b>{' '}
        {labels.ofLabel} <b className="num">{total}</b>
      </span>
      <label htmlFor={sizeId}>
        {labels.rowsLabel}
        <Select
          id={sizeId}
          value={String(pageSize)}
          onChange={(size) => onPageSize(Number(size))}
          options={['10', '25', '50', '100'].map((size) => [size, size] as const)}
        />
      </label>
      <span className="pages">
        <PageSteps page={current} pages={pages} onPage={onPage} names={[labels.previousLabel, labels.nextLabel]}>
          {numbers.map((number) => (
            <Button
              key={number}
              size="small"
              look="quiet"
              aria-current={number === current ? 'page' : undefined}
              onClick={(event) => {
                onPage(number)
                showFirstRow(event)
              }}
            >
              {number}
            </Button>
          ))}
        </PageSteps>
      </span>
    </div>
  )
}

interface EmptyStateProps {
  readonly title: string
  readonly description?: string
  readonly action?: ReactNode
  readonly icon?: IconName
}

export function EmptyState({ title, description, action, icon = 'inventory' }: EmptyStateProps) {
  return (
    <div className="empty">
      <Icon name={icon} size={32} weight={1.5} />
      <strong>{title}</strong>
      {description && <p>{description}</p>}
      {action && <div className="empty-action">{action}</div>}
    </div>
  )
}
