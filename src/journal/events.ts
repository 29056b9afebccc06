/** The revision of the event contract that this desktop speaks. Servers and other devices know the names below. */
export const DOMAIN_CONTRACT_REVISION = 12

/** What the owner can share, in the order in which the cloud's policy is kept. */
export const CLOUD_SHARING_DOMAINS_V24 = ['inventory', 'sales', 'customers', 'finance', 'trading', 'settings'] as const

export type CloudSharingDomain = (typeof CLOUD_SHARING_DOMAINS_V24)[number]

type Domains = Readonly<Record<string, CloudSharingDomain | 'always'>>

/** What events tell of, each with the domain under which it is shared. What others refer to leaves first, in this order. */
export const leavingFirst = {
  unit: 'inventory',
  category: 'inventory',
  subcategory: 'inventory',
  customer: 'customers',
  supplier: 'inventory',
  product: 'inventory',
  product_unit_conversion: 'inventory',
  stock_transfer: 'inventory',
  sale: 'sales',
  receivable: 'customers',
  payable: 'finance',
  inventory_movement: 'inventory',
  sale_return: 'sales',
  sale_payment: 'sales',
  receivable_payment: 'customers',
  payable_payment: 'finance',
  shift_summary: 'sales',
} satisfies Domains

/** These leave after all of those, as they were queued. */
const leavingLast = {
  bootstrap: 'always',
  expense: 'finance',
  stock_receipt: 'finance',
  stock_observation: 'inventory',
  tender: 'trading',
  quotation: 'trading',
  tax_profile: 'settings',
  customer_order: 'trading',
  customer_order_chunk: 'trading',
  purchasing_advance: 'finance',
} satisfies Domains

const domains = { ...leavingFirst, ...leavingLast }

export type SyncEntityType = keyof typeof domains

type Events = Readonly<Record<string, SyncEntityType>>

/** Each event with what it tells of, in the order in which the server is told of them. A recovery knows only these. */
const eventsV9 = {
  'bootstrap.empty': 'bootstrap',
  'category.created': 'category',
  'category.updated': 'category',
  'customer.created': 'customer',
  'customer.updated': 'customer',
  'expense.posted': 'expense',
  'expense.reversed': 'expense',
  'inventory.adjustment_posted': 'inventory_movement',
  'inventory.movement.posted': 'inventory_movement',
  'inventory.received': 'inventory_movement',
  'payable.created': 'payable',
  'payable.payment_posted': 'payable_payment',
  'payable.payment_valued': 'payable_payment',
  'product.created': 'product',
  'product.updated': 'product',
  'purchase.valued': 'stock_receipt',
  'receivable.created': 'receivable',
  'receivable.payment_posted': 'receivable_payment',
  'sale.posted': 'sale',
  'sale.valued': 'sale',
  'sale.return_posted': 'sale_return',
  'sale.void_posted': 'sale',
  'sale_payment.posted': 'sale_payment',
  'shift.summary_posted': 'shift_summary',
  'subcategory.created': 'subcategory',
  'subcategory.updated': 'subcategory',
  'supplier.created': 'supplier',
  'supplier.updated': 'supplier',
  'unit.created': 'unit',
  'unit.updated': 'unit',
  'product_unit_conversion.created': 'product_unit_conversion',
  'product_unit_conversion.updated': 'product_unit_conversion',
  'transfer.created': 'stock_transfer',
  'transfer.dispatched': 'stock_transfer',
  'transfer.received': 'stock_transfer',
  'transfer.cancelled': 'stock_transfer',
  'stock_observation.confirmed': 'stock_observation',
  'tender.snapshot': 'tender',
  'tax_profile.snapshot': 'tax_profile',
  'quotation.snapshot': 'quotation',
} satisfies Events

/** All that this desktop sends and applies. A new one comes last. */
const events = {
  ...eventsV9,
  'customer_order.snapshot': 'customer_order',
  'customer_order.chunk': 'customer_order_chunk',
  'purchasing_advance.snapshot': 'purchasing_advance',
} satisfies Events

export type SyncEventType = keyof typeof events

export const SUPPORTED_EVENT_TYPES_V9 = Object.keys(eventsV9) as SyncEventType[]
export const SUPPORTED_EVENT_TYPES_V12 = Object.keys(events) as SyncEventType[]

export const entityOf = (eventType: SyncEventType): SyncEntityType => events[eventType]

export const domainOf = (eventType: SyncEventType) => domains[entityOf(eventType)]

export type SyncOperation = 'CREATE' | 'UPDATE' | 'POST' | 'REVERSE' | 'VOID' | 'DISPATCH' | 'RECEIVE' | 'CANCEL'

/** A payload as it arrives: its names are the sender's, but another version may have sent anything under them, or nothing. */
export type Arrived<Sent> = { readonly [Field in keyof Sent]?: unknown }

/** One business change as it travels between the devices of a business, its members in the order of the wire. */
export interface SyncEventEnvelope<Sent = Record<string, unknown>> {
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
  readonly payload: Arrived<Sent>
}
