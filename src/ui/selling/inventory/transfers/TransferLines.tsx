/*
 * Edits the item lines of a stock transfer without holding them itself. Typed changes, added lines
 * and removals go up as functions from the current lines to the next ones, so quick edits build on
 * each other instead of overwriting. Scans arrive as a finished list and are wrapped to fit the
 * same callback.
 */
import { useMemo } from 'react'
import { formatQuantity } from '../../../../shared/format/numbers.ts'
import { AddLine, endField, IconButton, NumberField, ProductField, removal, useLineScans } from '../../../kit/index.ts'
import type { Product } from '../products.ts'
import { type NewTransferLine, newLine } from './useTransfers.ts'

interface Props {
  readonly lines: readonly NewTransferLine[]
  readonly onChange: (change: (lines: readonly NewTransferLine[]) => readonly NewTransferLine[]) => void
  /** Archived ones too. */
  readonly products: readonly Product[]
}

export function TransferLines({ lines, onChange, products }: Props) {
  // Finds the line by its key, not its position, so removing another line can't send an edit to
  // the wrong row.
  const change = ({ key }: NewTransferLine, changes: Partial<NewTransferLine>) =>
    onChange((now) => now.map((line) => (line.key === key ? { ...line, ...changes } : line)))
  // Scans are matched against all products, archived ones included, while the picker below offers
  // only active ones. The returned ref has to stay attached to an element inside the form.
  const inForm = useLineScans(products, lines, (lines) => onChange(() => lines), newLine)
  const offered = useMemo(() => products.filter(({ isActive }) => isActive), [products])
  // Only the first row shows its labels. The remove button needs a second line, so this list can't
  // be emptied by hand.
  return (
    <>
      {lines.map((line, index) => (
        <div key={line.key} className="transfer-entry">
          <ProductField
            label="Product"
            labelHidden={index > 0}
            emptyChoice="Choose product…"
            products={offered}
            words={({ name, stockQuantity, unit }) => `${name} · ${formatQuantity(stockQuantity)} ${unit}`}
            value={line.productId}
            sought={line.sought}
            onChange={(productId, _, sought) => change(line, { productId, sought })}
          />
          <NumberField
            label="Quantity"
            labelHidden={index > 0}
            min={0.001}
            step={0.001}
            value={line.quantity}
            onChange={(quantity) => change(line, { quantity })}
            onKeyDown={endField}
          />
          {lines.length > 1 && (
            <IconButton
              icon="close"
              label="Remove line"
              {...removal(
                () => onChange((now) => now.filter(({ key }) => key !== line.key)),
                line.productId,
                line.sought,
                line.quantity !== '1',
              )}
            />
          )}
        </div>
      ))}
      <div ref={inForm} className="below-fields">
        <AddLine look="text" onAdd={() => onChange((now) => [...now, newLine()])}>
          + Add product
        </AddLine>
      </div>
    </>
  )
}
