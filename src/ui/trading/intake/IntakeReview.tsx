/*
 * Shows requirement rows page by page, opens their fields to correction and gives a verdict beside
 * each. `IntakeReview` takes the checked rows and cuts out one page; `useColumns` builds the
 * cells, whose edits and removals go to `intake` by the row's index in the whole list. `intake`
 * also holds the page number, so the components here keep no state of their own. Where the source
 * list has several columns, `ColumnChoice` in a table header changes which one a field is read
 * from. `Verdict` puts problems first, then readiness or a missing price.
 */
import type { HeadingKey } from '../../../shared/intake/headings.ts'
import {
  MOST_REQUIREMENTS,
  priceAdvice,
  type RowProblem,
  type SourceColumn,
  type TenderImportRow,
} from '../../../shared/intake/rows.ts'
import { AddLine, Button, type Column, DataTable, PageSteps, removal, Select, useText } from '../../kit/index.ts'
import { INTAKE_REVIEW_PAGE_SIZE, type Intake } from './useIntake.ts'

export interface CheckedRow {
  /**
   * Set before the page is cut out, so an edit on a later page still reaches the right row.
   */
  readonly row: TenderImportRow
  /** Its place in the whole list. */
  readonly index: number
  /**
   * `Verdict` uses the field as the React key, so a row should carry at most one problem for a
   * field.
   */
  readonly problems: readonly RowProblem[]
}

/**
 * Each name is at once the property of the row, the key of the patch sent to `editRow` and the key
 * of a label in `names`.
 */
type TextField = 'description' | 'specification' | 'unit' | 'quantity' | 'unitPrice'

/** One page of the rows, every field open to correction. Where the table is typed, rows are also added by hand. */
export function IntakeReview({ intake, rows }: { readonly intake: Intake; readonly rows: readonly CheckedRow[] }) {
  const { l } = useText()
  const columns = useColumns(intake)
  const pages = Math.ceil(rows.length / INTAKE_REVIEW_PAGE_SIZE)
  // Removing rows can leave `intake.page` past the end, so it is clamped on each render. With 10
  // rows to a page, going from 31 rows to 30 on page 3 leaves 3 pages, and min(3, 2) shows page 2.
  // Without rows the result is -1: the slice is then empty and the pager is left out.
  const page = Math.min(intake.page, pages - 1)
  // Counts the rows of all pages. It also labels the table, which stays in place when there are no
  // rows and the heading is gone.
  const title = `${rows.length} ${l('requirements to review', 'ibikenewe byo gusuzuma')}`
  return (
    <div className="intake-review">
      {rows.length > 0 && (
        <header>
          <h3>{title}</h3>
          <p className="muted small">
            {l(
              'Missing prices stay unpriced. Blank units or quantities must be corrected. Choose service only for actual service/non-stock work. Repeated rows remain separate.',
              'Ibiciro bitariho biguma bitarashyirwamo. Uzuza igipimo n’ingano bibura. Hitamo serivisi ku mirimo ya serivisi gusa. Imirongo isa iguma itandukanye.',
            )}{' '}
            {mayChoose(intake) &&
              l(
                'Under each title stands the list’s column that was read: choose another there for all rows.',
                'Munsi ya buri mutwe hari inkingi y’urutonde yasomwe: hitamo indi aho, ku mirongo yose.',
              )}
          </p>
        </header>
      )}
      <DataTable
        label={title}
        columns={columns}
        rows={rows.slice(page * INTAKE_REVIEW_PAGE_SIZE, (page + 1) * INTAKE_REVIEW_PAGE_SIZE)}
        rowKey={({ index }) => index}
        empty={null}
      />
      {intake.mode === 'manual' && (
        <div className="table-additions">
          <AddLine size="small" icon="add" disabled={rows.length >= MOST_REQUIREMENTS} onAdd={intake.addRow}>
            {l('Add blank requirement', 'Ongeraho ikenewe')}
          </AddLine>
        </div>
      )}
      {rows.length > 0 && <ReviewPager page={page} pages={pages} onPage={intake.setPage} />}
    </div>
  )
}

interface PagerProps {
  /** From 0. */
  readonly page: number
  /**
   * A count, not the last index: the last page is `pages - 1`.
   */
  readonly pages: number
  readonly onPage: (page: number) => void
}

/**
 * Translates between two ways of counting: `intake` counts pages from 0, while the display and
 * `PageSteps` count from 1. Page 2 of 5 shows as "3 / 5", and a step to 4 calls `onPage(3)`.
 */
