import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'
import { todayIsoDate } from '../format/dates.ts'

/** How long a search stands still before the back end is asked. */
export const SEARCH_WAIT = 180

/** The value as it was once it has stood still: for searches that ask the back end. */
export function useDebounced<Value>(value: Value): Value {
  const [settled, setSettled] = useState(value)
  useEffect(() => {
    const timer = setTimeout(() => setSettled(value), SEARCH_WAIT)
    return () => clearTimeout(timer)
  }, [value])
  return settled
}

/**
 * Tells a screen that stood open over midnight, or was hidden meanwhile. It keeps looking: a timer set for midnight stands
 * still in sleep.
 */
export function useNewDay(onNewDay: (ended: string, today: string) => void): void {
  const tell = useEffectEvent(onNewDay)
  const lastSeen = useRef(todayIsoDate())
  useEffect(() => {
    const look = () => {
      const ended = lastSeen.current
      const today = todayIsoDate()
      lastSeen.current = today
      if (today !== ended) tell(ended, today)
    }
    look()
    const timer = setInterval(look, 5000)
    return () => clearInterval(timer)
  }, [])
}

interface Fields<Values> {
  readonly values: Values
  /** Stands for each field's last change: a new object every time, also for the same value. */
  readonly changes: { readonly [Name in keyof Values]?: object }
}

/** `next`, but for the fields that were changed since the form stood as `before`. */
function keepTyped<Values extends object>(next: Values, before: Fields<Values>, { values, changes }: Fields<Values>) {
  const isTyped = ([name]: [string, unknown]) => changes[name as keyof Values] !== before.changes[name as keyof Values]
  return { ...next, ...Object.fromEntries(Object.entries(values).filter(isTyped)) }
}

function fieldsOf<Values extends object>(values: Values, set: (values: Partial<Values>) => void) {
  return <Name extends keyof Values>(name: Name) => ({
    value: values[name],
    onChange: (value: Values[Name]) => set({ [name]: value } as unknown as Partial<Values>),
  })
}

/** The fields of a form: `<Field label={…} {...field('name')} />`. */
export function useFields<Values extends object>(initial: Values | (() => Values)) {
  const [form, setForm] = useState<Fields<Values>>(() => ({
    values: typeof initial === 'function' ? initial() : initial,
    changes: {},
  }))
  const set = useCallback((values: Partial<Values>) => {
    const change = {}
    const changes = Object.fromEntries(Object.keys(values).map((name) => [name, change]))
    setForm((old) => ({ values: { ...old.values, ...values }, changes: { ...old.changes, ...changes } }))
  }, [])
  return {
    ...form,
    field: fieldsOf(form.values, set),
    set,
    /** For a command that was sent with these values: fills the form anew, but for what was typed since. */
    refill: (next: Partial<Values>) =>
      setForm((now) => ({ ...now, values: keepTyped({ ...now.values, ...next }, form, now) })),
  }
}

/**
 * The fields of a form that changes a stored record. It holds only what was typed, and shows it over the record as the
 * page knows it. A save sends `typedOver(…)` the record as it is stored by then: the page may have stood open for hours,
 * and would take back what another computer has changed since.
 */
export function useEdits<Values extends object>(record: Values) {
  const [typed, setTyped] = useState<Partial<Values>>({})
  const typedOver = (stored: Values): Values => ({ ...stored, ...typed })
  const values = typedOver(record)
  const set = (more: Partial<Values>) => setTyped((old) => ({ ...old, ...more }))
  return {
    values,
    field: fieldsOf(values, set),
    set,
    typedOver,
    /** After a save, for a form that stays open: what was typed since remains. `saved` is what it stored, if not all. */
    forget(saved = typed) {
      const isNewer = ([name, value]: [string, unknown]) => value !== saved[name as keyof Values]
      setTyped((now) => Object.fromEntries(Object.entries(now).filter(isNewer)) as Partial<Values>)
    },
  }
}
