/*
 * Shows one quotation from its stored payload: figures and status buttons on top, then order or
 * sale, lines and the customer's original files. The outer component decides by `quotation.local`
 * what can be acted on: if it is set, one bundle of props goes into the sections that call the
 * API, otherwise figures, facts and lines appear with a notice. Status moves and downloads go
 * through the `run` handed in by the page, and its `busy` disables their buttons, so these
 * sections share one pending action. A status move ends in `onChanged`, because nothing here keeps
 * its own copy of the quotation.
 */
import { useState } from 'react'
import type { QuotationLine, QuotationMoneySnapshot, QuotationPayload } from '../../../quotations/content.ts'
import type { QuotationFormat } from '../../../quotations/document.ts'
import type { ListedQuotation } from '../../../quotations/register.ts'
import { dotted } from '../../../shared/format/joined.ts'
import { formatFxRate, formatTaxRate } from '../../../shared/format/numbers.ts'
import {
  allowedTransitions,
  lineKindNames,
  type QuotationStatus,
  salespersonStatuses,
  shownUnitPrice,
} from '../../../shared/quotations.ts'
import { formatDay, todayIsoDate } from '../../kit/format/dates.ts'
import {
  Button,
  type Column,
  Facts,
  Menu,
  MetricCard,
  Notice,
  PagedTable,
  Panel,
  saveExport,
  TwoLines,
  toast,
  useApi,
  useNewDay,
  useSession,
} from '../../kit/index.ts'
import { OriginalList } from '../intake/OriginalList.tsx'
import { useFinalQuestion } from '../useFinalQuestion.ts'
import { NotSharedNotice } from '../words.tsx'
import { ConversionPanel } from './ConversionPanel.tsx'
import { CustomerOrderPanel, useQuotationOrder } from './CustomerOrderPanel.tsx'
import type { OwnQuotation, SectionProps } from './section.ts'
import { formatOriginalAmount, formatSnapshotBaseMoney, QuotationStatusBadge, quotationStatusLabel } from './words.tsx'

/**
 * The section type is loosened here: the record also takes a quotation that is not local, while
 * `onEdit` still demands an own one.
 */
interface Props extends Omit<SectionProps, 'quotation'> {
  readonly quotation: ListedQuotation
  readonly onEdit: (draft: OwnQuotation) => void
}

/** One quotation as it was frozen, with its next step on top. */
export function QuotationRecord({ quotation, onEdit, ...commands }: Props) {
  const { l } = useSession()
  const { payload, status } = quotation
  const gross = payload.gross_money_snapshot
  // Testing `local` also narrows the type, so `own.quotation` fits where an `OwnQuotation` is
  // required. While `own` is undefined, each part that would send this quotation's id to the API
  // stays out.
  const own = quotation.local ? { ...commands, quotation } : undefined
  return (
    <>
      <section className="panel record-head" aria-label={quotation.quoteNumber}>
        <header>
          <div>
            <p>{quotation.quoteNumber}</p>
            <h2>
              {payload.customer_name || l('No customer linked', 'Nta mukiriya uhujweho')}{' '}
              <QuotationStatusBadge status={status} />
            </h2>
            <p>
              {formatOriginalAmount(gross)} · {formatSnapshotBaseMoney(gross)} base
            </p>
          </div>
          {own && <Downloads {...own} />}
        </header>
        <Figures payload={payload} revision={quotation.revision} />
        <Facts
          rows={[
            [l('Valid until', 'Ifite agaciro kugeza'), payload.valid_until && formatDay(payload.valid_until)],
            [l('Notes', 'Ibyitonderwa'), payload.notes],
          ]}
        />
        {own && <NextSteps {...own} onEdit={() => onEdit(own.quotation)} />}
      </section>
      {!own && (
        <Notice
          type="info"
          message={l(
            'Corvanet view only. This quote remains editable and convertible on its authority device.',
            'Iyi ni ishusho ya Corvanet gusa. Devis ihindurwa kandi igahindurwa igurisha ku gikoresho gifite ububasha bwayo.',
          )}
        />
      )}
      {own?.quotation.isTooLongToShare && <NotSharedNotice />}
      {own && status === 'accepted' && <Fulfilment {...own} />}
      {payload.lines?.length > 0 && <Lines lines={payload.lines} />}
      {own && own.quotation.originalDocuments.length > 0 && <Originals {...own} />}
    </>
  )
}

