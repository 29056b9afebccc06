/*
 * Sums up a tender and offers the steps that lead it onward: revising an offer, moving it to
 * another status, and holding or releasing stock for it. Which status may follow comes from the
 * shared transition table, while the local table of moves adds the label, the needed rights and
 * the look; a button needs both. The workspace supplies the tender and the "change" helper through
 * which the requests go. Requests that revise the offer or move its status carry the revision
 * shown on screen, so they refer to the state the user decided on.
 */
import { useState } from 'react'
import { dotted } from '../../../../shared/format/joined.ts'
import { formatMinorExact, formatQuantity } from '../../../../shared/format/numbers.ts'
import type { TenderAccess } from '../../../../shared/tenders/access.ts'
import type { TenderLine } from '../../../../shared/tenders/records.ts'
import { isWithBuyer, type TenderStatus, tenderStatusTransitions } from '../../../../shared/tenders/vocabulary.ts'
import { askText, type Column, Field, MetricCard, PagedTable, Panel, TwoLines, useApi } from '../../../kit/index.ts'
import type { Bilingual } from '../../../text/texts.ts'
import { useFinalQuestion } from '../../useFinalQuestion.ts'
import { formatBpsPercent, isBilledInPart, isRejectedUnbilled, lacksInvoice, outstandingOf } from '../amounts.ts'
import { StateBadge, tenderFulfilmentLabels, tenderStatusLabel, useTenderText } from '../words.tsx'
import { useWorkspace } from '../workspace.ts'
import { Command, Editor, ExportButton, useUnsavedQuestion } from './parts.tsx'

export function OverviewSection() {
  return (
    <>
      <Revision />
      <Figures />
      <Actions />
      <WinningHoldsStock />
      <Requirements />
    </>
  )
}

/**
 * Offers a new draft while the buyer has the offer. The reason is local state, so it is gone once
 * this component unmounts.
 */
function Revision() {
  const api = useApi()
  const { l } = useTenderText()
  const { tender, access, guided, change, goTo } = useWorkspace()
  const [reason, setReason] = useState('')
  // This return has to stay below the hooks: React needs them to run in the same order on each
  // render, also when the status changes and the form disappears.
  if (guided || !access.canDraft || !isWithBuyer(tender.status)) return null
  // The request sends the trimmed reason, in line with "ready", which refuses one made of spaces.
  // The follow-up empties the field and opens the lines for editing the new draft.
  const begin = () =>
    change(
      l('Draft revision created', 'Inyandiko ivuguruye irategurwa'),
      () =>
        api.tenders.beginRevision({ tenderId: tender.id, expectedRevision: tender.revision, reason: reason.trim() }),
      () => {
        setReason('')
        goTo('lines', 'bid')
      },
    )
  return (
    <Editor
      title={l('Revise the submitted offer', 'Vugurura devis yatanzwe')}
      description={l(
        'The submitted version remains unchanged. Give the reason to create an editable draft revision.',
        'Inyandiko yatanzwe igumana uko yari imeze. Sobanura impamvu yo gutegura inyandiko ivuguruye.',
      )}
      submitLabel={l('Create draft revision', 'Tangira inyandiko ivuguruye')}
      ready={reason.trim() !== ''}
      aside
      onSubmit={begin}
    >
      <Field label={l('Revision reason', 'Impamvu yo kuvugurura')} value={reason} onChange={setReason} />
    </Editor>
  )
}

function Figures() {
  const { l, say } = useTenderText()
  const { tender, baseMoney } = useWorkspace()
  const { lines, financials } = tender
  // Fulfilled lines still count as ready, or the figure would fall with each delivery. With one
  // line ready, two fulfilled and one neither, the card shows 3/4.
  const ready = lines.filter(({ readiness }) => readiness === 'ready_for_delivery' || readiness === 'fulfilled')
  // A cost of zero counts as missing just like null, but only where something is to be bought. Ten
  // pieces to buy at cost 0 replace the percentage with the warning, since the margin was reckoned
  // without them; a line with purchase quantity 0 doesn't.
  const lacksCost = lines.some((line) => line.expectedPurchaseQty > 0 && !line.expectedPurchaseCostBase)
  return (
    <div className="metrics">
      <MetricCard
        label={l('Quoted', 'Agaciro ka devis')}
        value={formatMinorExact(tender.quotedGrossMinor, tender.currencyCode, tender.currencyPrecision)}
        caption={`${baseMoney(tender.quotedGrossBase)} ${say('base')}`}
      />
      <MetricCard
        label={l('Ready lines', 'Ibiteguye gutangwa')}
        value={`${ready.length}/${lines.length}`}
        caption={l('Supply readiness', 'Uko kwitegura gutanga bihagaze')}
      />
      <MetricCard
        label={l('Outstanding', 'Asigaye kwishyurwa')}
        value={baseMoney(outstandingOf(tender))}
        caption={l('Amount to collect', 'Amafaranga agomba kwishyurwa')}
      />
      {financials && (
        <MetricCard
          label={l('Expected margin', 'Inyungu iteganyijwe')}
          value={baseMoney(financials.expectedMarginBase)}
          caption={
            lacksCost
              ? l(
                  'Too high: the expected cost of goods to buy is missing',
                  'Irenze iy’ukuri: ikiguzi giteganyijwe cy’ibigomba kugurwa kirabura',
                )
              : formatBpsPercent(financials.expectedMarginBps)
          }
          tone={financials.expectedMarginBase < 0 ? 'danger' : undefined}
        />
      )}
    </div>
  )
}

