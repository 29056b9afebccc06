import { sumOf } from './sumOf.ts'

/** What becomes of the leftovers of a day. Only those carried forward can be sold on the next. */
export const preparedMenuDispositions = ['expires_today', 'carry_forward', 'manual'] as const
export type PreparedMenuDisposition = (typeof preparedMenuDispositions)[number]

interface DayFigures {
  readonly carriedInQuantity: number
  readonly preparedQuantity: number
  readonly soldQuantity: number
}

/** One item of a day's closing: what the system knows of it, and what was counted. */
export interface CountedServings extends DayFigures {
  readonly physicalRemaining: number
  readonly wasteQuantity: number
}

/** What a saved count says of the kitchen: how much lay there when so much had been made and sold. */
export type KitchenCount = Pick<CountedServings, 'physicalRemaining' | 'preparedQuantity' | 'soldQuantity'>

/** Three decimals, and never minus zero. */
const roundServings = (servings: number) => Math.round(servings * 1000) / 1000 + 0

/** More can have been sold than there was: when yesterday's report is reopened, what it carried forward is gone. */
export function expectedRemaining({ carriedInQuantity, preparedQuantity, soldQuantity }: DayFigures): number {
  return roundServings(Math.max(0, carriedInQuantity + preparedQuantity - soldQuantity))
}

/**
 * What was made since the count is added, and what was sold since is taken off. Both are told by the day's sums, not by
 * times: a bill that is split after the count, or voided and entered anew, takes no food a second time.
 */
export function remainingSince(
  { physicalRemaining, preparedQuantity, soldQuantity }: KitchenCount,
  day: { readonly prepared: number; readonly sold: number },
): number {
  const [made, sold] = [day.prepared - preparedQuantity, day.sold - soldQuantity]
  return roundServings(Math.max(0, physicalRemaining + made - sold))
}

/** Below zero servings are missing. */
export function countVariance(line: CountedServings): number {
  return roundServings(line.physicalRemaining + line.wasteQuantity - expectedRemaining(line))
}

/** A surplus of one item doesn't explain the shortfall of another: both add to the variance. */
export function closingTotals(lines: readonly CountedServings[]) {
  const sum = (figure: (line: CountedServings) => number) => roundServings(sumOf(lines, figure))
  return {
    carriedIn: sum((line) => line.carriedInQuantity),
    prepared: sum((line) => line.preparedQuantity),
    sold: sum((line) => line.soldQuantity),
    remaining: sum((line) => line.physicalRemaining),
    waste: sum((line) => line.wasteQuantity),
    variance: sum((line) => Math.abs(countVariance(line))),
  }
}
