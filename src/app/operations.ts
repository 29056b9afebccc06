/*
 * Joins the operations of all subjects into one object of two levels, group and method, which
 * startBackEnd hands to offerOperations. Where several subjects serve one group, their objects are
 * spread into it, and on an equal name the later one wins without a warning, so the order inside a
 * group matters. Three operations are wrapped on their way in: saving the settings and saving the
 * tender policy are completed by a step that shares them, and closing the day is followed by work
 * in the background. The type at the end is derived from the same object, so calls and offers
 * can't drift apart.
 */
import { auth } from '../auth/signIn.ts'
import { users } from '../auth/users.ts'
import { trading } from '../business/money/currencies.ts'
import { payments } from '../business/paymentMethods.ts'
import { settings } from '../business/settings/settings.ts'
import { taxPolicy } from '../business/tax/operations.ts'
import { taxProfileOperations } from '../business/tax/taxProfiles.ts'
import { categories } from '../catalog/categories.ts'
import { preparedMenu } from '../catalog/menu/dayReport.ts'
import { menu } from '../catalog/menu/items.ts'
import { pricing } from '../catalog/pricing.ts'
import { products } from '../catalog/products.ts'
import { catalog } from '../catalog/sellable.ts'
import { subcategories } from '../catalog/subcategories.ts'
import {
  configurationOperations,
  shareSavedSettings,
  shareSavedTenderPolicy,
} from '../connected/configuration/operations.ts'
import { mobile } from '../connected/mobile/access.ts'
import { syncV201 } from '../connected/operations.ts'
import { ownerRequestOperations } from '../connected/owner_commands/operations.ts'
import { recoveryV24 } from '../connected/recovery/recovery.ts'
import { join } from '../connected/staff/join.ts'
import { sharedStaffOperations, signInOperations } from '../connected/staff/operations.ts'
import { transfers } from '../connected/transfers/operations.ts'
import { purchasingAdvances } from '../finance/advances/commands.ts'
import { expenseCategoryOperations } from '../finance/categories.ts'
import { expenseOperations } from '../finance/expenses.ts'
import { staffOperating } from '../finance/staff/requests.ts'
import { background } from '../gateway/context.ts'
import { type Bridge, completedBy, followedBy } from '../gateway/operation.ts'
import { documentIntake } from '../intake/extraction.ts'
import { customerOrders } from '../purchase_orders/requests.ts'
import { quotations } from '../quotations/requests.ts'
import { reportExportOperations } from '../reports/exports.ts'
import { intelligence } from '../reports/insights/dismissals.ts'
import { reportMailOperations } from '../reports/mail/delivery.ts'
import { sendReportAfterClosing } from '../reports/mail/scheduler.ts'
import {
  auditLog,
  dashboard,
  orderListOperations,
  periodOperations,
  pulseOperations,
  salesListOperations,
  summaryOperations,
} from '../reports/operations.ts'
import { sales } from '../sales/checkout.ts'
import { credit } from '../sales/credit/operations.ts'
import { customers } from '../sales/customers.ts'
import { closingOperations } from '../sales/day/closing.ts'
import { historyOperations } from '../sales/history/list.ts'
import { orders } from '../sales/orders/requests.ts'
import { returnOperations } from '../sales/returns/operations.ts'
import { shiftOperations } from '../sales/shifts.ts'
import { backup } from '../services/backups/local.ts'
import { mailedBackupOperations, sendBackupAfterClosing } from '../services/backups/mailed.ts'
import { continuity } from '../services/backups/vault.ts'
import { ownerAddressOperations } from '../services/mail/ownerAddress.ts'
import { policyOperations } from '../services/mail/policy.ts'
import { provisioningOperations } from '../services/mail/provisioning.ts'
import { countOperations } from '../stock/counts.ts'
import { inventory } from '../stock/movements.ts'
import { deliveryOperations, payables } from '../suppliers/operations.ts'
import { suppliers } from '../suppliers/register.ts'
import { tenderPolicy } from '../tenders/policy.ts'
import { tenders } from '../tenders/requests.ts'
import { resetOperations } from './reset.ts'
import { bootstrap, setup } from './setup.ts'
import { system } from './system.ts'
import { workspace } from './workspaceRequests.ts'

/** The closing is answered at once: what it sends out may take long, or fail. */
const closeDay = followedBy(closingOperations.closeDay, ({ businessDate }) => {
  // The business date is handed on with the closing and not taken from the clock, so a day closed
  // after midnight is still reported under its own date. This wrapped closeDay reaches the page
  // only because the control group names it after spreading closingOperations, which holds the
  // plain one under the same name. Named before the spread, it would be replaced, and a closing
  // would send nothing.
  background('closing report delivery', () => sendReportAfterClosing(businessDate))
  // A background call of its own, apart from the report: the two have separate labels and neither
  // is given the other's result. The function is passed as it is, since it needs nothing from the
  // closing.
  background('closing off-device backup', sendBackupAfterClosing)
})

/** Every operation of the application, by group and method, as the page calls them. One line a group. */
export const registry = {
  bootstrap,
  workspace,
  join,
  setup,
  auth: { ...auth, ...signInOperations },
  syncV201: { ...syncV201, ...configurationOperations, ...ownerRequestOperations },
  recoveryV24,
  transfers,
  settings: { ...settings, update: completedBy(settings.update, shareSavedSettings), ...resetOperations },
  trading,
  staffOperating,
  quotations,
  taxPolicy,
  tenderPolicy: { ...tenderPolicy, save: completedBy(tenderPolicy.save, shareSavedTenderPolicy) },
  documentIntake,
  customerOrders,
  purchasingAdvances,
  tenders: { ...taxProfileOperations, ...tenders },
  users: { ...users, ...sharedStaffOperations },
  customers,
  subcategories,
  categories,
  products,
  catalog,
  menu,
  preparedMenu,
  pricing,
  inventory,
  sales: { ...sales, ...historyOperations, ...salesListOperations },
  orders: { ...orders, ...orderListOperations },
  credit,
  payables,
  control: {
    ...shiftOperations,
    ...countOperations,
    ...deliveryOperations,
    ...returnOperations,
    ...closingOperations,
    closeDay,
  },
  finance: { ...expenseCategoryOperations, ...expenseOperations, ...summaryOperations },
  suppliers,
  payments,
  audit: auditLog,
  dashboard,
  intelligence,
  reports: { ...periodOperations, ...reportExportOperations },
  continuity,
  online: {
    ...policyOperations,
    ...provisioningOperations,
    ...ownerAddressOperations,
    ...mailedBackupOperations,
    ...pulseOperations,
    ...reportMailOperations,
  },
  backup,
  mobile,
  system,
}

/**
 * Taken from the registry itself, so an operation that is added, renamed or removed above changes
 * this type with no second list to keep. That works only while the registry has no wider type
 * written on it: declared as a Record with string keys, it would lose the names of its groups and
 * methods here. Being only a type, it costs nothing at run time.
 */
export type BridgeApi = Bridge<typeof registry>
