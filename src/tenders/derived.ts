/** The two things that are worked out and stored: how ready a line is, and what the whole bid comes to. */
import { sqlTime } from '../db/clock.ts'
import { type Db, get, update } from '../db/sql.ts'
import { FRACTION_NOISE } from '../shared/quantities.ts'
import type { TenderReadiness } from '../shared/tenders/vocabulary.ts'
import { openQuantity } from '../stock/freeStock.ts'

interface Supply {
  readonly kind: string
  readonly remaining: number
  readonly serviceCost: number
  readonly reserved: number
  /** None where nothing has to be bought. */
  readonly received: number | null
}

/** It goes by what is promised and bought, not by the stock on hand. */
function readinessOf({ kind, remaining, serviceCost, reserved, received }: Supply): TenderReadiness {
  if (remaining <= FRACTION_NOISE) return 'fulfilled'
  if (kind === 'service') return serviceCost > 0 ? 'ready_for_delivery' : 'awaiting_supplier'
  if (reserved + FRACTION_NOISE >= remaining) return 'ready_for_delivery'
  if (reserved > 0 || received) return 'partially_available'
  return received === null ? 'fully_available' : 'awaiting_supplier'
}

export function refreshReadiness(db: Db, lineId: number): TenderReadiness {
  const supply = get<Supply>(
    db,
    `SELECT line_kind AS kind, ROUND(quantity - delivered_quantity, 6) AS remaining,
       expected_service_cost_base AS serviceCost,
       (SELECT TOTAL(${openQuantity}) FROM tender_stock_reservations
        WHERE tender_line_id = l.id AND status = 'active') AS reserved,
       (SELECT received_quantity FROM tender_purchase_requirements WHERE tender_line_id = l.id) AS received
     FROM tender_lines l WHERE id = ?`,
    lineId,
  )
  const readiness = readinessOf(supply as Supply)
  update(db, 'tender_lines', lineId, { readiness, updated_at: sqlTime() })
  return readiness
}

/** In basis points of the net amount. */
export function marginBps(margin: number, net: number): number {
  return net > 0 ? Math.round((margin * 10_000) / net) : 0
}

const summed = [
  'quoted_net_minor',
  'quoted_tax_minor',
  'quoted_gross_minor',
  'quoted_net_base',
  'quoted_tax_base',
  'quoted_gross_base',
  'expected_cost_base',
] as const

/** The sums are read and then written: one made inside an UPDATE could grow too large ever to be read again. */
export function recalcTender(db: Db, tenderId: number): void {
  const totals = get(
    db,
    `SELECT ${summed.map((column) => `TOTAL(${column}) AS ${column}`).join(', ')} FROM tender_lines WHERE tender_id = ?`,
    tenderId,
  ) as Record<(typeof summed)[number], number>
  const margin = totals.quoted_net_base - totals.expected_cost_base
  update(db, 'tenders', tenderId, {
    ...totals,
    expected_margin_base: margin,
    expected_margin_bps: marginBps(margin, totals.quoted_net_base),
  })
}
