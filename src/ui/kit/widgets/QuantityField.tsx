import { Icon } from './Icon.tsx'

interface QuantityFieldProps {
  /** Names the figure for readers, such as the product. */
  readonly label: string
  readonly value: string
  readonly onChange: (value: string) => void
  readonly onLess: () => void
  readonly onMore: () => void
  readonly lessLabel: string
  readonly moreLabel: string
  readonly moreDisabled?: boolean
  readonly large?: boolean
}

/** Less, the figure, more. The screen decides what the steps and the limits are. */
export function QuantityField({
  label,
  value,
  onChange,
  onLess,
  onMore,
  lessLabel,
  moreLabel,
  moreDisabled = false,
  large = false,
}: QuantityFieldProps) {
  return (
    <span className={large ? 'quantity large' : 'quantity'}>
      <button type="button" aria-label={lessLabel} title={lessLabel} onClick={onLess}>
        <Icon name="less" size={16} />
      </button>
      <input
        type="number"
        step="any"
        min="0"
        inputMode="decimal"
        aria-label={label}
        value={value}
        onChange={(event) => onChange(event.target.value)}
        onFocus={(event) => event.target.select()}
      />
      <button type="button" aria-label={moreLabel} title={moreLabel} disabled={moreDisabled} onClick={onMore}>
        <Icon name="add" size={16} />
      </button>
    </span>
  )
}
