import type { Answer } from '../../bridge.ts'

export type PreparedDay = Answer<'preparedMenu', 'get'>
type DayLine = PreparedDay['lines'][number]

/** What a person enters for one item, as it is typed. */
export interface Count extends Pick<DayLine, 'disposition' | 'wasteReason'> {
  readonly remaining: string
  readonly waste: string
}

/** One thing that was typed for a day and isn't saved yet: the day's note, or something about one item. */
export interface Typed {
  readonly date: string
  readonly note?: string
  readonly menuItemId?: number
  readonly count?: Partial<Count>
}

export type CountedLine = DayLine & Count

export function noteOf(day: PreparedDay, typed: readonly Typed[]): string {
  return typed.findLast(({ note }) => note !== undefined)?.note ?? day.notes
}

/** The day's lines with what was typed in the place of what was saved. An empty field counts nothing. */
export function countedLines(day: PreparedDay, typed: readonly Typed[]): CountedLine[] {
  return day.lines.map((line) => {
    const saved = { ...line, remaining: String(line.physicalRemaining), waste: String(line.wasteQuantity) }
    const counts = typed.filter(({ menuItemId }) => menuItemId === line.menuItemId).map(({ count }) => count)
    const counted: DayLine & Count = Object.assign(saved, ...counts)
    return { ...counted, physicalRemaining: Number(counted.remaining), wasteQuantity: Number(counted.waste) }
  })
}
