/** The revision of the event contract that this desktop speaks. Servers and other devices know the names below. */
export const DOMAIN_CONTRACT_REVISION = 12

export const SUPPORTED_EVENT_TYPES_V9 = [
  'bootstrap.empty',
  'category.created',
  'category.updated',
  'customer.created',
  'customer.updated',
  'expense.posted',
  'expense.reversed',
  'inventory.adjustment_posted',
  'inventory.movement.posted',
  'inventory.received',
  'payable.created',
  'payable.payment_posted',
  'payable.payment_valued',
  'product.created',
  'product.updated',
  'purchase.valued',
  'receivable.created',
  'receivable.payment_posted',
  'sale.posted',
  'sale.valued',
  'sale.return_posted',
  'sale.void_posted',
  'sale_payment.posted',
  'shift.summary_posted',
  'subcategory.created',
  'subcategory.updated',
  'supplier.created',
  'supplier.updated',
  'unit.created',
  'unit.updated',
  'product_unit_conversion.created',
  'product_unit_conversion.updated',
  'transfer.created',
  'transfer.dispatched',
  'transfer.received',
  'transfer.cancelled',
  'stock_observation.confirmed',
  'tender.snapshot',
  'tax_profile.snapshot',
  'quotation.snapshot',
] as const

const SUPPORTED_EVENT_TYPES_V11 = [
  ...SUPPORTED_EVENT_TYPES_V9,
  'customer_order.snapshot',
  'customer_order.chunk',
] as const

/** All that this desktop sends and applies. */
export const SUPPORTED_EVENT_TYPES_V12 = [...SUPPORTED_EVENT_TYPES_V11, 'purchasing_advance.snapshot'] as const

export type SyncEventType = (typeof SUPPORTED_EVENT_TYPES_V12)[number]

export type SyncEntityType =
  | 'bootstrap'
  | 'category'
  | 'subcategory'
  | 'customer'
  | 'supplier'
  | 'product'
  | 'unit'
  | 'product_unit_conversion'
  | 'inventory_movement'
  | 'sale'
  | 'sale_return'
  | 'sale_payment'
  | 'receivable'
  | 'receivable_payment'
  | 'payable'
  | 'payable_payment'
  | 'stock_receipt'
  | 'expense'
  | 'shift_summary'
  | 'stock_transfer'
  | 'stock_observation'
  | 'tender'
  | 'quotation'
  | 'tax_profile'
  | 'customer_order'
  | 'customer_order_chunk'
  | 'purchasing_advance'

export type SyncOperation = 'CREATE' | 'UPDATE' | 'POST' | 'REVERSE' | 'VOID' | 'DISPATCH' | 'RECEIVE' | 'CANCEL'

/** One business change as it travels between the devices of a business, its members in the order of the wire. */
export interface SyncEventEnvelope {
  readonly event_id: string
  readonly idempotency_key: string
  readonly business_id: string
  readonly branch_id: string
  readonly device_id: string
  readonly actor_id: string | null
  readonly data_epoch: number
  readonly entity_type: string
  readonly entity_id: string
  readonly event_type: string
  readonly operation: string
  readonly entity_version: number
  readonly schema_version: 2
  readonly envelope_version: 2
  readonly payload_version: number
  readonly occurred_at: string
  readonly recorded_at: string
  readonly causation_id: string | null
  readonly payload: Readonly<Record<string, unknown>>
}