/** An accepted quotation goes on as an order or as a sale, never as both. */
function Fulfilment(props: SectionProps) {
  const { user } = useSession()
  // `reload` is passed to the order panel after the spread, so it replaces the page's `onChanged`:
  // capturing an order reads the order state again, and `hasOrder` then takes the capture panel
  // away. The conversion panel keeps the page's own `onChanged`.
  const { data, reload } = useQuotationOrder(props.quotation.id)
  // What may be offered depends on `hasOrder`, so neither panel appears until that is known.
  if (!data) return null
  return (
    <>
      {data.mayCapture && !data.hasOrder && <CustomerOrderPanel {...props} onChanged={reload} />}
      {user.role === 'owner' && <ConversionPanel {...props} hasOrder={data.hasOrder} />}
    </>
  )
}

/**
 * The amounts and the exchange rate are read from the stored snapshots and only formatted, so
 * today's rates or prices can't alter what an old quotation shows.
 */
function Figures({ payload, revision }: { readonly payload: QuotationPayload; readonly revision: number }) {
  const { l } = useSession()
  // The tax caption depends on rate and amount together. Rate 0 with tax 0 keeps its caption,
  // since nothing contradicts it; rate 0 with a tax of 1800 minor units loses it, as a rate of
  // nought beside a real tax would mislead. A missing tax snapshot counts as no tax.
  const { net_money_snapshot: net, tax_money_snapshot: tax, gross_money_snapshot: gross } = payload
  // Tax by groups has no one rate, and is stored with 0.
  const hasOneRate = Boolean(payload.tax_rate_bps) || !tax?.original_amount_minor
  return (
    <div className="metrics quotation-figures">
      <MetricCard
        label={l('Net', 'Agaciro mbere y’umusoro')}
        value={formatOriginalAmount(net)}
        caption={formatSnapshotBaseMoney(net)}
      />
      <MetricCard
        label={payload.tax_name || l('Tax', 'Umusoro')}
        value={formatOriginalAmount(tax)}
        {...(hasOneRate && {
          caption: `${formatTaxRate(payload.tax_rate_bps)} · ${payload.tax_price_mode ?? 'inclusive'}`,
        })}
      />
      <MetricCard
        label={l('Total', 'Igiteranyo')}
        value={formatOriginalAmount(gross)}
        caption={`${l('Revision', 'Verisiyo')} ${revision}`}
      />
      <MetricCard
        label={l('Historical FX', 'Ivunjisha ryakoreshejwe')}
        value={formatFxRate(gross?.exchange_rate_scaled)}
        caption={gross?.rate_source}
      />
    </div>
  )
}

/**
 * Moves in this list need a linked customer, get the primary look and go ahead without the final
 * question. Any other target is confirmed first.
 */
const forward: readonly QuotationStatus[] = ['presented', 'accepted']

/**
 * Draws one button for each status that `allowedTransitions` permits from the present one, and
 * explains those that are blocked. `obstacleTo` is the one source for the tooltip, the disabled
 * state and the hint, so the three agree.
 */
