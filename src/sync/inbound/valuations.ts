/*
 * Checks the money valuations that arrive for sales, purchases and supplier payments, and stores
 * them beside the local rows. Each exported function turns the sent ids into local ones, compares
 * the sent figures with the rows or sums they belong to, and passes its snapshots to one shared
 * writer that inserts a new one and accepts an identical repeat. Writes take place between checks,
 * so a failure halfway relies on the caller's transaction to undo the earlier ones. The error text
 * matters too: inbox.ts retries only those that begin with MISSING_.
 */
import { baseCurrency } from '../../business/money/currencies.ts'
import { rateSources } from '../../business/money/snapshots.ts'
import { normalizeUtcTimestamp, sqlTime } from '../../db/clock.ts'
import { all, type Db, get, insert, run, value } from '../../db/sql.ts'
import { asNumber, asText, isAbsent, isAmong, isRecord, recordOf, recordsOf } from '../../gateway/input.ts'
import type { Arrived, SyncEventEnvelope } from '../../journal/events.ts'
import type { PayablePaymentValuation, PurchaseValuation } from '../../journal/payableEvents.ts'
import {
  type CustomerMoney,
  type SaleValuation,
  type SyncedMoneyPayload,
  syncedMoneyPayloadV5,
} from '../../journal/valuations.ts'
import { canonicalJson } from '../../shared/canonicalJson.ts'
import { FX_RATE_SCALE_V24, isMinorAmount } from '../../shared/money.ts'
import { actorLocal, awaited } from './mapping.ts'

/*
 * What a sale, delivery or payment was worth in another currency. Nothing is converted again: the amounts are taken as
 * sent, once they agree with the rows that stand here. They are frozen, so one that comes again must be the same.
 */

const isSame = (stored: unknown, arriving: unknown) => canonicalJson(stored) === canonicalJson(arriving)

/**
 * Serves rates, scales and precisions as well as amounts. The label only shapes the error, so
 * original_amount gives INVALID_SYNC_MONEY_ORIGINAL_AMOUNT.
 */
function exactSyncedIntV5(field: unknown, label: string): number {
  const amount = asNumber(field)
  if (!isMinorAmount(amount)) throw new Error(`INVALID_SYNC_MONEY_${label.toUpperCase()}`)
  return amount
}

/** Answers the code. A currency that is new here joins the catalogue, not the ones that the business works with. */
function ensureSyncedCurrencyV5(db: Db, currency: unknown, decimals: unknown): string {
  // Normalised before the test and the lookup, so " usd " and "USD" reach the same catalogue row.
  const code = asText(currency).trim().toUpperCase()
  const precision = asNumber(decimals)
  if (!/^[A-Z]{3}$/.test(code) || !Number.isInteger(precision) || precision < 0 || precision > 6)
    throw new Error('INVALID_SYNC_CURRENCY')
  // The code stands in for the name and symbol, which the event does not carry. A currency already
  // in the catalogue keeps its own row untouched.
  run(
    db,
    `INSERT INTO currency_catalog (code, name, symbol, decimal_precision, created_at) VALUES (?1, ?1, ?1, ?2, ?3)
     ON CONFLICT DO NOTHING`,
    code,
    precision,
    sqlTime(),
  )
  // Read back after the insert, so the comparison holds for an old row and a new one alike. Minor
  // amounts mean nothing without the decimals: 1050 is 10.50 with two and 1.050 with three.
  if (value(db, 'SELECT decimal_precision FROM currency_catalog WHERE code = ?', code) !== precision)
    throw new Error('SYNC_CURRENCY_PRECISION_MISMATCH')
  return code
}

/**
 * Builds the checked form that is both compared with the stored snapshot and inserted as columns.
 * A field added here must therefore exist in the table and in what syncedMoneyPayloadV5 returns,
 * or repeats will no longer match.
 */
function readSnapshot(db: Db, given: unknown): SyncedMoneyPayload {
  if (!isRecord(given)) throw new Error('MISSING_SYNC_MONEY_SNAPSHOT')
  const snapshot: Arrived<SyncedMoneyPayload> = given
  const original = ensureSyncedCurrencyV5(db, snapshot.original_currency, snapshot.original_precision)
  const base = ensureSyncedCurrencyV5(db, snapshot.base_currency, snapshot.base_precision)
  // Base amounts are compared with local totals as plain integers, which only makes sense when
  // both sides count in the same base currency.
  if (base !== baseCurrency(db).code) throw new Error('SYNC_BASE_CURRENCY_MISMATCH')
  const money = {
    original_currency: original,
    original_amount_minor: exactSyncedIntV5(snapshot.original_amount_minor, 'original_amount'),
    original_precision: exactSyncedIntV5(snapshot.original_precision, 'original_precision'),
    exchange_rate_scaled: exactSyncedIntV5(snapshot.exchange_rate_scaled, 'exchange_rate'),
    exchange_rate_scale: exactSyncedIntV5(snapshot.exchange_rate_scale ?? FX_RATE_SCALE_V24, 'exchange_rate_scale'),
    base_currency: base,
    base_amount_minor: exactSyncedIntV5(snapshot.base_amount_minor, 'base_amount'),
    base_precision: exactSyncedIntV5(snapshot.base_precision, 'base_precision'),
    rate_effective_at: normalizeUtcTimestamp(snapshot.rate_effective_at),
    rate_source: asText(snapshot.rate_source).trim().toUpperCase(),
  }
  // A scale that was not sent has been filled in above and passes; any other scale is refused, as
  // is a rate of zero.
  const hasRate = money.exchange_rate_scaled > 0 && money.exchange_rate_scale === FX_RATE_SCALE_V24
  if (!hasRate || !isAmong(rateSources, money.rate_source)) throw new Error('INVALID_SYNC_MONEY_SNAPSHOT')
  return money
}

