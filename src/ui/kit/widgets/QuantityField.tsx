import { useState } from 'react'
import { useWholeSelection } from '../hooks/wholeSelection.ts'
import { Icon } from './Icon.tsx'

interface QuantityFieldProps {
  /** Names the figure for readers, such as the product. */
  readonly label: string
  readonly value: number
  /** Gets what was typed once the field is left, by Enter too. Until then nothing changes. */
  readonly onCommit: (text: string) => void
  /** Enter on the figure that stands there. It may be the right one after another that was refused. */
  readonly onConfirm?: () => void
  readonly onLess: () => void
  readonly onMore: () => void
}

/** Less, the figure, more: the signs need no language. The screen decides what the steps and the limits are. */
export function QuantityField({ label, value, onCommit, onConfirm, onLess, onMore }: QuantityFieldProps) {
  const [typed, setTyped] = useState<string>()
  const selection = useWholeSelection()
  const shown = String(value)
  return (
    <span className="quantity">
      <button type="button" aria-label="−" data-press="often" onClick={onLess}>
        <Icon name="less" size={16} />
      </button>
      <input
        type="text"
        inputMode="decimal"
        autoComplete="off"
        aria-label={label}
        value={typed ?? shown}
        onChange={(event) => setTyped(event.target.value)}
        {...selection}
        onKeyDown={({ key, currentTarget }) => {
          if (key !== 'Enter') return
          if (currentTarget.value === shown) onConfirm?.()
          currentTarget.blur()
        }}
        onBlur={() => {
          // A scan that came here has been taken out again: that is no new quantity.
          if (typed !== undefined && typed !== shown) onCommit(typed)
          setTyped(undefined)
        }}
      />
      <button type="button" aria-label="+" data-press="often" onClick={onMore}>
        <Icon name="add" size={16} />
      </button>
    </span>
  )
}
