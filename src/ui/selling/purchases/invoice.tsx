import './purchases.css'
import { formatMinorExact } from '../../../shared/format/numbers.ts'
import type { InvoiceMoney } from '../../../suppliers/frozenMoney.ts'
import { formatMinorAmount } from '../../kit/format/numbers.ts'
import { TwoLines } from '../../kit/index.ts'

/** "100.00 USD" for an invoice in a foreign currency, else nothing. */
export function foreignTotal(invoice: InvoiceMoney): string | undefined {
  const { originalCurrency, originalAmountMinor, originalPrecision, baseCurrency } = invoice
  if (!originalCurrency || originalCurrency === baseCurrency) return undefined
  return formatMinorAmount(originalAmountMinor ?? 0, originalPrecision ?? 0, originalCurrency)
}

/** "1,500.50 USD" from the decimal text in which an answer says what was booked. */
export function formatBooked(amount: string, currency: string): string {
  const [whole = '', decimals = ''] = amount.split('.')
  return formatMinorExact(whole + decimals, currency, decimals.length)
}

interface NameProps {
  readonly supplier: string
  readonly receiptNumber: string | null
  readonly supplierReference: string | null
  readonly notes: string | null
}

/** A delivery in a list: its supplier, our number for it and theirs, and what was noted of it. */
export function DeliveryName({ supplier, receiptNumber, supplierReference, notes }: NameProps) {
  const numbers = (
    <>
      <span className="whole">{receiptNumber}</span>
      {supplierReference && ' · '}
      <span className="delivery-reference">{supplierReference}</span>
    </>
  )
  return (
    <>
      <TwoLines title={supplier} detail={numbers} />
      <div className="note">{notes}</div>
    </>
  )
}
