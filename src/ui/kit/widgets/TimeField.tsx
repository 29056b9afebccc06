import { useState } from 'react'
import { useText } from '../hooks/text.tsx'
import { type Control, Field } from './fields.tsx'

/**
 * A time of day in 24 hours, like everywhere else on the page. The browser's own field would follow the computer, and say
 * "08:00 PM". Left with something that is no time, it goes back to the earlier one and says why.
 */
export function TimeField({ value, onChange, ...field }: Control<'input'>) {
  const { l } = useText()
  const [typing, setTyping] = useState<{ readonly text: string; readonly earlier: string }>()
  const [refused, setRefused] = useState(false)
  const type = (text: string) => {
    const earlier = typing?.earlier ?? value
    setTyping({ text, earlier })
    setRefused(false)
    onChange(readTime(text) ?? earlier)
  }
  const leave = () => {
    setRefused(typing !== undefined && !readTime(typing.text))
    setTyping(undefined)
  }
  return (
    <Field
      inputMode="numeric"
      data-replaced
      placeholder="hh:mm"
      {...field}
      error={refused ? l('From 00:00 to 23:59.', 'Kuva 00:00 kugeza 23:59.') : field.error}
      value={typing?.text ?? value}
      onChange={type}
      onBlur={leave}
    />
  )
}

/** "8", "830" and "8.30" as "08:00", "08:30" and "08:30"; nothing where it is no time of the clock. */
function readTime(typed: string): string | undefined {
  const [, hour, minute = '00'] = /^([01]?\d|2[0-3])(?:[:.h ]?([0-5]\d))?$/.exec(typed.trim()) ?? []
  return hour && `${hour.padStart(2, '0')}:${minute}`
}
