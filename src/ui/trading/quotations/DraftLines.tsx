/*
 * Shows the lines of a quotation draft as an editable table, with buttons that add a line of each
 * kind. The lines live in the form handed in: an edit in a cell builds a new array and passes it
 * to form.set, and the next render draws from that. The kind of a line decides its inputs, as a
 * catalogue line picks a product and the others are described by hand. Rules on prices and
 * override reasons are worked out per line while the columns are built.
 */
import { type ReactNode, useMemo } from 'react'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import { longestTexts } from '../../../shared/intake/rows.ts'
import {
  AddLine,
  Button,
  type Column,
  Field,
  goOnByEnter,
  NumberField,
  ProductPicker,
  Select,
  TextAreaField,
  useText,
} from '../../kit/index.ts'
import { FormLines, type LineRow } from '../FormLines.tsx'
import { StagedOriginal } from '../intake/StagedOriginal.tsx'
import {
  type DraftChoices,
  type DraftFields,
  isBlank,
  type QuotationDraftLine,
  withKind,
  withLineAdded,
  withProduct,
} from './draft.ts'
import { useMayQuote } from './useMayQuote.ts'

interface Props {
  readonly form: DraftFields
  readonly choices: DraftChoices
  readonly busy: boolean
  /**
   * Only asks for the import to be opened; the opened import comes back as children.
   */
  readonly onImport: () => void
  /** The import, while it is open. */
  readonly children: ReactNode
}

/**
 * The index is the line's place in the form's lines, which is what a change needs to replace it.
 */
type Row = LineRow<QuotationDraftLine>

export function DraftLines({ form, choices, busy, onImport, children }: Props) {
  const { l } = useText()
  const { lines, original } = form.values
  const columns = useColumns(form, choices)
  // The add buttons hand the lengthened list to grow, which FormLines supplies, while its other
  // changes arrive through onLines.
  return (
    <FormLines
      title={l('Quote lines', 'Imirongo ya devis')}
      className="quotation-lines"
      lines={lines}
      onLines={(lines) => form.set({ lines })}
      isBlank={isBlank}
      columns={columns}
      fewest={1}
      actions={
        <Button size="small" icon="csv" disabled={busy} onClick={onImport}>
          {l('Upload / paste quote lines', 'Injiza imirongo ya devis')}
        </Button>
      }
      additions={(grow) => (
        <>
          <AddLine size="small" icon="add" disabled={busy} onAdd={() => grow(withLineAdded(lines, 'catalog'))}>
            {l('Catalog line', 'Igicuruzwa kiri muri kataloge')}
          </AddLine>
          <AddLine size="small" disabled={busy} onAdd={() => grow(withLineAdded(lines, 'non_catalog_good'))}>
            {l('+ Other goods', '+ Ibindi bicuruzwa')}
          </AddLine>
          <AddLine size="small" disabled={busy} onAdd={() => grow(withLineAdded(lines, 'service'))}>
            {l('+ Service', '+ Serivisi')}
          </AddLine>
        </>
      )}
    >
      {choices.hasTaxGroups && (
        <p className="muted small">
          {l(
            'Tax groups decide whether tax is added to the price. The saved draft shows it.',
            'Amatsinda y’umusoro ni yo agena niba umusoro wiyongera ku giciro. Bigaragara devis imaze kubikwa.',
          )}
        </p>
      )}
      {children}
      <StagedOriginal
        label={l('Original to retain', 'Umwimerere uzabikwa')}
        original={original}
        onRemove={() => form.set({ original: undefined })}
      />
    </FormLines>
  )
}

