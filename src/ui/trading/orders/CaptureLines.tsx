/*
 * Draws the editable table of order lines within the form for a new customer order, along with the
 * import button, the help texts and the staged original. The lines themselves live in the caller's
 * form: a cell builds a new array with one line changed and hands it to form.set, and the next
 * render reads it back from form.values. The draft's originKind decides what is open. A direct
 * order can be edited, extended and imported into, while a draft made from an offer leaves just
 * the quantities to type. useColumns builds the cells, and FormLines receives them with the lines.
 */
import { type ReactNode, useMemo } from 'react'
import { longestTexts } from '../../../shared/intake/rows.ts'
import { isDozen, meansMeasure, orderUnitProblem, unitMeant } from '../../../shared/units.ts'
import { smallestAmount } from '../../kit/format/numbers.ts'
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
  type useFields,
} from '../../kit/index.ts'
import { FormLines, type LineRow } from '../FormLines.tsx'
import { StagedOriginal } from '../intake/StagedOriginal.tsx'
import {
  type CustomerOrderDraft,
  type CustomerOrderDraftLine,
  emptyOrderLine,
  isBlank,
  MOST_LINES,
  withProduct,
} from './draft.ts'
import type { OrderSources } from './records.ts'
import { useOrderText } from './words.tsx'

interface Props {
  readonly form: ReturnType<typeof useFields<CustomerOrderDraft>>
  readonly products: OrderSources['products']
  /** The decimals of the draft's currency. */
  readonly precision: number
  readonly onImport: () => void
  /** The import, while it is open. */
  readonly children: ReactNode
}

type Row = LineRow<CustomerOrderDraftLine>

export function CaptureLines({ form, products, precision, onImport, children }: Props) {
  const { l, say } = useOrderText()
  const { lines, originKind, originId, sourceDocument } = form.values
  // Goods on which something has been entered but for which no product is chosen. Services need no
  // product, and a blank line is left out so that a freshly added one does not bring up the
  // warning by itself.
  const isUntied = (line: CustomerOrderDraftLine) => line.kind === 'goods' && !line.productId && !isBlank(line)
  const columns = useColumns({ form, products, precision })
  // A false condition renders nothing, so a draft from an offer has neither the import nor the add
  // button and gets the note on fixed prices instead. Adding ends at MOST_LINES: once lines.length
  // reaches it, the add button is disabled. Removing the staged original clears sourceDocument
  // alone and leaves the lines as they are.
  return (
    <FormLines
      title={say('lines')}
      className="order-lines"
      lines={lines}
      source={originId}
      onLines={(lines) => form.set({ lines })}
      isBlank={isBlank}
      columns={columns}
      actions={
        originKind === 'direct' && (
          <Button size="small" icon="csv" onClick={onImport}>
            {l('Upload / paste order lines', 'Shyiramo inyandiko / imirongo ya komande')}
          </Button>
        )
      }
      additions={
        originKind === 'direct' &&
        ((grow) => (
          <AddLine
            size="small"
            icon="add"
            disabled={lines.length >= MOST_LINES}
            onAdd={() => grow([...lines, emptyOrderLine()])}
          >
            {l('Add line', 'Ongeraho umurongo')}
          </AddLine>
        ))
      }
    >
      {originKind !== 'direct' && (
        <p className="order-help">
          {l(
            'Source prices remain fixed. Enter the actual PO quantities; a schedule quantity of 1 does not limit the customer order. Remove source lines that were not ordered.',
            'Ibiciro bikomoka kuri devis ntibihinduka. Andika ingano nyayo iri kuri komande; ingano 1 yo ku rutonde rw’isoko ntibuza komande nini. Kuraho imirongo itatumijwe.',
          )}
        </p>
      )}
      {originKind === 'direct' && lines.some(isUntied) && (
        <p className="order-help">
          {l(
            'Goods without a product can’t leave our warehouse, and have no tax group. Once the order is saved, no product can be chosen.',
            'Ibicuruzwa bidahujwe n’igicuruzwa cyo muri stock ntibiva mu bubiko bwacu, kandi nta tsinda ry’umusoro bigira. Iyo komande imaze kubikwa, nta gicuruzwa kiba kigihitamo.',
          )}
        </p>
      )}
      {children}
      <StagedOriginal
        label={l('Original staged with this draft', 'Umwimerere uri mu byandikwa')}
        original={sourceDocument}
        onRemove={() => form.set({ sourceDocument: undefined })}
      />
    </FormLines>
  )
}

