/*
 * Gives the owner a summary of tenders and customer orders. The card checks the right to see it
 * and sets up an error scope; the panel inside loads four sources as one snapshot and offers a
 * refresh; the parts below only format that snapshot. A failed refresh can leave the earlier
 * figures on screen, with a notice that says so.
 */
import { formatMinorExact } from '../../../../shared/format/numbers.ts'
import { formatDateTime, formatDay, todayIsoDate } from '../../../kit/format/dates.ts'
import {
  Button,
  Facts,
  MetricCard,
  messageOf,
  Notice,
  PageErrorProvider,
  Panel,
  useApi,
  useLoad,
  usePageError,
  useSession,
} from '../../../kit/index.ts'
import { summarizeTenderPipeline } from '../pipeline.ts'
import { canSeeTenderDashboard, OpenTenders } from './parts.tsx'

interface Props {
  readonly onOpen: () => void
}

/** It loads and fails by itself. Figures of another sign-in or another base currency are never kept. */
export function TenderDashboardCard(props: Props) {
  const session = useSession()
  // The check stands before the panel is mounted, so nothing is loaded for someone who may not see
  // the figures.
  if (!canSeeTenderDashboard(session)) return null
  // A new token or currency changes the key, and React then mounts the provider and the panel
  // afresh, which drops their state, the loaded snapshot included.
  return (
    <PageErrorProvider key={`${session.token}:${session.settings.currency}`}>
      <TradingSummaryPanel {...props} />
    </PageErrorProvider>
  )
}

/**
 * The four reads run side by side, and one failure rejects them all, so a snapshot never mixes
 * fresh figures with absent ones.
 */
async function loadTradingSnapshot(api: ReturnType<typeof useApi>) {
  const [dashboard, tenders, currencies, poBilling] = await Promise.all([
    api.tenders.dashboard(),
    api.tenders.list(),
    api.trading.currencies(),
    api.customerOrders.billingSummary(),
  ])
  const base = currencies.find(({ isBase }) => isBase)
  // Amounts are stored in minor units and mean nothing without the number of decimals. A missing
  // base currency, or a precision that is not a whole number, therefore fails the load instead of
  // showing a figure that is wrong by a power of ten. A precision of 0 passes.
  if (!base || !Number.isInteger(base.decimalPrecision)) throw new Error('Base currency information is unavailable')
  // Today's date is handed to the summary from here, and `loadedAt` is taken once all the reads
  // have finished.
  return {
    summary: summarizeTenderPipeline(dashboard, tenders, todayIsoDate()),
    currency: base.code,
    precision: base.decimalPrecision,
    loadedAt: new Date().toISOString(),
    poBilling,
  }
}

/**
 * Derived from the loader, so a field that is changed there is checked by the compiler wherever
 * the snapshot is drawn.
 */
type TradingSnapshot = Awaited<ReturnType<typeof loadTradingSnapshot>>

function TradingSummaryPanel({ onOpen }: Props) {
  const api = useApi()
  const { l } = useSession()
  const { error, clearError } = usePageError()
  // The old error is cleared as each load starts, so its notice does not stand beside a newer
  // result.
  const { data, loading, reload } = useLoad(() => {
    clearError()
    return loadTradingSnapshot(api)
  }, [api, clearError])
  // Added to the error message only if a snapshot is still there. When the first load fails there
  // are no earlier figures to speak of, and the message stands alone.
  const stale = data
    ? ` · ${l('Showing the previous local snapshot.', 'Haragaragara amakuru yari yasomwe mbere.')}`
    : ''
  // The error and the snapshot can show together. The loading line is for the time before any data
  // has arrived; during a later refresh the figures stay and the button alone shows that work is
  // going on.
  return (
    <Panel
      eyebrow={l('Local records · Works offline', 'Amakuru yo kuri iki gikoresho · Akora nta murandasi')}
      title={l('Trading & Contracts', 'Ubucuruzi n’amasezerano')}
      actions={
        <>
          <Button busy={loading} busyLabel={l('Refreshing…', 'Biravugururwa…')} onClick={reload}>
            {l('Refresh', 'Vugurura')}
          </Button>
          <OpenTenders onOpen={onOpen} />
        </>
      }
    >
      <div className="stack tender-summary">
        {error !== undefined && <Notice message={messageOf(error) + stale} />}
        {data && <Snapshot {...data} />}
        {!data && loading && (
          <p className="muted" role="status">
            {l('Loading local tender records…', 'Amakuru y’amasoko arimo gufungurwa…')}
          </p>
        )}
      </div>
    </Panel>
  )
}

