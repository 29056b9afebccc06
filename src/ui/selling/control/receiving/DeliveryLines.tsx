import { smallestAmount } from '../../../kit/format/numbers.ts'
import { isCountUnit } from '../../../kit/format/units.ts'
import {
  Button,
  type Column,
  DataTable,
  IconButton,
  NumberField,
  ProductPicker,
  useSession,
} from '../../../kit/index.ts'
import type { Product } from '../../inventory/products.ts'
import { formatPurchaseAmount, lineMinor, type PricedLine } from '../../purchases/delivery.ts'
import { TenderRequirementSelect } from '../../purchases/tenderFields.tsx'
import type { DeliveryForm } from '../../purchases/useDeliveryForm.ts'
import type { Currency } from '../../purchases/usePurchaseChoices.ts'

/** The quantity is in the product's own unit. */
export interface DeliveryLine extends PricedLine {
  readonly key: number
  readonly productId: string
  readonly unit: string
  readonly tenderRequirementId: string
}

const blankLine = { productId: '', unit: '', quantity: '', unitCost: '', tenderRequirementId: '' }

interface Props {
  readonly form: DeliveryForm
  readonly lines: readonly DeliveryLine[]
  readonly onChange: (lines: readonly DeliveryLine[]) => void
  readonly products: readonly Product[]
  readonly currency: Currency
}

export function DeliveryLines({ form, lines, onChange, products, currency }: Props) {
  const { t, l } = useSession()
  const change = (line: DeliveryLine, changes: Partial<DeliveryLine>) =>
    onChange(lines.map((other) => (other === line ? { ...line, ...changes } : other)))
  const add = () => onChange([...lines, { ...blankLine, key: (lines.at(-1)?.key ?? 0) + 1 }])
  const costTitle = `${t('purchaseUnitCost')} · ${currency.code}`

  const columns: Column<DeliveryLine>[] = [
    {
      title: t('productName'),
      cell: (line) => (
        <div className="stack">
          <ProductPicker
            aria-label={t('productName')}
            placeholder={t('selectProduct')}
            autoFocus
            products={products}
            words={({ name, unit }) => `${name} · ${unit}`}
            value={line.productId}
            onChange={(productId, product) =>
              change(line, { productId, unit: product?.unit ?? '', tenderRequirementId: '' })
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
          onClick={() => onChange(lines.filter((other) => other !== line))}
        />
      ),
    },
  ]
  return (
    <div className="delivery-lines">
      <DataTable label={t('products')} columns={columns} rows={lines} rowKey={({ key }) => key} empty={null} />
      <Button icon="add" onClick={add}>
        {t('addLine')}
      </Button>
    </div>
  )
}
