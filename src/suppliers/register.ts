/*
 * Keeps the register of suppliers: finding, adding, changing, switching on and off, and deleting
 * those that nothing refers to. Each change runs in a transaction together with its audit entry.
 * The preferred currency lives in a table of its own, so reads join it and writes set or clear it
 * by separate calls after the supplier's row. Past deliveries are read from the inventory
 * movements, one line per movement.
 */
import { clearSupplierPreferredCurrencyV24, setSupplierPreferredCurrencyV24 } from '../business/money/currencies.ts'
import { sqlTime } from '../db/clock.ts'
import { all, type Db, get, insert, run, tx, unlessTaken, update, value } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { asText, idOf, optionalText, safeText } from '../gateway/input.ts'
import { onValue, operation, type Request, type Untrusted } from '../gateway/operation.ts'
import { type Page, type PageInput, readPage } from '../shared/paging.ts'

/** Who a supplier is and how to reach them. */
interface Contact {
  readonly name: string
  readonly contactPerson: string | null
  readonly phone: string | null
  readonly email: string | null
  readonly tin: string | null
  readonly address: string | null
}

interface SupplierFields extends Contact {
  readonly notes: string | null
  /** The currency that a delivery's form offers first. */
  readonly preferredCurrency: string | null
}

/**
 * Only the name is required. An update does not merge with the stored row, so a caller must send
 * every field that is to be kept.
 */
type SupplierInput = Pick<SupplierFields, 'name'> & Partial<SupplierFields>

interface Supplier extends SupplierFields {
  readonly id: number
  readonly isActive: 0 | 1
  readonly createdAt: string
  readonly updatedAt: string
  /** Delivered lines, not deliveries. */
  readonly receiptCount: number
}

/**
 * One received line, not a whole delivery; the id is that of the inventory movement.
 */
interface SupplierReceipt {
  readonly id: number
  readonly createdAt: string
  readonly productName: string
  readonly unit: string
  readonly quantity: number
  readonly purchaseUnitCost: number | null
  readonly supplierReference: string | null
  readonly receivedBy: string
}

const nameTaken = 'That supplier already exists'
const contactColumns = 's.name, s.contact_person AS contactPerson, s.phone, s.email, s.tin, s.address'
/**
 * The left join keeps suppliers without a preference, whose currency is then null.
 */
const withCurrency = 'suppliers s LEFT JOIN supplier_currency_preferences c ON c.supplier_id = s.id'

/**
 * Not paged, and limited to the id, name and currency, since housekeepers may call it while the
 * full list with contact details is for the owner.
 */
function listActiveSuppliers({ db }: Request): Pick<Supplier, 'id' | 'name' | 'preferredCurrency'>[] {
  return all(
    db,
    `SELECT s.id, s.name, c.currency_code AS preferredCurrency FROM ${withCurrency}
     WHERE s.is_active = 1 ORDER BY s.name COLLATE NOCASE`,
  )
}

function listSuppliers(
  { db }: Request,
  input: Untrusted<PageInput & { status?: 'active' | 'inactive' | 'all' }>,
): Page<Supplier> {
  const { search, page, pageSize, offset } = readPage(input)
  // Null switches the filter off through ?1 IS NULL. It stands for 'all' and for any other word.
  const active = input.status === 'active' ? 1 : input.status === 'inactive' ? 0 : null
  const fit = 'holds_typed(?2, s.name, s.contact_person, s.phone, s.email, s.tin)'
  // Phone and TIN are also matched as numbers, so a row may be found here although its fit is 0.
  const matching = `WHERE (?1 IS NULL OR s.is_active = ?1)
    AND (${fit} OR is_number_sought(?2, s.phone) OR is_number_sought(?2, s.tin))`
  const filter = [active, search]
  // Active suppliers come first whatever was searched. MAX(1, fit) lifts a fit of 0, found only by
  // its number, to 1, so such a row stands level with that fit instead of ahead of it.
  const rows = all<Supplier>(
    db,
    `SELECT s.id, ${contactColumns}, s.notes, s.is_active AS isActive, s.created_at AS createdAt,
       s.updated_at AS updatedAt, c.currency_code AS preferredCurrency,
       (SELECT COUNT(*) FROM inventory_movements m WHERE m.supplier_id = s.id AND m.movement_type = 'RECEIVE')
         AS receiptCount
     FROM ${withCurrency} ${matching} ORDER BY s.is_active DESC, MAX(1, ${fit}), s.name COLLATE NOCASE LIMIT ?3 OFFSET ?4`,
    ...filter,
    pageSize,
    offset,
  )
  // The count can do without the currency join, since the filter names only columns of s. It takes
  // the same first two values as the page.
  return {
    rows,
    total: value<number>(db, `SELECT COUNT(*) FROM suppliers s ${matching}`, ...filter) ?? 0,
    page,
    pageSize,
  }
}