function NextSteps({ quotation, run, busy, onChanged, onEdit }: SectionProps & { readonly onEdit: () => void }) {
  const api = useApi()
  const { l, lang, user } = useSession()
  const askFinal = useFinalQuestion()
  // Kept as state so that a screen left open overnight draws again on the new day, and an offer
  // that ran out at midnight gets its warning.
  const [today, setToday] = useState(todayIsoDate)
  useNewDay((_ended, day) => setToday(day))
  // Conversion gets no plain button, because the conversion panel handles it for an accepted
  // quotation.
  const targets = allowedTransitions[quotation.status].filter((status) => status !== 'converted')
  // Stands after the hooks, which must run in the same order on every render. With no target left
  // the whole footer goes, the edit button included.
  if (targets.length === 0) return null

  // Gives the reason why a move is barred, or undefined if it is open. The customer is checked
  // first, so a salesperson without a linked customer reads about that before hearing of the
  // owner's approval.
  const obstacleTo = (status: QuotationStatus) => {
    if (forward.includes(status) && !quotation.payload.customer_id)
      return l(
        'Link a customer before presenting or accepting',
        'Hitamo umukiriya mbere yo gutanga cyangwa kwemeza devis',
      )
    if (user.role !== 'owner' && !salespersonStatuses.includes(status))
      return l('Owner approval required', 'Bisaba kwemezwa na nyir’ubucuruzi')
    return undefined
  }
  // The question is asked outside `run`, so an open dialog does not count as a running action, and
  // declining sends nothing.
  const move = async (status: QuotationStatus) => {
    const label = quotationStatusLabel(status, lang)
    const record = dotted(quotation.quoteNumber, quotation.payload.customer_name)
    if (!forward.includes(status) && !(await askFinal(label, record))) return
    // The order matters: a rejected transition skips both the refresh and the success message, and
    // the message appears only once `onChanged` has finished.
    run(async () => {
      await api.quotations.transition({ quotationId: quotation.id, status })
      await onChanged()
      toast.success(l('Quotation moved to ', 'Devis yimuriwe kuri ') + label)
    })
  }
  const presented = quotationStatusLabel('presented', lang)
  const advice =
    quotation.status === 'draft' &&
    l(`After “${presented}”, it can’t be edited.`, `Nyuma ya “${presented}” ntihindurwa.`)
  // The first obstacle in the order of the buttons wins. Without one, a draft gets the advice
  // about editing; for other statuses `advice` is false and no hint is drawn.
  const hint = targets.map(obstacleTo).find(Boolean) ?? advice
  const lastDay = quotation.payload.valid_until
  // ISO dates sort as text in calendar order, so `<` is enough. The last day still counts: an
  // offer valid until the 10th has not ended on the 10th, but has on the 11th. This only warns,
  // and the accept button does not depend on it.
  const ended = quotation.status === 'presented' && lastDay && lastDay < today && formatDay(lastDay)
  return (
    <footer>
      {ended && (
        <div className="quotation-hint">
          <Notice
            type="warning"
            message={l(
              `This offer ended on ${ended}. If accepted, it is sold at its old prices.`,
              `Iyi devis yarangiye ku wa ${ended}. Niyemezwa, izagurishwa ku biciro byayo bya kera.`,
            )}
          />
        </div>
      )}
      {quotation.status === 'draft' && (
        <Button disabled={busy || !quotation.editable} onClick={onEdit}>
          {l('Edit draft', 'Hindura devis y’agateganyo')}
        </Button>
      )}
      {targets.map((status) => (
        <Button
          key={status}
          look={forward.includes(status) ? 'primary' : status === 'cancelled' ? 'text danger' : 'plain'}
          className={status === 'cancelled' ? 'end' : undefined}
          title={obstacleTo(status)}
          disabled={busy || obstacleTo(status) !== undefined}
          waitsWhenNew
          onClick={() => move(status)}
        >
          {quotationStatusLabel(status, lang)}
        </Button>
      ))}
      {hint && <p className="quotation-hint muted small">{hint}</p>}
    </footer>
  )
}

const formats: readonly (readonly [QuotationFormat, string])[] = [
  ['pdf', 'PDF (.pdf)'],
  ['docx', 'Word (.docx)'],
  ['xlsx', 'Excel (.xlsx)'],
]

