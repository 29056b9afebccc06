/** The register of those to whom quotations, orders and tenders are addressed. Credit at the till doesn't use it. */
import { sqlTime } from '../db/clock.ts'
import { all, type Db, get, insert, tx, update } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { idOf, optionalText, safeText } from '../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../gateway/operation.ts'

/**
 * `isActive` is 0 or 1, not a boolean, because SQLite has no boolean type and rows are passed on
 * as read.
 */
export interface Customer {
  readonly id: number
  readonly name: string
  readonly phone: string | null
  readonly email: string | null
  readonly address: string | null
  readonly notes: string | null
  readonly isActive: 0 | 1
  readonly createdAt: string
  readonly updatedAt: string
}

interface CustomerInput {
  readonly name: string
  readonly phone?: string
  readonly email?: string
  readonly address?: string
  readonly notes?: string
}

/**
 * Leaves out both timestamps, which the list adds for itself. The record kept as `before` in the
 * activity log thus holds no times.
 */
const columns = 'id, name, phone, email, address, notes, is_active AS isActive'

/**
 * The role is bound as the second half of the condition: for an owner it is true and archived
 * customers are included, after the active ones. Others get active customers only.
 */
function listCustomers({ db, session }: Request): Customer[] {
  return all<Customer>(
    db,
    `SELECT ${columns}, created_at AS createdAt, updated_at AS updatedAt FROM customers WHERE is_active = 1 OR ?
     ORDER BY is_active DESC, name COLLATE NOCASE, id`,
    session.role === 'owner',
  )
}

/**
 * Throws for an unknown id. Updating and archiving call it before they write, so a wrong id ends
 * in an error and not in a change that touches no row.
 */
function customerById(db: Db, id: number): Omit<Customer, 'createdAt' | 'updatedAt'> {
  const customer = get<Customer>(db, `SELECT ${columns} FROM customers WHERE id = ?`, id)
  if (!customer) throw new Error('Customer not found')
  return customer
}

const readName = (value: unknown) => safeText(value, 'Customer name', 160)

function readDetails(input: Untrusted<CustomerInput>) {
  return {
    phone: optionalText(input.phone, 80),
    email: optionalText(input.email, 160),
    address: optionalText(input.address, 240),
    notes: optionalText(input.notes, 500),
  }
}

/** Part of every write: the journal's trigger reads from the row itself who changed it. */
const changedBy = (userId: number) => ({ updated_by: userId, updated_at: sqlTime() })

/**
 * Phone, email and address must be given, if only as null; notes may be left out altogether.
 */
type NewCustomer = Pick<Customer, 'name' | 'phone' | 'email' | 'address'> & { readonly notes?: string | null }

/** `source` tells the activity log of a customer who was not made in the register. */
export function addCustomer(db: Db, user: number, customer: NewCustomer, source?: string): number {
  // Writes the row and its log entry without opening a transaction, so a caller should hold one,
  // as `createCustomer` does. At creation the same user is recorded both as creator and as last to
  // change the row.
  const { name, phone } = customer
  const id = insert(db, 'customers', { ...customer, created_by: user, created_at: sqlTime(), ...changedBy(user) })
  audit(db, { user, action: 'CUSTOMER_CREATED', type: 'customer', id, details: { name, phone, source } })
  return id
}

function createCustomer({ db, session }: Request, input: Untrusted<CustomerInput>): { id: number; name: string } {
  const name = readName(input.name)
  const details = readDetails(input)
  return tx(db, () => ({ id: addCustomer(db, session.userId, { name, ...details }), name }))
}

/**
 * Replaces all details at once. A field missing from the input is not kept from the stored row, so
 * the caller has to send the full record even to change one phone number.
 */
function updateCustomer({ db, session }: Request, input: Untrusted<CustomerInput & { id: number }>): { ok: true } {
  const user = session.userId
  const name = readName(input.name)
  const id = idOf(input.id)
  return tx(db, () => {
    // Has to be read before the update, or the log would show the new values on both sides.
    const before = customerById(db, id)
    const after = { name, ...readDetails(input) }
    update(db, 'customers', id, { ...after, ...changedBy(user) })
    audit(db, { user, action: 'CUSTOMER_UPDATED', type: 'customer', id, details: { before, after } })
    return { ok: true }
  })
}

/**
 * Archiving only flips a flag; the row stays and can be reactivated. The current state isn't
 * compared, so repeating a call writes the row and the log again.
 */
function setCustomerActive(
  { db, session }: Request,
  input: Untrusted<{ id: number; isActive: boolean }>,
): { ok: true } {
  const user = session.userId
  const id = idOf(input.id)
  // A missing value counts as false and therefore archives.
  const isActive = Boolean(input.isActive)
  return tx(db, () => {
    const { name } = customerById(db, id)
    update(db, 'customers', id, { is_active: isActive, ...changedBy(user) })
    const action = isActive ? 'CUSTOMER_REACTIVATED' : 'CUSTOMER_ARCHIVED'
    audit(db, { user, action, type: 'customer', id, details: { name } })
    return { ok: true }
  })
}

/**
 * Salespeople may read the register, but every change to it is the owner's.
 */
export const customers = {
  list: operation({ roles: ['owner', 'salesperson'] }, listCustomers),
  create: operation({ roles: ['owner'] }, createCustomer),
  update: operation({ roles: ['owner'] }, updateCustomer),
  setActive: operation({ roles: ['owner'] }, setCustomerActive),
}
