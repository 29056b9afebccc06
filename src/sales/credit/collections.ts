/** One payment of a customer, spread over the sales of the account. Other devices learn only of the sales' payments. */
import { activePaymentMethod, type PaymentMethodCode, paymentMethodCodes } from '../../business/paymentMethods.ts'
import { sqlTime } from '../../db/clock.ts'
import { type Db, get, insert, tx } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { fingerprintOf } from '../../gateway/fingerprint.ts'
import { asText, idOf, isAmong, recordOf } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { shiftForCash } from '../till.ts'
import {
  accountText,
  type CustomerCreditDebt,
  customerAccountGetV24,
  findAccount,
  type OpenedAccount,
} from './accounts.ts'
import { postCreditPayment } from './payments.ts'

export function migrateCustomerAccountsV24(db: Db): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS customer_account_collections_v24 (
      id INTEGER PRIMARY KEY,
      request_id TEXT NOT NULL UNIQUE,
      request_hash TEXT NOT NULL,
      account_key TEXT NOT NULL,
      customer_name TEXT NOT NULL,
      amount INTEGER NOT NULL CHECK (amount > 0),
      method TEXT NOT NULL,
      method_label TEXT NOT NULL,
      reference TEXT,
      note TEXT,
      received_by INTEGER NOT NULL REFERENCES users(id),
      shift_id INTEGER REFERENCES shifts(id),
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_account_collection_key_v24 ON customer_account_collections_v24 (account_key);
    CREATE TABLE IF NOT EXISTS customer_account_allocations_v24 (
      collection_id INTEGER NOT NULL REFERENCES customer_account_collections_v24(id),
      credit_payment_id INTEGER NOT NULL UNIQUE REFERENCES customer_credit_payments(id),
      sale_id INTEGER NOT NULL REFERENCES sales(id),
      amount INTEGER NOT NULL CHECK (amount > 0),
      PRIMARY KEY (collection_id, sale_id)
    );`)
}

export type AllocationMode = 'oldest_due' | 'selected'

export interface Allocation {
  readonly saleId: number
  readonly amount: number
}

interface AccountCollectionRequest {
  readonly requestId: string
  readonly accountId: string
  readonly amount: number
  readonly paymentMethod: PaymentMethodCode
  readonly reference?: string
  readonly note?: string
  readonly allocationMode?: AllocationMode
  /** Only where the mode is "selected". */
  readonly allocations?: readonly Allocation[]
}

interface Recorded {
  readonly batchId: number
  readonly alreadyRecorded: boolean
  readonly received: number
  readonly allocations?: readonly Allocation[]
}

interface Collection {
  readonly requestId: string
  readonly fingerprint: string
  readonly key: string
  readonly amount: number
  readonly method: string
  readonly reference: string | null
  readonly note: string | null
  /** As they were received, and still unread. */
  readonly selected: readonly unknown[] | null
}

function wholeAboveZero(value: unknown, refusal: string): number {
  const number = idOf(value)
  if (!number) throw new Error(refusal)
  return number
}

function readSelected(mode: string, allocations: unknown): Collection['selected'] {
  if (mode === 'oldest_due') {
    if (allocations !== undefined) throw new Error('Automatic allocation cannot include invoice overrides')
    return null
  }
  if (!Array.isArray(allocations) || allocations.length < 1 || allocations.length > 100)
    throw new Error('Select specific invoices')
  return allocations
}

function readCollection(input: Untrusted<AccountCollectionRequest>): Collection {
  const requestId = accountText(input.requestId, 110)
  const key = accountText(input.accountId, 64)
  const amount = wholeAboveZero(input.amount, 'Invalid payment amount')
  const method = asText(input.paymentMethod)
  const reference = accountText(input.reference, 160) || null
  const note = accountText(input.note, 250) || null
  const mode = asText(input.allocationMode || 'oldest_due')
  if (!/^[A-Za-z0-9-]{16,110}$/.test(requestId) || !/^[0-9a-f]{32}$/.test(key))
    throw new Error('Invalid account collection reference')
  if (!isAmong(paymentMethodCodes, method) || (mode !== 'oldest_due' && mode !== 'selected'))
    throw new Error('Invalid payment method or allocation mode')
  // Stored fingerprints are of these members in this order.
  const asked = { key, amount, method, reference, note, mode, selected: readSelected(mode, input.allocations) }
  return { requestId, fingerprint: fingerprintOf(asked), ...asked }
}

/** What a request sent again has already done, whatever became of the balance, the method and the shift since. */
function earlierAnswer(db: Db, { requestId, fingerprint }: Collection, userId: number): Recorded | undefined {
  const earlier = get<{ id: number; request_hash: string; amount: number; received_by: number }>(
    db,
    'SELECT id, request_hash, amount, received_by FROM customer_account_collections_v24 WHERE request_id = ?',
    requestId,
  )
  if (!earlier) return undefined
  if (earlier.received_by !== userId) throw new Error('A collection reference belongs to another employee')
  if (earlier.request_hash !== fingerprint) throw new Error('Collection reference reused for different payment')
  return { batchId: earlier.id, alreadyRecorded: true, received: earlier.amount }
}

function oldestFirst(debts: readonly CustomerCreditDebt[], received: number): Allocation[] {
  let left = received
  return debts.flatMap(({ saleId, outstanding }) => {
    const amount = Math.min(left, outstanding)
    left -= amount
    return amount > 0 ? [{ saleId, amount }] : []
  })
}

function asSelected(
  debts: readonly CustomerCreditDebt[],
  received: number,
  selected: readonly unknown[],
): Allocation[] {
  const owed = new Map(debts.map(({ saleId, outstanding }) => [saleId, outstanding]))
  const allocations: Allocation[] = []
  let sum = 0
  for (const entry of selected.map(recordOf)) {
    const saleId = wholeAboveZero(entry.saleId, 'Invalid sale')
    const amount = wholeAboveZero(entry.amount, 'Invalid allocated amount')
    if (allocations.some((other) => other.saleId === saleId)) throw new Error('Duplicate invoice selected')
    if (amount > (owed.get(saleId) ?? 0)) throw new Error('Invoice balance exceeded')
    sum += amount
    if (!Number.isSafeInteger(sum)) throw new Error('Payment precision overflow')
    allocations.push({ saleId, amount })
  }
  if (sum !== received) throw new Error('Invoice allocation does not equal received amount')
  return allocations
}

function collect(db: Db, collection: Collection, user: number): Recorded {
  const { key, amount, reference, note, selected } = collection
  const account = findAccount(db, key)
  if (!account || amount > account.outstanding) throw new Error('Payment exceeds current customer balance; refresh')
  const allocations = selected ? asSelected(account.debts, amount, selected) : oldestFirst(account.debts, amount)
  const method = activePaymentMethod(db, collection.method)
  const shiftId = method.code === 'cash' ? shiftForCash(db, user, 'Open your own till before receiving cash') : null
  const receipt = { method, shiftId, receivedBy: user, reference, note, createdAt: sqlTime() }
  const batchId = insert(db, 'customer_account_collections_v24', {
    request_id: collection.requestId,
    request_hash: collection.fingerprint,
    account_key: key,
    customer_name: account.customerName,
    amount,
    method: method.code,
    method_label: method.label,
    reference,
    note,
    received_by: user,
    shift_id: shiftId,
    created_at: receipt.createdAt,
  })
  for (const share of allocations)
    insert(db, 'customer_account_allocations_v24', {
      collection_id: batchId,
      credit_payment_id: postCreditPayment(db, share.saleId, share.amount, receipt).id,
      sale_id: share.saleId,
      amount: share.amount,
    })
  const details = {
    accountId: key,
    customerName: account.customerName,
    amount,
    method: method.code,
    paymentMethodLabel: method.label,
    outstandingAfter: account.outstanding - amount,
    reference,
    note,
    allocations,
  }
  audit(db, { user, action: 'CUSTOMER_ACCOUNT_PAYMENT_RECORDED', type: 'customer_account', id: batchId, details })
  return { batchId, alreadyRecorded: false, received: amount, allocations }
}

export function collectCustomerAccountV24(
  { db, session }: Request,
  input: Untrusted<AccountCollectionRequest>,
): Recorded & { readonly account: OpenedAccount } {
  const collection = readCollection(input)
  return tx(db, () => {
    const recorded = earlierAnswer(db, collection, session.userId) ?? collect(db, collection, session.userId)
    return { ...recorded, account: customerAccountGetV24(db, collection.key) }
  })
}
