import { now, sqlTime } from '../db/clock.ts'
import { keepLogo } from '../db/logos.ts'
import { type Db, get, run, value } from '../db/sql.ts'
import { isRecord, recordOf } from './input.ts'
import { businessLogoPart } from './noticeLogo.ts'

/*
 * The owner can be told by e-mail of what happens in the business. A notice is queued in the transaction of the event
 * itself, with the names, the brand and the address of that moment.
 */

/** The audit actions that are mailed, each with the name of its switch in the owner's choice. */
const ACTION_POLICY = {
  SALE_COMPLETED: 'saleCompleted',
  SALE_RETURNED: 'saleReturned',
  SALE_VOIDED: 'saleVoided',
  CUSTOMER_CREDIT_PAYMENT_RECORDED: 'customerCreditPayment',
  CUSTOMER_ACCOUNT_PAYMENT_RECORDED: 'customerCreditPayment',
  STOCK_RECEIPT_CREATED: 'stockReceived',
  INVENTORY_ADJUSTED: 'inventoryAdjusted',
  STOCK_COUNT_SUBMITTED: 'stockCountSubmitted',
  STOCK_COUNT_RECONCILED: 'stockCountReconciled',
  EXPENSE_RECORDED: 'expenseRecorded',
  EXPENSE_CORRECTED: 'expenseCorrected',
  EXPENSE_VOIDED: 'expenseVoided',
  SUPPLIER_CREDIT_PAYMENT_RECORDED: 'supplierCreditPayment',
  SHIFT_CLOSED: 'shiftClosed',
  BUSINESS_DAY_CLOSED: 'businessDayClosed',
  SERVICE_ORDER_SENT: 'serviceOrderSent',
  MENU_BATCH_PREPARED: 'menuBatchPrepared',
  PREPARED_MENU_REPORT_SUBMITTED: 'preparedMenuSubmitted',
} as const

export type NoticeAction = keyof typeof ACTION_POLICY
type PolicyKey = (typeof ACTION_POLICY)[NoticeAction]
/** Two actions may share a switch. */
export const TRANSACTION_EMAIL_KEYS = [...new Set(Object.values(ACTION_POLICY))]
export type TransactionEmailPolicy = Readonly<Record<PolicyKey, boolean>>

export function isNoticeAction(action: unknown): action is NoticeAction {
  return typeof action === 'string' && Object.hasOwn(ACTION_POLICY, action)
}

/** What an audit entry tells the notices. */
interface TransactionNotificationInput {
  readonly auditId: number
  readonly userId: number | null
  readonly action: string
  readonly entityType: string
  readonly entityId: string | null
  readonly details: unknown
}

/** A queued notice. */
export interface TransactionEmailPayload {
  readonly auditId: number
  readonly action: string
  readonly entityType: string
  readonly entityId: string
  readonly details: unknown
  readonly actorName: string
  readonly actorRole: string
  readonly shopName: string
  readonly language: string
  readonly primaryColor: string
  readonly secondaryColor: string
  /** In the queue only older rows hold the logo itself; the others name the kept one. */
  readonly logoDataUrl: string
  readonly logoSha256?: string
  readonly contactPhone: string
  readonly contactEmail: string
  readonly address: string
  readonly tin: string
  readonly recordedAt: string
  readonly eventAt: string
}

/** Always all kinds, in their fixed order. Only true and 1 switch one on. */
export function normalizeTransactionEmailPolicy(value: unknown): TransactionEmailPolicy {
  let chosen = value
  if (typeof value === 'string') {
    try {
      chosen = JSON.parse(value)
    } catch {
      chosen = undefined
    }
  }
  const record = recordOf(chosen)
  return Object.fromEntries(
    TRANSACTION_EMAIL_KEYS.map((key) => [key, record[key] === true || record[key] === 1]),
  ) as TransactionEmailPolicy
}

/** Details as they may leave the business by mail: no secrets, no endless lists or texts. */
export function safeDetails(value: unknown): unknown {
  return typeof value === 'object' && value !== null ? clean(value, 0) : value
}

function clean(value: unknown, depth: number): unknown {
  if (depth > 5) return '[details]'
  if (typeof value === 'string') return value.length > 1200 ? `${value.slice(0, 1200)}…` : value
  if (Array.isArray(value)) return value.slice(0, 40).map((element) => clean(element, depth + 1))
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value)
      .filter(([key]) => !/password|secret|hash|token|credential/i.test(key))
      .map(([key, entry]) => [key, clean(entry, depth + 1)]),
  )
}

interface BrandRow {
  readonly shop_name: string
  readonly language: string
  readonly primary_color: string
  readonly secondary_color: string
  readonly business_logo_data_url: string | null
  readonly contact_phone: string | null
  readonly contact_email: string | null
  readonly address: string | null
  readonly tin: string | null
}

/** The confirmed address that wants to hear of this kind of event, if any. */
function recipientFor(db: Db, kind: PolicyKey): string | undefined {
  const online = get<Record<string, string | number | null>>(
    db,
    `SELECT transaction_email_enabled AS enabled, transaction_email_policy AS policy, report_recipient AS recipient,
       report_verified_email AS verified, report_verified_at AS verifiedAt FROM online_services WHERE id = 1`,
  )
  if (!online?.enabled || !online.verifiedAt || !normalizeTransactionEmailPolicy(online.policy)[kind]) return undefined
  const plain = (address: unknown) =>
    String(address ?? '')
      .trim()
      .toLowerCase()
  const recipient = plain(online.recipient)
  return recipient && recipient === plain(online.verified) ? recipient : undefined
}

export function enqueueTransactionNotification(db: Db, input: TransactionNotificationInput): void {
  const recipient = isNoticeAction(input.action) && recipientFor(db, ACTION_POLICY[input.action])
  if (!recipient) return
  const actor = get<{ full_name: string; role: string }>(
    db,
    'SELECT full_name, role FROM users WHERE id = ?',
    input.userId,
  )
  const brand = get<BrandRow>(db, 'SELECT * FROM business_settings WHERE id = 1')
  const logo = brand?.business_logo_data_url ?? ''
  const payload: TransactionEmailPayload = {
    auditId: input.auditId,
    action: input.action,
    entityType: input.entityType,
    entityId: input.entityId ?? '',
    details: safeDetails(input.details),
    actorName: actor?.full_name || 'System',
    actorRole: actor?.role || 'system',
    shopName: brand?.shop_name || 'Orvanta Business',
    language: brand?.language || 'en',
    primaryColor: brand?.primary_color || '#1D4ED8',
    secondaryColor: brand?.secondary_color || '#0F172A',
    logoDataUrl: '',
    logoSha256: logo.length <= 440_100 && businessLogoPart(logo) ? keepLogo(db, logo) : undefined,
    contactPhone: brand?.contact_phone ?? '',
    contactEmail: brand?.contact_email ?? '',
    address: brand?.address ?? '',
    tin: brand?.tin ?? '',
    recordedAt: now().toISOString(),
    eventAt: value<string>(db, 'SELECT created_at FROM audit_logs WHERE id = ?', input.auditId) ?? '',
  }
  run(
    db,
    `INSERT OR IGNORE INTO transaction_email_outbox
       (event_key, action, entity_type, entity_id, recipient, payload_json, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
    `audit:${input.auditId}`,
    input.action,
    input.entityType,
    input.entityId,
    recipient,
    JSON.stringify(payload),
    sqlTime(),
  )
}
