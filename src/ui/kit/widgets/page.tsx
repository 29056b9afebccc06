import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { hasValue } from '../format/words.ts'
import { usePageError } from '../hooks/pageError.tsx'
import { Icon, type IconName } from './Icon.tsx'
import { Notice } from './Notice.tsx'

interface PageProps {
  readonly title: string
  /** The small line above the title. */
  readonly eyebrow?: string
  /** One line under the title. */
  readonly subtitle?: string
  /** At the right of the title. */
  readonly actions?: ReactNode
  readonly children: ReactNode
}

/** The frame of every signed-in screen: title, actions and the one error line. */
export function Page({ title, eyebrow, subtitle, actions, children }: PageProps) {
  const { error } = usePageError()
  const page = useRef<HTMLDivElement>(null)
  const heading = useRef<HTMLHeadingElement>(null)
  // After a change of page readers and the keyboard start at its title, unless the page has a field to start with.
  useLayoutEffect(() => {
    // All pages scroll in one frame, which stands where the last one was left.
    page.current?.scrollIntoView()
    if (!page.current?.contains(document.activeElement)) heading.current?.focus({ preventScroll: true })
  }, [])
  return (
    <div ref={page} className="page">
      <header className="page-head">
        <div className="page-title">
          {eyebrow && <p>{eyebrow}</p>}
          <h1 ref={heading} tabIndex={-1}>
            {title}
          </h1>
          {subtitle && <p className="page-subtitle">{subtitle}</p>}
        </div>
        {actions && <div className="page-actions">{actions}</div>}
      </header>
      <Notice message={error} />
      {children}
    </div>
  )
}

interface PanelProps {
  readonly title?: string
  /** The small line above the title. */
  readonly eyebrow?: string
  readonly description?: ReactNode
  readonly actions?: ReactNode
  /** Takes the height that the page has left; its table scrolls inside. */
  readonly fill?: boolean
  /** Without the inner space: for toolbars, tables and lists that go to the edge. */
  readonly flush?: boolean
  readonly children: ReactNode
}

/** A white area with one subject. */
export function Panel({ title, eyebrow, description, actions, fill = false, flush = fill, children }: PanelProps) {
  return (
    <section className={fill ? 'panel fill' : 'panel'}>
      {(title || actions) && (
        <header>
          <div>
            {eyebrow && <small className="eyebrow">{eyebrow}</small>}
            {title && <h2>{title}</h2>}
            {description && <p>{description}</p>}
          </div>
          {actions}
        </header>
      )}
      {flush ? children : <div className={title ? 'panel-body' : 'panel-body untitled'}>{children}</div>}
    </section>
  )
}

interface BadgeProps {
  readonly tone?: 'good' | 'warn' | 'danger' | 'info'
  readonly icon?: IconName
  readonly children: ReactNode
}

/** A state in a word; the colour only repeats it. */
export function Badge({ tone, icon, children }: BadgeProps) {
  return (
    <span className={tone ? `badge ${tone}` : 'badge'}>
      {icon && <Icon name={icon} size={13} />}
      {children}
    </span>
  )
}

/** A person's initial, beside the name. */
export function Avatar({ name, title }: { readonly name: string; readonly title?: string }) {
  return (
    <span className="avatar" aria-hidden="true" title={title}>
      {[...name][0]?.toUpperCase()}
    </span>
  )
}

interface DisclosureProps {
  readonly title: ReactNode
  readonly description?: ReactNode
  readonly icon?: IconName
  readonly open?: boolean
  readonly onToggle?: (open: boolean) => void
  readonly children: ReactNode
}

/** A section that opens under its title. */
export function Disclosure({ title, description, icon, open = false, onToggle, children }: DisclosureProps) {
  return (
    <details
      className="disclosure"
      open={open}
      onToggle={(event) => onToggle?.(event.currentTarget.open)}
      // What holds up the form around it must be in sight.
      onInvalidCapture={(event) => {
        event.currentTarget.open = true
      }}
    >
      <summary>
        {icon && <Icon name={icon} size={20} weight={1.75} />}
        <span>
          <b>{title}</b>
          {description && <small>{description}</small>}
        </span>
        <Icon name="chevronRight" />
      </summary>
      <div className="disclosure-body">{children}</div>
    </details>
  )
}

/** Words with their values, one a line; lines without a value are left out. */
export function Facts({ rows }: { readonly rows: readonly (readonly [label: string, value: ReactNode])[] }) {
  return (
    <dl className="facts">
      {rows
        .filter(([, value]) => hasValue(value))
        .map(([label, value]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd>{value}</dd>
          </div>
        ))}
    </dl>
  )
}

interface MetricCardProps {
  readonly label: string
  readonly value: string | number
  /** Small, under the figure. */
  readonly caption?: string | undefined
  /** A figure that wants attention, or a profit. */
  readonly tone?: 'good' | 'warn' | 'danger'
}

export function MetricCard(props: MetricCardProps) {
  return <MetricCardWithHelp {...props} />
}

export function MetricCardWithHelp({
  label,
  value,
  caption,
  tone,
  help,
}: MetricCardProps & { readonly help?: string }) {
  return (
    <div className="metric">
      <span>
        {label}
        {help && (
          <button type="button" className="help" aria-label={help} title={help}>
            <Icon name="info" size={14} />
          </button>
        )}
      </span>
      <strong className={tone}>{value}</strong>
      {caption && <small>{caption}</small>}
    </div>
  )
}
