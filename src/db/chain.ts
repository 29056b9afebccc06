import { migrateSyncV201 } from '../sync/journal.ts'
import { dropOrphanedV2CaptureTriggers, ensureSchema } from './baseSchema.ts'
import { migrateTenderPolicyV24 } from '../tenders/policy.ts'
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
  migrateTenderPolicyV24,
  migrateSyncV201,
]

/** These run after that transaction, on the open connection. */
export const lateMigrations: readonly ((db: Db) => void)[] = [createHotIndexes]