/**
 * The currency is trimmed and put in capitals, so " usd " becomes USD and a blank one null.
 * Whether such a currency exists is not looked at here.
 */
function readFields(input: Untrusted<SupplierInput>): SupplierFields {
  return {
    name: safeText(input.name, 'Supplier name'),
    contactPerson: optionalText(input.contactPerson, 120),
    phone: optionalText(input.phone, 60),
    email: optionalText(input.email, 120),
    tin: optionalText(input.tin, 80),
    address: optionalText(input.address, 250),
    notes: optionalText(input.notes, 500),
    preferredCurrency: asText(input.preferredCurrency).trim().toUpperCase() || null,
  }
}

/** The others by their own names, so that none is left out: one without a column fails at once. */
function rowOf({ contactPerson, preferredCurrency, ...others }: SupplierFields, userId: number) {
  // The preferred currency is taken out because suppliers has no column for it, and contactPerson
  // because its column has another name. A field added to SupplierFields must be named like its
  // column or be handled here too.
  return { ...others, contact_person: contactPerson, updated_by: userId, updated_at: sqlTime() }
}

/**
 * Also serves as the test that a supplier exists: callers run it before they write, so an unknown
 * id stops them. Inactive suppliers are found as well.
 */
function contactOf(db: Db, id: number): Contact {
  const contact = get<Contact>(db, `SELECT ${contactColumns} FROM suppliers s WHERE s.id = ?`, id)
  if (!contact) throw new Error('Supplier not found')
  return contact
}

function createSupplier({ db, session }: Request, input: Untrusted<SupplierInput>): { id: number } {
  const fields = readFields(input)
  const { name, preferredCurrency } = fields
  const user = session.userId
  return tx(db, () => {
    const row = { ...rowOf(fields, user), created_by: user, created_at: sqlTime() }
    // A name already in use is reported with the message above. The insert comes first because the
    // currency is stored under the new id.
    const id = unlessTaken(nameTaken, () => insert(db, 'suppliers', row))
    // A new supplier has no earlier preference, so nothing needs clearing here, unlike in an
    // update.
    if (preferredCurrency) setSupplierPreferredCurrencyV24(db, id, preferredCurrency, user)
    audit(db, { user, action: 'SUPPLIER_CREATED', type: 'supplier', id, details: { name, preferredCurrency } })
    return { id }
  })
}

function updateSupplier({ db, session }: Request, input: Untrusted<SupplierInput & { id: number }>): { ok: true } {
  const id = idOf(input.id)
  const user = session.userId
  return tx(db, () => {
    // Must be read before the update, or the audit entry would show the new values twice. It holds
    // the contact fields only, without notes and currency.
    const before = contactOf(db, id)
    const after = readFields(input)
    unlessTaken(nameTaken, () => update(db, 'suppliers', id, rowOf(after, user)))
    // An emptied currency field removes the stored preference instead of leaving the old one.
    if (after.preferredCurrency) setSupplierPreferredCurrencyV24(db, id, after.preferredCurrency, user)
    else clearSupplierPreferredCurrencyV24(db, id)
    audit(db, { user, action: 'SUPPLIER_UPDATED', type: 'supplier', id, details: { before, after } })
    return { ok: true }
  })
}

