import { type FormEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { dotted, joined } from '../../../shared/format/joined.ts'
import { SESSION_EXPIRED } from '../../../shared/session.ts'
import { newRequestId } from '../requestId.ts'
import { REFUSAL_EVENT } from '../toast.ts'
import { useUnsaved } from '../widgets/Kept.tsx'
import { messageOf, Notice, useFailureText } from '../widgets/Notice.tsx'
import { usePageError } from './pageError.tsx'
import { useText } from './text.tsx'
import { useFields } from './values.ts'

/** What a refusal calls the entry: what it is for, and how much. */
type Name = readonly [what: string, figure: string]

interface Entry<Values, Answer> {
  /** They come back into the form if the entry is refused. */
  readonly values: Values
  readonly name: Name
  readonly record: (requestId: string) => Promise<Answer>
  /** Runs once the entry is recorded. */
  readonly recorded?: (answer: Answer) => unknown
}

interface Refused<Values> extends Pick<Entry<Values, never>, 'values' | 'name'> {
  readonly requestId: string
  /** As the notice says it. */
  readonly reason: string
  /** Its values stand in the form again, to be mended there. */
  readonly isBack: boolean
}

export type EntryForm<Values extends object> = ReturnType<typeof useEntries<Values>>

const isSame = (one: object, other: object) => JSON.stringify(one) === JSON.stringify(other)

/**
 * The fields of a form that is filled again and again. It is emptied as soon as its entry is sent, but for the fields
 * that are `kept`: whoever knows the keys types on without waiting for the answer. The back end records the entries one
 * after the other, as they were sent. A refused one comes back into the form, unless the next one has been begun there,
 * and is named in `refusals` until it is entered again.
 */
export function useEntries<Values extends object>(empty: () => Values, kept: readonly (keyof Values)[] = []) {
  const { l } = useText()
  const failureText = useFailureText()
  const { setError } = usePageError()
  const { values: present, changes, field, set } = useFields(empty)
  /** How many fields were changed since the form was emptied, or a refused entry came back into it. */
  const changed = new Set(Object.values(changes)).size - 1
  /** Nobody has begun the next entry, so a refused one may come back into the form. */
  const isFree = useRef(true)
  if (changed > 0) isFree.current = false
  const [onTheWay, setOnTheWay] = useState(0)
  const [refused, setRefused] = useState<readonly Refused<Values>[]>([])
  /** The notices about refused entries. While they are out of sight, the page's error line names the entry. */
  const notices = useRef<HTMLDivElement>(null)
  // An entry that may yet be refused, or was, would be lost with its page or with the session.
  useUnsaved(onTheWay > 0 || refused.length > 0)

  const refusalOf = (reason: string, entries: readonly { readonly name: Name }[]) => {
    const names = entries.map(({ name }) => dotted(...name)).join('; ')
    return joined('. ', `${l('Not recorded', 'Ntibyanditswe')}: ${names}`, reason)
  }
  /**
   * The refused entry that is now sent again: it has the same name, or came back and had one field mended, or its
   * purpose filled in. With more fields changed, the next entry was typed over it.
   */
  const enteredAgain = (name: Name) =>
    refused.find((one) => isSame(one.name, name)) ??
    refused.find(({ isBack, name: [what, figure] }) => isBack && (changed <= 1 || (!what && figure === name[1])))
  const comeBack = (values: Values, form: HTMLFormElement) => {
    isFree.current = false
    flushSync(() => set(values))
    // Each old value is selected, now or by the first press into it: 500, typed without a look, would join a 300.
    for (const field of form.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input, textarea')) {
      const { value } = field
      if (field === document.activeElement) field.select()
      field.addEventListener('click', () => field.value === value && field.select(), { once: true })
    }
  }
  function send<Answer>(event: FormEvent<HTMLFormElement>, entry: Entry<Values, Answer>): void {
    event.preventDefault()
    const form = event.currentTarget
    const { values, name, record, recorded } = entry
    const earlier = enteredAgain(name)
    // Perhaps only the answer was lost: under the same id, nothing is recorded twice.
    const requestId = earlier && isSame(earlier.values, values) ? earlier.requestId : newRequestId()
    setRefused((all) => all.filter((one) => one !== earlier).map((one) => ({ ...one, isBack: false })))
    isFree.current = true
    set({ ...empty(), ...Object.fromEntries(kept.map((name) => [name, values[name]])) })
    setOnTheWay((count) => count + 1)
    const refuse = (failure: unknown) => {
      // Whoever reads this has signed in again, and needn't be told to.
      const reason = messageOf(failure) === SESSION_EXPIRED ? '' : failureText(failure)
      const isBack = isFree.current
      flushSync(() => setRefused((all) => [...all, { values, name, requestId, reason, isBack }]))
      if (isBack) comeBack(values, form)
      if (notices.current?.checkVisibility()) window.dispatchEvent(new Event(REFUSAL_EVENT))
      else setError(refusalOf(reason, [entry]))
    }
    record(requestId)
      .then(recorded, refuse)
      .finally(() => setOnTheWay((count) => count - 1))
  }
  return {
    values: present,
    field,
    set,
    send,
    /** Whether an answer, or what follows on it, is still to come. */
    busy: onTheWay > 0,
    /** Whether a refused entry stands in the form as it came back. `refusals` names it, so it may be typed over. */
    hasComeBack: refused.some(({ isBack, values }) => isBack && isSame(values, present)),
    /** To be shown below the form's button: above it, they would move the fields away from under the mouse. */
    refusals: refused.length > 0 && (
      <div ref={notices} className="wide stack">
        {[...Map.groupBy(refused, ({ reason }) => reason)].map(([reason, entries]) => (
          <Notice
            key={reason}
            message={refusalOf(reason, entries)}
            onClose={() => setRefused((all) => all.filter((one) => one.reason !== reason))}
          />
        ))}
      </div>
    ),
  }
}