/**
 * Owner type, id and component together name one snapshot, so a sale can hold several side by
 * side.
 */
function applySyncedMoneyPayloadV5(db: Db, type: string, id: number, component: string, snapshot: unknown): void {
  const money = readSnapshot(db, snapshot)
  const stored = syncedMoneyPayloadV5(db, type, id, component)
  if (stored && !isSame(stored, money)) throw new Error('SYNC_MONEY_SNAPSHOT_MISMATCH')
  if (stored) return
  const owner = { owner_type: type, owner_id: String(id), component_key: component }
  insert(db, 'transaction_money_snapshots', { ...owner, ...money, created_at: sqlTime() })
}

/**
 * The order is part of the check: applyCustomerMoney compares the amounts by position with net,
 * tax and gross of the local row.
 */
const components = ['net', 'tax', 'gross'] as const
type Totals = Readonly<Record<(typeof components)[number], number>>

/** A sale and each of its lines are valued alike, under names of their own. */
const customerMoney = {
  sale: { label: (component: string) => `sale_${component}_base`, mismatch: 'SYNC_SALE_VALUATION_MISMATCH' },
  sale_item: { label: (component: string) => `sale_line_${component}`, mismatch: 'SYNC_SALE_LINE_VALUATION_MISMATCH' },
}

function applyCustomerMoney(
  db: Db,
  type: keyof typeof customerMoney,
  id: number,
  here: Totals,
  told: Arrived<CustomerMoney>,
): void {
  const { label, mismatch } = customerMoney[type]
  const snapshotOf = (component: keyof Totals) => told[`${component}_money_snapshot`]
  const amounts = components.map((name) => exactSyncedIntV5(recordOf(snapshotOf(name)).base_amount_minor, label(name)))
  // Tested before any of the three is written. With a local row of 1000 net, 190 tax and 1190
  // gross, the snapshots must carry exactly those base amounts, and the row itself must add up.
  if (!isSame(amounts, [here.net, here.tax, here.gross]) || here.net + here.tax !== here.gross)
    throw new Error(mismatch)
  for (const name of components) applySyncedMoneyPayloadV5(db, type, id, `customer_${name}`, snapshotOf(name))
}

export function applySaleValuationEventV8(db: Db, { payload, entity_id }: SyncEventEnvelope<SaleValuation>): void {
  const saleId = awaited(db, 'sale', payload.sale_id || entity_id)
  // Shared by the sale and its lines, whose tables differ only in the column for gross. The
  // aliases match the keys of Totals.
  const totals = 'tax_net_total AS net, tax_amount AS tax'
  const sale = get<Totals>(db, `SELECT ${totals}, total AS gross FROM sales WHERE id = ?`, saleId)
  if (!sale) throw new Error('MISSING_SALE')
  applyCustomerMoney(db, 'sale', saleId, sale, payload)
  if (payload.outstanding_money_snapshot)
    applySyncedMoneyPayloadV5(db, 'sale', saleId, 'customer_outstanding', payload.outstanding_money_snapshot)
  const lines: Arrived<SaleValuation['lines'][number]>[] = recordsOf(payload.lines)
  for (const line of lines) {
    const id = awaited(db, 'sale_item', line.sale_item_id)
    const item = get<Totals>(
      db,
      `SELECT ${totals}, tax_gross_total AS gross FROM sale_items WHERE id = ? AND sale_id = ?`,
      id,
      saleId,
    )
    // The query also asks for the sale, so a line that exists but belongs to another sale ends
    // here.
    if (!item) throw new Error('SYNC_SALE_LINE_MISMATCH')
    applyCustomerMoney(db, 'sale_item', id, item, line)
  }
}

type ValuedLine = PurchaseValuation['lines'][number]

export function applyPurchaseValuationEventV5(db: Db, event: SyncEventEnvelope<PurchaseValuation>): void {
  const { payload } = event
  const receiptId = awaited(db, 'stock_receipt', payload.receipt_id || event.entity_id)
  applySyncedMoneyPayloadV5(db, 'stock_receipt', receiptId, 'supplier_total', payload.money_snapshot)
  const lines: Arrived<ValuedLine>[] = recordsOf(payload.lines)
  if (lines.length === 0) throw new Error('INVALID_PURCHASE_VALUATION_LINES')
  for (const line of lines) {
    const id = awaited(db, 'stock_receipt_item', line.receipt_item_id)
    // A line must belong to the receipt that the event names, or its cost would be recorded under
    // another delivery.
    if (value(db, 'SELECT receipt_id FROM stock_receipt_items WHERE id = ?', id) !== receiptId)
      throw new Error('SYNC_PURCHASE_LINE_RECEIPT_MISMATCH')
    applySyncedMoneyPayloadV5(db, 'stock_receipt_item', id, 'supplier_line', line.money_snapshot)
    applyLandedCost(db, id, line)
  }
  applyAcquisitionCosts(db, receiptId, event)
}

