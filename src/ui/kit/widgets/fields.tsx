import {
  type ChangeEvent,
  type ComponentProps,
  type FormEvent,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  useEffect,
  useEffectEvent,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import { FX_RATE_SCALE_V24 } from '../../../shared/money.ts'
import { readFigure, writeFigure } from '../format/figures.ts'
import { chooseByKey } from '../hands/chooseByKey.ts'
import { goToNext } from '../hands/nextField.ts'
import { useText } from '../hooks/text.tsx'
import { Button } from './Button.tsx'
import { Icon } from './Icon.tsx'
import { type FormControl, objectionTo } from './objections.ts'

export interface FrameProps {
  readonly label: ReactNode
  readonly help?: ReactNode
  readonly error?: string | undefined
  /** Takes both columns of `.fields`. */
  readonly wide?: boolean
  /** For readers only: where a column's head says it already. */
  readonly labelHidden?: boolean
}

interface Ids {
  readonly id: string
  readonly 'aria-describedby': string | undefined
  readonly 'aria-invalid': true | undefined
}

/**
 * Label above, help and error below, for any control: `<FieldFrame label="…">{(ids) => <input {...ids} />}</FieldFrame>`.
 * What `required`, `min` and their like refuse is said here too: the browser's own bubble would speak the computer's
 * language.
 */
export function FieldFrame({
  label,
  help,
  error,
  wide,
  labelHidden,
  children,
}: FrameProps & { readonly children: (ids: Ids) => ReactNode }) {
  const { l } = useText()
  const frame = useRef<HTMLDivElement>(null)
  const [objection, setObjection] = useState<string>()
  // Another field may have taken its reason away.
  useEffect(() => {
    if (objection && !frame.current?.querySelector(':invalid')) setObjection(undefined)
  })
  const id = useId()
  const notes = `${id}-notes`
  const problem = error || objection
  const ids: Ids = {
    id,
    'aria-describedby': help || problem ? notes : undefined,
    'aria-invalid': problem ? true : undefined,
  }
  const refuse = (event: FormEvent) => {
    const control = event.target as FormControl
    event.preventDefault()
    setObjection(objectionTo(control, l))
    if (control.form?.querySelector(':is(input, select, textarea):invalid') === control) control.focus()
  }
  return (
    <div
      ref={frame}
      className={wide ? 'field wide' : 'field'}
      onInvalid={refuse}
      onInput={() => setObjection(undefined)}
    >
      <label htmlFor={id} className={labelHidden ? 'unseen' : undefined}>
        {label}
      </label>
      {children(ids)}
      {problem ? (
        <span id={notes} className="field-error" role="alert">
          {problem}
        </span>
      ) : (
        help && (
          <span id={notes} className="field-help">
            {help}
          </span>
        )
      )}
    </div>
  )
}

export type Control<Element extends 'input' | 'select' | 'textarea'> = FrameProps & {
  readonly value: string
  readonly onChange: (value: string) => void
} & Omit<ComponentProps<Element>, 'value' | 'onChange' | 'id' | 'size'>

/** What is the frame's and what is the control's. */
export function split<Props extends FrameProps>({ label, help, error, wide, labelHidden, ...control }: Props) {
  const frame: FrameProps = { label, help, error, wide, labelHidden }
  return [frame, control] as const
}

export function inputClass(extra: string | undefined): string {
  return extra ? `input ${extra}` : 'input'
}

/** For what a field refuses by rules of its own: its form then refuses it too. */
export function useObjection<Element extends FormControl>(objection: string, ref: Ref<Element> | undefined) {
  const control = useRef<Element>(null)
  useImperativeHandle(ref, () => control.current as Element)
  useLayoutEffect(() => control.current?.setCustomValidity(objection), [objection])
  return control
}

/**
 * One line of text: of several lines, the browser shows "Cable 2" above "50 m" as "Cable 250 m". `suggestions` are offered
 * while typing; anything else may be typed too.
 */
export function Field({ suggestions, ...props }: Control<'input'> & { readonly suggestions?: readonly string[] }) {
  const [frame, { onChange, className, ...input }] = split(props)
  const list = useId()
  return (
    <FieldFrame {...frame}>
      {(ids) => (
        <>
          <input
            type="text"
            autoComplete="off"
            {...input}
            {...ids}
            {...(suggestions && { list })}
            className={inputClass(className)}
            onChange={(event) => onChange(event.target.value)}
          />
          {suggestions && (
            <datalist id={list}>
              {suggestions.map((suggestion) => (
                <option key={suggestion} value={suggestion} />
              ))}
            </datalist>
          )}
        </>
      )}
    </FieldFrame>
  )
}

/**
 * A figure, read here: the browser's own field follows the computer's language, and would book 30,000 francs as 30 or
 * 2,5 kg as 25. What can't be read stays in sight, and the form then holds "NaN". A new figure takes the old one's
 * place: 600 typed into a field that holds 500 must not become 500600. `step` says how many decimals it takes, and
 * nothing below 0 counts unless `min` says so.
 */
export function NumberField(props: Control<'input'>) {
  const { l } = useText()
  const [frame, { value, onChange, className, ref, min = 0, max, step = 'any', onBlur, ...input }] = split(props)
  const decimals = step === 'any' ? Number.POSITIVE_INFINITY : (String(step).split('.')[1]?.length ?? 0)
  /** What stands in the field, and what the form got for it. Once the form holds something else, that counts. */
  const [typed, setTyped] = useState<{ readonly text: string; readonly number: string }>()
  const [left, setLeft] = useState(false)

  const text = typed && typed.number === value ? typed.text : undefined
  const shown = text ?? (Number.isNaN(Number(value)) ? '' : writeFigure(value, decimals))
  const { number, problem } = readFigure(text ?? value, text === undefined ? Number.POSITIVE_INFINITY : decimals)
  const objection = problem
    ? l(...problem)
    : value !== '' && Number(value) < Number(min)
      ? l(`At least ${min}.`, `Nibura ${min}.`)
      : max !== undefined && Number(value) > Number(max)
        ? l(`At most ${max}.`, `Ntibirenze ${max}.`)
        : ''
  const field = useObjection(objection, ref)
  // A currency that is chosen behind a figure may allow its cents: the form still held "NaN" for the 0.60 in sight.
  const readAnew = useEffectEvent(() => {
    if (text === undefined || number === value) return
    setTyped({ text, number })
    onChange(number)
  })
  useEffect(readAnew, [decimals])
  // What the form fills in late is there to be replaced, too: the browser would set the cursor behind it.
  useLayoutEffect(() => {
    const input = field.current
    if (text === undefined && input?.value === shown && input === document.activeElement) input.select()
  }, [field, text, shown])

  const type = (event: ChangeEvent<HTMLInputElement>) => {
    const { number } = readFigure(event.target.value, decimals)
    setTyped({ text: event.target.value, number })
    setLeft(false)
    onChange(number)
  }
  return (
    <FieldFrame {...frame} error={(left && objection) || frame.error}>
      {(ids) => (
        <input
          autoComplete="off"
          {...input}
          {...ids}
          ref={field}
          type="text"
          inputMode="decimal"
          className={inputClass(className)}
          value={shown}
          onChange={type}
          onBlur={(event) => {
            setLeft(true)
            if (!problem) setTyped(undefined)
            onBlur?.(event)
          }}
        />
      )}
    </FieldFrame>
  )
}

/** What one unit of a currency costs in another. */
export function RateField(props: Control<'input'>) {
  const smallest = 1 / FX_RATE_SCALE_V24
  return <NumberField min={smallest} step={smallest} {...props} />
}

/** A barcode. The Enter that a scanner sends behind the code goes to the next field and does not submit the form. */
export function ScanField(props: Control<'input'>) {
  const end = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.key !== 'Enter') return
    event.preventDefault()
    goToNext(event.currentTarget)
  }
  return <Field spellCheck={false} {...props} onKeyDown={end} />
}

