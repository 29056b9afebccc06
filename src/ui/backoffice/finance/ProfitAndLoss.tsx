import { formatDay } from '../../kit/format/dates.ts'
import { EmptyState, MetricCard, Panel, TopItemsBarChart, useSession } from '../../kit/index.ts'
import type { FinanceSummary } from './records.ts'

interface Line {
  readonly label: string
  readonly amount: number | undefined
  readonly sign?: string
  readonly look?: 'subtotal' | 'total'
  readonly tone?: 'good' | 'danger'
}

/** A period's figures, the way from revenue to profit, and where the expenses went. */
export function ProfitAndLoss({ summary }: { readonly summary: FinanceSummary | undefined }) {
  const { t, l, money } = useSession()
  const shown = (amount: number | undefined) => (amount === undefined ? '—' : money(amount))
  const tone = summary && (summary.netOperatingProfit < 0 ? 'danger' : 'good')
  const lines: Line[] = [
    { label: l('POS revenue', 'Ayagurishijwe muri POS'), amount: summary?.revenue },
    { label: t('costOfGoods'), amount: summary?.cogs, sign: '− ' },
    { label: t('grossProfit'), amount: summary?.grossProfit, look: 'subtotal' },
    { label: t('operatingExpenses'), amount: summary?.operatingExpenses, sign: '− ' },
    { label: t('netOperatingProfit'), amount: summary?.netOperatingProfit, look: 'total', tone },
  ]
  return (
    <>
      <div className="finance-figures">
        {lines.map((line) => (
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
            <dl className="facts profit-lines">
              {lines.map((line) => (
                <div key={line.label} className={line.look}>
                  <dt>{line.label}</dt>
                  <dd className={line.tone}>
                    {line.sign}
                    {shown(line.amount)}
                  </dd>
                </div>
              ))}
            </dl>
          </Panel>
          <Panel title={t('expensesByCategory')}>
            {summary.byCategory.length === 0 ? (
              <EmptyState icon="reports" title={t('noExpenses')} />
            ) : (
              <TopItemsBarChart
                data={summary.byCategory.map(({ category, amount }) => ({ label: category, value: amount }))}
                most={summary.byCategory.length}
                emptyLabel={t('noExpenses')}
              />
            )}
          </Panel>
        </div>
      )}
    </>
  )
}
