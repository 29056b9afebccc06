/*
 * Edits the lines of a delivery: product, unit, quantity and unit cost. The lines belong to the
 * parent, and every edit goes back through its onChange. Figures are kept as typed text, together
 * with the name of the unit they were typed for, so that a corrected product can keep its unit.
 * Choosing a product settles the unit first, and the unit then decides the step of the quantity
 * and the hint at the cost.
 */
import { type SetStateAction, useMemo } from 'react'
import { smallestAmount } from '../../../kit/format/numbers.ts'
import { isCountUnit } from '../../../kit/format/units.ts'
import {
  AddLine,
  type Column,
  DataTable,
  IconButton,
  NumberField,
  ProductField,
  removal,
  Select,
  useApi,
  useLineScans,
  useLoad,
  useSession,
} from '../../../kit/index.ts'
import type { GoodsLine } from '../../inventory/goodsLines.ts'
import { costUnit, type Product, receivedUnitOptions, unitDoubt } from '../../inventory/products.ts'
import { formatPurchaseAmount, lineMinor, type PricedLine } from '../../purchases/delivery.ts'
import { TenderRequirementSelect } from '../../purchases/tenderFields.tsx'
import type { DeliveryForm } from '../../purchases/useDeliveryForm.ts'
import type { Currency } from '../../purchases/usePurchaseChoices.ts'

type Unit = Product['unitOptions'][number]

export interface DeliveryLine extends PricedLine, GoodsLine {
  /** What the quantity counts, and the cost is for. */
  readonly unit: Unit | undefined
  /** The names of the unit for which the figures were typed, and of the one that was chosen. */
  readonly typedFor: string | undefined
  /**
   * Only a choice in the unit select sets this here. It outlives a change of product, so the
   * choice can be found again on a later product that has the same unit.
   */
  readonly chosenUnit: string | undefined
  /**
   * Belongs to the chosen product, so a change of product empties it. Empty text means none, and
   * is sent as null.
   */
  readonly tenderRequirementId: string
}

/**
 * Has no key, because each new line must get its own: edits find their line by it, and the table
 * tells its rows apart by it.
 */
const blankLine = {
  productId: '',
  sought: '',
  unit: undefined,
  typedFor: undefined,
  chosenUnit: undefined,
  quantity: '',
  unitCost: '',
  tenderRequirementId: '',
}

/**
 * Where the product is corrected, 50 crates stay 50 crates, if it comes in crates too. Sugar may have stood there
 * meanwhile, which has none.
 */
function unitsFor(product: Product, { quantity, typedFor, chosenUnit }: DeliveryLine) {
  // Say 50 was typed for crates. A product without crates gets its first unit, but typedFor still
  // says crates, so the next product that has them gets crates again. With no quantity yet, the
  // unit last chosen by hand is sought instead.
  const meant = quantity ? typedFor : chosenUnit
  const unit = product.unitOptions.find(({ displayUnit }) => displayUnit === meant) ?? product.unitOptions[0]
  // Figures that were typed before any product count for the first one.
  return { unit, typedFor: typedFor ?? unit?.displayUnit }
}

interface Props {
  readonly form: DeliveryForm
  readonly lines: readonly DeliveryLine[]
  /**
   * Takes new lines or a function of the present ones, like a state setter.
   */
  readonly onChange: (change: SetStateAction<readonly DeliveryLine[]>) => void
  readonly currency: Currency
}

