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
  useApi,
  useLineScans,
  useLoad,
  useSession,
} from '../../../kit/index.ts'
import type { GoodsLine } from '../../inventory/goodsLines.ts'
import { formatPurchaseAmount, lineMinor, type PricedLine } from '../../purchases/delivery.ts'
import { TenderRequirementSelect } from '../../purchases/tenderFields.tsx'
import type { DeliveryForm } from '../../purchases/useDeliveryForm.ts'
import type { Currency } from '../../purchases/usePurchaseChoices.ts'

/** The quantity is in the product's own unit. */
export interface DeliveryLine extends PricedLine, GoodsLine {
  readonly unit: string
  readonly tenderRequirementId: string
}

const blankLine = { productId: '', sought: '', unit: '', quantity: '', unitCost: '', tenderRequirementId: '' }

interface Props {
  readonly form: DeliveryForm
  readonly lines: readonly DeliveryLine[]
  readonly onChange: (change: SetStateAction<readonly DeliveryLine[]>) => void
  readonly currency: Currency
}

export function DeliveryLines({ form, lines, onChange, currency }: Props) {
  const api = useApi()
  const { t, l } = useSession()
  const { data: products } = useLoad(() => api.products.list(), [api])
  const offered = useMemo(() => products?.filter(({ isActive }) => isActive) ?? [], [products])
  const change = (line: DeliveryLine, changes: Partial<DeliveryLine>) =>
    onChange((now) => now.map((other) => (other.key === line.key ? { ...other, ...changes } : other)))
  const newLine = (): DeliveryLine => ({ ...blankLine, key: crypto.randomUUID() })
  const inForm = useLineScans(products ?? [], lines, onChange, newLine)
  const costTitle = `${t('purchaseUnitCost')} · ${currency.code}`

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
              change(line, { productId, sought, unit: product?.unit ?? '', tenderRequirementId: '' })
            }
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
        const step = isCountUnit(line.unit) ? 1 : 0.001
        const onQuantity = (quantity: string) => change(line, { quantity })
        return (
          <NumberField
            label={t('quantity')}
            labelHidden
            min={step}
            step={step}
            value={line.quantity}
            onChange={onQuantity}
          />
        )
      },
    },
    {
      title: costTitle,
      cell: (line) => (
        <NumberField
          label={costTitle}
          labelHidden
          min={0}
          step={smallestAmount(currency.decimalPrecision)}
          value={line.unitCost}
          onChange={(unitCost) => change(line, { unitCost })}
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