export function ReviewPager({ page, pages, onPage }: PagerProps) {
  const { l } = useText()
  return (
    <div className="pagination">
      <span>
        {l('Page', 'Ipaji')} {page + 1} / {pages}
      </span>
      <span className="pages">
        <PageSteps
          page={page + 1}
          pages={pages}
          onPage={(next) => onPage(next - 1)}
          names={[l('Previous', 'Ibanza'), l('Next', 'Ikurikira')]}
        />
      </span>
    </div>
  )
}

/**
 * A hook, because it calls `useText`, so it has to run on every render. The columns are built anew
 * each time and their handlers use the current `intake`.
 */
function useColumns(intake: Intake): Column<CheckedRow>[] {
  const { editRow, removeRow, precision } = intake
  const { l } = useText()
  // Joins a title with the choice of its source column. The price column offers that choice only
  // when `intake` has a currency as well.
  const from = (field: HeadingKey, title: string) => ({
    title,
    choice: mayChoose(intake) && (field !== 'unitPrice' || intake.currency) && (
      <ColumnChoice intake={intake} field={field} title={title} />
    ),
  })
  // The trailing space matters, since the row number is appended directly: index 2 gives "Unit row
  // 3", counted over the whole list and not the page.
  const names = {
    description: l('Description row ', 'Ibisobanuro umurongo '),
    specification: l('Specification row ', 'Ibisabwa umurongo '),
    unit: l('Unit row ', 'Igipimo umurongo '),
    quantity: l('Quantity row ', 'Ingano umurongo '),
    unitPrice: l('Unit price row ', 'Igiciro umurongo '),
  }
  // The properties shared by the text inputs of a row. `|| undefined` leaves `aria-invalid` off a
  // valid field instead of writing "false".
  const field = ({ row, index, problems }: CheckedRow, name: TextField) => ({
    className: 'input',
    'data-field': name,
    'aria-label': `${names[name]}${index + 1}`,
    'aria-invalid': problems.some((problem) => problem.field === name) || undefined,
    autoComplete: 'off',
    value: row[name],
    // Passes the raw text on, so half-typed or wrong input stays visible and can be corrected.
    onChange: (event: { target: { value: string } }) => editRow(index, { [name]: event.target.value }),
  })
  // A number field would hide the "12:5" that a scan was read as.
  const figure = (checked: CheckedRow, name: TextField) => ({ inputMode: 'decimal', ...field(checked, name) }) as const
  return [
    { title: l('Source', 'Inkomoko'), cell: ({ row }) => <span className="source">{row.sourceRow}</span> },
    {
      ...from('description', l('Description / specification', 'Ibisobanuro / ibisabwa')),
      // Two fields share this cell, but the choice in its header is made for `description`. Each
      // textarea is still marked by its own problems.
      cell: (checked) => (
        <div className="intake-texts">
          <textarea rows={2} {...field(checked, 'description')} />
          <textarea rows={2} placeholder={l('Specification', 'Ibisabwa')} {...field(checked, 'specification')} />
          <ExtraColumns columns={checked.row.extraColumns} />
        </div>
      ),
    },
    { ...from('unit', l('Unit', 'Igipimo')), cell: (checked) => <input {...field(checked, 'unit')} /> },
    {
      ...from('quantity', l('Quantity', 'Ingano')),
      number: true,
      cell: (checked) => <input {...figure(checked, 'quantity')} />,
    },
    {
      ...from('unitPrice', l('Unit price', 'Igiciro')),
      number: true,
      cell: (checked) => <input placeholder={l('Unpriced', 'Nta giciro')} {...figure(checked, 'unitPrice')} />,
    },
    {
      title: l('Kind', 'Ubwoko'),
      cell: ({ row, index }) => (
        <Select
          aria-label={`${l('Kind row ', 'Ubwoko umurongo ')}${index + 1}`}
          value={row.fulfilmentMode}
          onChange={(fulfilmentMode) => editRow(index, { fulfilmentMode })}
          options={[
            ['physical', l('Physical item', 'Igikoresho')],
            ['service_non_stock', l('Service / non-stock', 'Serivisi / bitari stock')],
          ]}
        />
      ),
    },
    {
      title: l('Review', 'Suzuma'),
      actions: true,
      // After the action, `removal` gets the texts of the row, much as `FormLines` tells it
      // whether a line is filled in. The description is trimmed first, so spaces alone count as
      // empty; the kind is not passed.
      cell: ({ row, index, problems }) => (
        <div className="intake-verdict">
          <Verdict row={row} problems={problems} precision={precision} />
          <Button
            look="text danger"
            {...removal(
              () => removeRow(index),
              row.description.trim(),
              row.specification,
              row.unit,
              row.quantity,
              row.unitPrice,
            )}
          >
            {l('Remove row', 'Kuraho umurongo')}
          </Button>
        </div>
      ),
    },
  ]
}