/**
 * How one status is offered as a button. The status itself is the key in the table below.
 */
interface Move {
  readonly label: Bilingual
  /**
   * All of them are needed, not just one.
   */
  readonly rights: readonly (keyof TenderAccess)[]
  readonly look?: 'primary' | 'text danger'
  /** Nothing leads back to a bid that can still be won or supplied. */
  readonly givesUp?: boolean
}

/**
 * A status without an entry gets no button, even if the transition table allows it; a new status
 * therefore needs an entry here to be reachable from this screen. Winning asks for two rights, the
 * contract and sourcing, and the stock notice further down reads the same entry.
 */
const moves: { readonly [status in TenderStatus]?: Move } = {
  submitted: { label: ['Mark submitted', 'Andika ko ryatanzwe'], rights: ['canSubmit'], look: 'primary' },
  evaluation: { label: ['Start evaluation', 'Andika ko ririmo gusuzumwa'], rights: ['canSubmit'] },
  won: { label: ['Mark as won', 'Andika ko ryatsindiwe'], rights: ['canEditContract', 'canSource'], look: 'primary' },
  lost: { label: ['Mark as lost', 'Andika ko ritatsinzwe'], rights: ['canEditContract'], givesUp: true },
  closed: { label: ['Close tender', 'Soza isoko'], rights: ['canEditContract'], look: 'primary' },
  cancelled: {
    label: ['Cancel tender', 'Hagarika isoko'],
    rights: ['canEditContract'],
    look: 'text danger',
    givesUp: true,
  },
}

function Actions() {
  const api = useApi()
  const { l, lang } = useTenderText()
  const { tender, access, guided, change, goTo } = useWorkspace()
  const { id: tenderId, revision: expectedRevision } = tender
  const askFinal = useFinalQuestion()
  const askUnsaved = useUnsavedQuestion()
  // Asks what has to be asked, then sends the move. Each refused question returns before the
  // request, so the tender stays as it was.
  const moveTo = async (status: TenderStatus, { label, givesUp }: Move) => {
    const name = dotted(tender.tenderNumber, tender.title)
    // Only closing and cancelling have a warning about billing. For closing, the rejected case
    // comes first and "||" stops there, so at most one of the two sentences is shown. Where no
    // case applies the value is false, and other statuses give undefined; both mean no warning.
    const unbilled: { readonly [status in TenderStatus]?: string | false } = {
      cancelled:
        lacksInvoice(tender) &&
        l(
          'First invoice what was delivered: afterwards, it can’t be',
          'Banza ukorere fagitire ibyatanzwe: nyuma yaho ntibishoboka',
        ),
      closed:
        (isRejectedUnbilled(tender) &&
          l(
            'Nothing of it is billed, as the buyer rejected it. If it was accepted after all, invoice it first',
            'Nta fagitire yakozwe, kuko umukiriya yabyanze. Niba nyuma yarabyemeye, banza ukore fagitire',
          )) ||
        (isBilledInPart(tender) &&
          l(
            'Less is billed than was delivered. If the buyer owes the rest, invoice it first',
            'Ibyakorewe fagitire ni bike ku byatanzwe. Niba umukiriya agomba asigaye, banza uyakorere fagitire',
          )),
    }
    const warning = unbilled[status]
    // The number and title are in the question either way, so that the user sees which tender it
    // concerns.
    const question = warning ? `${name}. ${warning}` : name
    // Submitting is the one move that asks about unsaved input first, as it hands over what is
    // stored and not what is still being typed.
    if (status === 'submitted' && !(await askUnsaved(l(...label)))) return
    // Lost and cancelled are confirmed each time because of givesUp. Closing is confirmed only
    // when it has a warning: a tender with nothing left to bill closes at the first click.
    if ((givesUp || warning) && !(await askFinal(l(...label), question))) return
    await change(l('Tender moved to ', 'Isoko ryimuriwe kuri ') + tenderStatusLabel(status, lang), () =>
      api.tenders.setStatus({ tenderId, status, expectedRevision }),
    )
  }
  return (
    <div className="row wrap">
      {access.canDraft && tender.status === 'draft' && (
        <Command icon="add" onClick={() => goTo('lines')}>
          {l('Add another requirement', 'Ongeraho ikindi gikenewe')}
        </Command>
      )}
      {tenderStatusTransitions[tender.status].map((status) => {
        const move = moves[status]
        // The optional chaining also covers a status without an entry: "every" is then never
        // called, the negated undefined is true, and nothing is drawn. Past this line "move" is
        // known to exist. Someone with canEditContract but not canSource gets no button for
        // winning.
        if (!move?.rights.every((right) => access[right]) || (guided && status === 'cancelled')) return null
        // Closing is the next step only once the guided view has led here.
        const look = status === 'closed' && !guided ? 'plain' : move.look
        return (
          <Command key={status} look={look} onClick={() => moveTo(status, move)}>
            {l(...move.label)}
          </Command>
        )
      })}
      {!guided && access.canSource && tender.status === 'won' && <StockCommitments />}
      <span className="row end">
        <ExportButton kind="tender_summary">{l('Export tender summary', 'Sohora incamake y’isoko')}</ExportButton>
        {access.canPrice && <ExportButton kind="quotation">{l('Export quotation', 'Sohora devis')}</ExportButton>}
      </span>
    </div>
  )
}

