/** The lines of a form that moves many products at once, such as a delivery or a transfer. */
import type { ProductChoice } from '../../kit/index.ts'

export interface GoodsLine extends ProductChoice {
  /** Its own for good: a line that is begun after another was taken out never gets that one's. */
  readonly key: string
}

/**
 * What is left for the next time once `sent` is booked. A line whose figures were corrected too late is gone as well, or
 * its goods would be booked twice. One that has got another product meanwhile was never sent.
 */
export function withoutSent<Line extends GoodsLine>(lines: readonly Line[], sent: readonly Line[]): readonly Line[] {
  const isSent = ({ key, productId, sought }: Line) =>
    sent.some((line) => line.key === key && line.productId === productId && line.sought === sought)
  return lines.filter((line) => !isSent(line))
}