/** Plain text has one column, and rows that are typed by hand have none. */
const mayChoose = ({ list, rows }: Intake) => list.names.length > 1 && rows.some(({ cells }) => cells)

interface ColumnChoiceProps {
  readonly intake: Intake
  readonly field: HeadingKey
  readonly title: string
}

/** The column of the buyer's list that a field was read from, for all rows. */
function ColumnChoice({ intake: { list, rows, chooseColumn }, field, title }: ColumnChoiceProps) {
  const { l } = useText()
  // Undefined when the field has no column. Column 0 is a real choice, so the tests below compare
  // with undefined or use `??`: 0 becomes the option "0", a non-empty string, and comes back as
  // the number 0, while the empty option comes back as undefined.
  const chosen = list.columns.get(field)
  // Keeps the order and length of `list.names`, so `choices[chosen]` finds the right entry. Empty
  // columns are dropped only afterwards, in `options`.
  const choices = list.names.map((name, column) => {
    // The first non-blank cell of this column over all rows, not just the visible page. Rows
    // without `cells` are skipped.
    const sample = rows.map(({ cells }) => cells?.[column]?.trim()).find(Boolean)
    // The second of two "Price", or "Column 4", is known by what it holds.
    const isClear = list.names.every((other, at) => at === column || other !== name) && !/^Column \d+$/.test(name)
    // Two columns named "Price" that hold 1200 and 950 become "Price: 1200" and "Price: 950". A
    // unique, telling name stays as it is, and so does one without a sample.
    return { column, isEmpty: !sample, label: isClear || !sample ? name : `${name}: ${sample}` }
  })
  // An empty column isn't worth offering, but the chosen one stays even when empty, or the select
  // would have a value without an option.
  const options = choices
    .filter(({ column, isEmpty }) => !isEmpty || column === chosen)
    .map(({ column, label }) => [String(column), label] as const)
  return (
    <Select
      className="source-column"
      title={chosen === undefined ? undefined : choices[chosen]?.label}
      aria-label={`${title}: ${l('source column', 'inkingi y’inkomoko')}`}
      value={String(chosen ?? '')}
      onChange={(column) => chooseColumn(field, column ? Number(column) : undefined)}
      options={[['', l('No column', 'Nta nkingi')], ...options]}
    />
  )
}

function ExtraColumns({ columns }: { readonly columns: readonly SourceColumn[] }) {
  const { l } = useText()
  // Stands after `useText`, because React needs the same hooks in each render, even when there is
  // nothing to show.
  if (columns.length === 0) return null
  return (
    <details className="muted small">
      <summary>
        {l('Additional source columns', 'Izindi nkingi z’inkomoko')} ({columns.length})
      </summary>
      {columns.map(({ heading, value }) => `${heading}: ${value}`).join('\n')}
    </details>
  )
}

/**
 * The first case that applies decides: problems hide both the readiness and the price advice, so a
 * row with a price and a blank unit shows just the problem.
 */
function Verdict({ row, problems, precision }: Omit<CheckedRow, 'index'> & Pick<Intake, 'precision'>) {
  const { l } = useText()
  if (problems.length > 0)
    return problems.map(({ field, message }) => (
      <p key={field} className="danger">
        {message}
      </p>
    ))
  // Trimmed, so a price of spaces counts as missing.
  if (row.unitPrice.trim()) return <p className="good">{l('Ready for review', 'Biteguye gusuzumwa')}</p>
  // A price text from the list that didn't become the unit price. `priceAdvice` may explain it;
  // when it returns null or undefined, the text itself is shown for the user to judge.
  const { leftOutPrice } = row
  return (
    <>
      <p className="warn">{l('Unpriced — verify', 'Nta giciro — suzuma')}</p>
      {leftOutPrice && (
        <p className="muted small">
          {priceAdvice(leftOutPrice, precision) ?? `${l('In the list:', 'Ku rutonde:')} ${leftOutPrice}`}
        </p>
      )}
    </>
  )
}
