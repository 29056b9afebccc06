import type { ExchangeRateSource } from '../business/money/snapshots.ts'
import { minorToDecimalStringV24 } from '../shared/money.ts'

/** What was frozen of an invoice or a payment. Rows from before there were several currencies have none of it. */
export interface FrozenMoney {
  readonly originalCurrency: string | null
  readonly originalAmountMinor: number | null
  readonly originalPrecision: number | null
  readonly exchangeRateScaled: number | null
  readonly rateEffectiveAt: string | null
  readonly rateSource: ExchangeRateSource | null
}

export interface InvoiceMoney extends FrozenMoney {
  readonly baseCurrency: string | null
  readonly baseAmountMinor: number | null
  /** The invoice in its own currency, as decimal text. */
  readonly originalTotal: string | null
}

/** Both read the snapshot that one of the joins below brings in. */
export const frozenColumns = `money.original_currency AS originalCurrency,
  money.original_amount_minor AS originalAmountMinor, money.original_precision AS originalPrecision,
  money.exchange_rate_scaled AS exchangeRateScaled, money.rate_effective_at AS rateEffectiveAt,
  money.rate_source AS rateSource`
export const invoiceColumns = `${frozenColumns}, money.base_currency AS baseCurrency,
  money.base_amount_minor AS baseAmountMinor`

const joinSnapshot = (owner: string, component: string) => (id: string) =>
  `LEFT JOIN transaction_money_snapshots money
    ON money.owner_type = '${owner}' AND money.owner_id = CAST(${id} AS TEXT) AND money.component_key = '${component}'`

export const joinInvoiceMoney = joinSnapshot('stock_receipt', 'supplier_total')
export const joinPaymentMoney = joinSnapshot('supplier_credit_payment', 'payment')

export function originalAmountText({ originalAmountMinor: minor, originalPrecision }: FrozenMoney): string | null {
  return minor === null ? null : minorToDecimalStringV24(minor, originalPrecision ?? 0)
}