/**
 * The receivables are in the base currency and use its precision. The deadlines are cut to the
 * first five in the order the summary gives them: of seven, two are not shown. The line that says
 * there are none looks at the whole list.
 */
function Snapshot({ summary, currency, precision, loadedAt, poBilling }: TradingSnapshot) {
  const { l, lang } = useSession()
  return (
    <>
      <div className="metrics">
        <MetricCard label={l('Preparing opportunities', 'Amasoko arimo gutegurwa')} value={summary.preparing} />
        <MetricCard label={l('Submitted / Evaluation', 'Byatanzwe / Birimo gusuzumwa')} value={summary.submitted} />
        <MetricCard label={l('Won contracts', 'Amasoko yatsindiwe')} value={summary.won} />
        <MetricCard
          label={l('Tender invoice receivables', 'Amafaranga ategerejwe kuri fagitire z’amasoko')}
          value={formatMinorExact(summary.receivableBase, currency, precision)}
        />
      </div>
      <OrderReceivables {...poBilling} />
      <div>
        <h3>{l('Upcoming tender deadlines', 'Amatariki ntarengwa y’amasoko')}</h3>
        <Facts
          rows={summary.upcoming
            .slice(0, 5)
            .map(({ tenderNumber, title, deadline }) => [`${tenderNumber} · ${title}`, formatDay(deadline)])}
        />
        {summary.upcoming.length === 0 && (
          <p className="muted">
            {l(
              'No upcoming submission deadlines in local tender records.',
              'Nta matariki ntarengwa yo gutanga amasoko ategerejwe mu makuru ari hano.',
            )}
          </p>
        )}
      </div>
      <p className="muted small">
        {l('Last read from this device', 'Aheruka gusomwa kuri iki gikoresho')}: {formatDateTime(loadedAt, lang)}.{' '}
        {l(
          'This device only; refresh to read its records again.',
          'Ni amakuru y’iki gikoresho gusa; vugurura wongere uyasome.',
        )}
      </p>
    </>
  )
}

/**
 * Each balance is formatted with its own currency and precision, not with those of the snapshot.
 * The key joins both, so balances of one currency code with different precisions remain separate
 * cards. A refund is mentioned only above 0, and it is shown beside the outstanding amount, not
 * subtracted from it.
 */
function OrderReceivables({ invoiceCount, balances }: TradingSnapshot['poBilling']) {
  const { l } = useSession()
  const refundsDue = l('Customer refunds due', 'Amafaranga yo gusubiza abakiriya')
  return (
    <>
      <p className="muted small">
        {l(
          'Customer PO invoices below are stored on this device and are not yet shared with other devices.',
          'Fagitire za komande zikurikira zibitswe kuri iki gikoresho gusa; ntiziratangazwa ku bindi bikoresho.',
        )}
      </p>
      <div className="metrics">
        <MetricCard label={l('Local Customer PO invoices', 'Fagitire za komande ziri hano')} value={invoiceCount} />
        {balances.map(({ currencyCode, precision, outstandingBase, refundDueBase }) => (
          <MetricCard
            key={`${currencyCode}:${precision}`}
            label={`${l('Customer PO receivables', 'Amafaranga ategerejwe kuri komande')} · ${currencyCode}`}
            value={formatMinorExact(outstandingBase, currencyCode, precision)}
            caption={
              refundDueBase > 0
                ? `${refundsDue}: ${formatMinorExact(refundDueBase, currencyCode, precision)}`
                : undefined
            }
          />
        ))}
      </div>
    </>
  )
}
