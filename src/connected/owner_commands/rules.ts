/** The strict reading of what the cloud sends: a record has exactly its keys, and each value passes its rule. */
import { hasExactly } from '../../gateway/input.ts'

type Rule<Value> = (value: unknown) => value is Value
export type Rules<Shape> = { readonly [Key in keyof Shape]: Rule<Shape[Key]> }

export const matching =
  (form: RegExp): Rule<string> =>
  (value): value is string =>
    typeof value === 'string' && form.test(value)

export const uuid = matching(/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i)

export const boundedText =
  (bytes: number): Rule<string> =>
  (value): value is string =>
    typeof value === 'string' && value !== '' && Buffer.byteLength(value) <= bytes && !value.includes('\0')

export const integer =
  (least = 0, most = 1e12): Rule<number> =>
  (value): value is number =>
    typeof value === 'number' && Number.isInteger(value) && value >= least && value <= most

export function follows<Shape>(value: unknown, rules: Rules<Shape>): value is Shape {
  const named = Object.entries<Rule<unknown>>(rules)
  return hasExactly(value, Object.keys(rules)) && named.every(([key, rule]) => rule(value[key]))
}

const timestamp = /^(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d)(?:\.(\d{1,6}))?Z$/

/** Whole milliseconds; a finer part is dropped, or counts as one more. */
export function commandTime(value: unknown, finer: 'drop' | 'round up' = 'drop'): number {
  const [, second, fraction = ''] = (typeof value === 'string' && timestamp.exec(value)) || []
  const time = Date.parse(`${second}.${fraction.padEnd(3, '0').slice(0, 3)}Z`)
  // The parser turns 30 February into 2 March.
  if (!second || Number.isNaN(time) || !new Date(time).toISOString().startsWith(second))
    throw new Error('invalid_command_timestamp')
  return finer === 'round up' && Number(fraction.slice(3)) > 0 ? time + 1 : time
}
