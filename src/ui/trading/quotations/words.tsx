/*
 * Puts a quotation's status into words or a badge, and formats the money of a snapshot. The label
 * and the badge read one table, so their wording cannot drift apart.
 */
import type { QuotationMoneySnapshot } from '../../../quotations/content.ts'
import type { QuotationStatus } from '../../../shared/quotations.ts'
import { formatCurrencyMinor } from '../../kit/format/numbers.ts'
import { BadgeAmong, labelAmong, type States } from '../words.tsx'

/**
 * English first, then Kinyarwanda, then what sets the badge's look; a draft goes without that
 * third entry.
 */
const statuses: States<QuotationStatus> = {
  draft: ['Draft', 'Inyandiko y’agateganyo'],
  presented: ['Presented', 'Yashyikirijwe umukiriya', 'info'],
  accepted: ['Accepted', 'Yemejwe', 'good'],
  rejected: ['Rejected', 'Yanzwe', 'danger'],
  expired: ['Expired', 'Yarengeje igihe', 'warn'],
  cancelled: ['Cancelled', 'Yahagaritswe', 'danger'],
  converted: ['Converted', 'Yahinduwe igurisha', 'good'],
}

export const quotationStatusLabel = (status: QuotationStatus, language: string) =>
  labelAmong(statuses, status, language)

export function QuotationStatusBadge({ status }: { readonly status: QuotationStatus }) {
  return <BadgeAmong states={statuses} state={status} icon={status === 'converted' ? 'check' : undefined} />
}

/** Another device's quotation is shown as it arrived, so an amount may be missing. */
type Snapshot = QuotationMoneySnapshot | undefined

/** In the customer's currency. */
export function formatOriginalAmount(money: Snapshot): string {
  return formatCurrencyMinor(money?.original_amount_minor, money?.original_precision, money?.original_currency)
}

/**
 * The snapshot brings its own precision and currency, so the figure doesn't depend on today's
 * settings. A missing snapshot passes undefined for all three.
 */
export function formatSnapshotBaseMoney(money: Snapshot): string {
  return formatCurrencyMinor(money?.base_amount_minor, money?.base_precision, money?.base_currency)
}
