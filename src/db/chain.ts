import { migrateTradingMoneyV24 } from '../business/money/tables.ts'
import { migrateUnitsV3 } from '../business/units/tables.ts'
import { migrateSyncV201 } from '../sync/journal.ts'
import { migrateTenderPolicyV24 } from '../tenders/policy.ts'
import { dropOrphanedV2CaptureTriggers, ensureSchema } from './baseSchema.ts'
import { migrateFoundation } from './identity.ts'
import { createHotIndexes } from './indexes.ts'
import type { Db } from './sql.ts'

/**
 * The one ordered list of migrations. Each creates what is missing and leaves what exists, so the whole list runs at
 * every start, in one transaction.
 */
export const migrations: readonly ((db: Db) => void)[] = [
  dropOrphanedV2CaptureTriggers,
  ensureSchema,
  migrateFoundation,
  migrateTradingMoneyV24,
  migrateTenderPolicyV24,
  migrateSyncV201,
  migrateUnitsV3,
]

/** These run after that transaction, on the open connection. */
export const lateMigrations: readonly ((db: Db) => void)[] = [createHotIndexes]
