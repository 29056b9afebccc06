import { guardSession } from '../auth/managed/access.ts'
import { setSessionAuthorityGuardV24 } from '../auth/sessions.ts'
import { finishInterruptedRestore } from '../connected/recovery/recovery.ts'
import { withFileAlone } from '../db/copy.ts'
import { initDatabase } from '../db/open.ts'
import { offerOperations, trustPage } from '../gateway/gateway.ts'
import { schedule } from '../gateway/scheduler.ts'
import type { OwnPage } from '../platform/page.ts'
import { jobs } from './jobs.ts'
import { chain } from './migrations.ts'
import { registry } from './operations.ts'

/** Opens the business and hands the lists that name every subject to the floors that run them. No timer starts here. */
export function startBackEnd(folder: string, page: OwnPage): void {
  initDatabase(folder, chain)
  finishInterruptedRestore()
  setSessionAuthorityGuardV24(guardSession)
  offerOperations(registry)
  for (const job of jobs) schedule(job)
  trustPage(page)
}

/** Waits for a backup that is being made, and for nothing that needs a person: nobody sees the program any more. */
export function endBackEnd(): Promise<void> {
  return withFileAlone(() => {})
}
