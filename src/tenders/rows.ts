/** Finding a tender and its lines, and marking that it changed. */
import { sqlTime, utcDateIso } from '../db/clock.ts'
import { mapped } from '../db/globalIds.ts'
import { all, type Db, get, run } from '../db/sql.ts'
import { idOf } from '../gateway/input.ts'
import type { UserRole } from '../shared/roles.ts'
import type { FullTenderHead, FullTenderLine } from '../shared/tenders/records.ts'

/** Who makes a change, with the role that they have today. The request has checked the operation's own right. */
export interface Actor {
  readonly userId: number
  readonly role: UserRole
}

/** "line_no, unit" of the table "l" is "l.line_no AS lineNo, l.unit AS unit". */
export function inCamelCase(table: string, columns: string): string {
  const camel = (column: string) => column.replace(/_(.)/g, (_, letter: string) => letter.toUpperCase())
  return columns.replace(/\w+/g, (column) => `${table}.${column} AS ${camel(column)}`)
}

/** These members of a record, in this order. */
export function pick<Whole, Key extends keyof Whole>(record: Whole, keys: readonly Key[]): Pick<Whole, Key> {
  const picked = {} as Pick<Whole, Key>
  for (const key of keys) picked[key] = record[key]
  return picked
}

const quoted =
  'quoted_net_minor, quoted_tax_minor, quoted_gross_minor, quoted_net_base, quoted_tax_base, quoted_gross_base'

const headColumns = inCamelCase(
  't',
  `id, tender_number, title, procuring_entity, customer_id, reference, project_name, deadline, eligibility_notes, status,
   currency_code, currency_precision, base_currency, base_precision, exchange_rate_scaled, exchange_rate_scale,
   rate_source, rate_effective_at, tax_profile_id, ${quoted}, expected_cost_base, expected_margin_base,
   expected_margin_bps, contract_reference, award_date, notes, revision, submitted_at, evaluated_at, won_at, lost_at,
   cancelled_at, closed_at, created_at, updated_at`,
)

export function tenderRow(db: Db, id: unknown): FullTenderHead {
  const tender = get<FullTenderHead>(
    db,
    `SELECT ${headColumns}, tax_name_snapshot AS taxName, tax_rate_bps_snapshot AS taxRateBps,
       tax_price_mode_snapshot AS taxPriceMode FROM tenders t WHERE id = ?`,
    idOf(id),
  )
  if (!tender) throw new Error('Tender not found')
  return tender
}

const lineColumns = `${inCamelCase(
  'l',
  `id, line_no, product_id, line_kind, description, specification, fulfilment_mode, quantity, unit,
   quoted_unit_price_minor, ${quoted}, expected_stock_qty, expected_purchase_qty, expected_stock_cost_base,
   expected_purchase_cost_base, expected_service_cost_base, expected_logistics_cost_base, expected_other_cost_base,
   expected_cost_base, readiness, delivered_quantity, actual_cost_base, zero_price_reason, price_reviewed_by,
   price_reviewed_at, notes`,
)}, p.name AS productName, p.stock_quantity AS onHandQuantity, p.cost_price AS currentCostBase`

const linesWithProducts = 'tender_lines l LEFT JOIN products p ON p.id = l.product_id'

export function linesOf(db: Db, tenderId: number): FullTenderLine[] {
  return all(db, `SELECT ${lineColumns} FROM ${linesWithProducts} WHERE l.tender_id = ? ORDER BY l.line_no`, tenderId)
}

export interface StoredLine extends FullTenderLine {
  readonly tenderId: number
}

export function lineRow(db: Db, id: unknown): StoredLine {
  const line = get<StoredLine>(
    db,
    `SELECT ${lineColumns}, l.tender_id AS tenderId FROM ${linesWithProducts} WHERE l.id = ?`,
    idOf(id),
  )
  if (!line) throw new Error('Tender line not found')
  return line
}

export interface ActiveProduct {
  readonly id: number
  readonly name: string
  readonly unit: string
  readonly stockQuantity: number
  readonly costPrice: number
}

/** A line that has a product already keeps it, also once it is archived. */
export function activeProduct(db: Db, id: unknown, refusal: string, kept?: number | null): ActiveProduct {
  const product = get<ActiveProduct>(
    db,
    `SELECT id, name, unit, stock_quantity AS stockQuantity, cost_price AS costPrice
     FROM products WHERE id = ? AND (is_active = 1 OR id = ?)`,
    idOf(id),
    kept ?? null,
  )
  if (!product) throw new Error(refusal)
  return product
}

/** The last revision of a tender that other devices hold, where a restore has lost it here; else 0. */
const lostRevision = `IFNULL((SELECT copy.revision FROM sync_entity_map own
  JOIN v2_tender_snapshots copy ON copy.entity_id = own.global_id WHERE ${mapped('own', 'tender', 'tenders.id')}), 0)`

/** Other devices get one snapshot a revision, so whatever changes a tender or anything under it calls this. */
export function touch(db: Db, tenderId: number, userId: number, changes = 1): void {
  run(
    db,
    `UPDATE tenders SET revision = MAX(revision, ${lostRevision}) + ?, updated_by = ?, updated_at = ? WHERE id = ?`,
    changes,
    userId,
    sqlTime(),
    tenderId,
  )
}

/** "TD-20261226-00042": today in UTC and the row's id. */
export function numberOf(prefix: string, id: number, digits: number): string {
  return `${prefix}-${utcDateIso().replaceAll('-', '')}-${String(id).padStart(digits, '0')}`
}
