/*
 * Takes a customer's list through two steps, reading it in and then reviewing its rows against the
 * catalogue, and ends by handing finished lines to onApply. The matcher holds the proposal that
 * links both steps, so going back to the import and forward again keeps earlier matches where the
 * lines are unchanged. The review changes rows only through onRows, and works out prices and
 * warnings anew on each render. Lines can't be applied while a list price is foreign to the
 * quotation or a converted price is no whole amount.
 */
import { Activity, useState } from 'react'
import { dotted } from '../../../shared/format/joined.ts'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import type { OriginalSource } from '../../../shared/intake/files.ts'
import type { TenderImportLine } from '../../../shared/intake/rows.ts'
import {
  Button,
  Checkbox,
  type Column,
  DataTable,
  Field,
  Notice,
  Panel,
  ProductPicker,
  Select,
  TwoLines,
  useSession,
  useText,
  useUnsaved,
} from '../../kit/index.ts'
import { ReviewPager } from '../intake/IntakeReview.tsx'
import { RequirementIntakePanel } from '../intake/RequirementIntakePanel.tsx'
import type { Intake } from '../intake/useIntake.ts'
import { useLossQuestions } from '../useLossQuestions.ts'
import type { CatalogItem, QuotationDraftLine } from './draft.ts'
import {
  contentOf,
  hasForeignPrices,
  keepsCatalogPrice,
  listPrice,
  type MatchCurrency,
  type MatchedRequirementRow,
  quotedQuantity,
  toQuotationLines,
  validateMatchedRows,
  withMatch,
  withRowKind,
} from './matching.ts'
import { useMayQuote } from './useMayQuote.ts'

/**
 * Only the table is paged. The warnings and the final conversion work on the rows of every page.
 */
const MATCH_REVIEW_PAGE_SIZE = 25

interface Props {
  readonly products: readonly CatalogItem[]
  readonly currency: MatchCurrency
  readonly busy: boolean
  /**
   * The lines may be empty when a file is to be retained without any.
   */
  readonly onApply: (lines: readonly QuotationDraftLine[], original: OriginalSource | undefined) => void
  readonly onCancel: () => void
}

interface Proposal {
  /**
   * Kept just as the import gave them, because a later import is compared with them to find the
   * rows that were already matched.
   */
  readonly lines: readonly TenderImportLine[]
  /** One for each line. */
  readonly rows: readonly MatchedRequirementRow[]
  /**
   * Missing when the items were typed or pasted and not read from a file.
   */
  readonly original: OriginalSource | undefined
  /** Whether somebody typed into the rows before they were handed over, and since. */
  readonly typedBefore: boolean
  readonly typedSince: boolean
}

/** Reads the customer's list, then ties each of its rows to the catalogue or leaves it outside. It saves nothing. */
export function QuotationItemMatcher(props: Props) {
  const { products, currency, busy, onApply, onCancel } = props
  const { settings } = useSession()
  const [proposal, setProposal] = useState<Proposal>()
  // Separate from the proposal, so that going back to the import doesn't discard it.
  const [isMatching, setMatching] = useState(false)
  const propose = (
    lines: readonly TenderImportLine[],
    original: OriginalSource | undefined,
    { isFromFile, isTypedInto }: Intake,
  ) => {
    // A fresh match for each line, which an earlier one may replace further down.
    const rows = validateMatchedRows(lines, products, currency.precision)
    // A line that the import gives again as it was keeps its match, but not from one file to the next.
    const isOtherFile = isFromFile && proposal?.original && original && proposal.original.sha256 !== original.sha256
    // Another file starts clean, and typedSince starts at false with it. If either import has no
    // original, the two don't count as different files and earlier matches are kept.
    const known = isOtherFile ? undefined : proposal
    // Keyed by the whole content of a line. If one of three lines is changed in the import, the
    // other two find their old rows and the changed one keeps its fresh match, since spreading
    // undefined adds nothing. Should two lines have the same content, the later one's row serves
    // for both. Without an earlier proposal the map is empty.
    const matched = new Map(known?.lines.map((line, at) => [JSON.stringify(line), known.rows[at]]))
    setProposal({
      lines,
      original,
      typedBefore: isTypedInto,
      typedSince: known?.typedSince ?? false,
      rows: rows.map((row, at) => ({ ...row, ...matched.get(JSON.stringify(lines[at])) })),
    })
    setMatching(true)
  }
  // The import is hidden and not unmounted while the review is open, so its state is still there
  // on the way back. A file without lines skips the review and goes straight to onApply. Any
  // change to the rows in the review sets typedSince.
  return (
    <>
      <Activity mode={isMatching ? 'hidden' : 'visible'}>
        <RequirementIntakePanel
          context="quotation"
          // A draft's lines are priced in the base currency. Prices read for a quotation in another one would only block
          // the import: they stay out.
          currency={currency.isBase ? settings.currency : ''}
          currencyPrecision={currency.precision}
          busy={busy}
          typedSince={proposal?.typedSince}
          onCancel={onCancel}
          onImport={(lines, original, intake) =>
            lines.length === 0 && original ? onApply([], original) : propose(lines, original, intake)
          }
        />
      </Activity>
      {proposal && isMatching && (
        <Review
          {...props}
          proposal={proposal}
          onRows={(rows) => setProposal({ ...proposal, rows, typedSince: true })}
          onBack={() => setMatching(false)}
        />
      )}
    </>
  )
}

