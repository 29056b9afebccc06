/*
 * Shows the tenders as a register with tabs, key figures, upcoming deadlines and a table. The
 * customer orders tab replaces all of that with its own panel; the other tabs share the figures
 * and the table, and two of them put a panel in between. The data comes in through the props and
 * may still be missing, so each part has to cope with that. A click on a deadline or a row goes
 * back to the page through `onOpen`.
 */
import { formatMinorExact } from '../../../shared/format/numbers.ts'
import type { TenderDashboard, TenderListRow } from '../../../shared/tenders/overviews.ts'
import { PurchasingAdvancesPanel } from '../../backoffice/finance/advances/PurchasingAdvancesPanel.tsx'
import { formatDay, todayIsoDate } from '../../kit/format/dates.ts'
import {
  Badge,
  type Column,
  EmptyState,
  MetricCard,
  type Option,
  PagedTable,
  Panel,
  Tabs,
  TwoLines,
  usePageError,
  useText,
} from '../../kit/index.ts'
import type { Bilingual } from '../../text/texts.ts'
import { CustomerOrdersPanel } from '../orders/CustomerOrdersPanel.tsx'
import { summarizeTenderPipeline, upcomingTenderDeadlines } from './pipeline.ts'
import { type TenderSection, type TenderTab, tenderTabs } from './tabs.ts'
import type { TenderChoices } from './useTenderChoices.ts'
import { StateBadge, useTenderText } from './words.tsx'

interface Props {
  /** None while the first answer is awaited. */
  readonly tenders?: readonly TenderListRow[]
  /**
   * The figures need it together with `tenders`; one without the other still shows dashes.
   */
  readonly dashboard?: TenderDashboard
  /**
   * Gives the base currency and its precision, without which no amount can be written.
   */
  readonly choices: TenderChoices | undefined
  readonly tab: TenderTab
  readonly onTab: (tab: TenderTab) => void
  /** The tender that was open last. */
  readonly chosen: number | undefined
  /** Without a section, at the tender's current task. */
  readonly onOpen: (id: number, section?: TenderSection) => void
}

/**
 * The whole set of props is handed on to the figures and the table, so a new prop reaches both
 * without a change here.
 */
export function TenderRegister(props: Props) {
  const { tenders, tab, onTab, onOpen } = props
  const { l } = useText()
  // `Object.entries` types its keys as plain strings, hence the cast. The tabs stand in the order
  // in which `tenderTabs` lists them.
  const tabs = (Object.entries(tenderTabs) as [TenderTab, Bilingual][]).map(
    ([id, label]): Option<TenderTab> => [id, l(...label)],
  )
  return (
    <Tabs label={l('Tender workspace', 'Amasoko')} options={tabs} value={tab} onChange={onTab}>
      {tab === 'customer_pos' ? (
        <CustomerOrdersPanel onOpenTender={onOpen} />
      ) : (
        <div className="tender-register">
          <Figures {...props} />
          {tab === 'overview' && tenders && <Deadlines tenders={tenders} onOpen={onOpen} />}
          {tab === 'sourcing' && <PurchasingAdvancesPanel />}
          <Rows {...props} />
        </div>
      )}
    </Tabs>
  )
}

/**
 * Counts and amounts arrive separately: the counts need the summary, the amounts need the choices
 * as well. A card can therefore show its number while the amount below it is still a dash.
 */
