import { sqlTime } from '../../db/clock.ts'
import { immutable } from '../../db/schema.ts'
import { type Db, get, insert, value } from '../../db/sql.ts'
import type { ProductTaxPolicy, TaxLineResult, TaxParts } from '../../shared/tax/policy.ts'
import { shareHalfUp } from '../money/exact.ts'
import { createReceiptHeaderTables } from './receiptHeader.ts'

/** A posted sale keeps explaining itself, and refunds what it charged, however the policy changes afterwards. */
export function migrateTaxSaleSnapshotsV24(db: Db): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS v24_sale_line_tax_snapshots (
      sale_item_id INTEGER PRIMARY KEY REFERENCES sale_items(id) ON DELETE RESTRICT,
      sale_id INTEGER NOT NULL REFERENCES sales(id) ON DELETE RESTRICT,
      group_id TEXT NOT NULL,
      group_revision INTEGER NOT NULL CHECK (group_revision >= 1),
      treatment TEXT NOT NULL CHECK (treatment IN ('STANDARD_RATED', 'ZERO_RATED', 'EXEMPT', 'OUT_OF_SCOPE', 'NO_TAX')),
      group_name TEXT NOT NULL,
      price_mode TEXT NOT NULL CHECK (price_mode IN ('inclusive', 'exclusive')),
      currency_code TEXT NOT NULL,
      fx_rate TEXT NOT NULL,
      net_minor INTEGER NOT NULL CHECK (net_minor >= 0),
      tax_minor INTEGER NOT NULL CHECK (tax_minor >= 0),
      gross_minor INTEGER NOT NULL CHECK (gross_minor >= 0),
      snapshot_json TEXT NOT NULL,
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      CHECK (net_minor + tax_minor = gross_minor)
    );
    CREATE INDEX IF NOT EXISTS idx_v24_sale_tax_snapshots_sale ON v24_sale_line_tax_snapshots (sale_id);`)
  immutable(db, 'v24_sale_line_tax_snapshots', 'Posted tax snapshot is immutable', 'v24_sale_tax_snapshot_no')
  createReceiptHeaderTables(db)
}

/** What a sale line was taxed by, and what came out. */
export interface SaleLineTax {
  readonly policy: ProductTaxPolicy
  readonly tax: TaxLineResult
}

export function recordSaleLineTaxV24(
  db: Db,
  line: SaleLineTax & {
    readonly saleId: number
    readonly saleItemId: number
    readonly currencyCode: string
    /** Decimal text. */
    readonly fxRate: string
  },
): void {
  const { policy, tax } = line
  if (
    policy.status !== 'assigned' ||
    !policy.groupId ||
    !policy.groupRevision ||
    !policy.treatment ||
    !policy.priceMode
  )
    throw new Error('Approved tax policy is required')
  if (tax.net + tax.tax !== tax.gross) throw new Error('Tax line does not reconcile')
  insert(db, 'v24_sale_line_tax_snapshots', {
    sale_item_id: line.saleItemId,
    sale_id: line.saleId,
    group_id: policy.groupId,
    group_revision: policy.groupRevision,
    treatment: policy.treatment,
    group_name: policy.name ?? '',
    price_mode: policy.priceMode,
    currency_code: line.currencyCode,
    fx_rate: line.fxRate,
    net_minor: tax.net,
    tax_minor: tax.tax,
    gross_minor: tax.gross,
    snapshot_json: JSON.stringify({ policy, tax }),
    created_at: sqlTime(),
  })
}

export function saleItemTaxSnapshotV24(db: Db, saleItemId: number): SaleLineTax | undefined {
  const text = value<string>(
    db,
    'SELECT snapshot_json FROM v24_sale_line_tax_snapshots WHERE sale_item_id = ?',
    saleItemId,
  )
  return text === undefined ? undefined : JSON.parse(text)
}

interface RefundableLine {
  readonly net: number
  readonly tax: number
  readonly quantity: number
  readonly returned: number
  readonly returnedNet: number
  readonly returnedTax: number
}

/** The share of a line's frozen tax in a returned quantity; none for a line that was taxed at the flat rate. */
export function originalTaxRefundV24(db: Db, saleItemId: number, quantity: number): TaxParts | undefined {
  // By way of the sale's returns, because their lines have no index by sale line.
  const line = get<RefundableLine>(
    db,
    `SELECT s.net_minor AS net, s.tax_minor AS tax, i.quantity, COALESCE(SUM(r.quantity), 0) AS returned,
       COALESCE(SUM(r.tax_net_total), 0) AS returnedNet, COALESCE(SUM(r.tax_amount), 0) AS returnedTax
     FROM v24_sale_line_tax_snapshots s
     JOIN sale_items i ON i.id = s.sale_item_id
     LEFT JOIN sale_returns v ON v.sale_id = s.sale_id
     LEFT JOIN sale_return_items r ON r.return_id = v.id AND r.sale_item_id = s.sale_item_id
     WHERE s.sale_item_id = ? GROUP BY s.sale_item_id`,
    saleItemId,
  )
  if (!line) return undefined
  const asked = millionths(quantity)
  const sold = millionths(line.quantity)
  const left = sold - millionths(line.returned)
  if (!(asked > 0 && asked <= left)) throw new Error('Return quantity exceeds original posted line')
  const [net, tax] = [line.net - line.returnedNet, line.tax - line.returnedTax]
  const rest = { net, tax, gross: net + tax }
  if (asked === left) return rest
  // Rounded on its own as well, the tax would make 5,001 of half of 10,000.
  const gross = shareHalfUp(line.net + line.tax, asked, sold)
  const shareOfNet = shareHalfUp(line.net, asked, sold)
  return refundWithin(rest, { net: shareOfNet, tax: gross - shareOfNet })
}

/**
 * Each share is rounded on its own, so several small returns may add up to more than the line: the last ones make do
 * with what is left, in total first and then in tax.
 */
export function refundWithin(left: TaxParts, share: Pick<TaxParts, 'net' | 'tax'>): TaxParts {
  const gross = Math.min(share.net + share.tax, left.gross)
  const tax = Math.min(Math.max(share.tax, gross - left.net), left.tax)
  return { net: gross - tax, tax, gross }
}

function millionths(quantity: number): number {
  return Math.round(quantity * 1_000_000)
}
