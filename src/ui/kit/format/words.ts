import { auditActionLabels } from '../../../shared/auditActions.ts'
import type { TextKey } from '../../text/index.ts'

/** A code of the system as words: "SALE_COMPLETED" is "Sale Completed". */
export function humanizeCode(code: string | null | undefined): string {
  return (code || 'Activity')
    .toLowerCase()
    .replaceAll('_', ' ')
    .replace(/\b[a-z]/g, (letter) => letter.toUpperCase())
}

/** What the activity views call an action; one without a label of its own is shown by its code. */
export function auditActionLabel(action: string | null | undefined, language: string): string {
  if (!action || !Object.hasOwn(auditActionLabels, action)) return humanizeCode(action)
  return auditActionLabels[action as keyof typeof auditActionLabels][language === 'rw' ? 1 : 0]
}

/** Whether a stored detail says anything; 0 and false do. */
export function hasValue(value: unknown): boolean {
  return value !== undefined && value !== null && value !== ''
}

export interface DetailRow {
  readonly label: string
  readonly value: string
}

export function detailField(
  english: string,
  kinyarwanda: string,
  value: unknown,
  language: string,
): DetailRow | undefined {
  return hasValue(value) ? { label: language === 'rw' ? kinyarwanda : english, value: String(value) } : undefined
}

type Empty = undefined | null | false | 0 | 0n | ''

export function withoutEmpty<Entry>(list: readonly (Entry | Empty)[]): Exclude<Entry, Empty>[] {
  return list.filter(Boolean) as Exclude<Entry, Empty>[]
}

export function displayValue(value: unknown): string {
  if (!hasValue(value)) return '—'
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}

/** Details of an activity that mean nothing to its reader, or that not every reader may see. */
export const hiddenAuditFields: ReadonlySet<string> = new Set([
  'id',
  'productId',
  'menuItemId',
  'saleId',
  'saleItemId',
  'shiftId',
  'userId',
  'sourceAuditId',
  'sourceAction',
  'unitCost',
  'purchaseUnitCost',
  'costPrice',
  'standardTotal',
])

/** "uwase.m@shop.rw" as "uw•••••@shop.rw": enough for its owner to recognise. */
export function maskEmail(address: string | null | undefined): string {
  const text = address ?? ''
  const at = text.indexOf('@')
  if (at < 2) return text
  return text.slice(0, 2) + '•'.repeat(Math.min(5, Math.max(2, at - 2))) + text.slice(at)
}

interface SalePayment {
  readonly paymentMethod?: string | null
  readonly paymentMethodLabel?: string | null
}

export function salePaymentText(sale: SalePayment, language: string): string {
  const text = (sale.paymentMethodLabel || sale.paymentMethod || '').trim()
  if (text !== 'credit' && text !== 'Customer credit') return text
  return language === 'rw' ? 'Ideni ry’umukiriya' : 'Customer credit'
}

const paymentStatuses: ReadonlyMap<string, readonly [string, string]> = new Map([
  ['paid', ['Paid', 'Yishyuwe']],
  ['part_paid', ['Part paid', 'Yishyuwe igice']],
  ['credit', ['On credit', 'Ku ideni']],
])

export function paymentStatusLabel(status: string | null | undefined, language: string): string {
  return paymentStatuses.get(status ?? '')?.[language === 'rw' ? 1 : 0] ?? humanizeCode(status)
}

const paymentMethodKeys: ReadonlyMap<string, TextKey> = new Map([
  ['cash', 'cash'],
  ['momo', 'momo'],
  ['card', 'card'],
  ['other', 'other'],
  ['credit', 'customerCredit'],
])

/** How a sale was paid: in the words of its day, else in the business's words of today, else in our own. */
export function paymentMethodLabel(
  sale: SalePayment,
  methods: readonly { readonly code: string; readonly label: string }[],
  t: (key: TextKey) => string,
): string {
  const code = sale.paymentMethod ?? ''
  const key = paymentMethodKeys.get(code)
  return sale.paymentMethodLabel || methods.find((method) => method.code === code)?.label || (key ? t(key) : code)
}
