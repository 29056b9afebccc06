/** What the panels of an order are made of. */

import { type FormEvent, type ReactNode, useState } from 'react'
import {
  Button,
  Disclosure,
  Notice,
  type Option,
  PageErrorProvider,
  Pager,
  TwoLines,
  useAction,
  usePaged,
  usePageError,
  useUnsaved,
} from '../../kit/index.ts'
import { OrderBadge } from './words.tsx'

interface TaskProps {
  readonly title: string
  readonly help?: string
  /** There is work to do here: it opens by itself, and closes when the work is done. */
  readonly due?: boolean
  /** A failed request waits in it, which must not be folded out of sight. */
  readonly held?: boolean
  readonly children: ReactNode
}

/** One piece of an order's work, folded away until it is wanted. */
export function Task({ title, help, due = false, held = false, children }: TaskProps) {
  const [open, setOpen] = useState(due)
  const [wasDue, setWasDue] = useState(due)
  if (due !== wasDue && !held) {
    setWasDue(due)
    setOpen(due)
  }
  return (
    <Disclosure title={title} open={open} onToggle={setOpen}>
      {help && <p className="order-help">{help}</p>}
      {children}
    </Disclosure>
  )
}

interface FormProps {
  readonly submitLabel: string
  readonly busyLabel?: string
  readonly onSubmit: () => Promise<unknown>
  /** False while something is missing. */
  readonly ready: boolean
  readonly look?: 'plain' | 'danger'
  /** For a form whose failed request is held: it can then only be sent again as it was, or dropped. */
  readonly retained?: {
    readonly locked: boolean
    readonly retryLabel?: string
    readonly dropLabel: string
    readonly onDrop: () => unknown
  }
  /** Locked from outside. */
  readonly disabled?: boolean
  /** In front of its own button. */
  readonly actions?: ReactNode
  readonly children: ReactNode
}

/** An order's page is long, so each form has an error line of its own, next to its button. */
export function Form(props: FormProps) {
  return (
    <PageErrorProvider>
      <FormContent {...props} />
    </PageErrorProvider>
  )
}

function FormContent({
  submitLabel,
  busyLabel,
  onSubmit,
  ready,
  look,
  retained,
  disabled,
  actions,
  children,
}: FormProps) {
  const { error } = usePageError()
  const [run, busy] = useAction()
  // A request is held from its first sending on; the buttons change only once that has failed.
  const [failed, setFailed] = useState(false)
  const held = failed && retained?.locked ? retained : undefined
  const [typed, setTyped] = useState(false)
  useUnsaved(typed)
  const submit = (event: FormEvent) => {
    event.preventDefault()
    run(onSubmit).then((done) => {
      setFailed(!done)
      setTyped(!done)
    })
  }
  const drop = () => {
    setFailed(false)
    run(async () => held?.onDrop())
  }
  return (
    <form className="stack order-form" aria-label={submitLabel} onChange={() => setTyped(true)} onSubmit={submit}>
      <fieldset className="stack bare" disabled={busy || disabled || retained?.locked}>
        {children}
      </fieldset>
      <Notice message={error} />
      <footer className="row wrap">
        <Button
          type="submit"
          className="last"
          look={look ?? 'primary'}
          busy={busy}
          busyLabel={busyLabel}
          disabled={disabled || !(ready || held)}
          // The form may be ready again before a double click ends: it would bill the same quantity twice.
          waitsWhenNew
        >
          {held?.retryLabel ?? submitLabel}
        </Button>
        {actions}
        {held && !busy && <Button onClick={drop}>{held.dropLabel}</Button>}
      </footer>
    </form>
  )
}

/** A choice among records, which starts with none chosen. */
export function choices<Row extends { readonly id: number | string }>(
  none: string,
  rows: readonly Row[] | undefined,
  name: (row: Row) => string,
): Option[] {
  return [['', none], ...(rows ?? []).map((row): Option => [String(row.id), name(row)])]
}

/**
 * What the next entry of a form is for, among `rows`. While an entry is on its way, its form takes no other choice: the
 * next quantity would be booked on the old row. So what an entry was for is chosen no longer, unless it is the only one.
 */
export function useChosen<Row extends { readonly id: number | string }>(rows: readonly Row[] = []) {
  const [choice, setChoice] = useState({ id: '', isUsed: false })
  const row = choice.isUsed && rows.length > 1 ? undefined : rows.find(({ id }) => String(id) === choice.id)
  return {
    rows,
    row,
    field: { value: String(row?.id ?? ''), onChange: (id: string) => setChoice({ id, isUsed: false }) },
    /** It was recorded. What another form has chosen meanwhile stays. */
    markUsed: () => setChoice((now) => (now === choice ? { ...now, isUsed: true } : now)),
  }
}

interface Entry {
  readonly title: string
  readonly detail: string
  readonly state?: string
  readonly figure?: string
}

/** What has been recorded, one fact a line. */
export function Entries({ label, entries }: { readonly label: string; readonly entries: readonly Entry[] }) {
  const { visible, bar } = usePaged(entries)
  if (entries.length === 0) return null
  return (
    <div className="order-entries">
      <ul aria-label={label}>
        {visible.map((entry) => (
          <li key={entries.indexOf(entry)} className="row">
            <TwoLines title={entry.title} detail={entry.detail} />
            {entry.state && <OrderBadge state={entry.state} />}
            {entry.figure && <b className="num strong">{entry.figure}</b>}
          </li>
        ))}
      </ul>
      <Pager {...bar} />
    </div>
  )
}