/** The base currency of a cost, whose decimals are those of the snapshot that it stands beside. */
function currencyOf(db: Db, code: unknown, snapshot: unknown): string {
  const { base_precision }: Arrived<SyncedMoneyPayload> = recordOf(snapshot)
  return ensureSyncedCurrencyV5(db, code, base_precision ?? 0)
}

function applyLandedCost(db: Db, lineId: number, line: Arrived<ValuedLine>): void {
  if (!isRecord(line.landed_cost)) throw new Error('MISSING_SYNC_LANDED_COST')
  const told: Arrived<ValuedLine['landed_cost']> = line.landed_cost
  const cost = {
    base_currency: currencyOf(db, told.base_currency, line.money_snapshot),
    purchase_base_amount_minor: exactSyncedIntV5(told.purchase_base_amount_minor, 'purchase_base'),
    acquisition_cost_allocated_minor: exactSyncedIntV5(told.acquisition_cost_allocated_minor, 'acquisition_allocated'),
    landed_base_amount_minor: exactSyncedIntV5(told.landed_base_amount_minor, 'landed_base'),
    landed_unit_cost_base: exactSyncedIntV5(told.landed_unit_cost_base, 'landed_unit'),
  }
  // Purchase amount plus allocated cost must give the landed amount: 5000 and 250 require 5250.
  if (cost.landed_base_amount_minor !== cost.purchase_base_amount_minor + cost.acquisition_cost_allocated_minor)
    throw new Error('SYNC_LANDED_COST_MISMATCH')
  // The keys double as column names, so the stored row comes back with exactly the fields that
  // isSame compares.
  const columns = Object.keys(cost).join(', ')
  const stored = get(db, `SELECT ${columns} FROM stock_receipt_landed_costs WHERE receipt_item_id = ?`, lineId)
  if (!stored) insert(db, 'stock_receipt_landed_costs', { receipt_item_id: lineId, ...cost, created_at: sqlTime() })
  else if (!isSame(stored, cost)) throw new Error('SYNC_LANDED_COST_CONFLICT')
}

function applyAcquisitionCosts(
  db: Db,
  receiptId: number,
  { payload, actor_id }: SyncEventEnvelope<PurchaseValuation>,
): void {
  const told: Arrived<PurchaseValuation['acquisition_costs'][number]>[] = recordsOf(payload.acquisition_costs)
  const costs = told.map((cost) => ({
    cost_type: asText(cost.cost_type).trim().toUpperCase(),
    amount_minor: exactSyncedIntV5(cost.amount_minor, 'acquisition_cost'),
    base_currency: currencyOf(db, cost.base_currency, payload.money_snapshot),
    note: isAbsent(cost.note) ? null : asText(cost.note),
  }))
  // Ordered by id so that the stored costs line up with the list as it was sent; the same costs in
  // another order count as a conflict.
  const stored = all(
    db,
    'SELECT cost_type, amount_minor, base_currency, note FROM purchase_acquisition_costs WHERE receipt_id = ? ORDER BY id',
    receiptId,
  )
  // The costs of a receipt are taken as one set. Once any are stored, the whole list must match,
  // and nothing is added to it later.
  if (stored.length > 0 && !isSame(stored, costs)) throw new Error('SYNC_ACQUISITION_COST_CONFLICT')
  if (stored.length > 0) return
  for (const cost of costs)
    insert(db, 'purchase_acquisition_costs', {
      receipt_id: receiptId,
      ...cost,
      created_by: actorLocal(db, actor_id),
      created_at: sqlTime(),
    })
}

export function applyPayablePaymentValuationEventV5(
  db: Db,
  { payload, entity_id }: SyncEventEnvelope<PayablePaymentValuation>,
): void {
  // The id is looked up as payable_payment, while the row stands in supplier_credit_payments and
  // its snapshot is filed under supplier_credit_payment.
  const id = awaited(db, 'payable_payment', payload.payment_id || entity_id)
  const amount = value<number>(db, 'SELECT amount FROM supplier_credit_payments WHERE id = ?', id)
  if (amount === undefined) throw new Error('MISSING_PAYABLE_PAYMENT')
  // What the payment took off the debt must equal the amount recorded here before its snapshot is
  // stored.
  if (amount !== exactSyncedIntV5(payload.payable_reduction_base_minor, 'payable_reduction'))
    throw new Error('SYNC_PAYABLE_REDUCTION_MISMATCH')
  applySyncedMoneyPayloadV5(db, 'supplier_credit_payment', id, 'payment', payload.money_snapshot)
}
