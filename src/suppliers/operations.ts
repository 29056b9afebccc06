/*
 * Ties the functions for deliveries and payables to the access that each needs. Both groups are
 * open to owners and housekeepers, but payables also carry the debtsOn check, while creating and
 * listing receipts are not bound to it here.
 */
import { debtsOn } from '../business/settings/guards.ts'
import { type Access, onValue, operation } from '../gateway/operation.ts'
import { createReceipt, listReceipts } from './deliveries.ts'
import { getPayable, listPayables, type ReceiptReference } from './payables.ts'
import { recordSupplierPayment } from './payments.ts'

const stockKeepers: Access = { roles: ['owner', 'housekeeper'] }
const withDebts: Access = { ...stockKeepers, checks: [debtsOn] }

export const deliveryOperations = {
  createReceipt: operation(stockKeepers, createReceipt),
  listReceipts: operation(stockKeepers, listReceipts),
}

export const payables = {
  list: operation(withDebts, listPayables),
  get: onValue<ReceiptReference | number>()(withDebts, getPayable),
  recordPayment: operation(withDebts, recordSupplierPayment),
}
