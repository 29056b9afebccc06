import type { Texts } from './texts.ts'

export const management = {
  managementSubtitle: [
    'Suppliers, payment methods and privileged activity.',
    'Suppliers, payment methods and privileged activity.',
  ],
  suppliers: ['Suppliers', 'Suppliers'],
  supplierName: ['Supplier name', 'Supplier name'],
  supplierHelp: [
    'Manage businesses and people that supply inventory to this location.',
    'Manage businesses and people that supply inventory to this location.',
  ],
  addSupplier: ['Add supplier', 'Add supplier'],
  editSupplier: ['Edit supplier', 'Edit supplier'],
  noSuppliers: ['No suppliers yet', 'No suppliers yet'],
  noSuppliersHelp: [
    'Add a supplier to link stock receipts to their business source.',
    'Add a supplier to link stock receipts to their business source.',
  ],
  contact: ['Contact', 'Contact'],
  contactPerson: ['Contact person', 'Contact person'],
  phone: ['Phone', 'Phone'],
  email: ['Email', 'Email'],
  tin: ['TIN / identifier', 'TIN / identifier'],
  address: ['Address', 'Address'],
  notes: ['Text is too long', 'Text is too long'],
  receipts: ['Receipts', 'Receipts'],
  recentReceipts: ['Recent receipts', 'Recent receipts'],
  noReceipts: ['No receiving history yet', 'No receiving history yet'],
  searchSuppliers: ['Search supplier name, contact, phone or TIN…', 'Search supplier name, contact, phone or TIN…'],
  supplierCreated: ['Supplier created', 'Supplier created'],
  supplierUpdated: ['Supplier updated', 'Supplier updated'],
  supplierEnabled: ['Supplier reactivated', 'Supplier reactivated'],
  supplierDisabled: ['Supplier deactivated', 'Supplier deactivated'],
  supplierDeleted: ['Unused supplier deleted', 'Unused supplier deleted'],
  paymentMethods: ['Payment methods', 'Payment methods'],
  paymentMethodsHelp: [
    'Enable, disable or rename the approved methods cashiers can use. Historical sales keep the method recorded at the time.',
    'Enable, disable or rename the approved methods cashiers can use. Historical sales keep the method recorded at the time.',
  ],
  paymentMethodUpdated: ['Payment method updated', 'Payment method updated'],
} as const satisfies Texts
