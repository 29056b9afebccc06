/*
 * Draws the inputs for moving stock, each bound to the movement form that it is given. They keep
 * no state of their own: values are read from the form and changes go back to it, so the tab that
 * submits sees the same entries. Missed scans come from there too, and closing their notice
 * empties the list.
 */
import { formatQuantity } from '../../../../shared/format/numbers.ts'
import { isCountUnit } from '../../../kit/format/units.ts'
import { Field, Notice, NumberField, ProductField, useText } from '../../../kit/index.ts'
import type { MovementForm } from './useMovementForm.ts'

interface Props {
  readonly form: MovementForm
}

export function MissedScans({ form: { missed, setMissed } }: Props) {
  const { l } = useText()
  if (missed.length === 0) return null
  return (
    <Notice
      type="warning"
      message={l(
        `Scanned, but not taken: ${missed.join(', ')}. First send or clear the figure that stands in the form, then scan them again.`,
        `Byasomwe, ariko ntibyafashwe: ${missed.join(', ')}. Banza wohereze cyangwa usibe umubare uri hano, hanyuma wongere ubisome.`,
      )}
      onClose={() => setMissed([])}
    />
  )
}

export function MovedProductField({ form: { products, values, choose } }: Props) {
  const { t } = useText()
  // A change goes through choose and not set, because another product also needs its unit matched,
  // the old cost and tender dropped and its stock reloaded.
  return (
    <ProductField
      label={t('products')}
      placeholder={t('selectProduct')}
      required
      products={products}
      words={({ name, stockQuantity, unit }) => `${name} — ${formatQuantity(stockQuantity)} ${unit}`}
      value={values.productId}
      sought={values.sought}
      onChange={(productId, _, sought) => choose(productId, sought)}
    />
  )
}

interface QuantityProps extends Props {
  /**
   * Serves both as the key of the entry in the form and as the key of its label.
   */
  readonly name: 'quantity' | 'countedStock'
  readonly unit: string | undefined
}

export function MovedQuantityField({ form, name, unit }: QuantityProps) {
  const { t } = useText()
  // Until a product is chosen the unit is unknown, so fractions are allowed.
  const step = unit && isCountUnit(unit) ? 1 : 0.001
  // A quantity starts at one step, as moving nothing is no movement, while a count may be 0.
  return (
    <NumberField
      label={unit ? `${t(name)} (${unit})` : t(name)}
      required
      min={name === 'quantity' ? step : 0}
      step={step}
      value={form.values[name]}
      onChange={(figure) => form.set({ [name]: figure, typedFor: unit ?? '' })}
    />
  )
}

export function RemarkFields({ form: { field } }: Props) {
  const { t } = useText()
  return (
    <div className="fields three">
      <Field label={t('reason')} maxLength={120} {...field('reason')} />
      <Field label={t('reference')} maxLength={100} {...field('reference')} />
      <Field label={t('note')} maxLength={500} {...field('note')} />
    </div>
  )
}
