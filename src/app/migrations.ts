/*
 * Puts the steps that bring a database up to date into two ordered lists and exports them as one
 * chain, which startBackEnd passes to initDatabase. Order carries meaning: the old capture
 * triggers go before the base schema is ensured, and the indexes come after every step that may
 * create a table. A new step belongs behind those whose tables it uses and before
 * createHotIndexes, and it has to bear being run again on a database that already has its result.
 * migrateTradingMoneyV24 has a second caller: the business reset runs it on emptied tables, inside
 * its own transaction, so it must work there too.
 */
import { migrateManagedStaff } from '../auth/managed/tables.ts'
import { migrateTradingMoneyV24 } from '../business/money/tables.ts'
import { migrateBusinessNameSyncV24 } from '../business/settings/sharedName.ts'
import { migrateTaxAssignmentsV24 } from '../business/tax/assignments.ts'
import { migrateTaxBulkV24 } from '../business/tax/bulkChanges.ts'
import { migrateTaxDelegationsV24 } from '../business/tax/delegation.ts'
import { migrateTaxPolicyV24 } from '../business/tax/groupTables.ts'
import { migrateTaxSaleSnapshotsV24 } from '../business/tax/saleSnapshots.ts'
import { migrateTaxProfiles } from '../business/tax/taxProfiles.ts'
import { migrateTenderPolicyV24 } from '../business/tenderPolicy.ts'
import { migrateUnitsV3 } from '../business/units/tables.ts'
import { migrateSubcategories } from '../catalog/subcategories.ts'
import { migrateBusinessConfigurationV24 } from '../connected/configuration/state.ts'
import { migrateOwnerCommandsV1 } from '../connected/owner_commands/store.ts'
import { migrateSharedStaff } from '../connected/staff/tables.ts'
import { migrateTransfersV4 } from '../connected/transfers/tables.ts'
import { dropOrphanedV2CaptureTriggers, ensureSchema } from '../db/baseSchema.ts'
import { migrateFoundation } from '../db/identity.ts'
import { createHotIndexes } from '../db/indexes.ts'
import type { Chain } from '../db/open.ts'
import { rememberReferences } from '../db/references.ts'
import { migratePurchasingAdvanceSyncV12, migratePurchasingAdvancesV24 } from '../finance/advances/tables.ts'
import { migrateStaffOperatingExpensesV24 } from '../finance/staff/tables.ts'
import { migrateTenderIntakeV24 } from '../intake/evidence.ts'
import { migrateSyncV201 } from '../journal/journal.ts'
import { migrateCustomerOrdersV24 } from '../purchase_orders/tables.ts'
import { makeQuotationCustomerOptional, migrateQuotationV24 } from '../quotations/tables.ts'
import { migrateInsightDismissals } from '../reports/insights/dismissals.ts'
import { migrateCustomerAccountsV24 } from '../sales/credit/collections.ts'
import { migrateSales } from '../sales/tables.ts'
import { migrateBackupTries } from '../services/backups/retries.ts'
import { migrateStockLedger } from '../stock/ledger.ts'
import { migrateRemoteRecords } from '../sync/inbound/tables.ts'
import { migrateTenderV24 } from '../tenders/tables.ts'

/**
 * The one ordered list of migrations. Each creates what is missing and leaves what exists, so the whole list runs at
 * every start, in one transaction.
 */
const migrations: Chain['migrations'] = [
  dropOrphanedV2CaptureTriggers,
  ensureSchema,
  migrateStaffOperatingExpensesV24,
  migrateFoundation,
  migrateTradingMoneyV24,
  migrateTenderPolicyV24,
  migrateTaxProfiles,
  migrateTenderV24,
  migrateTenderIntakeV24,
  migrateSales,
  migrateStockLedger,
  migrateSubcategories,
  migrateSyncV201,
  migrateRemoteRecords,
  migrateUnitsV3,
  migrateTransfersV4,
  migrateOwnerCommandsV1,
  migrateTaxPolicyV24,
  migrateTaxAssignmentsV24,
  migrateTaxBulkV24,
  migrateTaxSaleSnapshotsV24,
  migrateTaxDelegationsV24,
  migrateCustomerAccountsV24,
  migratePurchasingAdvancesV24,
  migratePurchasingAdvanceSyncV12,
  migrateInsightDismissals,
  migrateQuotationV24,
  migrateCustomerOrdersV24,
  migrateBusinessNameSyncV24,
  migrateBusinessConfigurationV24,
  migrateManagedStaff,
  migrateSharedStaff,
  migrateBackupTries,
  createHotIndexes,
]

/** These run after that transaction, on the open connection. The last one stays last. */
const lateMigrations: Chain['lateMigrations'] = [makeQuotationCustomerOptional, rememberReferences]

/**
 * startBackEnd gives this to initDatabase before it finishes an interrupted restore, offers
 * operations or schedules jobs, so those may count on the tables being there. Which list a step
 * stands in decides what its failure undoes: an error in the first takes back that whole
 * transaction, while an error in a late step, say makeQuotationCustomerOptional, leaves the work
 * of the first list in place.
 */
export const chain: Chain = { migrations, lateMigrations }
