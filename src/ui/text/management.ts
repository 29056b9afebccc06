/*
 * Supplies the two-language wording for keeping suppliers and for renaming or switching payment
 * methods. The entries are plain data: `index.ts` spreads them into one object, `table` picks
 * position 0 or 1 of each pair, and `translator` hands out the result.
 */
import type { Texts } from './texts.ts'

/**
 * Keys lose their dictionary once merged, so a general one such as `phone`, `email`, `address` or
 * `notes` can be read by any screen, and new wording shows wherever it is used. `settings` is
 * spread after this object and would win over a repeated key. Deactivating a supplier and deleting
 * an unused one have separate notices, because the first can be undone with `supplierEnabled`.
 */
export const management = {
  managementSubtitle: [
    'Suppliers, payment methods and privileged activity.',
    'Suppliers, uburyo bwo kwishyura n’ibikorwa byihariye.',
  ],
  suppliers: ['Suppliers', 'Abatanga ibicuruzwa'],
  supplierName: ['Supplier name', 'Izina rya supplier'],
  supplierHelp: [
    'Manage businesses and people that supply inventory to this location.',
    'Cunga ibigo n’abantu bazana ibicuruzwa hano.',
  ],
  addSupplier: ['Add supplier', 'Ongeraho supplier'],
  editSupplier: ['Edit supplier', 'Hindura supplier'],
  noSuppliers: ['No suppliers yet', 'Nta suppliers barandikwa'],
  noSuppliersHelp: [
    'Add a supplier to link stock receipts to their business source.',
    'Ongeraho supplier kugira ngo uhuze stock wakiriye n’aho yavuye.',
  ],
  contact: ['Contact', 'Uhagarariye'],
  contactPerson: ['Contact person', 'Umuntu wo kuvugisha'],
  phone: ['Phone', 'Telefoni'],
  email: ['Email', 'Imeyili'],
  tin: ['TIN / identifier', 'TIN / nimero iranga'],
  address: ['Address', 'Aderesi'],
  notes: ['Notes', 'Ibyitonderwa'],
  receipts: ['Receipts', 'Ibyakiriwe'],
  recentReceipts: ['Recent receipts', 'Ibyakiriwe biheruka'],
  noReceipts: ['No receiving history yet', 'Nta byakiriwe birandikwa'],
  searchSuppliers: [
    'Search supplier name, contact, phone or TIN…',
    'Shaka izina rya supplier, uhagarariye, telefoni cyangwa TIN…',
  ],
  supplierCreated: ['Supplier created', 'Supplier yongeweho'],
  supplierUpdated: ['Supplier updated', 'Supplier yahinduwe'],
  supplierEnabled: ['Supplier reactivated', 'Supplier yasubijweho'],
  supplierDisabled: ['Supplier deactivated', 'Supplier yahagaritswe'],
  supplierDeleted: ['Unused supplier deleted', 'Supplier udakoreshwa yasibwe'],
  paymentMethods: ['Payment methods', 'Uburyo bwo kwishyura'],
  paymentMethodsHelp: [
    'Enable, disable or rename the approved methods cashiers can use. Historical sales keep the method recorded at the time.',
    'Fungura, hagarika cyangwa uhindure amazina y’uburyo abagurisha bakoresha. Ibyagurishijwe mbere bigumana uburyo bwanditswe icyo gihe.',
  ],
  paymentMethodUpdated: ['Payment method updated', 'Uburyo bwo kwishyura bwahinduwe'],
} as const satisfies Texts
