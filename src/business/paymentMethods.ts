import { sqlTime } from '../db/clock.ts'
import { all, type Db, get, run, tx, value } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { asText, safeText } from '../gateway/input.ts'
import { onValue, operation, type Request, type Untrusted } from '../gateway/operation.ts'

/** A closed set that every money row names; the owner may only rename a method or switch it off. */
export const paymentMethodCodes = ['cash', 'momo', 'card', 'other'] as const
export type PaymentMethodCode = (typeof paymentMethodCodes)[number]

export interface PaymentMethod {
  readonly code: PaymentMethodCode
  /** The owner's name for it. Money rows keep the label of their day, so a new one never changes history. */
  readonly label: string
  readonly isActive: 0 | 1
}

const columns = 'code, label, is_active AS isActive'

/** The way in for every operation that takes or pays money: only an enabled method moves any. */
export function activePaymentMethod(db: Db, code: unknown): PaymentMethod {
  const method = get<PaymentMethod>(
    db,
    `SELECT ${columns} FROM payment_methods WHERE code = ? AND is_active = 1`,
    asText(code),
  )
  if (!method) throw new Error('Selected payment method is disabled')
  return method
}

function listPaymentMethods({ db }: Request, includeInactive: unknown): PaymentMethod[] {
  return all(
    db,
    `SELECT ${columns} FROM payment_methods WHERE is_active = 1 OR ?
     ORDER BY CASE code WHEN 'cash' THEN 1 WHEN 'momo' THEN 2 WHEN 'card' THEN 3 ELSE 4 END`,
    Boolean(includeInactive),
  )
}

function updatePaymentMethod(
  { db, session }: Request,
  input: Untrusted<{ code: PaymentMethodCode; label: string; isActive: boolean }>,
): { ok: true } {
  const code = asText(input.code)
  const label = safeText(input.label, 'Payment method label', 60)
  const isActive = Boolean(input.isActive)
  if (!value(db, 'SELECT 1 FROM payment_methods WHERE code = ?', code)) throw new Error('Invalid payment method')
  if (!isActive && !value(db, 'SELECT 1 FROM payment_methods WHERE is_active = 1 AND code <> ?', code))
    throw new Error('At least one payment method must remain enabled')
  tx(db, () => {
    run(
      db,
      'UPDATE payment_methods SET label = ?, is_active = ?, updated_by = ?, updated_at = ? WHERE code = ?',
      label,
      isActive,
      session.userId,
      sqlTime(),
      code,
    )
    audit(db, {
      user: session.userId,
      action: 'PAYMENT_METHOD_UPDATED',
      type: 'payment_method',
      id: code,
      details: { label, isActive },
    })
  })
  return { ok: true }
}

export const payments = {
  list: onValue<boolean | undefined>()({ session: true }, listPaymentMethods),
  update: operation({ roles: ['owner'] }, updatePaymentMethod),
}