/** The browser would cut off what is too long, and nobody sees the end of a pasted text. So it stays, and is refused. */
export function TextAreaField(props: Control<'textarea'>) {
  const { l } = useText()
  const [frame, { value, onChange, className, ref, maxLength = Number.POSITIVE_INFINITY, ...input }] = split(props)
  const [length, most] = [value.length, maxLength].map(formatQuantity)
  const objection =
    value.length > maxLength
      ? l(`${length} characters. At most ${most} fit.`, `Inyuguti ${length}. Ntizirenze ${most}.`)
      : ''
  const area = useObjection(objection, ref)
  return (
    <FieldFrame {...frame} error={objection || frame.error}>
      {(ids) => (
        <textarea
          rows={3}
          {...input}
          {...ids}
          ref={area}
          value={value}
          className={inputClass(className)}
          onChange={(event) => onChange(event.target.value)}
        />
      )}
    </FieldFrame>
  )
}

/** The stored value, the word for it, and whether it cannot be chosen now. */
export type Option<Value extends string = string> = readonly [value: Value, label: string, disabled?: boolean]

interface SelectProps<Value extends string>
  extends Omit<ComponentProps<'select'>, 'value' | 'onChange' | 'onKeyDown' | 'size' | 'children'> {
  readonly value: Value
  readonly onChange: (value: Value) => void
  readonly options: readonly Option<Value>[]
}

