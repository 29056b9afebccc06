/*
 * Queues the frozen money amounts of a sale in a foreign currency, for the sale as a whole and for
 * each of its lines. The exported entry point makes sure that the sale exists, has a global id and
 * was not queued before, and then gathers the payload. The amounts come from one table, where
 * owner type, owner id and component key pick the row. Nothing is converted or rounded here: the
 * stored figures travel as they are, with only the rate's time normalized.
 */
import { normalizeUtcTimestamp } from '../db/clock.ts'
import { actorId, ensureEntityGlobalIdV24, mapId } from '../db/globalIds.ts'
import { all, type Db, get } from '../db/sql.ts'
import { hasOutboxEvent, insertOutbox } from './outbox.ts'

/** A money snapshot as it travels, its members in the order of the wire. */
export interface SyncedMoneyPayload {
  readonly original_currency: string
  readonly original_amount_minor: number
  readonly original_precision: number
  readonly exchange_rate_scaled: number
  readonly exchange_rate_scale: number
  readonly base_currency: string
  readonly base_amount_minor: number
  readonly base_precision: number
  readonly rate_effective_at: string
  readonly rate_source: string
}

export function syncedMoneyPayloadV5(
  db: Db,
  ownerType: string,
  ownerId: number,
  componentKey: string,
): SyncedMoneyPayload | undefined {
  // The owner's id is bound as text: 17 goes in as '17'.
  const snapshot = get<SyncedMoneyPayload>(
    db,
    `SELECT original_currency, original_amount_minor, original_precision, exchange_rate_scaled, exchange_rate_scale,
       base_currency, base_amount_minor, base_precision, rate_effective_at, rate_source
     FROM transaction_money_snapshots WHERE owner_type = ? AND owner_id = ? AND component_key = ?`,
    ownerType,
    String(ownerId),
    componentKey,
  )
  // A missing row passes through as undefined, and the callers decide what that means: null for
  // the outstanding amount, no event for a sale, an error for a line.
  return snapshot && { ...snapshot, rate_effective_at: normalizeUtcTimestamp(snapshot.rate_effective_at) }
}

/** What the customer was quoted, net, tax and gross; none unless all three were frozen. */
function customerMoney(db: Db, ownerType: 'sale' | 'sale_item', ownerId: number) {
  const net = syncedMoneyPayloadV5(db, ownerType, ownerId, 'customer_net')
  const tax = syncedMoneyPayloadV5(db, ownerType, ownerId, 'customer_tax')
  const gross = syncedMoneyPayloadV5(db, ownerType, ownerId, 'customer_gross')
  return net && tax && gross && { net_money_snapshot: net, tax_money_snapshot: tax, gross_money_snapshot: gross }
}

export type CustomerMoney = NonNullable<ReturnType<typeof customerMoney>>

export type SaleValuation = ReturnType<typeof saleValuation>

function saleValuation(db: Db, saleId: number, sale: { number: string; settlement: string }, money: CustomerMoney) {
  const lines = all<{ id: number }>(db, 'SELECT id FROM sale_items WHERE sale_id = ? ORDER BY id', saleId)
  // An empty settlement status goes out as 'paid', and a missing outstanding amount as null, so
  // both keys are there either way.
  return {
    sale_id: mapId(db, 'sale', saleId),
    sale_number: sale.number,
    settlement_status: sale.settlement || 'paid',
    ...money,
    outstanding_money_snapshot: syncedMoneyPayloadV5(db, 'sale', saleId, 'customer_outstanding') ?? null,
    lines: lines.map(({ id }) => {
      const lineMoney = customerMoney(db, 'sale_item', id)
      // The sale's own amounts were found by now, so a line without its three is an error and not
      // a sign of an old sale. The payload is complete before insertOutbox is called, so this
      // throw leaves no event behind.
      if (!lineMoney) throw new Error('Sale line money snapshot missing')
      return { sale_item_id: ensureEntityGlobalIdV24(db, 'sale_item', id), ...lineMoney }
    }),
  }
}

/**
 * Tells other devices what a sale was worth in the customer's own currency. They know the sale by then: call it after
 * enqueueSaleV201. Answers the sale's global id, or nothing for a sale from before its money was frozen.
 */
export function ensureSaleValuationSyncedV24(db: Db, saleId: number, userId?: number | null): string | undefined {
  const sale = get<{ number: string; settlement: string; seller: number; at: string }>(
    db,
    `SELECT sale_number AS number, settlement_status AS settlement, salesperson_id AS seller, created_at AS at
     FROM sales WHERE id = ?`,
    saleId,
  )
  if (!sale) throw new Error('Sale missing')
  const saleGlobalId = mapId(db, 'sale', saleId)
  if (!saleGlobalId) throw new Error('Sale V2 identity missing')
  // One valuation is queued per sale: a second call stops here, before it reads any money.
  if (hasOutboxEvent(db, saleGlobalId, 'sale.valued')) return saleGlobalId
  const money = customerMoney(db, 'sale', saleId)
  if (!money) return undefined
  const { original_currency, base_currency } = money.gross_money_snapshot
  // A sale quoted in the base currency gets no event but still answers its id, unlike the
  // undefined above. USD against USD ends here, EUR against USD goes on to the insert.
  if (original_currency === base_currency) return saleGlobalId
  insertOutbox(db, {
    entityId: saleGlobalId,
    eventType: 'sale.valued',
    operation: 'POST',
    entityVersion: 1,
    actorId: actorId(db, userId ?? sale.seller),
    occurredAt: sale.at,
    payload: saleValuation(db, saleId, sale, money),
  })
  return saleGlobalId
}