export function DeliveryLines({ form, lines, onChange, currency }: Props) {
  const api = useApi()
  const { t, l, money } = useSession()
  const { data: products } = useLoad(() => api.products.list(), [api])
  // Inactive products are not offered in the field, and byId is built from the offered ones, so a
  // line with an inactive product finds none there. The scans below get the full list.
  const offered = useMemo(() => products?.filter(({ isActive }) => isActive) ?? [], [products])
  const byId = useMemo(() => new Map(offered.map((product) => [String(product.id), product])), [offered])
  // Works on the lines as they are when the change is applied, not as they were drawn, so two
  // edits in quick succession don't undo each other. The line is found by its key, as the object
  // itself is replaced at each edit.
  const change = (line: DeliveryLine, changes: Partial<DeliveryLine>) =>
    onChange((now) => now.map((other) => (other.key === line.key ? { ...other, ...changes } : other)))
  // Every typed figure notes the unit it was typed for. Before a product is chosen there is no
  // unit, so typedFor stays undefined and unitsFor later fills it with the unit it finds.
  const type = (line: DeliveryLine, figure: Partial<PricedLine>) =>
    change(line, { ...figure, typedFor: line.unit?.displayUnit })
  const newLine = (): DeliveryLine => ({ ...blankLine, key: crypto.randomUUID() })
  const inForm = useLineScans(products ?? [], lines, onChange, newLine)
  const costTitle = `${t('purchaseUnitCost')} · ${currency.code}`
  const isForeign = currency.code !== form.choices.base.code

  const columns: Column<DeliveryLine>[] = [
    {
      title: t('productName'),
      cell: (line) => (
        <div className="stack">
          <ProductField
            label={t('productName')}
            labelHidden
            placeholder={t('selectProduct')}
            products={offered}
            words={({ name, unit }) => `${name} · ${unit}`}
            value={line.productId}
            sought={line.sought}
            onChange={(productId, product, sought) =>
              change(line, {
                productId,
                sought,
                tenderRequirementId: '',
                ...(product && unitsFor(product, line)),
              })
            }
          />
          <UnitSelect
            product={byId.get(line.productId)}
            unit={line.unit}
            onChange={(unit) => change(line, { unit, typedFor: unit?.displayUnit, chosenUnit: unit?.displayUnit })}
          />
          <TenderRequirementSelect
            form={form}
            productId={line.productId}
            value={line.tenderRequirementId}
            onChange={(tenderRequirementId) => change(line, { tenderRequirementId })}
          />
        </div>
      ),
    },
    {
      title: t('quantity'),
      cell: (line) => {
        // The step is also the minimum, so zero lies below the range: counted goods start at 1,
        // others at 0.001.
        const step = isCountUnit(line.unit?.displayUnit ?? '') ? 1 : 0.001
        return (
          <NumberField
            label={t('quantity')}
            labelHidden
            min={step}
            step={step}
            value={line.quantity}
            onChange={(quantity) => type(line, { quantity })}
          />
        )
      },
    },
    {
      title: costTitle,
      // A doubt about the unit is raised only where the cost is in the base currency, and it takes
      // the place of the plain hint. That hint names the unit the cost is for, and appears only
      // with a unit that is not the base one.
      cell: (line) => (
        <NumberField
          label={costTitle}
          labelHidden
          min={0}
          step={smallestAmount(currency.decimalPrecision)}
          help={
            (!isForeign && unitDoubt({ l, money }, byId.get(line.productId), line.unit, line.unitCost)) ||
            (line.unit?.isBase === false && costUnit(currency.code, line.unit))
          }
          value={line.unitCost}
          onChange={(unitCost) => type(line, { unitCost })}
        />
      ),
    },
    { title: t('amount'), number: true, cell: (line) => formatPurchaseAmount(lineMinor(line, currency), currency) },
    {
      actions: true,
      cell: (line) => (
        <IconButton
          small
          icon="close"
          label={l('Remove', 'Kuraho')}
          {...removal(
            () => onChange(lines.filter((other) => other !== line)),
            line.productId,
            line.sought,
            line.quantity,
            line.unitCost,
          )}
        />
      ),
    },
  ]
  return (
    <div ref={inForm} className="delivery-lines">
      <DataTable label={t('products')} columns={columns} rows={lines} rowKey={({ key }) => key} empty={null} />
      <AddLine icon="add" onAdd={() => onChange([...lines, newLine()])}>
        {t('addLine')}
      </AddLine>
    </div>
  )
}

interface UnitProps {
  readonly product: Product | undefined
  readonly unit: Unit | undefined
  readonly onChange: (unit: Unit | undefined) => void
}

/**
 * Tab goes past it to the quantity: whoever types without a look would enter the figure here, and lose it. It stays for a
 * unit that was archived meanwhile, or the line would be refused with no way to choose another.
 */
function UnitSelect({ product, unit, onChange }: UnitProps) {
  const { t } = useSession()
  // A single option leaves nothing to choose, unless the line holds a unit that is not the base
  // one. A unit without an id is written as empty text in both the value and the search, so that
  // choosing it finds it again.
  if (!product || (product.unitOptions.length === 1 && unit?.isBase !== false)) return null
  return (
    <Select
      aria-label={t('unit')}
      tabIndex={-1}
      options={receivedUnitOptions(product)}
      value={String(unit?.unitId ?? '')}
      onChange={(id) => onChange(product.unitOptions.find(({ unitId }) => String(unitId ?? '') === id))}
    />
  )
}
