import type { KeyboardEvent, ReactNode } from 'react'
import { flushSync } from 'react-dom'
import type { Option } from './fields.tsx'
import { Icon, type IconName } from './Icon.tsx'
import { Kept } from './Kept.tsx'

interface ChoiceProps<Value extends string> {
  /** Names the group for readers. */
  readonly label: string
  readonly options: readonly Option<Value>[]
  readonly value: Value
  readonly onChange: (value: Value) => void
}

/** One of two to four short words. */
export function Segmented<Value extends string>({
  label,
  options,
  value,
  onChange,
  size,
}: ChoiceProps<Value> & { readonly size?: 'small' | 'large' }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset cannot be laid out in a toolbar
    <div role="group" aria-label={label} className={size ? `segmented ${size}` : 'segmented'}>
      <Buttons options={options} isOn={(option) => option === value} onPress={onChange} />
    </div>
  )
}

/** One of many, such as the categories on the till: at most three lines are in sight at once. */
export function Chips<Value extends string>({ label, options, value, onChange }: ChoiceProps<Value>) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset cannot be laid out in a toolbar
    <div role="group" aria-label={label} className="chips three-lines">
      <Buttons options={options} isOn={(option) => option === value} onPress={onChange} />
    </div>
  )
}

interface ToggleChipsProps<Value extends string> extends Omit<ChoiceProps<Value>, 'value' | 'onChange'> {
  readonly values: readonly Value[]
  readonly onChange: (values: Value[]) => void
  /** Always on. */
  readonly fixed?: readonly Value[]
  /** Why they are. */
  readonly fixedHint?: string
}

/** Any number of them; a sign says which are on. The answer keeps the order of the options. */
export function ToggleChips<Value extends string>({
  label,
  options,
  values,
  onChange,
  ...locks
}: ToggleChipsProps<Value>) {
  const toggle = (pressed: Value) =>
    onChange(options.map(([value]) => value).filter((value) => values.includes(value) !== (value === pressed)))
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset cannot be laid out in a toolbar
    <div role="group" aria-label={label} className="chips">
      <Buttons options={options} isOn={(option) => values.includes(option)} onPress={toggle} {...locks} signs />
    </div>
  )
}

interface ButtonsProps<Value extends string> {
  readonly options: readonly Option<Value>[]
  readonly isOn: (value: Value) => boolean
  readonly onPress: (value: Value) => void
  readonly fixed?: readonly Value[]
  readonly fixedHint?: string
  readonly signs?: boolean
}

function Buttons<Value extends string>({ options, isOn, onPress, fixed = [], fixedHint, signs }: ButtonsProps<Value>) {
  return options.map(([value, word, disabled]) => (
    <button
      key={value}
      type="button"
      aria-pressed={isOn(value)}
      disabled={disabled || fixed.includes(value)}
      title={fixed.includes(value) ? fixedHint : undefined}
      onClick={() => onPress(value)}
    >
      {signs && <Icon name={isOn(value) ? 'check' : 'close'} size={14} />}
      {word}
    </button>
  ))
}

interface Choice<Value extends string> {
  readonly value: Value
  readonly title: string
  readonly help?: string
  readonly icon?: IconName
}

/** A choice that needs a reason for each way: cards side by side. */
export function ChoiceCards<Value extends string>({
  label,
  choices,
  value,
  onChange,
}: Omit<ChoiceProps<Value>, 'options'> & { readonly choices: readonly Choice<Value>[] }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset cannot be laid out as a grid
    <div role="group" aria-label={label} className="choices">
      {choices.map((choice) => (
        <button
          key={choice.value}
          type="button"
          aria-pressed={choice.value === value}
          onClick={() => onChange(choice.value)}
        >
          {choice.icon && <Icon name={choice.icon} size={22} weight={1.75} />}
          <b>{choice.title}</b>
          {choice.help && <small>{choice.help}</small>}
          {choice.value === value && (
            <span className="choice-mark">
              <Icon name="check" size={13} weight={3} />
            </span>
          )}
        </button>
      ))}
    </div>
  )
}

interface SwitchProps {
  readonly label: ReactNode
  readonly help?: ReactNode
  readonly value: boolean
  readonly onChange: (value: boolean) => void
  readonly disabled?: boolean
  /** The switch stands in front of its word. */
  readonly leading?: boolean
}

/** On or off, at once. */
export function Switch({ label, help, value, onChange, disabled = false, leading = false }: SwitchProps) {
  return (
    <label className={leading ? 'switch leading' : 'switch'}>
      <span className="switch-label">{label}</span>
      {help && <small className="switch-help">{help}</small>}
      <input
        type="checkbox"
        role="switch"
        aria-checked={value}
        checked={value}
        disabled={disabled}
        onChange={(event) => onChange(event.target.checked)}
      />
    </label>
  )
}

interface CheckboxProps extends Omit<SwitchProps, 'leading'> {
  /** For readers, where the label says too little outside its row. */
  readonly name?: string
}

/** A statement that the user confirms. */
export function Checkbox({ label, name, help, value, onChange, disabled = false }: CheckboxProps) {
  return (
    <label className="check">
      <input
        type="checkbox"
        aria-label={name}
        checked={value}
        disabled={disabled}
        onChange={(event) => onChange(event.target.checked)}
      />
      <span>
        {label}
        {help && <small>{help}</small>}
      </span>
    </label>
  )
}

interface TabsProps<Value extends string> extends ChoiceProps<Value> {
  /** The chosen tab's content. */
  readonly children: ReactNode
}

export function Tabs<Value extends string>({ label, options, value, onChange, children }: TabsProps<Value>) {
  const chosen = options.findIndex(([option]) => option === value)
  const move = (event: KeyboardEvent<HTMLElement>) => {
    const steps: Record<string, number> = { ArrowRight: chosen + 1, ArrowLeft: chosen - 1, Home: 0, End: -1 }
    const step = steps[event.key]
    const next = step === undefined ? undefined : options.at(step % options.length)
    if (!next) return
    event.preventDefault()
    // Drawn first: a field of the new tab may take the focus as it appears, and the next arrow key would move its cursor.
    flushSync(() => onChange(next[0]))
    event.currentTarget.querySelector<HTMLElement>(`[data-tab="${CSS.escape(next[0])}"]`)?.focus()
  }
  return (
    <>
      <div role="tablist" aria-label={label} className="tabs" onKeyDown={move}>
        {options.map(([option, word]) => (
          <button
            key={option}
            type="button"
            role="tab"
            data-tab={option}
            aria-selected={option === value}
            tabIndex={option === value ? 0 : -1}
            onClick={() => onChange(option)}
          >
            {word}
          </button>
        ))}
      </div>
      <Kept shown={value}>
        <div role="tabpanel" aria-label={options[chosen]?.[1]} className="tab-panel">
          {children}
        </div>
      </Kept>
    </>
  )
}