/** A choice without a label above it, for toolbars: give it an `aria-label`. */
export function Select<Value extends string>({ options, onChange, className, ...select }: SelectProps<Value>) {
  const { value } = select
  return (
    <select
      {...select}
      className={inputClass(className)}
      onKeyDown={chooseByKey}
      onChange={(event) => onChange(event.target.value as Value)}
    >
      {/* No longer on offer: the browser would show the first choice, and the form send the old one. */}
      {options.every(([offered]) => offered !== value) && <option value={value} hidden />}
      {options.map(([value, label, disabled]) => (
        <option key={value} value={value} disabled={disabled}>
          {label}
        </option>
      ))}
    </select>
  )
}

export function SelectField<Value extends string>(props: FrameProps & Omit<SelectProps<Value>, 'id'>) {
  const [frame, select] = split(props)
  return <FieldFrame {...frame}>{(ids) => <Select {...select} {...ids} />}</FieldFrame>
}

/**
 * Masked until asked for, with a word when Caps Lock is on. A guest's password, typed in somebody else's session, stays
 * masked: whoever sits there could show it once the guest has left.
 */
export function PasswordField({ guest = false, ...props }: Control<'input'> & { readonly guest?: boolean }) {
  const { t } = useText()
  const [frame, { onChange, className, ...input }] = split(props)
  const [shown, setShown] = useState(false)
  const [capsLock, setCapsLock] = useState(false)
  const readCapsLock = (event: KeyboardEvent) => setCapsLock(event.getModifierState('CapsLock'))
  const toggle = t(shown ? 'hidePassword' : 'showPassword')
  return (
    <FieldFrame {...frame}>
      {(ids) => (
        <>
          <span className="field-beside">
            <input
              autoComplete="off"
              {...input}
              // What can be read can be mended.
              {...(shown && { 'data-replaced': undefined })}
              {...ids}
              type={shown ? 'text' : 'password'}
              autoCapitalize="none"
              spellCheck={false}
              className={inputClass(className)}
              onChange={(event) => {
                // Undo and redo would bring back what the form has cleared.
                const { inputType } = event.nativeEvent as InputEvent
                if (!inputType?.startsWith('history')) onChange(event.target.value)
              }}
              onKeyDown={readCapsLock}
              onKeyUp={readCapsLock}
            />
            {!guest && (
              // Tab goes past it to the next field or button: Enter would show the password to whoever stands by.
              <Button aria-label={toggle} tabIndex={-1} onClick={() => setShown(!shown)}>
                {toggle}
              </Button>
            )}
          </span>
          {capsLock && (
            <span className="field-warning" role="status">
              <Icon name="alert" size={14} />
              {t('capsLockOn')}
            </span>
          )}
        </>
      )}
    </FieldFrame>
  )
}
