import type { TaxPriceMode } from '../../../shared/tax/policy.ts'
import type { Answer } from '../../bridge.ts'
import { formatCurrencyMinor } from '../../kit/format/numbers.ts'

/** An amount frozen with the sale, in the customer's currency and in the business's. */
interface FrozenMoney {
  readonly originalCurrency: string
  readonly originalAmountMinor: number
  readonly originalPrecision: number | null
  readonly baseCurrency: string
  readonly baseAmountMinor: number
  readonly basePrecision: number | null
}

type Completed = Answer<'sales', 'complete'>
type Optional<Value> = { readonly [Key in keyof Value]?: Value[Key] | null }

/** What a receipt prints of a sale, however old: a later version of the system may have added what is missing. */
export interface ReceiptSale
  extends Optional<Omit<Completed, 'saleId' | 'createdAt' | 'items' | 'customerMoney' | 'receiptBusinessHeader'>> {
  readonly createdAt: string
  /** None on a sale that was just made. */
  readonly status?: 'completed' | 'voided'
  /** A sale that was just made comes without the logo: it is that of today's settings. */
  readonly receiptBusinessHeader?: (Completed['receiptBusinessHeader'] & Partial<ReceiptHeader>) | null
  readonly customerMoney?: Optional<
    Record<'net' | 'tax' | 'outstanding', FrozenMoney> & { gross: FrozenMoney & ExchangeRate }
  > | null
  readonly items: readonly ReceiptLine[]
}

interface ExchangeRate {
  readonly exchangeRateScaled: number
  readonly exchangeRateScale: number
}

/**
 * All that a receipt prints of the business. It is frozen with the sale: whatever came from today's settings would change
 * the old receipts, too.
 */
export type ReceiptHeader = NonNullable<Answer<'sales', 'get'>['receiptBusinessHeader']>

export interface ReceiptLine {
  readonly productName: string
  readonly quantity: number
  readonly unit: string
  readonly unitPrice: number
  readonly lineTotal: number
  readonly taxAmount?: number | null
  readonly taxGrossTotal?: number | null
  readonly taxPolicySnapshot?: Completed['items'][number]['taxPolicySnapshot']
  readonly customerMoney?: Optional<Record<'net' | 'gross', FrozenMoney>> | null
}

/**
 * A copy's payments also hold what was collected later. Where the amount due was frozen with the sale, only the first
 * ones belong on the paper: those that make up the rest of the total.
 */
export function paymentsAtSale(sale: Pick<ReceiptSale, 'payments' | 'total' | 'customerMoney'>) {
  const payments = sale.payments ?? []
  const due = sale.customerMoney?.outstanding
  if (!due) return payments
  let left = (sale.total ?? 0) - due.baseAmountMinor
  return payments.filter(({ amount }) => {
    left -= amount
    return left >= 0
  })
}

/** "USD 12.50", or nothing for a sale without frozen amounts. */
export function formatOriginalMoney(money: FrozenMoney | null | undefined): string | undefined {
  if (!money || !Number.isFinite(money.originalAmountMinor)) return undefined
  return formatCurrencyMinor(money.originalAmountMinor, money.originalPrecision, money.originalCurrency)
}

/** The total less its tax: each was rounded by itself, and the frozen net can be a cent more or less. */
export function netMoney({ net, tax, gross }: Optional<Record<'net' | 'tax' | 'gross', FrozenMoney>>) {
  return tax && gross ? { ...gross, originalAmountMinor: gross.originalAmountMinor - tax.originalAmountMinor } : net
}

/**
 * The price of one unit in the customer's currency: before tax where prices exclude it, as it was quoted. In the base
 * currency it is the one that was charged: a share of the rounded line would print 5,501 for 0.485 kg at 5,500.
 */
export function formatLineUnitPrice(
  line: ReceiptLine,
  sale: { readonly taxPriceMode?: TaxPriceMode | null },
): string | undefined {
  const mode = line.taxPolicySnapshot?.policy.priceMode ?? sale.taxPriceMode
  const money = mode === 'exclusive' ? line.customerMoney?.net : line.customerMoney?.gross
  if (!money || !Number.isFinite(money.originalAmountMinor) || !(line.quantity > 0)) return undefined
  const isBase = money.originalCurrency === money.baseCurrency
  const price = isBase ? line.unitPrice : Math.round(money.originalAmountMinor / line.quantity)
  return formatOriginalMoney({ ...money, originalAmountMinor: price })
}
