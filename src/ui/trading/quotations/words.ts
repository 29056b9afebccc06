import type { QuotationMoneySnapshot } from '../../../quotations/content.ts'
import type { QuotationStatus } from '../../../shared/quotations.ts'
import { formatCurrencyMinor } from '../../kit/format/numbers.ts'

const quotationStatusLabels: Readonly<Record<QuotationStatus, readonly [english: string, kinyarwanda: string]>> = {
  draft: ['Draft', 'Inyandiko y’agateganyo'],
  presented: ['Presented', 'Yashyikirijwe umukiriya'],
  accepted: ['Accepted', 'Yemejwe'],
  rejected: ['Rejected', 'Yanzwe'],
  expired: ['Expired', 'Yarengeje igihe'],
  cancelled: ['Cancelled', 'Yahagaritswe'],
  converted: ['Converted', 'Yahinduwe igurisha'],
}

/** A newer device may know a status that this one doesn't. */
export function quotationStatusLabel(status: QuotationStatus, language: string): string {
  return quotationStatusLabels[status]?.[language === 'rw' ? 1 : 0] ?? status
}

/** Another device's quotation is shown as it arrived, so an amount may be missing. */
type Snapshot = QuotationMoneySnapshot | undefined

/** In the customer's currency. */
export function formatOriginalAmount(money: Snapshot): string {
  return formatCurrencyMinor(money?.original_amount_minor, money?.original_precision, money?.original_currency)
}

export function formatSnapshotBaseMoney(money: Snapshot): string {
  return formatCurrencyMinor(money?.base_amount_minor, money?.base_precision, money?.base_currency)
}

export const formatTaxRate = (rateBps: number | undefined) => `${((rateBps ?? 0) / 100).toFixed(2)}%`
