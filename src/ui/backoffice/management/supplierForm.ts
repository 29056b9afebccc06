import type { Answer } from '../../bridge.ts'

export type Supplier = Answer<'suppliers', 'list'>['rows'][number]

/** Empty without a supplier. No preferred currency means the business's own. */
export function supplierForm(supplier: Supplier | undefined) {
  return {
    name: supplier?.name ?? '',
    contactPerson: supplier?.contactPerson ?? '',
    phone: supplier?.phone ?? '',
    email: supplier?.email ?? '',
    tin: supplier?.tin ?? '',
    address: supplier?.address ?? '',
    notes: supplier?.notes ?? '',
    preferredCurrency: supplier?.preferredCurrency ?? '',
  }
}
