import type { Answer } from '../../bridge.ts'

export type PreparedDay = Answer<'preparedMenu', 'get'>
type DayLine = PreparedDay['lines'][number]

/** What a person enters for one item, as it is typed. */
export interface Count extends Pick<DayLine, 'disposition' | 'wasteReason'> {
  readonly remaining: string
  readonly waste: string
}

/** By the item's id: what was typed since the last save. */
export type TypedCounts = Readonly<Record<number, Partial<Count>>>

export type CountedLine = DayLine & Count

/** The day's lines with what was typed in the place of what was saved. An empty field counts nothing. */
export function countedLines(day: PreparedDay, typed: TypedCounts): CountedLine[] {
  return day.lines.map((line) => {
    const counted = {
      ...line,
      remaining: String(line.physicalRemaining),
      waste: String(line.wasteQuantity),
      ...typed[line.menuItemId],
    }
    return { ...counted, physicalRemaining: Number(counted.remaining), wasteQuantity: Number(counted.waste) }
  })
}
