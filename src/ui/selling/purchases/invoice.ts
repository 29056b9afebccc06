import type { InvoiceMoney } from '../../../suppliers/frozenMoney.ts'
import { formatMinorAmount } from '../../kit/format/numbers.ts'

/** "100.00 USD" for an invoice in a foreign currency, else nothing. */
export function foreignTotal(invoice: InvoiceMoney): string | undefined {
  const { originalCurrency, originalAmountMinor, originalPrecision, baseCurrency } = invoice
  if (!originalCurrency || originalCurrency === baseCurrency) return undefined
  return formatMinorAmount(originalAmountMinor ?? 0, originalPrecision ?? 0, originalCurrency)
}