interface ReviewProps extends Props {
  readonly proposal: Proposal
  /**
   * Takes the full list, in the same order and length: rows and lines belong together by position.
   */
  readonly onRows: (rows: Proposal['rows']) => void
  readonly onBack: () => void
}

function Review({ products, currency, busy, proposal, onRows, onApply, onCancel, onBack }: ReviewProps) {
  const { rows } = proposal
  const { l } = useText()
  const { insteadOfRows } = useLossQuestions()
  // Counts as unsaved for as long as the review is open, even if nobody has changed a row.
  useUnsaved(true)
  const [page, setPage] = useState(0)
  const [error, setError] = useState<unknown>()
  const mayQuote = useMayQuote()
  const isForeign = hasForeignPrices(rows, currency)
  // Rows whose list price gives way to the catalogue's for this user. With foreign prices the
  // question doesn't arise, as nothing can be applied.
  const atCatalogPrice = isForeign ? [] : rows.filter((row) => keepsCatalogPrice(row, currency, mayQuote))
  // The price quoted in place of the one on the list. The catalogue's comes first; otherwise a
  // list price is recounted unless the content is 1, where it stands as it is. Undefined means
  // that there is nothing to show in its place. The lookup goes by identity, so the row must be
  // one of this render's.
  const otherPrice = (row: MatchedRequirementRow) => {
    if (atCatalogPrice.includes(row)) return row.product?.sellingPrice
    return isForeign || contentOf(row) === 1 ? undefined : listPrice(row, currency)
  }
  // Blocks the apply button and is listed by source row. Rows without another price pass, because
  // isWholePrice takes undefined as 0.
  const withoutWholePrice = rows.filter((row) => !isWholePrice(otherPrice(row)))
  // The old row must come from the current rows: it is found by identity, and an index of -1 would
  // make with() replace the last row. An earlier refusal is cleared because it was about the rows
  // before this change.
  const columns = useColumns(products, isForeign, otherPrice, (old, row) => {
    onRows(rows.with(rows.indexOf(old), row))
    setError(undefined)
  })
  // toQuotationLines throws when it refuses the rows. The refusal is shown above the table, and
  // the rows stay as they are for correction.
  const apply = () => {
    try {
      onApply(toQuotationLines(rows, currency, mayQuote), proposal.original)
    } catch (refusal) {
      setError(refusal)
    }
  }
  // Typing in the import counts as much as a change in this table, so both flags go into the
  // question.
  const cancel = () => insteadOfRows(proposal.typedBefore || proposal.typedSince, onCancel)
  // For 60 rows this gives 3 pages: the first two show 25 each, the last 10.
  const pages = Math.ceil(rows.length / MATCH_REVIEW_PAGE_SIZE)
  const name = l('Match quotation items', 'Huza ibikenewe muri devis')
  const source = proposal.original?.name ?? l('Manual / pasted items', 'Ibyanditswe')
  // The disabled fieldset locks the controls inside it while busy. A row's key is its index in the
  // full list, not on the page; an edit makes a new row object at the same index, so the table row
  // and the focus in it survive.
  return (
    <fieldset className="bare intake quotation-matcher" aria-label={name} disabled={busy}>
      <Panel
        flush
        title={l(
          'Review catalog matches and independent requirements',
          'Suzuma ibicuruzwa n’ibikenewe bitari muri kataloge',
        )}
        description={`${rows.length} ${l('requirements from', 'ibikenewe bivuye muri')} ${source}`}
        actions={<Button onClick={onBack}>{l('Back to import', 'Subira ku kwinjiza')}</Button>}
      >
        <div className="intake-source stack">
          <Notice
            type="info"
            message={l(
              'Unmatched requirements can be quoted directly as goods or services. Original files are retained when you save the quotation draft. No stock, sale or payment is posted by importing.',
              'Ibitari muri kataloge bishobora kwandikwa nk’ibicuruzwa cyangwa serivisi. Umwimerere ubikwa iyo ubitse devis. Nta stock cyangwa ubwishyu byandikwa mu kwinjiza.',
            )}
          />
          {isForeign && (
            <Notice
              message={l(
                'Source prices cannot be converted safely for this quotation currency. Switch quotation to the base currency or remove source prices and enter verified base-currency prices manually.',
                'Ibiciro byaturutse mu nyandiko ntibishobora guhindurwa mu buryo bwizewe. Koresha ifaranga ry’ibanze cyangwa usubiremo ibiciro ubwawe.',
              )}
            />
          )}
          {atCatalogPrice.length > 0 && (
            <Notice
              type="warning"
              message={`${l(
                'You may not quote the list’s prices of these products, so the draft gets the catalogue’s: source rows ',
                'Ntiwemerewe gukoresha ibiciro byo ku rutonde kuri ibi bicuruzwa; devis ihabwa ibyo muri kataloge: imirongo y’inkomoko ',
              )}${atCatalogPrice.map(({ sourceRow }) => sourceRow).join(', ')}.`}
            />
          )}
          {withoutWholePrice.length > 0 && (
            <Notice
              message={`${l(
                'Counted in the product’s own unit, these prices are no whole amounts. Choose “Non-catalog goods” or “No price”: source rows ',
                'Mu gipimo cy’igicuruzwa cyacu, ibi biciro si imibare yuzuye. Hitamo “Ibicuruzwa bitari muri kataloge” cyangwa “Nta giciro”: imirongo y’inkomoko ',
              )}${withoutWholePrice.map(({ sourceRow }) => sourceRow).join(', ')}.`}
            />
          )}
          <Notice message={error} />
        </div>
        <DataTable
          label={name}
          columns={columns}
          rows={rows.slice(page * MATCH_REVIEW_PAGE_SIZE, (page + 1) * MATCH_REVIEW_PAGE_SIZE)}
          rowKey={(row) => rows.indexOf(row)}
          empty={null}
        />
        {pages > 1 && <ReviewPager page={page} pages={pages} onPage={setPage} />}
        <footer className="stack">
          <p className="muted small">
            {l(
              'Imported requirements append to the quotation draft. Confirm prices and customer before saving. Services and non-catalog goods carry no inventory product ID.',
              'Ibyinjijwe byiyongera kuri devis. Genzura ibiciro n’umukiriya mbere yo kubika. Serivisi n’ibitari muri kataloge ntibigira ID ya stock.',
            )}
          </p>
          <div className="row wrap">
            <Button
              look="primary"
              className="last"
              disabled={isForeign || withoutWholePrice.length > 0}
              onClick={apply}
            >
              {l('Add reviewed lines to draft', 'Ongeraho imirongo yasuzumwe')}
            </Button>
            <Button onClick={cancel}>{l('Cancel', 'Hagarika')}</Button>
          </div>
        </footer>
      </Panel>
    </fieldset>
  )
}