function useColumns({
  form: { values, set },
  products,
  precision,
}: Pick<Props, 'form' | 'products' | 'precision'>): Column<Row>[] {
  const { l, say } = useOrderText()
  const { lines, currencyCode } = values
  // An offer's lines stand as they were offered: only how much of each is ordered is open.
  const fixed = values.originKind !== 'direct'
  // The index must be the line's position in lines, as Array.with throws a RangeError outside the
  // array. It returns a copy, so the form gets a new array and the old one is untouched. That copy
  // starts from the lines of this render, so changes that belong together must go into one call: a
  // second call from the same render would start from the old line again.
  const change = ({ line, index }: Row, changes: Partial<CustomerOrderDraftLine>) =>
    set({ lines: lines.with(index, { ...line, ...changes }) })
  const field = (
    row: Row,
    name: Exclude<keyof Row['line'], 'kind' | `product${string}` | `${string}Id`>,
    label: string,
  ) => ({
    label: `${label}${row.index + 1}`,
    labelHidden: true,
    disabled: fixed && name !== 'quantity',
    value: row.line[name],
    onChange: (value: string) => change(row, { [name]: value }),
  })
  // Both unit checks look up the product for each line on every render, so the map spares them a
  // walk through the whole catalogue. It is rebuilt when another products array comes in.
  const byId = useMemo(() => new Map(products.map((product) => [product.id, product])), [products])
  /** Of all lines at once: one refusal after the other would take long. */
  const unitHint = ({ productId, unit }: CustomerOrderDraftLine) => {
    // Lines of an offer and lines without a product get no hint: there is no unit to compare with,
    // or the unit can't be changed here anyway.
    const product = fixed || !productId ? undefined : byId.get(productId)
    return product && orderUnitProblem(product, unit)?.hint
  }
  /**
   * What the customer's word most likely means. Ten bags are no ten kilograms, a dozen packets no single one, and of
   * several units it may be another.
   */
  const stockUnit = (line: CustomerOrderDraftLine) => {
    // A hint exists only where productId is set, so Number never meets undefined when there is
    // something to look up.
    const product = unitHint(line) ? byId.get(Number(line.productId)) : undefined
    // Without a product the optional chain yields undefined, which is not 0, so isOpen is false
    // and the next line may read product without a further check. A product with unit options is
    // left out too, since more than one unit could then be meant.
    const isOpen = product?.unitOptions.length === 0 && !unitMeant(product, line.unit) && !isDozen(line.unit)
    // One measure on either side is enough to withhold the suggestion. The button swaps only the
    // word and keeps the number, which would turn ten bags into ten kilograms.
    return isOpen && ![product.unit, line.unit].some(meansMeasure) ? product.unit : undefined
  }
  const unmapped = l('Non-catalog / no stock mapping', 'Kitari muri kataloge / nta stock ihujwe')
  // The picker is shown for goods in a direct order only. An offer's line without a specification
  // gets no field for it, as that would be empty and locked.
  const item = (row: Row) => (
    <div className="line-item order-item">
      {!fixed && row.line.kind === 'goods' && (
        <ProductPicker
          aria-label={`${l('Inventory product line ', 'Igicuruzwa muri stock umurongo ')}${row.index + 1}`}
          emptyChoice={unmapped}
          placeholder={unmapped}
          products={products}
          words={({ name, unit }) => `${name} · ${unit}`}
          value={String(row.line.productId ?? '')}
          sought=""
          onChange={(_id, product, sought) => change(row, withProduct(row.line, product, sought))}
        />
      )}
      <TextAreaField
        rows={1}
        maxLength={longestTexts.description}
        placeholder={l('Description', 'Ibisobanuro')}
        {...field(row, 'description', l('Description line ', 'Ibisobanuro umurongo '))}
      />
      {(!fixed || row.line.specification) && (
        <TextAreaField
          rows={1}
          maxLength={longestTexts.specification}
          placeholder={l('Specifications (optional)', 'Ibisabwa (si ngombwa)')}
          {...field(row, 'specification', l('Specification line ', 'Ibisabwa umurongo '))}
        />
      )}
    </div>
  )
  return [
    { title: say('description'), cell: item },
    {
      title: l('Kind', 'Ubwoko'),
      // The product is dropped in the same change as the kind. A service shows no picker, so a
      // product left on it could be neither seen nor removed; switching back to goods starts
      // without one.
      cell: (row) => (
        <Select
          aria-label={`${l('Kind line ', 'Ubwoko umurongo ')}${row.index + 1}`}
          disabled={fixed}
          options={[
            ['goods', l('Goods', 'Ibicuruzwa')],
            ['service', l('Service', 'Serivisi')],
          ]}
          value={row.line.kind}
          onChange={(kind) => change(row, { kind, productId: undefined })}
        />
      ),
    },
    {
      title: l('Unit', 'Igipimo'),
      // The hint appears as the field's error, and the suggestion stands below it where stockUnit
      // finds one. With a quantity of '12' and a stock unit 'piece' the button reads '→ 12 piece'.
      // An empty, zero or unreadable quantity makes the condition false, which React leaves out,
      // so it reads '→ piece'.
      cell: (row) => {
        const unit = stockUnit(row.line)
        return (
          <>
            <Field
              maxLength={longestTexts.unit}
              error={unitHint(row.line)}
              {...field(row, 'unit', l('Unit line ', 'Igipimo umurongo '))}
            />
            {unit && (
              // Behind the unit, Tab goes to the quantity.
              <Button look="text" tabIndex={-1} onClick={() => change(row, { unit })}>
                → {Number(row.line.quantity) > 0 && row.line.quantity} {unit}
              </Button>
            )}
          </>
        )
      },
    },
    {
      title: say('orderedQuantity'),
      number: true,
      cell: (row) => (
        <NumberField
          // To the price or, where an offer has fixed that, to the next line's quantity.
          onKeyDown={goOnByEnter}
          {...field(row, 'quantity', l('Actual quantity line ', 'Ingano nyayo umurongo '))}
        />
      ),
    },
    {
      title: `${say('unitPrice')} · ${currencyCode}`,
      number: true,
      // A price is demanded only once the line has content, so a spare blank line does not hold up
      // the form. The step follows the decimals of the draft's currency.
      cell: (row) => (
        <NumberField
          required={!isBlank(row.line)}
          step={smallestAmount(precision)}
          {...field(row, 'unitPrice', l('Unit price line ', 'Igiciro umurongo '))}
        />
      ),
    },
  ]
}