function Figures({ tenders, dashboard, choices }: Props) {
  const { l } = useText()
  // Undefined until both answers are there. Today's date is handed in, so the summary is worked
  // out anew for the current day at each rendering.
  const summary = tenders && dashboard && summarizeTenderPipeline(dashboard, tenders, todayIsoDate())
  // Tests for undefined and not for a falsy value: 0 is a real amount and is written as one, while
  // a dash means that it isn't known yet.
  const money = (minor: number | undefined) =>
    minor === undefined || !choices ? '—' : formatMinorExact(minor, choices.baseCode, choices.basePrecision)
  return (
    <div className="metrics">
      <MetricCard
        label={l('Preparing', 'Gutegura')}
        value={summary?.preparing ?? '—'}
        caption={money(summary?.preparingBase)}
      />
      <MetricCard
        label={l('Submitted / Evaluation', 'Byatanzwe / Birimo gusuzumwa')}
        value={summary?.submitted ?? '—'}
        caption={l('Active opportunities', 'Amasoko agikurikiranwa')}
      />
      <MetricCard
        label={l('Won / To supply', 'Byatsindiwe / Gutanga')}
        value={summary?.won ?? '—'}
        caption={l('Stock and sourcing execution', 'Stock no gushaka ibikenewe')}
      />
      <MetricCard
        label={l('Receivables', 'Amafaranga ategerejwe')}
        value={money(summary?.receivableBase)}
        caption={l('Outstanding tender invoices', 'Fagitire z’amasoko zitarishyurwa')}
      />
    </div>
  )
}

/**
 * `Required` takes away the optional mark, so the caller has to wait for the tenders before it
 * shows this.
 */
function Deadlines({ tenders, onOpen }: Required<Pick<Props, 'tenders' | 'onOpen'>>) {
  const { l } = useText()
  // Cuts the list to six after the helper has chosen and ordered it: of nine deadlines the first
  // six are shown. Overdue ones can be among them and carry a badge.
  const nearest = upcomingTenderDeadlines(tenders, todayIsoDate()).slice(0, 6)
  // Without a deadline the panel is left out altogether, heading included.
  if (nearest.length === 0) return null
  return (
    <Panel title={l('Upcoming deadlines', 'Amatariki ntarengwa')}>
      <div className="tender-deadlines">
        {nearest.map(({ id, title, deadline, overdue }) => (
          <button key={id} type="button" onClick={() => onOpen(id)}>
            <TwoLines title={title} detail={formatDay(deadline)} />
            {overdue && <Badge tone="danger">{l('Overdue', 'Igihe cyarenze')}</Badge>}
          </button>
        ))}
      </div>
    </Panel>
  )
}

/**
 * Missing tenders are passed to the table as undefined and not as an empty list, which keeps
 * "still loading" apart from "none yet".
 */
function Rows({ tenders, chosen, onOpen }: Props) {
  const { l, say } = useTenderText()
  // Read so that the loading text goes away once the page has an error; otherwise it would promise
  // records while the error line says that something failed.
  const { error } = usePageError()
  const title = l('Tender register', 'Urutonde rw’amasoko')
  const columns: Column<TenderListRow>[] = [
    { title: l('Tender', 'Isoko'), cell: (row) => <TwoLines title={row.title} detail={row.tenderNumber} /> },
    { title: l('Procuring entity', 'Urwego rutanga isoko'), cell: (row) => row.procuringEntity },
    { title: say('Status'), cell: (row) => <StateBadge state={row.status} /> },
    {
      title: l('Deadline', 'Itariki ntarengwa'),
      // A tender may have no deadline, and a date can't be formatted from nothing.
      cell: ({ deadline }) =>
        deadline ? formatDay(deadline) : <span className="muted">{l('No deadline', 'Nta tariki ntarengwa')}</span>,
    },
  ]
  // The status element stays in place while its content changes from the loading text to the
  // count, so that a screen reader can announce the change.
  return (
    <Panel
      flush
      eyebrow={l('Pipeline', 'Urutonde')}
      title={title}
      actions={
        <span role="status" className="muted small">
          {tenders ? (
            <Badge>{`${tenders.length} ${l('records', 'inyandiko')}`}</Badge>
          ) : (
            error === undefined && l('Loading tender records…', 'Amasoko arimo gufungurwa…')
          )}
        </span>
      }
    >
      <PagedTable
        label={title}
        columns={columns}
        rows={tenders}
        currentKey={chosen}
        onOpen={({ id }) => onOpen(id)}
        empty={
          <EmptyState
            icon="tenders"
            title={l('No tenders yet', 'Nta masoko arandikwa')}
            description={l(
              'Create the first tender opportunity to start the pipeline.',
              'Kora isoko rya mbere kugira ngo utangire kurikurikirana.',
            )}
          />
        }
      />
    </Panel>
  )
}
