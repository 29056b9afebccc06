/*
 * Draws a finished summary of tender payments for the owner: a row of cards for each balance, then
 * a table of the latest receipts. Nothing is loaded here; the period, the sums and the receipts
 * all come in with `summary`. Amounts are in minor units and are formatted with the currency and
 * precision that travel with them.
 */
import { formatMinorExact } from '../../../../shared/format/numbers.ts'
import { sumOf } from '../../../../shared/sumOf.ts'
import type {
  RecentTenderCollection,
  TenderPaymentBalance,
  TenderPaymentSummary,
} from '../../../../shared/tenders/overviews.ts'
import { formatDateTime, formatDay } from '../../../kit/format/dates.ts'
import { type Column, DataTable, MetricCard, Panel, TwoLines, useSession } from '../../../kit/index.ts'
import type { Texts } from '../../../text/texts.ts'
import { canSeeTenderDashboard, OpenTenders } from './parts.tsx'

interface Props {
  /** None while tenders are switched off. */
  readonly summary: TenderPaymentSummary | null | undefined
  /**
   * Without it the panel has no button that leads to the tenders.
   */
  readonly onOpen?: () => void
}

/** What the buyers of tenders paid in a period. It stands beside the till's figures and is in none of them. */
export function TenderPaymentsPanel({ summary, onOpen }: Props) {
  const session = useSession()
  const { l } = session
  // A summary alone is not enough: the role and the tender settings of the session are checked as
  // well.
  if (!summary || !canSeeTenderDashboard(session)) return null
  return (
    <Panel
      title={l('Tender payments', 'Ubwishyu bw’amasoko')}
      description={`${formatDay(summary.from)} → ${formatDay(summary.to)}`}
      actions={onOpen && <OpenTenders onOpen={onOpen} />}
    >
      <div className="stack tender-summary">
        {summary.balances.map((balance) => (
          <Balance key={`${balance.currencyCode}:${balance.precision}`} {...balance} />
        ))}
        <Receipts {...summary} />
        <p className="muted small">
          {l(
            'Payments settle Tender invoices. POS revenue and profit above cover POS sales and operating expenses.',
            'Ubwishyu bwishyura fagitire z’amasoko. Ayagurishijwe n’inyungu biri hejuru bireba POS n’amafaranga y’imikorere.',
          )}{' '}
          {l(
            'Balances are current; receipts and refunds follow the dates above. This device only.',
            'Amadeni ni asigaye ubu; ubwishyu n’ayasubijwe bireba amatariki ari hejuru. Ni amakuru y’iki gikoresho gusa.',
          )}
        </p>
      </div>
    </Panel>
  )
}

/**
 * The refund due is taken out of the sums because it is only a caption under the invoice balance,
 * shown when it is above 0. The net amount comes ready in the balance and is not worked out here.
 */
function Balance({ currencyCode, precision, refundDueBase, ...sums }: TenderPaymentBalance) {
  const { l } = useSession()
  // Bound to this balance's currency and precision, so no card can format its amount with those of
  // another balance.
  const money = (minor: number) => formatMinorExact(minor, currencyCode, precision)
  return (
    <div className="metrics">
      <MetricCard
        label={l('Payments received in period', 'Ubwishyu bwakiriwe muri iki gihe')}
        value={money(sums.receivedBase)}
      />
      <MetricCard label={l('Refunds paid in period', 'Ayasubijwe muri iki gihe')} value={money(sums.refundedBase)} />
      <MetricCard
        label={l('Net money received', 'Ayakiriwe havuyemo ayasubijwe')}
        value={money(sums.netReceivedBase)}
      />
      <MetricCard
        label={l('Invoice balance now', 'Asigaye kuri fagitire ubu')}
        value={money(sums.outstandingBase)}
        caption={
          refundDueBase > 0 ? `${l('Refund still due', 'Asigaye gusubizwa')}: ${money(refundDueBase)}` : undefined
        }
      />
    </div>
  )
}

/**
 * Pairs of English and Kinyarwanda by the stored payment method. A method that is not listed is
 * shown by its stored name.
 */
const methodLabels: Texts = {
  bank: ['Bank', 'Banki'],
  cash: ['Cash', 'Amafaranga'],
  momo: ['Mobile money', 'Amafaranga kuri telefoni'],
  card: ['Card', 'Ikarita'],
  other: ['Other', 'Ubundi'],
}

function Receipts({ balances, recentCollections: receipts }: TenderPaymentSummary) {
  const { l, lang } = useSession()
  // An empty period gets a sentence in place of the heading and table, which is why the table
  // below needs no text for the empty case.
  if (receipts.length === 0)
    return (
      <p className="muted">
        {l('No Tender payments received in this period.', 'Nta bwishyu bw’amasoko bwakiriwe muri iki gihe.')}
      </p>
    )
  // Built at render time because the titles and some cells depend on the current language.
  const columns: Column<RecentTenderCollection>[] = [
    {
      title: l('Invoice / Customer', 'Fagitire / Umukiriya'),
      cell: (row) => <TwoLines title={row.invoiceNumber} detail={`${row.customerName} · ${row.tenderNumber}`} />,
    },
    {
      title: l('Received', 'Ayakiriwe'),
      number: true,
      // The amount as it was paid comes first. The base amount is added below when the currency
      // code or the precision differs: a payment in USD with a base of RWF shows both, and so does
      // one with equal codes but precisions of 0 and 2. If both agree, one figure is enough.
      cell: (row) => (
        <TwoLines
          title={formatMinorExact(row.originalAmountMinor, row.currencyCode, row.currencyPrecision)}
          detail={
            (row.currencyCode !== row.baseCurrency || row.currencyPrecision !== row.basePrecision) &&
            formatMinorExact(row.baseAmount, row.baseCurrency, row.basePrecision)
          }
        />
      ),
    },
    {
      title: l('Method / Reference', 'Uburyo / Ikimenyetso'),
      // For an unknown method the same stored name is passed for both languages, since `l` takes a
      // pair. An empty reference becomes a dash, so the date keeps its place.
      cell: ({ paymentMethod, reference, createdAt }) => (
        <TwoLines
          title={l(...(methodLabels[paymentMethod] ?? [paymentMethod, paymentMethod]))}
          detail={`${reference || '—'} · ${formatDateTime(createdAt, lang)}`}
        />
      ),
    },
  ]
  const title = l('Latest receipts in period', 'Ubwishyu buheruka muri iki gihe')
  // The total comes from the balances, because the receipts listed may be only the latest ones.
  // With 10 rows and balances that count 12 and 3 collections, the heading ends in “10 / 15”.
  const count = sumOf(balances, ({ collectionCount }) => collectionCount)
  return (
    <div>
      <h3>{`${title} · ${receipts.length} / ${count}`}</h3>
      <DataTable label={title} columns={columns} rows={receipts} rowKey={({ id }) => id} empty={null} />
    </div>
  )
}
