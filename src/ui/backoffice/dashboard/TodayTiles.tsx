/*
 * Turns the day's snapshot into a row of buttons, by way of one table that holds the label, the
 * finished text of the figure, the key of the help text and the page to open. Amounts are
 * formatted before they enter the table and split again when drawn, to set the currency smaller.
 */
import { signedMoney } from '../../kit/format/numbers.ts'
import { Icon, useSession } from '../../kit/index.ts'
import { revenueLabel } from '../finance/ProfitAndLoss.tsx'
import type { DashboardSnapshot, Navigate } from './records.ts'

/** The day in six figures, each a way to the page that tells more of it. */
export function TodayTiles({ today, navigate }: { readonly today: DashboardSnapshot; readonly navigate: Navigate }) {
  const { t, l, money } = useSession()
  const tiles = [
    [revenueLabel(today.salesTax, l), money(today.sales), 'revenueHelp', 'finance'],
    [t('grossProfit'), money(today.grossProfit), 'grossProfitHelp', 'reports'],
    [t('operatingExpenses'), money(today.operatingExpenses), 'operatingExpensesHelp', 'finance'],
    [t('netOperatingProfit'), money(today.netOperatingProfit), 'netOperatingProfitHelp', 'finance'],
    [t('transactions'), String(today.transactions), 'transactionsHelp', 'sales'],
    [t('priceVariance'), signedMoney(today.priceVariance, money), 'priceVarianceHelp', 'reports'],
  ] as const
  return (
    <div className="today-tiles">
      {tiles.map(([label, value, help, page]) => {
        // An amount like '1,200 RWF' gives '1,200' and 'RWF'; a count like '14' has no second part
        // and so no small text. Anything after a second space would be lost.
        const [figure, currency] = value.split(' ')
        // The row is recognised by its help key. Exactly zero is no loss.
        const isLoss = help === 'netOperatingProfitHelp' && today.netOperatingProfit < 0
        return (
          <button key={help} type="button" className="metric" title={t(help)} onClick={() => navigate(page)}>
            <span>
              {label}
              <Icon name="info" size={14} />
            </span>
            <strong className={isLoss ? 'danger' : undefined}>
              {figure} {currency && <small>{currency}</small>}
            </strong>
          </button>
        )
      })}
    </div>
  )
}