function useColumns({ values: { lines }, set }: DraftFields, { products, baseCurrency }: DraftChoices): Column<Row>[] {
  const { l } = useText()
  // Starts from the lines of this render, so a cell must put everything it changes into one call:
  // a second call in the same event would start from the old lines and undo the first.
  const change = (index: number, line: QuotationDraftLine) => set({ lines: lines.with(index, line) })
  // Ties an input to one text property of a line. The kind is left out because its change has to
  // go through withKind, and catalogPrice because no input edits it. The label is hidden, but
  // still names the input.
  const field = (
    { line, index }: Row,
    name: Exclude<keyof QuotationDraftLine, 'kind' | 'catalogPrice'>,
    label: string,
  ) => ({
    label,
    labelHidden: true,
    value: line[name],
    onChange: (value: string) => change(index, { ...line, [name]: value }),
  })
  // Shared by column headings and input labels, so that the two can't drift apart.
  const titles = {
    product: l('Choose product', 'Hitamo igicuruzwa'),
    quantity: l('Qty', 'Ingano'),
    price: `${l('Unit price', 'Igiciro kuri kimwe')} (${baseCurrency})`,
    reason: l('Override reason', 'Impamvu y’ihinduka ry’igiciro'),
  }
  const mayQuote = useMayQuote()
  // Keyed by text because a line holds its productId as text; a numeric key would never be found.
  const byId = useMemo(() => new Map(products.map((product) => [String(product.id), product])), [products])
  const catalogPrice = ({ productId }: QuotationDraftLine) => {
    // Undefined for a line without a known product. A price of 0 is not caught by this test and is
    // formatted like the others.
    const price = byId.get(productId)?.sellingPrice
    return price === undefined ? undefined : formatQuantity(price)
  }
  /** Nobody has entered one: an empty field would give the goods away. */
  const hasNoCatalogPrice = ({ productId }: QuotationDraftLine) => byId.get(productId)?.sellingPrice === 0
  /** The product of a line with another price than the catalogue's. */
  const repriced = ({ productId, unitPrice }: QuotationDraftLine) => {
    const product = byId.get(productId)
    // The comparison is numeric, so '1500.0' equals a catalogue price of 1500. With that price, ''
    // and '1500' give undefined and '1400' gives the product. A typed '0' is a non-empty text and
    // counts as a price.
    return unitPrice && Number(unitPrice) !== product?.sellingPrice ? product : undefined
  }
  /** No reason helps whoever may not quote the price, be it that of an old draft. */
  const needsReason = (line: QuotationDraftLine) => {
    const product = repriced(line)
    // The price is judged only when it differs from the catalogue's, so a line left at the
    // catalogue price never asks for a reason.
    return product !== undefined && mayQuote(product, Number(line.unitPrice))
  }
  // A catalogue line needs only the picker. The other kinds have no product to supply a
  // description and unit, so both are required there; the specification stays optional.
  const item = (row: Row) => (
    <div className="line-item quotation-item">
      <Select
        aria-label={l('Item type', 'Ubwoko')}
        value={row.line.kind}
        onChange={(kind) => change(row.index, withKind(row.line, kind))}
        options={[
          ['catalog', l('Catalog item', 'Igicuruzwa kiri muri kataloge')],
          ['non_catalog_good', l('Non-catalog goods', 'Ibindi bicuruzwa')],
          ['service', l('Service', 'Serivisi')],
        ]}
      />
      {row.line.kind === 'catalog' ? (
        <ProductPicker
          aria-label={titles.product}
          // Says what stood here when a saved line's product can't be told any more.
          placeholder={[titles.product, row.line.description].filter(Boolean).join(': ')}
          products={products}
          words={({ name, unit }) => `${name} (${unit})`}
          value={row.line.productId}
          onChange={(_id, product) => change(row.index, withProduct(row.line, product))}
        />
      ) : (
        <>
          <TextAreaField
            required
            rows={1}
            maxLength={longestTexts.description}
            placeholder={l('Describe requested item or service', 'Sobanura igicuruzwa cyangwa serivisi')}
            {...field(row, 'description', l('Description', 'Ibisobanuro'))}
          />
          <TextAreaField
            rows={1}
            maxLength={longestTexts.specification}
            placeholder={l('Specifications (optional)', 'Ibisabwa (si ngombwa)')}
            {...field(row, 'specification', l('Specification', 'Ibisabwa'))}
          />
          <Field
            required
            maxLength={longestTexts.unit}
            placeholder={l('Unit', 'Igipimo')}
            {...field(row, 'unit', l('Unit', 'Igipimo'))}
          />
        </>
      )}
    </div>
  )
  return [
    { title: l('Goods or service', 'Igicuruzwa cyangwa serivisi'), cell: item },
    {
      title: titles.quantity,
      number: true,
      cell: (row) => <NumberField min="0" onKeyDown={goOnByEnter} {...field(row, 'quantity', titles.quantity)} />,
    },
    {
      title: titles.price,
      number: true,
      // A catalogue line may leave the price empty and shows the catalogue's as placeholder. At a
      // catalogue price of 0 the placeholder goes and an entry is required, as it is for the other
      // kinds. If the catalogue says 1500 and 1400 is typed, the help text shows the catalogue's
      // price beside it.
      cell: (row) => (
        <NumberField
          min="0"
          step="1"
          required={row.line.kind !== 'catalog' || hasNoCatalogPrice(row.line)}
          placeholder={hasNoCatalogPrice(row.line) ? undefined : catalogPrice(row.line)}
          help={repriced(row.line) && `${l('In the catalogue:', 'Muri kataloge:')} ${catalogPrice(row.line)}`}
          {...field(row, 'unitPrice', titles.price)}
        />
      ),
    },
    {
      title: titles.reason,
      // A catalogue line can take a reason even where none is required. The other kinds have no
      // catalogue price to differ from, so they show a plain text instead.
      cell: (row) =>
        row.line.kind === 'catalog' ? (
          <Field
            required={needsReason(row.line)}
            maxLength={200}
            placeholder={l('When price differs', 'Iyo igiciro gitandukanye')}
            {...field(row, 'priceOverrideReason', titles.reason)}
          />
        ) : (
          <span className="quotation-beside muted">{l('Direct quote', 'Devis iturutse ku bisabwa')}</span>
        ),
    },
  ]
}
