/*
 * Reads one posted sale in full: its head, its lines with what has come back of them, its payments
 * and the money frozen in the customer's currency. `saleView` makes sure that the sale exists,
 * loads the frozen amounts of the sale and its lines together, and then puts the parts into one
 * object. `readSaleHead`, `requireSale` and `soldLines` also serve alone, for code that needs less
 * than the whole view.
 */
import type { MoneySnapshot } from '../../business/money/snapshots.ts'
import type { PaymentMethodCode } from '../../business/paymentMethods.ts'
import { saleReceiptHeaderV24 } from '../../business/tax/receiptHeader.ts'
import { saleItemTaxSnapshotV24 } from '../../business/tax/saleSnapshots.ts'
import { roundBaseQuantityV3 } from '../../business/units/quantities.ts'
import { all, type Db, get } from '../../db/sql.ts'
import { type SaleHead, saleHead } from './head.ts'

/**
 * The status is not looked at, so a voided sale is found too.
 */
export function readSaleHead(db: Db, saleId: number): SaleHead | undefined {
  return get(db, `SELECT ${saleHead} FROM sales s WHERE s.id = ?`, saleId)
}

/**
 * Turns a missing sale into an error. Whoever needs a completed sale must still check its status.
 */
export function requireSale(db: Db, saleId: number): SaleHead {
  const sale = readSaleHead(db, saleId)
  if (!sale) throw new Error('Sale not found')
  return sale
}

/** A line as it was sold, with what has come back of it. Quantities, prices and costs are of the unit sold. */
export interface SoldLine {
  readonly id: number
  readonly productId: number
  readonly productName: string
  /** The product's type of today. */
  readonly itemType: 'retail' | 'stock' | 'menu'
  readonly quantity: number
  readonly unit: string
  /**
   * Falls back to `quantity` where the row holds no base quantity.
   */
  readonly baseQuantity: number
  readonly baseUnit: string
  /**
   * A missing or zero factor reads as 1, which leaves quantities unchanged.
   */
  readonly conversionFactor: number
  readonly unitPrice: number
  readonly standardUnitPrice: number
  readonly priceVariance: number
  readonly priceOverrideReason: string | null
  readonly unitCost: number
  readonly lineTotal: number
  readonly taxNetTotal: number
  readonly taxAmount: number
  readonly taxGrossTotal: number
  /**
   * Over all returns of the sale, whether the goods went back to the stock or not.
   */
  readonly returnedQuantity: number
  readonly returnableQuantity: number
  readonly refundedNet: number
  readonly refundedTax: number
}

/**
 * Every return of the sale is joined to every line, but `back` matches only where that return
 * holds this line. The other rows carry nulls, which TOTAL skips, so nothing is counted twice.
 * Without any return TOTAL gives 0 where SUM would give null. Of 2 sold, returns of 1 and 0.5 make
 * `returnedQuantity` 1.5 and leave 0.5 returnable.
 */
export function soldLines(db: Db, saleId: number): SoldLine[] {
  const lines = all<Omit<SoldLine, 'returnableQuantity'>>(
    db,
    `SELECT i.id, i.product_id AS productId, i.product_name AS productName, p.item_type AS itemType, i.quantity,
       COALESCE(i.display_unit_snapshot, i.unit_snapshot, p.unit, 'pcs') AS unit,
       COALESCE(i.base_quantity, i.quantity) AS baseQuantity, COALESCE(i.base_unit_snapshot, p.unit, 'pcs') AS baseUnit,
       COALESCE(NULLIF(i.conversion_factor_snapshot, 0), 1) AS conversionFactor, i.unit_price AS unitPrice,
       i.standard_unit_price AS standardUnitPrice, i.price_variance AS priceVariance,
       i.price_override_reason AS priceOverrideReason, i.unit_cost AS unitCost, i.line_total AS lineTotal,
       i.tax_net_total AS taxNetTotal, i.tax_amount AS taxAmount, i.tax_gross_total AS taxGrossTotal,
       ROUND(TOTAL(back.quantity), 6) AS returnedQuantity, TOTAL(back.tax_net_total) AS refundedNet,
       TOTAL(back.tax_amount) AS refundedTax
     FROM sale_items i LEFT JOIN products p ON p.id = i.product_id
     LEFT JOIN sale_returns r ON r.sale_id = i.sale_id
     LEFT JOIN sale_return_items back ON back.return_id = r.id AND back.sale_item_id = i.id
     WHERE i.sale_id = ? GROUP BY i.id ORDER BY i.id`,
    saleId,
  )
  // Rounded, or 0.3 less 0.1 would leave 0.19999999999999998.
  return lines.map((line) => ({
    ...line,
    returnableQuantity: Math.max(0, roundBaseQuantityV3(line.quantity - line.returnedQuantity)),
  }))
}

