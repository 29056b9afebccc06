import { formatQuantity } from '../../../../shared/format/numbers.ts'

/** What a stock rose or fell by. The sign says it; the colour only repeats it. */
export function StockChange({ quantity, unit }: { readonly quantity: number; readonly unit: string }) {
  const words = `${formatQuantity(quantity)} ${unit}`
  if (quantity === 0) return words
  return <b className={quantity > 0 ? 'good strong' : 'danger strong'}>{quantity > 0 ? `+${words}` : words}</b>
}
