/** What the sections of the panel are made of. */
import type { ReactNode } from 'react'
import { spaced } from '../../../shared/format/spaced.ts'
import { displayValue } from '../../kit/format/words.ts'
import { DataTable, Icon, type IconName } from '../../kit/index.ts'
import type { SyncStatusTone } from './summary.ts'
import type { TaskId } from './tasks.ts'

interface PartProps {
  /** What the headline's links find it by. */
  readonly id?: TaskId
  /** Its name for readers, where that is not its title. */
  readonly label?: string
  readonly eyebrow?: string
  readonly title: string
  readonly description?: ReactNode
  readonly action?: ReactNode
  readonly children?: ReactNode
}

/**
 * The label falls back to the title, so a reader always hears a name for the section. The tab
 * index of -1 keeps it out of the tab order but lets a script focus it, which the panel relies on
 * when it reveals a task.
 */
export function Part({ id, label, eyebrow, title, description, action, children }: PartProps) {
  return (
    <section id={id} className="connected-part" aria-label={label ?? title} tabIndex={-1}>
      <header>
        <div className="grow">
          {eyebrow && <small className="eyebrow">{eyebrow}</small>}
          <h3>{title}</h3>
          {description && <p className="muted">{description}</p>}
        </div>
        {action}
      </header>
      {children}
    </section>
  )
}

/**
 * Typed over every tone, so a new tone does not compile until it has a sign. Warn and danger share
 * one icon and differ only by the tone set on the box.
 */
const signs: Record<SyncStatusTone, IconName> = {
  good: 'check',
  info: 'info',
  warn: 'alert',
  danger: 'alert',
  muted: 'cloud',
}

interface StateBoxProps {
  readonly tone: SyncStatusTone
  readonly title: string
  readonly detail: string
  readonly children?: ReactNode
}

export function StateBox({ tone, title, detail, children }: StateBoxProps) {
  return (
    <div className="connected-state" data-tone={tone}>
      <Icon name={signs[tone]} size={20} />
      <div>
        <b>{title}</b>
        <p>{detail}</p>
        {children}
      </div>
    </div>
  )
}

/**
 * The label is also the React key, so it must be unique within one list.
 */
type Cell = readonly [label: string, value: ReactNode, note?: string]

/**
 * With `live`, screen readers announce changed values once they are idle. A note is left out when
 * it is missing or empty.
 */
export function Cells({ cells, live }: { readonly cells: readonly Cell[]; readonly live?: boolean }) {
  return (
    <dl className="connected-cells" aria-live={live ? 'polite' : undefined}>
      {cells.map(([label, value, note]) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>
            {value}
            {note && <small>{note}</small>}
          </dd>
        </div>
      ))}
    </dl>
  )
}

/**
 * `key` identifies the row and, spaced out, is also its visible name, so it may occur only once in
 * a comparison. The values may be of any type, since they are turned into text for display.
 */
interface Difference {
  readonly key: string
  readonly local: unknown
  readonly cloud: unknown
}

interface ComparisonProps {
  readonly label: string
  /**
   * The column titles, in the order in which the columns appear.
   */
  readonly heads: readonly [field: string, local: string, cloud: string]
  readonly rows: readonly Difference[]
}

/** Two versions of one thing, field by field. Where they differ they stand out. */
export function Comparison({ label, heads: [field, local, cloud], rows }: ComparisonProps) {
  // Makes the cell renderer for one side. Equality is judged by the displayed text and not by the
  // raw values, so two values that read the same count as equal. Both sides of a row come to the
  // same result and are muted or strong together.
  const version = (side: 'local' | 'cloud') => (row: Difference) => (
    <span className={displayValue(row.local) === displayValue(row.cloud) ? 'muted' : 'strong'}>
      {displayValue(row[side])}
    </span>
  )
  return (
    <div className="connected-comparison">
      <DataTable
        label={label}
        rows={rows}
        rowKey={({ key }) => key}
        empty={null}
        columns={[
          { title: field, cell: ({ key }) => spaced(key) },
          { title: local, cell: version('local') },
          { title: cloud, cell: version('cloud') },
        ]}
      />
    </div>
  )
}
