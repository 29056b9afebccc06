/** What suppliers ask for a line. Quotes are only added; the newest selected one sets the line's expected cost. */
import { sqlTime } from '../../db/clock.ts'
import { type Db, insert, run, update } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { asNumber, dateOrNone, isGiven, optionalText } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { lineTotal } from '../../shared/lineTotal.ts'
import { readSupplier } from '../../stock/suppliers.ts'
import { recalcTender } from '../derived.ts'
import { type Actor, lineRow, type StoredLine, tenderRow, touch } from '../rows.ts'
import { type CurrencyTerms, convertMinor, currencyColumns, minor, qty, readConversion } from '../values.ts'
import { totalCost } from './lineInput.ts'

interface SupplierQuoteDraft extends CurrencyTerms {
  readonly lineId: number
  readonly supplierId?: number | null
  /** For a provider outside the register. */
  readonly supplierName?: string | null
  /** What the line plans to buy, when it is missing. */
  readonly quantity?: number
  readonly unitCostMinor: number
  /**
   * Already in the base currency, unlike `unitCostMinor`, so it isn't converted.
   */
  readonly logisticsBase?: number
  readonly isSelected?: boolean
  readonly taxTreatment?: string
  readonly validityDate?: string | null
  readonly leadTimeDays?: number | null
  readonly notes?: string
}

/**
 * Whole days, cut off and not rounded: 2.9 gives 2, and -3 gives 0. A value that yields no finite
 * number is stored as null, not refused.
 */
function readLeadTime(value: unknown): number | null {
  const days = Math.trunc(asNumber(value))
  return isGiven(value) && Number.isFinite(days) ? Math.max(0, days) : null
}

function select(db: Db, line: StoredLine, quote: { id: number; cost: number; logistics: number }, userId: number) {
  // One statement marks this quote and unmarks the line's others, so a line can't end up with two
  // selected.
  run(db, 'UPDATE tender_supplier_quotes SET is_selected = (id = ?) WHERE tender_line_id = ?', quote.id, line.id)
  // The total is made from the new figures and the line's remaining costs: 200 for stock, 50 for
  // other, 900 for the quote and 30 for logistics give 1180.
  const costs = { ...line, expectedPurchaseCostBase: quote.cost, expectedLogisticsCostBase: quote.logistics }
  update(db, 'tender_lines', line.id, {
    expected_purchase_cost_base: quote.cost,
    expected_logistics_cost_base: quote.logistics,
    expected_cost_base: totalCost(costs),
    updated_at: sqlTime(),
  })
  // A line without a requirement has no row to match here, and the selection still goes through.
  run(
    db,
    `UPDATE tender_purchase_requirements
     SET selected_supplier_quote_id = ?, status = 'sourcing', updated_by = ?, updated_at = ? WHERE tender_line_id = ?`,
    quote.id,
    userId,
    sqlTime(),
    line.id,
  )
  // Comes after the line's update, so that the recalculation sees the new cost.
  recalcTender(db, line.tenderId)
}

export function saveTenderSupplierQuoteV24(db: Db, input: Untrusted<SupplierQuoteDraft>, { userId }: Actor): number {
  const line = lineRow(db, input.lineId)
  const { tenderId } = line
  const supplier = readSupplier(db, input.supplierId, 'Supplier not found')
  // The registered name wins over one that was typed in. It is copied into the quote, so a later
  // renaming in the register doesn't change what was recorded.
  const supplierName = supplier?.name ?? optionalText(input.supplierName, 180)
  if (!supplierName) throw new Error('Supplier or provider is required')
  // A supplier's rate is the supplier's: the tender lends only its currency.
  const conversion = readConversion(db, input, { currencyCode: tenderRow(db, tenderId).currencyCode })
  const quantity = qty(isGiven(input.quantity) ? input.quantity : line.expectedPurchaseQty, 'Supplier quote quantity')
  const unitCost = minor(input.unitCostMinor, 'Supplier unit cost')
  // The total is made in the quote's currency and converted once. Converting the unit cost first
  // would multiply its rounding by the quantity.
  const original = lineTotal(unitCost, quantity)
  const baseCost = convertMinor(original, conversion)
  const logistics = minor(input.logisticsBase ?? 0, 'Logistics cost')
  // Inserted without a selection mark: `select` sets it afterwards, since it needs the new id.
  const id = insert(db, 'tender_supplier_quotes', {
    tender_id: tenderId,
    tender_line_id: line.id,
    supplier_id: supplier?.id,
    supplier_name_snapshot: supplierName,
    quoted_quantity: quantity,
    unit_cost_minor: unitCost,
    original_total_minor: original,
    base_cost: baseCost,
    logistics_base: logistics,
    tax_treatment: optionalText(input.taxTreatment, 120),
    validity_date: dateOrNone(input.validityDate),
    lead_time_days: readLeadTime(input.leadTimeDays),
    ...currencyColumns(conversion, input.rateSource, input.rateEffectiveAt),
    notes: optionalText(input.notes, 600),
    created_by: userId,
    created_at: sqlTime(),
  })
  const selected = Boolean(input.isSelected)
  // A quote that isn't selected is just recorded and changes neither the line's costs nor its
  // requirement.
  if (selected) select(db, line, { id, cost: baseCost, logistics }, userId)
  touch(db, tenderId, userId)
  const currency = conversion.currencyCode
  const details = { tenderId, lineId: line.id, supplierName, currency, original, baseCost, logistics, selected }
  audit(db, { user: userId, action: 'TENDER_SUPPLIER_QUOTE_RECORDED', type: 'tender_supplier_quote', id, details })
  return tenderId
}
