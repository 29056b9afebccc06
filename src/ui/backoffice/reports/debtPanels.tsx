/*
 * Draws two panels about debts, one on what customers owe and one on supplier payments in foreign
 * currency. Each takes its part of the report from the caller and sets a `ReportTable` in a
 * `Panel`; neither loads nor changes anything. The customers' columns are put together here from
 * `columnKinds`, while the settlements' come ready from `fxSettlementColumns`.
 */
import { Badge, MetricCard, Panel, useSession } from '../../kit/index.ts'
import { columnKinds, fxSettlementColumns } from './columns.tsx'
import { ReportTable } from './ReportTable.tsx'
import type { PeriodReport } from './report.ts'

/** What customers owe today, whatever the period. */
export function CustomerExposure({ accounts }: { readonly accounts: NonNullable<PeriodReport['customerAccounts']> }) {
  // The type of `accounts` rules out null, so the caller must check that the report has customer
  // accounts before drawing this panel.
  const session = useSession()
  const { l, money } = session
  const { name, count, amount } = columnKinds(session)
  const title = l('Customer credit exposure', 'Amadeni y’abakiriya')
  // This text and the next each name both a card and a column of the table, so that the total and
  // the customers' own amounts read as the same figure. The table lists `topDebtors` only, so its
  // rows need not add up to the cards.
  const outstanding = l('Outstanding', 'Asigaye')
  const overdue = l('Overdue', 'Yarengeje igihe')
  return (
    <Panel flush eyebrow={l('CONSOLIDATED CUSTOMER ACCOUNTS', 'KONTI Z’ABAKIRIYA')} title={title}>
      <div className="report-exposure metrics">
        <MetricCard label={outstanding} value={money(accounts.outstanding)} />
        <MetricCard label={overdue} value={money(accounts.overdue)} tone={accounts.overdue > 0 ? 'warn' : undefined} />
        <MetricCard label={l('Customers owing', 'Abakiriya bafite imyenda')} value={accounts.accounts} />
        <MetricCard
          label={l('Debt collections today', 'Byakiriwe uyu munsi')}
          value={money(accounts.collectionsToday)}
        />
      </div>
      <ReportTable
        label={title}
        rows={accounts.topDebtors}
        columns={[
          name(l('Customer', 'Umukiriya'), 'customerName'),
          count(l('Unpaid sales', 'Amadeni'), 'openDebts'),
          amount(outstanding, 'outstanding'),
          amount(overdue, 'overdue'),
        ]}
      />
      <p className="report-note muted small">
        {l(
          'Workstation-local account balances; off-device collections may not yet be synchronized.',
          'Ni imibare yo kuri mudasobwa y’ubu; amakuru yo ku zindi ashobora kuba atarahuzwa.',
        )}
      </p>
    </Panel>
  )
}

/** The payments to suppliers in a foreign currency; nothing without any. */
export function FxSettlements({ rows }: { readonly rows: PeriodReport['supplierFxSettlements'] }) {
  const session = useSession()
  const { l } = session
  const title = l('FX settlement detail', 'Itandukaniro rya FX ku bwishyu')
  // The check comes after `useSession`, because React needs the same hooks to run at each render,
  // with or without rows.
  if (rows.length === 0) return null
  return (
    <Panel
      flush
      eyebrow={l('SUPPLIER FX', 'FX Y’ABATANGA IBICURUZWA')}
      title={title}
      description={l(
        'Each row preserves the actual payment-date base value separately from the payable reduction held at the invoice historical FX rate.',
        'Buri murongo werekana agaciro nyako k’ubwishyu ku gipimo cy’umunsi wishyuye n’igabanuka ry’umwenda ku gipimo cyari ku fagitire.',
      )}
      actions={<Badge>{rows.length}</Badge>}
    >
      <ReportTable label={title} columns={fxSettlementColumns(session)} rows={rows} />
    </Panel>
  )
}