function setSupplierActive(
  { db, session }: Request,
  input: Untrusted<{ id: number; isActive: boolean }>,
): { ok: true } {
  const id = idOf(input.id)
  // A missing value counts as false and switches the supplier off.
  const isActive = Boolean(input.isActive)
  const user = session.userId
  return tx(db, () => {
    // Called only for its error on an unknown id; the contact is not used.
    contactOf(db, id)
    // The row stays, so earlier deliveries still find their supplier, while listActiveSuppliers no
    // longer offers one that is switched off.
    update(db, 'suppliers', id, { is_active: isActive, updated_by: user, updated_at: sqlTime() })
    audit(db, { user, action: isActive ? 'SUPPLIER_ENABLED' : 'SUPPLIER_DISABLED', type: 'supplier', id })
    return { ok: true }
  })
}

function deleteUnusedSupplier({ db, session }: Request, input: Untrusted<{ id: number }>): { ok: true } {
  const id = idOf(input.id)
  return tx(db, () => {
    contactOf(db, id)
    // One hit in any of these tables is enough to keep the supplier. A new table that refers to
    // suppliers has to be added here. A stored currency preference does not count as use. The id
    // is bound once, as each part names it ?1.
    const used = get(
      db,
      `SELECT 1 WHERE EXISTS (SELECT 1 FROM inventory_movements WHERE supplier_id = ?1)
         OR EXISTS (SELECT 1 FROM products WHERE preferred_supplier_id = ?1)
         OR EXISTS (SELECT 1 FROM stock_receipts WHERE supplier_id = ?1)
         OR EXISTS (SELECT 1 FROM customer_po_acceptances_v24 WHERE supplier_id = ?1)
         OR EXISTS (SELECT 1 FROM customer_po_sourcing_v24 WHERE supplier_id = ?1)
         OR EXISTS (SELECT 1 FROM customer_po_sourcing_updates_v24 WHERE supplier_id = ?1)
         OR EXISTS (SELECT 1 FROM tender_supplier_quotes WHERE supplier_id = ?1)`,
      id,
    )
    if (used) throw new Error('This supplier already has business history. Deactivate it instead.')
    // Runs in the same transaction as the check, so the answer that nothing refers to the supplier
    // still holds.
    run(db, 'DELETE FROM suppliers WHERE id = ?', id)
    audit(db, { user: session.userId, action: 'SUPPLIER_DELETED', type: 'supplier', id })
    return { ok: true }
  })
}

/**
 * Shows the newest 100 lines, in the unit they were bought in: two crates of 24 read as 2 crates,
 * not 48 pieces. Movements without a recorded display unit or quantity fall back to the product's
 * unit and the stock change.
 */
function listSupplierReceipts({ db }: Request, supplierId: unknown): SupplierReceipt[] {
  return all(
    db,
    `SELECT m.id, m.created_at AS createdAt, p.name AS productName, COALESCE(m.display_unit_snapshot, p.unit) AS unit,
       COALESCE(m.display_quantity, m.quantity_delta) AS quantity, m.purchase_unit_cost AS purchaseUnitCost,
       m.supplier_reference AS supplierReference, u.full_name AS receivedBy
     FROM inventory_movements m JOIN products p ON p.id = m.product_id JOIN users u ON u.id = m.user_id
     WHERE m.supplier_id = ? AND m.movement_type = 'RECEIVE'
     ORDER BY m.id DESC LIMIT 100`,
    idOf(supplierId),
  )
}

/**
 * All of this is for the owner except allActive, which housekeepers need too because they may
 * record deliveries. receipts takes the bare supplier id instead of an object.
 */
export const suppliers = {
  list: operation({ roles: ['owner'] }, listSuppliers),
  allActive: operation({ roles: ['owner', 'housekeeper'] }, listActiveSuppliers),
  create: operation({ roles: ['owner'] }, createSupplier),
  update: operation({ roles: ['owner'] }, updateSupplier),
  setActive: operation({ roles: ['owner'] }, setSupplierActive),
  deleteUnused: operation({ roles: ['owner'] }, deleteUnusedSupplier),
  receipts: onValue<number>()({ roles: ['owner'] }, listSupplierReceipts),
}
