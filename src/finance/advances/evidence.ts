import { all, type Db, get, value } from '../../db/sql.ts'
import type { PurchasingAdvanceRow } from './balances.ts'

/**
 * A record made elsewhere that shows where an advance went. Its SQL reads that record as `s` and its money snapshot as
 * `m`. The lists that the page offers and the test of a reconciliation are both made from this, so they can't drift.
 */
interface EvidenceKind {
  readonly table: string
  /** The record's type, for its snapshot and its global id. */
  readonly type: string
  readonly component: string
  /** The column by which a reconciliation names it. */
  readonly column: 'expense_id' | 'payment_id' | 'receipt_id'
  /** What other devices call the kind. */
  readonly sourceType: 'expense' | 'supplier_payment' | 'purchase_receipt'
  readonly recordedBy: string
  /** The SQL condition for this kind. What a till paid never counts: that cash is not the employee's. */
  readonly condition: string
  readonly amount: string
  /** What tells it from its like in a list. */
  readonly shown: string
  readonly unfit: string
  readonly usedUp: string
}

export const evidenceKinds = {
  expense: {
    table: 'expenses',
    type: 'expense',
    component: 'total',
    column: 'expense_id',
    sourceType: 'expense',
    recordedBy: 's.recorded_by',
    condition: "s.status = 'posted' AND s.from_till = 0 AND m.base_amount_minor = s.amount",
    amount: 'm.base_amount_minor',
    shown: 's.reference, s.description',
    unfit: 'Choose an already posted expense paid from this advance with its frozen currency, outside a cashier till',
    usedUp: 'Expense amount is already allocated',
  },
  payment: {
    table: 'supplier_credit_payments',
    type: 'supplier_credit_payment',
    component: 'payment',
    column: 'payment_id',
    sourceType: 'supplier_payment',
    recordedBy: 's.paid_by',
    condition: 'TRUE',
    // What it really cost, which in a foreign currency is not the debt that it settled.
    amount: 'm.base_amount_minor',
    shown: '(SELECT receipt_number FROM stock_receipts WHERE id = s.receipt_id) AS receiptNumber, s.reference',
    unfit:
      'Choose a recorded supplier payment made from this advance outside a cashier till in its historical base currency',
    usedUp: 'Supplier payment actual cash amount is already allocated',
  },
  receipt: {
    table: 'stock_receipts',
    type: 'stock_receipt',
    component: 'supplier_total',
    column: 'receipt_id',
    sourceType: 'purchase_receipt',
    recordedBy: 's.received_by',
    condition: "s.payment_status = 'paid' AND s.credit_opened = 0",
    amount: 's.total_purchase_value',
    shown: 's.receipt_number AS receiptNumber',
    unfit:
      'Choose a fully paid receipt outside a cashier till recorded after the advance in its historical base currency; till-funded or credit receipts are unavailable',
    usedUp: 'Receipt paid amount is already allocated',
  },
} as const satisfies Record<string, EvidenceKind>

export interface Evidence {
  readonly kind: EvidenceKind
  readonly id: number
}

/** The records that may serve. Its one value is the employee who must have made them; none for the owner. */
const eligible = (kind: EvidenceKind) => `FROM ${kind.table} s
  CROSS JOIN transaction_money_snapshots m
    ON m.owner_type = '${kind.type}' AND m.owner_id = CAST(s.id AS TEXT) AND m.component_key = '${kind.component}'
  WHERE s.shift_id IS NULL AND ${kind.condition} AND ${kind.recordedBy} = COALESCE(?, ${kind.recordedBy})`

interface Candidate {
  readonly id: number
  readonly amountMinor: number
  readonly currencyCode: string
}

/** The newest records of each kind, also those that are used up already. */
export function evidenceCandidates(db: Db, employeeId: number | undefined) {
  const newest = <Shown extends string>(kind: EvidenceKind) =>
    all<Candidate & Readonly<Record<Shown, string | null>>>(
      db,
      `SELECT s.id, ${kind.shown}, ${kind.amount} AS amountMinor, m.base_currency AS currencyCode
       ${eligible(kind)} ORDER BY s.id DESC LIMIT 200`,
      employeeId,
    )
  return {
    expenses: newest<'reference' | 'description'>(evidenceKinds.expense),
    payments: newest<'receiptNumber' | 'reference'>(evidenceKinds.payment),
    receipts: newest<'receiptNumber'>(evidenceKinds.receipt),
  }
}

/** One record may be shared among several advances, but never for more than it was worth. */
export function checkEvidence(
  db: Db,
  { kind, id }: Evidence,
  claim: { readonly advance: PurchasingAdvanceRow; readonly amount: number; readonly employeeId: number | undefined },
): void {
  const { advance } = claim
  const record = get<{ amount: number }>(
    db,
    `SELECT ${kind.amount} AS amount ${eligible(kind)}
       AND s.id = ? AND m.base_currency = ? AND m.base_precision = ? AND s.created_at >= ?`,
    claim.employeeId,
    id,
    advance.currency_code,
    advance.currency_precision,
    advance.created_at,
  )
  if (!record) throw new Error(kind.unfit)
  const allocated = value<number>(
    db,
    `SELECT SUM(amount_minor) FROM purchasing_advance_events_v24 WHERE ${kind.column} = ?`,
    id,
  )
  if ((allocated ?? 0) + claim.amount > record.amount) throw new Error(kind.usedUp)
}
