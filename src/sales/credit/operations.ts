/*
 * Binds customer-credit handlers to the access they need, and exports them as one object,
 * `credit`. Handlers built with `operation` receive the request and its input, while those built
 * with `onValue` are typed by the single value they take, such as an account id or a sale id.
 */
import { debtsOn } from '../../business/settings/guards.ts'
import { type Access, onValue, operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import {
  customerAccountGetV24,
  customerAccountListV24,
  customerAccountSummaryV24,
  getCustomerSale,
} from './accounts.ts'
import { collectCustomerAccountV24 } from './collections.ts'
import { exportCollectionReceipt, exportInvoice, exportStatement, type StatementInput } from './exports.ts'
import { type DebtListInput, listCreditSales, recordCreditPayment } from './payments.ts'

/**
 * Shared by nine of the ten entries, so a change here reaches them all. `accountsSummary` spells
 * out its own access because it admits the owner alone.
 */
const cashiers: Access = { roles: ['owner', 'salesperson'], checks: [debtsOn] }

export const credit = {
  accounts: operation(cashiers, ({ db }: Request, input: Untrusted<DebtListInput>) =>
    customerAccountListV24(db, input),
  ),
  account: onValue<string>()(cashiers, ({ db }, accountId) => customerAccountGetV24(db, accountId)),
  accountsSummary: operation({ roles: ['owner'], checks: [debtsOn] }, ({ db }) => customerAccountSummaryV24(db)),
  collectAccount: operation(cashiers, collectCustomerAccountV24),
  exportInvoice: operation(cashiers, exportInvoice),
  exportStatement: onValue<StatementInput>()(cashiers, exportStatement),
  exportCollectionReceipt: operation(cashiers, exportCollectionReceipt),
  list: operation(cashiers, listCreditSales),
  get: onValue<number>()(cashiers, getCustomerSale),
  recordPayment: operation(cashiers, recordCreditPayment),
}
