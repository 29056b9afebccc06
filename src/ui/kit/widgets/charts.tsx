/*
 * Draws sales over time as an SVG line and the top items as HTML bars. Both scale their values
 * against the largest one and show an empty state when that is 0, so no later division meets a
 * zero. In the line chart, `pointAt` places the curve, the peak and the dates alike, always by the
 * index in the full series; the curve may therefore skip points without shifting anything else.
 */
import { useId } from 'react'
import { toNumber } from '../../../shared/format/numbers.ts'
import { sampleIndices, shortDate } from '../format/dates.ts'
import { formatCompact } from '../format/numbers.ts'
import { useSession } from '../hooks/session.tsx'
import { EmptyState } from './lists.tsx'

// The drawing's own units; it is scaled to its place.
const WIDTH = 760
const HEIGHT = 260
const LEFT = 62
const TOP = 28
const PLOT_WIDTH = 676
const PLOT_HEIGHT = 186
/**
 * The y of a zero value, 28 + 186 = 214. SVG counts y downwards, so larger sales get a smaller y.
 */
const BASE = TOP + PLOT_HEIGHT
/** More would touch and hide the line. Unseen, each still tells its day to the pointer. */
const MOST_DOTS = 62

interface SalesTrendChartProps {
  readonly data: readonly { readonly label: string; readonly sales: number | string }[]
  readonly emptyLabel: string
}

export function SalesTrendChart({ data, emptyLabel }: SalesTrendChartProps) {
  const { money } = useSession()
  // An id of its own for each chart: with a shared one, two charts on a page would have the same
  // gradient id.
  const fill = useId()
  const sales = data.map((item) => toNumber(item.sales))
  // Starts from 0, so an empty list gives 0 too. The values are reduced, not spread into
  // `Math.max`, as a very long series could exceed the limit on arguments.
  const max = sales.reduce((most, value) => Math.max(most, value), 0)
  if (max === 0) return <EmptyState icon="activity" title={emptyLabel} />

  // A single value stands in the middle, at 400, since dividing by `length - 1` would be 0 / 0.
  // The values 0, 50 and 100 give x 62, 400 and 738, and y 214, 121 and 28.
  const pointAt = (index: number) => ({
    x: sales.length === 1 ? LEFT + PLOT_WIDTH / 2 : LEFT + (index / (sales.length - 1)) * PLOT_WIDTH,
    y: BASE - ((sales[index] ?? 0) / max) * PLOT_HEIGHT,
    value: sales[index] ?? 0,
    label: data[index]?.label ?? '',
    index,
  })
  // A flat stretch needs only its ends: one slip in a year's digits brings hundreds of thousands of empty days.
  const points = sales.flatMap((value, index) =>
    value === 0 && sales[index - 1] === 0 && sales[index + 1] === 0 ? [] : pointAt(index),
  )
  // The first point moves the pen and the others draw to it: the values 0 and 100 become "M62.0
  // 214.0L738.0 28.0".
  const line = points.map(({ x, y }, index) => `${index ? 'L' : 'M'}${x.toFixed(1)} ${y.toFixed(1)}`).join('')
  // The area under the curve is closed by going down to the base at the last x and back along it
  // to the first.
  const first = points[0]?.x ?? 0
  const last = points.at(-1)?.x ?? 0
  // Of several equal peaks, the earliest gets the larger dot and the figure.
  const peakIndex = sales.indexOf(max)
  const peak = pointAt(peakIndex)
  // Near an edge the figure grows inwards, so that it is not cut off: a peak on the last day, at x
  // 738, has its text end at 731.
  const [peakAnchor, peakShift] =
    peak.x > 635 ? (['end', -7] as const) : peak.x < 125 ? (['start', 7] as const) : (['middle', 0] as const)
  const dates = sampleIndices(sales.length, 4).map(pointAt)

  return (
    <svg className="trend" viewBox={`0 0 ${WIDTH} ${HEIGHT}`} role="img" aria-label={`Sales trend. Peak ${money(max)}`}>
      <defs>
        <linearGradient id={fill} x1="0" y1="0" x2="0" y2="1">
          <stop offset="0" stopColor="var(--primary)" stopOpacity="0.22" />
          <stop offset="1" stopColor="var(--primary)" stopOpacity="0.02" />
        </linearGradient>
      </defs>
      {[max, max / 2, 0].map((value, index) => {
        // The same heights as `pointAt` gives for these three values: 28, 121 and 214.
        const y = TOP + (index * PLOT_HEIGHT) / 2
        return (
          <g key={value}>
            <line className="grid" x1={LEFT} x2={LEFT + PLOT_WIDTH} y1={y} y2={y} />
            <text x={53} y={y + 4} textAnchor="end">
              {formatCompact(value)}
            </text>
          </g>
        )
      })}
      <path d={`${line}L${last.toFixed(1)} ${BASE}L${first.toFixed(1)} ${BASE}Z`} fill={`url(#${fill})`} />
      <path d={line} className="trend-line" />
      {points.map((point) =>
        point.value > 0 ? (
          <circle
            key={point.index}
            cx={point.x}
            cy={point.y}
            r={point.index === peakIndex ? 5 : 3.5}
            opacity={sales.length > MOST_DOTS && point.index !== peakIndex ? 0 : 1}
          >
            <title>{`${point.label}: ${money(point.value)}`}</title>
          </circle>
        ) : null,
      )}
      <text className="peak" x={peak.x + peakShift} y={Math.max(16, peak.y - 10)} textAnchor={peakAnchor}>
        {formatCompact(max)}
      </text>
      {dates.map(({ index, x, label }, position) => (
        <text
          key={index}
          x={x}
          y={245}
          textAnchor={position === 0 ? 'start' : position === dates.length - 1 ? 'end' : 'middle'}
        >
          {shortDate(label)}
        </text>
      ))}
    </svg>
  )
}

interface TopItemsBarChartProps {
  readonly data: readonly { readonly label: string; readonly value: number }[]
  readonly emptyLabel: string
  /** How many of them are shown. */
  readonly most?: number
}

export function TopItemsBarChart({ data, emptyLabel, most = 5 }: TopItemsBarChartProps) {
  const { money } = useSession()
  // Nothing is sorted here: the caller's order decides which items are shown and in what rank.
  const items = data.slice(0, most)
  const max = Math.max(0, ...items.map((item) => item.value))
  if (max === 0) return <EmptyState icon="reports" title={emptyLabel} />
  // A bar is at least 4% wide, to stay visible: beside a largest value of 200, a value of 1 would
  // get only 0.5%.
  return (
    <ul className="bars">
      {items.map((item, rank) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two products may have one name
        <li key={rank}>
          <span title={item.label}>{item.label}</span>
          <b>{money(item.value)}</b>
          <span className="track">
            <i style={{ width: `${Math.max(4, (item.value / max) * 100)}%` }} />
          </span>
        </li>
      ))}
    </ul>
  )
}
