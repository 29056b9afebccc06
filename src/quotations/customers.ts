/** A customer registered while a quotation is written. One firm is typed in many ways, so its like is offered first. */
import { all, tx } from '../db/sql.ts'
import { asText, optionalText } from '../gateway/input.ts'
import type { Request, Untrusted } from '../gateway/operation.ts'
import { addCustomer, type Customer } from '../sales/customers.ts'
import { asTyped } from '../shared/asTyped.ts'
import { phoneKey } from '../shared/phoneKey.ts'
import { withoutAccents } from '../shared/withoutAccents.ts'

interface QuotationCustomerInput {
  readonly name: string
  readonly phone?: string
  readonly email?: string
  readonly address?: string
}

export type NamedCustomer = Pick<Customer, 'id' | 'name' | 'phone'>

type QuotationCustomerResult =
  | ({ readonly created: true } & NamedCustomer & Pick<Customer, 'email' | 'address' | 'isActive'>)
  | { readonly created: false; readonly duplicateOf: NamedCustomer }

/** A firm's name, however it is typed. Where two differ, they are two firms. */
export function nameKey(name: string): string {
  return withoutAccents(name.normalize('NFKC').toLowerCase())
    .replace(/[^\p{L}\p{N}]/gu, '')
    .replace(/(companylimited|limited|ltd)$/, '')
}

const detail = (value: unknown, max: number) => optionalText(value, max, 'Customer contact detail is too long')

export function createQuotationCustomerV24(
  { db, session }: Request,
  input: Untrusted<QuotationCustomerInput>,
): QuotationCustomerResult {
  const name = asTyped(asText(input.name))
  if (!name || name.length > 160) throw new Error('Customer name is required (maximum 160 characters)')
  const details = {
    phone: detail(input.phone, 80),
    email: detail(input.email, 160),
    address: detail(input.address, 240),
  }
  const [key, phone] = [nameKey(name), phoneKey(details.phone)]
  // Two firms of one name are told apart only by two known numbers.
  const isLike = (other: NamedCustomer) =>
    nameKey(other.name) === key && (!phone || [phone, ''].includes(phoneKey(other.phone)))
  return tx(db, () => {
    const like = all<NamedCustomer & Pick<Customer, 'isActive'>>(
      db,
      'SELECT id, name, phone, is_active AS isActive FROM customers ORDER BY is_active DESC, id',
    ).find(isLike)
    if (!like) {
      const id = addCustomer(db, session.userId, { name, ...details }, 'quotation_inline')
      return { created: true, id, name, ...details, isActive: 1 }
    }
    const { isActive, ...duplicateOf } = like
    if (!isActive) throw new Error('A similar archived customer exists. Ask the Owner to reactivate it.')
    return { created: false, duplicateOf }
  })
}
