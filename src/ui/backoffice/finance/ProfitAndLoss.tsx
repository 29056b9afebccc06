/*
 * Shows how revenue becomes operating profit, both as a row of cards and as a statement, and
 * charts the expenses by category. One function makes the five lines for both forms, so labels,
 * order and colour agree. The amounts arrive already calculated; nothing is subtracted here. While
 * there is no summary, the cards stand with dashes, and the statement and the chart are left out.
 */
import { formatDay } from '../../kit/format/dates.ts'
import { MetricCard, Panel, type Session, TopItemsBarChart, useSession } from '../../kit/index.ts'
import type { Translate } from '../../text/index.ts'
import type { FinanceSummary } from './records.ts'

/**
 * `sign` and `look` serve only the statement; the cards use the label, the amount and the tone.
 * The label is also the React key, so no two lines may have the same one.
 */
interface Line {
  readonly label: string
  readonly amount: number | undefined
  readonly sign?: string
  readonly look?: 'subtotal' | 'total'
  readonly tone?: 'good' | 'danger'
}

/**
 * Only the five figures the statement needs, so it can be drawn from something smaller than a
 * whole summary.
 */
type Profit = Pick<FinanceSummary, 'revenue' | 'cogs' | 'grossProfit' | 'operatingExpenses' | 'netOperatingProfit'>

function linesOf(figures: Profit | undefined, revenueLabel: string, t: Translate): Line[] {
  // A loss is red and zero still counts as good: −50 gives `danger`, 0 gives `good`. Without
  // figures the tone stays undefined, so a dash has no colour.
  const tone = figures && (figures.netOperatingProfit < 0 ? 'danger' : 'good')
  return [
    { label: revenueLabel, amount: figures?.revenue },
    { label: t('costOfGoods'), amount: figures?.cogs, sign: '− ' },
    { label: t('grossProfit'), amount: figures?.grossProfit, look: 'subtotal' },
    { label: t('operatingExpenses'), amount: figures?.operatingExpenses, sign: '− ' },
    { label: t('netOperatingProfit'), amount: figures?.netOperatingProfit, look: 'total', tone },
  ]
}

/** Customers paid more than this: whoever holds it against the drawer must know that the tax isn't in it. */
export function revenueLabel(salesTax: number | undefined, l: Session['l']): string {
  // A tax of 0 and a missing summary both give the plain label. It may therefore change once the
  // figures arrive.
  return salesTax
    ? l('POS revenue without tax', 'Ayagurishijwe muri POS hatarimo umusoro')
    : l('POS revenue', 'Ayagurishijwe muri POS')
}

/** The way from revenue to profit, as a statement. */
export function ProfitLines({ figures, revenueLabel }: { readonly figures: Profit; readonly revenueLabel: string }) {
  // The minus is printed in front of the amount and changes no value: costs of 600 arrive as 600
  // and read as "− " followed by the money.
  const { t, money } = useSession()
  return (
    <dl className="facts profit-lines">
      {linesOf(figures, revenueLabel, t).map((line) => (
        <div key={line.label} className={line.look}>
          <dt>{line.label}</dt>
          <dd className={line.tone}>
            {line.sign}
            {money(line.amount)}
          </dd>
        </div>
      ))}
    </dl>
  )
}

/** A period's figures, the way from revenue to profit, and where the expenses went. */
export function ProfitAndLoss({ summary }: { readonly summary: FinanceSummary | undefined }) {
  const { t, l, money } = useSession()
  // Tests for undefined and not for falsy, so a real 0 is shown as money and only a figure that
  // hasn't arrived becomes a dash.
  const shown = (amount: number | undefined) => (amount === undefined ? '—' : money(amount))
  const revenue = revenueLabel(summary?.salesTax, l)
  return (
    <>
      <div className="finance-figures">
        {linesOf(summary, revenue, t).map((line) => (
          <MetricCard key={line.label} label={line.label} value={shown(line.amount)} tone={line.tone} />
        ))}
        <MetricCard label={t('priceVariance')} value={shown(summary?.priceVariance)} />
      </div>
      {summary && (
        <div className="finance-pair">
          <Panel
            eyebrow={`POS · ${t('profitAndLoss')}`}
            title={`${formatDay(summary.from)} → ${formatDay(summary.to)}`}
          >
            <ProfitLines figures={summary} revenueLabel={revenue} />
          </Panel>
          <Panel title={t('expensesByCategory')}>
            <TopItemsBarChart
              data={summary.byCategory.map(({ category, amount }) => ({ label: category, value: amount }))}
              most={summary.byCategory.length}
              emptyLabel={t('noExpenses')}
            />
          </Panel>
        </div>
      )}
    </>
  )
}