interface SalePayment {
  readonly method: PaymentMethodCode
  readonly methodLabel: string
  readonly amount: number
  readonly reference: string | null
  readonly createdAt: string
}

/** A sale with all that was frozen with it, from which its receipt is printed again. Costs are for the owner alone. */
export function saleView(db: Db, saleId: number) {
  // Comes first, so that an unknown id ends in an error and not in a view with empty parts.
  const head = requireSale(db, saleId)
  // One query for the sale and all its lines; the lookups below only read from memory.
  const frozen = frozenMoney(db, saleId)
  const parts = (ownerType: string, id: number) => ({
    net: frozen(ownerType, id, 'customer_net'),
    tax: frozen(ownerType, id, 'customer_tax'),
    gross: frozen(ownerType, id, 'customer_gross'),
  })
  // What is missing becomes null, not undefined. The refunded sums are dropped from the items, but
  // `unitCost` stays in them, so access has to be limited by the operation that answers with this
  // view.
  return {
    ...head,
    customerMoney: { ...parts('sale', saleId), outstanding: frozen('sale', saleId, 'customer_outstanding') },
    receiptBusinessHeader: saleReceiptHeaderV24(db, saleId) ?? null,
    items: soldLines(db, saleId).map(({ refundedNet: _net, refundedTax: _tax, ...line }) => ({
      ...line,
      taxPolicySnapshot: saleItemTaxSnapshotV24(db, line.id) ?? null,
      customerMoney: parts('sale_item', line.id),
    })),
    /** Those at the till, then the later ones against a debt. */
    payments: all<SalePayment>(
      db,
      `SELECT payment_method AS method, payment_method_label AS methodLabel, amount, reference, created_at AS createdAt
       FROM sale_payments WHERE sale_id = ? ORDER BY id`,
      saleId,
    ),
  }
}

/**
 * The fields left out are those that find an amount, not part of its value.
 */
type FrozenAmount = Omit<MoneySnapshot, 'id' | 'ownerType' | 'ownerId' | 'componentKey'>

/** Reads the amounts of a sale and its lines in the customer's currency. Old sales have none. */
function frozenMoney(db: Db, saleId: number) {
  // The key joins owner type, owner id and component, as in 'sale:12:customer_net'. The lookup at
  // the end builds the same text, so the two must change together.
  const amounts = `SELECT owner_type || ':' || owner_id || ':' || component_key AS key,
    original_currency AS originalCurrency, original_amount_minor AS originalAmountMinor,
    original_precision AS originalPrecision, exchange_rate_scaled AS exchangeRateScaled,
    exchange_rate_scale AS exchangeRateScale, base_currency AS baseCurrency, base_amount_minor AS baseAmountMinor,
    base_precision AS basePrecision, rate_effective_at AS rateEffectiveAt, rate_source AS rateSource
    FROM transaction_money_snapshots`
  // Owner ids are compared as text, hence the casts. Both halves use ?1, so the id is passed once.
  // They ask for different owner types and cannot find the same row, so UNION ALL has no
  // duplicates to remove.
  const rows = all<FrozenAmount & { key: string }>(
    db,
    `${amounts} WHERE owner_type = 'sale' AND owner_id = CAST(?1 AS TEXT)
     UNION ALL
     ${amounts} WHERE owner_type = 'sale_item'
       AND owner_id IN (SELECT CAST(id AS TEXT) FROM sale_items WHERE sale_id = ?1)`,
    saleId,
  )
  const byKey = new Map(rows.map(({ key, ...amount }) => [key, amount]))
  return (ownerType: string, id: number, component: string): FrozenAmount | null =>
    byKey.get(`${ownerType}:${id}:${component}`) ?? null
}