/** In a small window, the line breaks before the arrow. */
const counted = (quantity: string | number, unit: string) => `${formatQuantity(quantity)}\u00a0${unit}`

/**
 * The default lets a missing price pass: 250 and undefined are whole, 83.5 is not.
 */
const isWholePrice = (price = 0) => Number.isInteger(price)

/**
 * Cells never alter a row. They call change with the row they were drawn from and a changed copy,
 * and the first of the two is needed to find its place.
 */
function useColumns(
  products: readonly CatalogItem[],
  /** Whether the list's prices stand in the quotation's way. */
  isForeign: boolean,
  /** What is quoted in place of the list's price, if anything. */
  otherPrice: (row: MatchedRequirementRow) => number | undefined,
  change: (old: MatchedRequirementRow, row: MatchedRequirementRow) => void,
): Column<MatchedRequirementRow>[] {
  const { l } = useText()
  // For cells that have nothing to operate, so that they line up with the controls beside them.
  const said = (text: string | number) => <span className="quotation-beside muted">{text}</span>
  const kindTitle = l('Line type', 'Ubwoko')
  return [
    { title: '#', cell: (row) => said(row.sourceRow) },
    {
      title: l('Source requirement', 'Ibikenewe'),
      cell: (row) => <TwoLines title={row.description} detail={dotted(row.specification, row.unit)} />,
    },
    {
      title: kindTitle,
      cell: (row) => (
        <Select
          aria-label={`${kindTitle} ${row.sourceRow}`}
          value={row.kind}
          onChange={(kind) => change(row, withRowKind(row, kind))}
          options={[
            ['catalog', l('Catalog product', 'Igicuruzwa kiri muri kataloge')],
            ['non_catalog_good', l('Non-catalog goods', 'Ibicuruzwa bitari muri kataloge')],
            ['service', l('Service', 'Serivisi')],
          ]}
        />
      ),
    },
    {
      title: l('Catalog item if applicable', 'Igicuruzwa niba gihari'),
      // Only a catalogue row can be tied to a product. Without one the value is an empty text,
      // which stands for the empty choice.
      cell: (row) =>
        row.kind === 'catalog' ? (
          <ProductPicker
            aria-label={`${l('Product for source row ', 'Igicuruzwa ku murongo ')}${row.sourceRow}`}
            emptyChoice={l('Choose product', 'Hitamo igicuruzwa')}
            products={products}
            words={({ name, unit }) => `${name} (${unit || 'pcs'})`}
            value={String(row.product?.id ?? '')}
            onChange={(_id, product) => change(row, withMatch(row, product))}
          />
        ) : (
          said(l('No inventory product needed', 'Ntibisaba igicuruzwa cyo mu bubiko'))
        ),
    },
    {
      title: l('Quantity', 'Ingano'),
      number: true,
      // The quantity goes into the row as typed, without being parsed here, so a half-typed
      // decimal isn't rewritten under the cursor.
      cell: (row) => (
        <Field
          labelHidden
          label={`${l('Quantity on row ', 'Ingano ku murongo ')}${row.sourceRow}`}
          inputMode="decimal"
          value={row.quantity}
          onChange={(quantity) => change(row, { ...row, quantity })}
        />
      ),
    },
    {
      title: l('Unit check', 'Genzura igipimo'),
      // Depends on the product and not on the kind, since there is nothing to compare without one.
      // The label sets the customer's count beside the quoted one, such as '2 box → 24 pcs' where
      // quotedQuantity gives 24, and the tick confirms that this is right.
      cell: (row) =>
        row.product ? (
          <Checkbox
            label={`${counted(row.quantity, row.unit)} →\u00a0${counted(quotedQuantity(row), row.product.unit || 'pcs')}`}
            value={row.unitConfirmed}
            onChange={(unitConfirmed) => change(row, { ...row, unitConfirmed })}
          />
        ) : (
          said(row.kind === 'catalog' ? l('Unmatched', 'Ntibihuye') : l('As entered', 'Nk’uko byanditswe'))
        ),
    },
    {
      title: l('Source unit price', 'Igiciro cyo mu nyandiko'),
      number: true,
      cell: (row) => {
        const { sourcePrice } = row
        // The 'No price' button below empties sourcePrice, which brings the row here and takes its
        // list price out of the way.
        if (!sourcePrice) return said(l('Unpriced', 'Nta giciro'))
        const price = otherPrice(row)
        // The arrow appears only when another price is quoted, and a price of 0 shows as a dash.
        // The button is offered in the two cases that block applying: with a source price of 1000,
        // a recounted 83.5 gets it, while 250 shows just the arrow.
        return (
          <span className="quotation-beside">
            {formatQuantity(sourcePrice)}
            {price !== undefined && ` →\u00a0${price ? formatQuantity(price) : '—'}`}
            {(isForeign || !isWholePrice(price)) && (
              <Button size="small" onClick={() => change(row, { ...row, sourcePrice: '' })}>
                {l('No price', 'Nta giciro')}
              </Button>
            )}
          </span>
        )
      },
    },
  ]
}
