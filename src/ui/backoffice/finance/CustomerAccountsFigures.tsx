/*
 * Shows the outstanding and overdue customer debts, the number of customers owing and today's
 * collections, loaded in a single call. It takes no period, so the dates chosen on the page don't
 * affect it.
 */
import { MetricCard, Panel, useApi, useLoad, useSession } from '../../kit/index.ts'

/** What customers owe today, whatever the period. The back end refuses it while debts are off: then nothing shows. */
export function CustomerAccountsFigures({ changes }: { readonly changes: number }) {
  // `changes` isn't sent to the back end; it only makes the summary load again whenever the page
  // counts a change.
  const api = useApi()
  const { l, money } = useSession()
  const { data: debts } = useLoad(() => api.credit.accountsSummary(), [changes], { silent: true })
  // Covers the wait for the first answer as well as a refusal. As the load is silent, the panel is
  // simply absent in both cases, so nothing next to it may rely on it being there.
  if (!debts) return null
  return (
    <Panel
      title={l('Customer accounts & collections', 'Konti z’abakiriya n’amadeni')}
      description={l(
        'Current POS credit exposure; collections are cash flow, not new sales revenue.',
        'Amadeni yavuye ku magurisha ya POS; ubwishyu ntibwongera ibyagurishijwe.',
      )}
    >
      <div className="stack">
        <div className="metrics">
          <MetricCard label={l('Outstanding receivables', 'Umwenda wose')} value={money(debts.outstanding)} />
          <MetricCard
            label={l('Overdue receivables', 'Amadeni yarengeje igihe')}
            value={money(debts.overdue)}
            tone={debts.overdue > 0 ? 'warn' : undefined}
          />
          <MetricCard label={l('Customers owing', 'Abakiriya bafite amadeni')} value={debts.accounts} />
          <MetricCard
            label={l('Debt collections today', 'Byakiriwe uyu munsi')}
            value={money(debts.collectionsToday)}
          />
        </div>
        <p className="muted small">
          {l(
            'This workstation only; other devices may have uncollected sync changes.',
            'Iyi mibare ni iya mudasobwa yawe; amakuru yo ku zindi ashobora kuba atarahuzwa.',
          )}
        </p>
      </div>
    </Panel>
  )
}
