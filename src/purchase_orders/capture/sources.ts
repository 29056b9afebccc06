/** All that the form of a new order offers. */
import { businessCurrenciesV24 } from '../../business/money/currencies.ts'
import { hasStructuredTaxPolicy } from '../../business/tax/assignments.ts'
import { listTenderTaxProfilesV24 } from '../../business/tax/taxProfiles.ts'
import { attachProductUnitsV3 } from '../../business/units/choices.ts'
import { all, type Db } from '../../db/sql.ts'
import { type Quotation, quotationsById, wasConverted } from '../../quotations/store.ts'
import type { FullTenderHead, FullTenderLine } from '../../shared/tenders/records.ts'
import { inCamelCase } from '../../tenders/rows.ts'
import { childrenOf } from '../orders.ts'
import { quotedKind } from './origins.ts'

/**
 * Gathers the choices behind the form of a new order into one object. customerOrderSources calls a
 * helper for each of the longer lists: won tenders with their lines, accepted quotations that are
 * not converted yet, and active retail products with their further units. Tenders keep the shape
 * of their rows, while quotations are rebuilt from their stored payload by offered.
 */
type WonTender = Pick<FullTenderHead, 'id' | 'title' | 'tenderNumber' | 'customerId' | 'revision' | 'currencyCode'>
type WonLine = Pick<
  FullTenderLine,
  'id' | 'description' | 'specification' | 'unit' | 'quantity' | 'quotedUnitPriceMinor' | 'productId' | 'lineKind'
>

/**
 * One query fetches the lines of all won tenders, and linesOf then picks those of each tender by
 * parentId, so there is no query per tender. Both statements must keep the same status condition,
 * or a tender would be listed without its lines.
 */
function wonTenders(db: Db): (WonTender & { lines: WonLine[] })[] {
  const linesOf = childrenOf<WonLine>(
    db,
    `SELECT t.id AS parentId,
       ${inCamelCase('l', 'id, description, specification, unit, quantity, quoted_unit_price_minor, product_id, line_kind')}
     FROM tenders t JOIN tender_lines l ON l.tender_id = t.id WHERE t.status = 'won' ORDER BY l.line_no`,
  )
  return all<WonTender>(
    db,
    `SELECT ${inCamelCase('t', 'id, title, tender_number, customer_id, revision, currency_code')}
     FROM tenders t WHERE status = 'won' ORDER BY id DESC`,
  ).map((tender) => ({ ...tender, lines: linesOf(tender.id) }))
}

/** A line's product and specification come from the quotation when the order is captured. */
function offered({ id, quoteNumber, customerId, revision, payload }: Quotation) {
  // Unit prices are the original minor amounts, so they only make sense together with the original
  // currency taken from the gross snapshot.
  return {
    id,
    quotationNumber: quoteNumber,
    customerId,
    revision,
    currencyCode: payload.gross_money_snapshot.original_currency,
    lines: payload.lines.map((line) => ({
      sourceLineId: line.line_id,
      description: line.product_name,
      specification: '',
      unit: line.unit,
      quantity: line.quantity,
      unitPriceMinor: line.unit_price_money_snapshot.original_amount_minor,
      kind: quotedKind(line),
      productId: null,
    })),
  }
}

/**
 * The status alone doesn't tell whether a quotation was converted, so whole quotations are loaded
 * first and wasConverted drops the used ones. Sorting comes after loading, which makes the newest
 * id first whatever order quotationsById returns.
 */
function acceptedQuotations(db: Db) {
  const ids = all<{ id: number }>(db, "SELECT id FROM quotations_v24 WHERE status = 'accepted'").map(({ id }) => id)
  return quotationsById(db, ids)
    .filter((quotation) => !wasConverted(db, quotation))
    .sort((one, other) => other.id - one.id)
    .map(offered)
}

/** With the other units of each: no costs, since salespeople get them too, and no prices, since orders have their own. */
function goods(db: Db) {
  const products = all<{ id: number; name: string; unit: string }>(
    db,
    "SELECT id, name, unit FROM products WHERE is_active = 1 AND item_type = 'retail' ORDER BY name",
  )
  // The pattern skips the first unit option, which must therefore be the product's own unit,
  // already given as unit. With options piece (factor 1) and box (factor 12), only the box is
  // passed on. Members are picked by name so that nothing else reaches the form.
  return attachProductUnitsV3(db, products).map(({ id, name, unit, unitOptions: [, ...others] }) => ({
    ...{ id, name, unit },
    unitOptions: others.map(({ displayUnit, factorToBase }) => ({ displayUnit, factorToBase })),
  }))
}

export function customerOrderSources(db: Db) {
  return {
    customers: all<{ id: number; name: string }>(
      db,
      'SELECT id, name FROM customers WHERE is_active = 1 ORDER BY name',
    ),
    tenders: wonTenders(db),
    quotations: acceptedQuotations(db),
    products: goods(db),
    taxProfiles: listTenderTaxProfilesV24(db),
    hasTaxGroups: hasStructuredTaxPolicy(db),
    currencies: businessCurrenciesV24(db),
    staff: all<{ id: number; fullName: string }>(
      db,
      'SELECT id, full_name AS fullName FROM users WHERE is_active = 1 ORDER BY full_name',
    ),
  }
}
