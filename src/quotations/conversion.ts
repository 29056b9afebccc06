/** What the checkout needs of an accepted quotation. A conversion tells where a sale came from; it never prices anew. */
import { ensureEntityGlobalIdV24, localId } from '../db/globalIds.ts'
import { type Db, get, update } from '../db/sql.ts'
import { ensureQuotationSnapshotSyncedV24 } from '../journal/quotationEvents.ts'
import type { SaleCurrency } from '../sales/currency.ts'
import type { AskedLine } from '../sales/lines.ts'
import type { QuotedTaxes } from '../sales/taxes.ts'
import { frozenRate, QUOTE_MISMATCH } from '../shared/quotations.ts'
import type { QuotationLine } from './content.ts'
import { getQuotationV24, quotationsById, requireAuthority, revised, wasConverted, writeRevision } from './store.ts'

/**
 * Lines and taxes carry the figures of the quotation itself, so the checkout need not look up
 * today's prices or rate.
 */
export interface QuotationConversion {
  readonly quotationId: number
  readonly quoteNumber: string
  readonly currency: SaleCurrency
  readonly taxes: QuotedTaxes
  readonly lines: readonly AskedLine[]
}

/**
 * Only checks and gathers. The quotation stays accepted until markQuotationConvertedV24 runs with
 * the finished sale, so a checkout that is given up leaves it open for another try.
 */
export function prepareQuotationConversionV24(db: Db, quotationId: unknown): QuotationConversion {
  const quotation = getQuotationV24(db, quotationId)
  const { id, payload } = quotation
  if (quotation.status !== 'accepted') throw new Error('Only an accepted quotation can be converted to a sale')
  requireAuthority(db, quotation, 'converted')
  if (wasConverted(db, quotation)) throw new Error('This quotation was already converted')
  if (hasConfirmedOrder(db, id))
    throw new Error(
      'This accepted quotation already has a Customer PO. Continue through delivery and invoicing; do not also create a POS sale.',
    )
  // Both are needed: the local row's customer and the global id inside the payload.
  if (!quotation.customerId || !payload.customer_id)
    throw new Error('A linked customer is required before sale conversion')
  // The gross amount speaks for the whole quotation: its currencies, rate and rate source become
  // those of the sale.
  const gross = payload.gross_money_snapshot
  return {
    quotationId: id,
    quoteNumber: quotation.quoteNumber,
    currency: {
      originalCurrency: gross.original_currency,
      baseCurrency: gross.base_currency,
      exchangeRate: frozenRate(gross),
      rateSource: gross.rate_source,
      rateEffectiveAt: gross.rate_effective_at,
    },
    taxes: {
      name: payload.tax_name ?? null,
      rateBps: payload.tax_rate_bps ?? 0,
      priceMode: payload.tax_price_mode ?? 'inclusive',
    },
    lines: payload.lines.map((line) => quotedLine(db, line)),
  }
}

/** An accepted quotation is fulfilled one way only. */
function hasConfirmedOrder(db: Db, quotationId: number): boolean {
  // Counts only orders of the present business, branch and data epoch. A cancelled order does not
  // match, so the quotation can then still become a sale.
  const confirmed = `SELECT 1 FROM business_identity b JOIN customer_orders_v24 o
      ON o.business_id = b.business_id AND o.branch_id = b.store_id AND o.data_epoch = b.data_epoch
    WHERE o.origin_kind = 'quotation' AND o.origin_local_id = ? AND o.status = 'confirmed'`
  return get(db, confirmed, quotationId) !== undefined
}

/** The payloads of older versions lack some of the prices. */
function quotedLine(db: Db, line: QuotationLine): AskedLine {
  // A stock sale needs a catalogue product on every line, so a single service or outside item
  // refuses the whole conversion.
  if (!line.product_id || line.kind === 'non_catalog_good' || line.kind === 'service')
    throw new Error(
      'This accepted quotation has non-catalog requirements. Create a Customer PO to source, deliver and invoice them instead of posting a stock sale.',
    )
  // The payload names products by global id, while the sale needs this device's own row id.
  const productId = localId(db, 'product', line.product_id)
  if (!productId) throw new Error(`${line.product_name || 'Quoted product'}: product is unavailable on this device`)
  // In minor units of the base currency. A quoted price of 1500 is taken as it is; if it is absent
  // and the snapshot says 1400, 1400 is used; with neither it is 0. A quoted 0 stays 0, since ??
  // passes over null and undefined only.
  const price = line.quoted_unit_price_base_minor ?? line.unit_price_money_snapshot?.base_amount_minor ?? 0
  const policy = line.tax_policy_snapshot
  // What is asked goes through the checkout like a typed line, with the quoted figures beside it
  // as frozen. Without a tax policy the inner key is left out altogether.
  return {
    asked: {
      productId,
      quantity: line.quantity,
      actualUnitPrice: price,
      priceOverrideReason: line.price_override_reason,
    },
    frozen: {
      name: line.product_name,
      unit: line.unit,
      standardPrice: line.standard_unit_price_base_minor ?? price,
      unitChanged: QUOTE_MISMATCH,
      tax: {
        net: line.net_money_snapshot?.base_amount_minor ?? 0,
        tax: line.tax_money_snapshot?.base_amount_minor ?? 0,
        gross: line.gross_money_snapshot?.base_amount_minor ?? 0,
        ...(policy && { frozen: policy }),
      },
    },
  }
}

/** Ties the quotation and its sale to one another. Inside the sale's transaction, before the sale's own event. */
export function markQuotationConvertedV24(db: Db, quotationId: number, saleId: number, userId: number): void {
  // Reads the quotation afresh, as its status may have changed since the preparation. A missing
  // row fails the same test.
  const [quotation] = quotationsById(db, [quotationId])
  if (quotation?.status !== 'accepted') throw new Error('Quotation is not available for conversion')
  requireAuthority(db, quotation, 'converted')
  const sale = ensureEntityGlobalIdV24(db, 'sale', saleId)
  const payload = revised(quotation, { status: 'converted', converted_sale_id: sale })
  // The payload gets the sale's global id, the column its local one.
  const { entityId, revision } = writeRevision(db, quotationId, payload, userId, { converted_sale_id: saleId })
  // Uses the revision just written, so the sale points at the converted state and not at the
  // accepted one before it.
  update(db, 'sales', saleId, { source_quote_entity_id: entityId, source_quote_revision: revision })
  ensureQuotationSnapshotSyncedV24(db, quotationId, revision, userId)
}
