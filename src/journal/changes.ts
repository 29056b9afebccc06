import { type Capture, globalId, type SharedRecord } from './capture.ts'

/** The records that devices share. Whatever assigns one of the payload's columns makes an event, with the whole state. */
export const sharedRecords: readonly SharedRecord[] = [
  {
    table: 'products',
    entity: 'product',
    triggers: 'v201_product',
    created: 'product.created',
    updated: 'product.updated',
    creator: 'NEW.created_by',
    // Stock on hand travels only as movements.
    payload: [
      'name',
      'sku',
      'barcode',
      ['category_id', globalId('category', 'NEW.category_id')],
      ['subcategory_id', globalId('subcategory', 'NEW.subcategory_id')],
      'item_type',
      'unit',
      'cost_price',
      'selling_price',
      'low_stock_threshold',
      'is_active',
    ],
  },
  {
    table: 'categories',
    entity: 'category',
    triggers: 'v202_category',
    created: 'category.created',
    updated: 'category.updated',
    payload: ['name', 'is_active'],
  },
  {
    table: 'subcategories',
    entity: 'subcategory',
    triggers: 'v202_subcategory',
    created: 'subcategory.created',
    updated: 'subcategory.updated',
    needs: { category: 'NEW.category_id' },
    payload: ['name', ['category_id', 'category.global_id'], 'is_active'],
  },
  {
    table: 'customers',
    entity: 'customer',
    triggers: 'v202_customer',
    created: 'customer.created',
    updated: 'customer.updated',
    creator: 'NEW.created_by',
    editor: 'NEW.updated_by',
    payload: ['name', 'phone', 'email', 'address', 'notes', 'is_active'],
  },
  {
    table: 'suppliers',
    entity: 'supplier',
    triggers: 'v202_supplier',
    created: 'supplier.created',
    updated: 'supplier.updated',
    creator: 'NEW.created_by',
    editor: 'NEW.updated_by',
    payload: ['name', 'contact_person', 'phone', 'email', 'tin', 'address', 'notes', 'is_active'],
  },
]

/** Facts are told once and never change. */
export const facts: readonly Capture[] = [
  {
    trigger: 'v201_movement_insert',
    after: 'INSERT ON inventory_movements',
    entity: 'inventory_movement',
    event: {
      sql: `CASE WHEN NEW.movement_type = 'RECEIVE' THEN 'inventory.received'
        WHEN NEW.movement_type IN ('DAMAGE', 'EXPIRED', 'LOST', 'INTERNAL_USE', 'RETURN_SUPPLIER', 'CUSTOMER_RETURN',
          'CORRECTION') THEN 'inventory.adjustment_posted'
        ELSE 'inventory.movement.posted' END`,
    },
    operation: 'POST',
    actor: 'NEW.user_id',
    at: 'NEW.created_at',
    needs: { product: 'NEW.product_id' },
    // A delivery's movement names the delivery by its number. For any other movement the comparison has no value, and
    // neither table is searched.
    joins: `LEFT JOIN stock_receipts receipt
      ON receipt.receipt_number = CASE WHEN NEW.movement_type = 'RECEIVE' THEN NEW.reference END
    LEFT JOIN stock_receipt_items line ON line.id = (
      SELECT MAX(i.id) FROM stock_receipt_items i WHERE i.receipt_id = receipt.id AND i.product_id = NEW.product_id)`,
    payload: [
      ['product_id', 'product.global_id'],
      'movement_type',
      'quantity_delta',
      'display_unit_snapshot',
      'base_unit_snapshot',
      'conversion_factor_snapshot',
      'display_quantity',
      'base_quantity',
      'unit_cost',
      'reason',
      'reference',
      'note',
      ['sale_id', globalId('sale', 'NEW.sale_id')],
      ['supplier_id', globalId('supplier', 'NEW.supplier_id')],
      ['supplier_name', 'NEW.supplier_name_snapshot'],
      'supplier_reference',
      'purchase_unit_cost',
      ['receipt_id', globalId('stock_receipt', 'receipt.id')],
      ['receipt_item_id', globalId('stock_receipt_item', 'line.id')],
      ['receipt_number', 'receipt.receipt_number'],
      ['receipt_total', 'receipt.total_purchase_value'],
      ['receipt_payment_status', 'receipt.payment_status'],
      ['receipt_payment_method', 'receipt.payment_method'],
      ['receipt_payment_method_label', 'receipt.payment_method_label'],
      ['receipt_credit_opened', 'receipt.credit_opened'],
      ['receipt_due_date', 'receipt.credit_due_date'],
      ['receipt_credit_note', 'receipt.credit_note'],
      ['receipt_notes', 'receipt.notes'],
      ['item_type_snapshot', 'line.item_type_snapshot'],
      ['line_total', 'line.line_total'],
      ['old_cost', 'line.old_cost'],
      ['new_cost', 'line.new_cost'],
    ],
  },
  {
    trigger: 'v201_payment_insert',
    after: 'INSERT ON sale_payments',
    entity: 'sale_payment',
    event: 'sale_payment.posted',
    operation: 'POST',
    actor: 'NEW.received_by',
    at: 'NEW.created_at',
    needs: { sale: 'NEW.sale_id' },
    payload: [['sale_id', 'sale.global_id'], 'payment_method', 'payment_method_label', 'amount', 'reference'],
  },
  {
    trigger: 'v202_receivable_payment',
    after: 'INSERT ON customer_credit_payments',
    entity: 'receivable_payment',
    event: 'receivable.payment_posted',
    operation: 'POST',
    actor: 'NEW.received_by',
    at: 'NEW.created_at',
    // The event of a credit sale makes its debt known: a payment that is written earlier would stay untold.
    needs: { receivable: 'NEW.sale_id', sale: 'NEW.sale_id' },
    payload: [
      ['receivable_id', 'receivable.global_id'],
      ['sale_id', 'sale.global_id'],
      'amount',
      'payment_method',
      'payment_method_label',
      'reference',
      'note',
    ],
  },
]