/**
 * Warns beforehand that winning takes goods away from the till. It is shown under the same
 * conditions as the button for winning, plus the need for stock goods.
 */
function WinningHoldsStock() {
  const { l } = useTenderText()
  const { tender, access } = useWorkspace()
  const mayWin = tenderStatusTransitions[tender.status].includes('won')
  // A line counts only if it names a product and draws on stock at least in part. One that is
  // from_stock without a product, or has a product but another mode, doesn't bring up the notice.
  const holdsStock = tender.lines.some(
    ({ productId, fulfilmentMode: mode }) => productId && (mode === 'from_stock' || mode === 'mixed'),
  )
  if (!mayWin || !holdsStock || !moves.won?.rights.every((right) => access[right])) return null
  return (
    <p className="small muted">
      {l(
        'Once won, this computer’s till can’t sell its goods until you release them under “Summary / result”.',
        'Iyo ryatsindiwe, ibicuruzwa byaryo ntibigurishwa kuri till y’iyi mudasobwa kugeza ubirekuye muri “Incamake / ibyavuye mu isoko”.',
      )}
    </p>
  )
}

/**
 * Reserving goes ahead at once, while releasing first asks for a reason that is sent along.
 * Actions draws these buttons only for a won tender, outside the guided view and with canSource.
 */
function StockCommitments() {
  const api = useApi()
  const { l, say } = useTenderText()
  const { tender, change } = useWorkspace()
  const { id: tenderId, reservations } = tender
  const releasing = l('Release reservations', 'Rekura stock yabikiwe isoko')
  const reserve = () => change(say('Stock commitments refreshed'), () => api.tenders.reserve({ tenderId }))
  const release = async () => {
    const reason = await askText({
      title: releasing,
      message: l(
        'The goods can then be sold, and the requirements changed. Afterwards, reserve again what the tender still needs.',
        'Ibicuruzwa bizashobora kugurishwa, n’ibikenewe bihindurwe. Nyuma yaho, ongera ubike ibyo isoko rigikeneye.',
      ),
      label: say('Reason'),
      confirmLabel: releasing,
      maxLength: 400,
    })
    // An empty answer ends it here: no request is sent and the reservations stay.
    if (reason)
      await change(l('Reservations released', 'Stock yabikiwe isoko yarekuwe'), () =>
        api.tenders.releaseReservations({ tenderId, reason }),
      )
  }
  // Reserving remains on offer next to releasing, because goods may need to be reserved again
  // later. Releasing needs at least one active reservation; those with another status don't count.
  return (
    <>
      <Command onClick={reserve}>{l('Reserve available stock', 'Bika stock ihari ku isoko')}</Command>
      {reservations.some(({ status }) => status === 'active') && <Command onClick={release}>{releasing}</Command>}
    </>
  )
}

function Requirements() {
  const { l, say } = useTenderText()
  const { tender, isOwner, baseMoney } = useWorkspace()
  if (tender.lines.length === 0) return null
  const columns: Column<TenderLine>[] = [
    {
      title: say('Requirement'),
      // "||" rather than "??" lets an empty specification fall through to the product name, and an
      // empty name to the fixed text.
      cell: (line) => (
        <TwoLines title={line.description} detail={line.specification || line.productName || 'Non-stock requirement'} />
      ),
    },
    { title: say('Plan'), cell: (line) => l(...tenderFulfilmentLabels[line.fulfilmentMode]) },
    {
      title: say('Qty'),
      number: true,
      // Delivered comes before required: 4 of 10 pieces reads as "4 / 10" and the unit.
      cell: (line) => `${formatQuantity(line.deliveredQuantity)} / ${formatQuantity(line.quantity)} ${line.unit}`,
    },
    { title: say('Readiness'), cell: (line) => <StateBadge state={line.readiness} /> },
    {
      title: say('Expected cost'),
      number: true,
      hidden: !isOwner,
      cell: (line) => baseMoney(line.expectedCostBase ?? 0),
    },
  ]
  return (
    <Panel flush>
      <PagedTable label={l('Requirements', 'Ibikenewe')} columns={columns} rows={tender.lines} empty={null} />
    </Panel>
  )
}
