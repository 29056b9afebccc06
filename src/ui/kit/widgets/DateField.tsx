import { type ChangeEvent, useRef, useState } from 'react'
import { isCalendarDay } from '../../../shared/format/dates.ts'
import { formatDay } from '../format/dates.ts'
import { useText } from '../hooks/text.tsx'
import { IconButton } from './Button.tsx'
import { type Control, FieldFrame, inputClass, split, useObjection } from './fields.tsx'

/**
 * A day, written day first like everywhere else on the page. The browser's own field would follow the computer: on an
 * English (US) Windows a debt due on the 5th of November would be entered as due on the 11th of May.
 */
export function DateField(props: Control<'input'>) {
  const { l } = useText()
  const [frame, { value, onChange, className, ref, min, max, ...input }] = split(props)
  const [typed, setTyped] = useState<string>()
  const [left, setLeft] = useState(false)
  const picker = useRef<HTMLInputElement>(null)

  const day = typed === undefined ? value : readDay(typed)
  const objection =
    day === undefined
      ? l('Day/month/year, such as 05/11/2026.', 'Umunsi/ukwezi/umwaka, urugero 05/11/2026.')
      : day && min && day < String(min)
        ? l(`Not before ${formatDay(String(min))}.`, `Ntibibe mbere ya ${formatDay(String(min))}.`)
        : day && max && day > String(max)
          ? l(`Not after ${formatDay(String(max))}.`, `Ntibirenze ${formatDay(String(max))}.`)
          : ''
  const text = useObjection(objection, ref)

  const type = (event: ChangeEvent<HTMLInputElement>) => {
    const next = event.target.value
    setTyped(next)
    setLeft(false)
    const read = readDay(next)
    if (read !== undefined) onChange(read)
  }
  const pick = (event: ChangeEvent<HTMLInputElement>) => {
    setTyped(undefined)
    onChange(event.target.value)
  }
  return (
    <FieldFrame {...frame} error={frame.error ?? (left ? objection : undefined)}>
      {(ids) => (
        <span className="date">
          <input
            autoComplete="off"
            placeholder={l('dd/mm/yyyy', '05/11/2026')}
            {...input}
            {...ids}
            ref={text}
            type="text"
            inputMode="numeric"
            className={inputClass(className)}
            value={typed ?? formatDay(value)}
            onChange={type}
            onBlur={() => {
              setLeft(true)
              if (day !== undefined) setTyped(undefined)
            }}
          />
          <IconButton
            small
            icon="calendar"
            label={l('Calendar', 'Kalendari')}
            disabled={input.disabled}
            // Whoever types the day goes on to the next field.
            tabIndex={-1}
            onClick={() => picker.current?.showPicker()}
          />
          <input
            ref={picker}
            type="date"
            aria-hidden="true"
            tabIndex={-1}
            min={min}
            max={max}
            value={objection || !day ? '' : day}
            onChange={pick}
          />
        </span>
      )}
    </FieldFrame>
  )
}

/** The day that was typed, as "2026-11-05"; empty for an empty field, nothing while it is no day of the calendar. */
function readDay(typed: string): string | undefined {
  const text = typed.trim()
  if (!text) return ''
  const dayFirst = /^(\d{1,2})[/.\- ](\d{1,2})[/.\- ](\d{4})$/.exec(text) ?? /^(\d\d)(\d\d)(\d{4})$/.exec(text)
  const iso = dayFirst ? `${dayFirst[3]}-${dayFirst[2]?.padStart(2, '0')}-${dayFirst[1]?.padStart(2, '0')}` : text
  return isCalendarDay(iso) ? iso : undefined
}
