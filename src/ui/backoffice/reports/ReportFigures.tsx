/*
 * Shows the period's totals as a row of cards, formatted from sums that the report already holds;
 * nothing is added up here. Tax and refunds appear only when they are above zero, and the debt
 * cards only when the business has debts enabled. Figures that can go either way are passed
 * through signedMoney, the other amounts through money, and the number of transactions stays a
 * plain count.
 */
import { signedMoney } from '../../kit/format/numbers.ts'
import { MetricCard, MetricCardWithHelp, useSession } from '../../kit/index.ts'
import { type PeriodReport, refundsTitle } from './report.ts'

/** The period's sums, above every tab. */
export function ReportFigures({ summary }: Pick<PeriodReport, 'summary'>) {
  // The card for supplier FX depends on supplierFxSettlements and not on the difference it
  // displays. With settlements above zero, a difference of 0 or -500 is still shown; testing the
  // difference would hide both.
  const { t, l, money, settings } = useSession()
  return (
    <div className="report-figures">
      <MetricCard label={t('netAmount')} value={money(summary.taxableNetSales)} />
      {summary.salesTax > 0 && <MetricCard label={t('tax')} value={money(summary.salesTax)} />}
      <MetricCard label={t('grossTotal')} value={money(summary.grossSalesWithTax)} />
      {summary.taxNetRefunds > 0 && (
        <MetricCard label={t(refundsTitle(summary.taxRefunds))} value={money(summary.taxNetRefunds)} />
      )}
      <MetricCard label={t('transactions')} value={summary.transactions} />
      <MetricCardWithHelp label={t('grossProfit')} value={money(summary.grossProfit)} help={t('grossProfitHelp')} />
      <MetricCard label={t('operatingExpenses')} value={money(summary.operatingExpenses)} />
      <MetricCard label={t('netOperatingProfit')} value={money(summary.netOperatingProfit)} />
      <MetricCard label={t('priceVariance')} value={signedMoney(summary.priceVariance, money)} />
      {settings.debtsEnabled && (
        <>
          <MetricCard label={t('outstandingReceivables')} value={money(summary.outstandingReceivables)} />
          <MetricCard label={t('outstandingPayables')} value={money(summary.outstandingPayables)} />
          {summary.supplierFxSettlements > 0 && (
            <MetricCardWithHelp
              label={l('Supplier FX settlement', 'Itandukaniro rya FX ku kwishyura')}
              value={signedMoney(summary.supplierFxDifference, money)}
              help={l(
                'Actual payment-date base value minus the payable reduction held at the invoice historical FX rate.',
                'Itandukaniro hagati y’agaciro k’ubwishyu ku gipimo cya FX cy’umunsi wishyuye n’igabanuka ry’umwenda ku gipimo cyari ku fagitire.',
              )}
            />
          )}
        </>
      )}
    </div>
  )
}