function Downloads({ quotation: { id: quotationId, status }, run, busy }: SectionProps) {
  const api = useApi()
  const { l, lang } = useSession()
  const presented = quotationStatusLabel('presented', lang)
  // Called inside `run`, so the export request starts only as part of the shared action. PDF has
  // its own endpoint; the other formats share one that takes the format as an argument.
  const download = (format: QuotationFormat) =>
    saveExport(
      format === 'pdf'
        ? api.quotations.exportPdf({ quotationId })
        : api.quotations.exportDocument({ quotationId, format }),
      `${l('Quotation downloaded', 'Devis yasohowe')} (${format.toUpperCase()})`,
    )
  return (
    <Menu label={l('Download quotation', 'Sohora devis')} text={l('Download', 'Sohora')}>
      {formats.map(([format, name]) => (
        <Button key={format} look="text" disabled={busy} onClick={() => run(() => download(format))}>
          {name}
        </Button>
      ))}
      {status === 'draft' && (
        <p className="small muted">
          {l(`It says “Draft” until you press “${presented}”.`, `Yandikwaho “Draft” kugeza ukanze “${presented}”.`)}
        </p>
      )}
    </Menu>
  )
}

/**
 * Each cell shows the line's own stored snapshot. Nothing is added up here: the totals above come
 * from the payload's separate snapshots.
 */
function Lines({ lines }: { readonly lines: readonly QuotationLine[] }) {
  const { l } = useSession()
  // Builds a money column from a title and a function that picks the snapshot, so the four amount
  // columns are aligned and formatted alike.
  const amount = (title: string, money: (line: QuotationLine) => QuotationMoneySnapshot): Column<QuotationLine> => ({
    title,
    number: true,
    cell: (line) => formatOriginalAmount(money(line)),
  })
  const columns: Column<QuotationLine>[] = [
    {
      title: l('Item', 'Ikintu'),
      // The specification gets its own paragraph below the name, and lines without one get no
      // empty paragraph.
      cell: ({ product_name, unit, kind, specification }) => (
        <>
          <TwoLines title={product_name} detail={dotted(unit, lineKindNames[kind])} />
          {specification && <p className="quotation-specification muted small">{specification}</p>}
        </>
      ),
    },
    { title: l('Qty', 'Ingano'), number: true, cell: ({ quantity }) => quantity },
    amount(l('Unit price', 'Igiciro kuri kimwe'), (line) => shownUnitPrice(line.unit_price_money_snapshot, line)),
    amount(l('Net', 'Mbere y’umusoro'), (line) => line.net_money_snapshot),
    amount(l('Tax', 'Umusoro'), (line) => line.tax_money_snapshot),
    amount(l('Gross', 'Igiteranyo'), (line) => line.gross_money_snapshot),
  ]
  const title = l('Quote lines', 'Imirongo ya devis')
  return (
    <div className="quotation-frozen-lines">
      <Panel title={title} flush>
        <PagedTable label={title} columns={columns} rows={lines} empty={null} />
      </Panel>
    </div>
  )
}

function Originals({ quotation, run, busy }: SectionProps) {
  const api = useApi()
  const { l } = useSession()
  // A file is named by quotation and attachment id together, since the list below hands back only
  // the attachment's id.
  const download = (attachmentId: number) =>
    saveExport(
      api.quotations.exportOriginal({ quotationId: quotation.id, attachmentId }),
      l('Original downloaded', 'Umwimerere wasohowe'),
    )
  return (
    <Panel
      title={l('Original customer documents', 'Inyandiko z’umwimerere z’umukiriya')}
      description={l(
        'Backed up with this workstation database; checksum verified on export. Remote devices cannot download these bytes yet.',
        'Zibikwa muri database y’iyi mudasobwa; checksum igenzurwa iyo zisohowe. Ibindi bikoresho ntibirabona umwimerere.',
      )}
    >
      <OriginalList
        originals={quotation.originalDocuments}
        saveLabel={l('Download original', 'Sohora umwimerere')}
        busy={busy}
        onSave={(id) => run(() => download(id))}
      />
    </Panel>
  )
}
