import { spaced } from '../../../shared/format/spaced.ts'
import type { ProductTaxPolicy } from '../../../shared/tax/policy.ts'

interface Props {
  readonly label: string
  readonly tax: ProductTaxPolicy
  /** Stands for the name where no policy applies. */
  readonly none: string
}

/** Which policy applies to a product, where it comes from, and why it can't be used where it can't. */
export function EffectiveTax({ label, tax, none }: Props) {
  const details = [
    tax.source,
    tax.treatment && spaced(tax.treatment),
    ...tax.components.map(({ name, rateBps }) => `${name} ${rateBps / 100}%`),
  ]
  return (
    <div role="status">
      <span className="muted">{label}</span> <b className="strong">{tax.name ?? none}</b>
      {details.map((detail) => detail && ` · ${detail}`)}
      {tax.reason && <div className="muted small">{tax.reason}</div>}
    </div>
  )
}
