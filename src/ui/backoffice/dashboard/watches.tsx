/*
 * Holds two watch panels, on what customers owe and on operating expenses, which get their figures
 * in different ways. The credit figures are part of the page's snapshot and come in as props. The
 * expense figures have a hook of their own, which the page calls, passing the result to the panel
 * once there is one. Both panels share the small figure and link components at the end, and the
 * link also serves other panels of the dashboard.
 */
import { monthToDate } from '../../kit/format/dates.ts'
import { Button, Panel, useApi, useLoad, useSession } from '../../kit/index.ts'
import type { DashboardSnapshot } from './records.ts'

interface CreditWatchProps {
  /**
   * The snapshot may have no accounts, so the caller must check for them first and leave the panel
   * out without them.
   */
  readonly accounts: NonNullable<DashboardSnapshot['customerAccounts']>
  readonly onOpen: () => void
}

export function CreditWatch({ accounts, onOpen }: CreditWatchProps) {
  const { l, money } = useSession()
  // The first entry is shown as the largest debtor, so the list must arrive with the largest
  // first. An empty list gives undefined, and the line is left out.
  const [debtor] = accounts.topDebtors
  return (
    <Panel
      eyebrow={l('CUSTOMER CREDIT WATCH', 'AMADENI Y’ABAKIRIYA')}
      title={l('Accounts receivable & collections', 'Abakiriya bagifite imyenda')}
      actions={<PanelLink label={l('Customer Credit', 'Amadeni')} onOpen={onOpen} />}
    >
      <dl className="watch-figures">
        <Figure label={l('Outstanding', 'Umwenda wose')} value={money(accounts.outstanding)} />
        <Figure label={l('Overdue', 'Yarengeje igihe')} value={money(accounts.overdue)} urgent={accounts.overdue > 0} />
        <Figure label={l('Customers owing', 'Abakiriya bafite imyenda')} value={accounts.accounts} />
        <Figure label={l('Debt collections today', 'Ubwishyu bw’uyu munsi')} value={money(accounts.collectionsToday)} />
      </dl>
      {debtor && (
        <p className="watch-line">
          {l('Largest current debtor', 'Umukiriya ufite ideni rinini')}: <b className="strong">{debtor.customerName}</b>{' '}
          · <span className="whole">{money(debtor.outstanding)}.</span>
        </p>
      )}
      <p className="watch-line muted small">
        {l(
          'Workstation-local balance until all connected payments are synchronized.',
          'Iyi mibare ni iya mudasobwa yawe kugeza amakuru yose ahujwe.',
        )}
      </p>
    </Panel>
  )
}

/** Nothing after a failure: the day's figures don't depend on it. */
export function useExpenseWatch() {
  const api = useApi()
  const load = async () => {
    // Started together, as neither needs the other. If one fails, both are lost, and the panel has
    // nothing to show.
    const [summary, requests] = await Promise.all([api.finance.summary(monthToDate()), api.staffOperating.history()])
    // Taken as the highest category, so byCategory must come sorted by amount, highest first. A
    // month without expenses has no first entry: the category is then undefined, shown as a dash,
    // and the amount is 0.
    const [top] = summary.byCategory
    const pending = requests.filter(({ status }) => status === 'pending').length
    return { topCategory: top?.category, topAmount: top?.amount ?? 0, pending }
  }
  // Only api is named as a dependency, because load is a new function at each render and would
  // never compare as equal. The month is worked out inside load, so each run uses the current
  // date.
  return useLoad(load, [api], { silent: true }).data
}

interface ExpenseWatchProps {
  /**
   * Derived from the hook, so a field added to its result is known here too. The time before the
   * first result is excluded, and the caller must check for it.
   */
  readonly watch: NonNullable<ReturnType<typeof useExpenseWatch>>
  readonly onOpen: () => void
}

export function ExpenseWatch({ watch, onOpen }: ExpenseWatchProps) {
  const { t, l, money } = useSession()
  return (
    <Panel
      eyebrow={l('EXPENSE INTELLIGENCE', 'IMICUNGIRE Y’AMAFARANGA')}
      title={l('Operating expense watch', 'Ibikorwa bitwara amafaranga menshi')}
      actions={<PanelLink label={t('finance')} onOpen={onOpen} />}
    >
      <dl className="watch-figures wordy">
        <Figure
          label={l('Highest-spend category this month', 'Icyiciro cyakoreshejweho menshi muri uku kwezi')}
          value={watch.topCategory ?? '—'}
          note={money(watch.topAmount)}
        />
        <Figure
          label={l('Expense requests awaiting approval', 'Ibisabwa bitegereje kwemezwa')}
          value={watch.pending}
          urgent={watch.pending > 0}
          note={l('Requests do not count as spent until posted', 'Nta mafaranga yishyuwe kugeza byanditswe')}
        />
      </dl>
    </Panel>
  )
}

export function PanelLink({ label, onOpen }: { readonly label: string; readonly onOpen: () => void }) {
  return (
    <Button look="text" iconAfter="forward" onClick={onOpen}>
      {label}
    </Button>
  )
}

interface FigureProps {
  readonly label: string
  readonly value: string | number
  readonly note?: string
  readonly urgent?: boolean
}

/**
 * Gives a term and its description, so it belongs inside a dl. A value of 0 is still written out,
 * while a note that is missing or empty adds nothing.
 */
function Figure({ label, value, note, urgent }: FigureProps) {
  return (
    <div>
      <dt>{label}</dt>
      <dd>
        <strong className={urgent ? 'warn' : undefined}>{value}</strong>
        {note && <small className="muted small">{note}</small>}
      </dd>
    </div>
  )
}
