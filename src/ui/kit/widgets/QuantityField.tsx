import { useLayoutEffect, useRef, useState } from 'react'
import { Icon } from './Icon.tsx'

interface QuantityFieldProps {
  /** Names the figure for readers, such as the product. */
  readonly label: string
  readonly value: number
  /**
   * Gets what was typed once the field is left. Enter also confirms the figure that stands there: it may be the right one
   * after another that was refused.
   */
  readonly onCommit: (text: string) => void
  readonly onLess: () => void
  readonly onMore: () => void
}

/** Less, the figure, more: the signs need no language. The screen decides what the steps and the limits are. */
export function QuantityField({ label, value, onCommit, onLess, onMore }: QuantityFieldProps) {
  const [typed, setTyped] = useState<string>()
  const shown = String(value)
  const field = useRef<HTMLInputElement>(null)
  // The figure may change under the cursor, by a late answer. What is typed next still takes its place.
  useLayoutEffect(() => {
    if (typed === undefined && document.activeElement === field.current) field.current?.select()
  }, [typed, shown])
  return (
    <span className="quantity">
      <button type="button" aria-label="−" data-press="often" onClick={onLess}>
        <Icon name="less" size={16} />
      </button>
      <input
        ref={field}
        type="text"
        inputMode="decimal"
        autoComplete="off"
        aria-label={label}
        value={typed ?? shown}
        // `onChange` doesn't tell of a digit that is typed over the same one.
        onInput={({ currentTarget, isTrusted }) =>
          // An event that isn't trusted comes from a scan that is taken out again: that is no new quantity.
          setTyped(isTrusted || currentTarget.value !== shown ? currentTarget.value : undefined)
        }
        onKeyDown={({ key, currentTarget }) => {
          if (key !== 'Enter') return
          if (typed === undefined) onCommit(shown)
          currentTarget.blur()
        }}
        onBlur={() => {
          if (typed !== undefined) onCommit(typed)
          setTyped(undefined)
        }}
      />
      <button type="button" aria-label="+" data-press="often" onClick={onMore}>
        <Icon name="add" size={16} />
      </button>
    </span>
  )
}
