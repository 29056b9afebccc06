/*
 * Lets any code ask the user a question and await the reply as a promise. ask puts an entry into a
 * list at module level, change swaps that list and tells the listeners, and the mounted Questions
 * draws a dialog for each entry. Confirming or cancelling calls the entry's answer, which takes it
 * off the list and settles the promise. Undefined stands for a cancel all the way through. While
 * Questions isn't mounted, a question waits in the list and its promise stays pending.
 */
import { type FormEvent, type ReactNode, useEffect, useId, useState, useSyncExternalStore } from 'react'
import { useText } from '../hooks/text.tsx'
import { Button } from './Button.tsx'
import { Field, PasswordField } from './fields.tsx'
import { Icon } from './Icon.tsx'
import { Overlay } from './Overlay.tsx'

interface QuestionBoxProps {
  readonly title: string
  readonly message: string
  readonly confirmLabel: string
  readonly cancelLabel?: string
  readonly danger?: boolean
  readonly onConfirm: () => void
  readonly onCancel: () => void
  readonly confirmDisabled?: boolean
  readonly children?: ReactNode
}

function QuestionBox({
  title,
  message,
  confirmLabel,
  cancelLabel = 'Cancel',
  danger = false,
  confirmDisabled = false,
  onConfirm,
  onCancel,
  children,
}: QuestionBoxProps) {
  const heading = useId()
  const words = useId()
  const submit = (event: FormEvent) => {
    // Without this the browser would send the form itself and load a page anew.
    event.preventDefault()
    if (!confirmDisabled) onConfirm()
  }
  const cancel = (
    <Button onClick={onCancel} data-focus={danger || undefined}>
      {cancelLabel}
    </Button>
  )
  return (
    <Overlay onClose={onCancel} closeOnBackdrop>
      <div
        role="alertdialog"
        aria-modal="true"
        aria-labelledby={heading}
        aria-describedby={words}
        tabIndex={-1}
        className={danger ? 'dialog narrow question dangerous' : 'dialog narrow question'}
      >
        <form onSubmit={submit}>
          <div className="question-body dialog-body">
            <span className="question-sign">
              <Icon name={danger ? 'alert' : 'info'} size={20} />
            </span>
            <h2 id={heading}>{title}</h2>
            <p id={words}>{message}</p>
            {children}
          </div>
          <footer className="dialog-foot">
            {/* Behind a field, Tab and Enter mean yes. Without one they mean no: the hand may still be typing. */}
            {!children && cancel}
            <Button
              type="submit"
              className="last"
              look={danger ? 'danger' : 'primary'}
              disabled={confirmDisabled}
              data-focus={(!danger && !children) || undefined}
            >
              {confirmLabel}
            </Button>
            {children && cancel}
          </footer>
        </form>
      </div>
    </Overlay>
  )
}

interface Question {
  readonly title: string
  readonly message?: string
  readonly confirmLabel: string
  readonly cancelLabel?: string
  readonly danger?: boolean
}

interface TextQuestion extends Question {
  readonly label: string
  readonly initial?: string
  readonly secret?: boolean
  readonly optional?: boolean
  readonly maxLength?: number
}

/**
 * An answer of undefined is a cancel, while an empty string is a real answer: a plain yes, or an
 * optional text left blank.
 */
interface Asked {
  readonly id: number
  readonly question: Question & Partial<TextQuestion>
  readonly answer: (text: string | undefined) => void
}

/**
 * Replaced as a whole, never changed in place: useSyncExternalStore compares the old and the new
 * list by identity, and a push into the same array would draw nothing.
 */
let asked: readonly Asked[] = []
let lastId = 0
const listeners = new Set<() => void>()

function change(next: readonly Asked[]): void {
  // The new list must stand before the listeners run, because they read it at once.
  asked = next
  for (const listener of listeners) listener()
}

function ask(question: Question & Partial<TextQuestion>): Promise<string | undefined> {
  return new Promise((resolve) => {
    lastId += 1
    const id = lastId
    // Filters the list as it is at the moment of the answer, so questions asked in the meantime
    // stay open. A second call for the same question has no effect on the promise, which keeps its
    // first result.
    const answer = (text: string | undefined) => {
      change(asked.filter((entry) => entry.id !== id))
      resolve(text)
    }
    change([...asked, { id, question, answer }])
  })
}

/** `if (!(await askConfirm({ … }))) return` */
export async function askConfirm(question: Question): Promise<boolean> {
  // A question without a label is confirmed with an empty string, so only undefined may count as
  // no. A test for truth would turn every yes into a no.
  return (await ask(question)) !== undefined
}

/** The text that the user gave, trimmed unless it is secret; nothing when cancelled. */
export function askText(question: TextQuestion): Promise<string | undefined> {
  return ask(question)
}

/** Where the questions of askConfirm and askText appear. Mounted once; questions still open when it goes are cancelled. */
export function Questions() {
  const current = useSyncExternalStore(
    (listener) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    () => asked,
  )
  useEffect(
    () => () => {
      // The loop keeps walking the array it began with, though each answer puts a shorter one in
      // its place: with two questions open, both get undefined.
      for (const entry of asked) entry.answer(undefined)
    },
    [],
  )
  return current.map((entry) => <AskedQuestion key={entry.id} asked={entry} />)
}

function AskedQuestion({ asked: { question, answer } }: { asked: Asked }) {
  const { t } = useText()
  const [text, setText] = useState(question.initial ?? '')
  const { label, secret = false } = question
  // Three spaces become an empty text here, which keeps the confirm button disabled unless the
  // text is optional. In a secret they count as typed.
  const given = secret ? text : text.trim()
  const Input = secret ? PasswordField : Field
  return (
    <QuestionBox
      title={question.title}
      message={question.message ?? ''}
      confirmLabel={question.confirmLabel}
      cancelLabel={question.cancelLabel ?? t('cancel')}
      danger={question.danger ?? false}
      confirmDisabled={label !== undefined && !question.optional && !given}
      onConfirm={() => answer(given)}
      onCancel={() => answer(undefined)}
    >
      {label !== undefined && (
        <Input label={label} value={text} onChange={setText} maxLength={question.maxLength ?? 200} data-focus />
      )}
    </QuestionBox>
  )
}
