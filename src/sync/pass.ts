import { sqlTime } from '../db/clock.ts'
import { getDb } from '../db/connection.ts'
import { holdDatabase } from '../db/hold.ts'
import { getDatabasePath } from '../db/open.ts'
import { type Db, tx } from '../db/sql.ts'
import { isJobRunning, type Job, runJob } from '../gateway/scheduler.ts'
import { takeLock } from '../platform/lock.ts'
import { logFault } from '../platform/log.ts'
import { messageOf } from '../shared/messageOf.ts'
import { recoverUnitConstraintBlockV24 } from './conflicts.ts'
import { queuePublications } from './publications.ts'
import { pullRemote } from './pull.ts'
import { completeBootstrapIfReady, pushPending } from './push.ts'
import { openQuarantine, type Quarantined } from './quarantine.ts'
import { backOff, releaseBackOff } from './queue.ts'
import { isPausedForRecovery } from './recoveryPause.ts'
import { seedIfNeeded } from './seeding.ts'
import { refreshCloudSharingV24, sharingPendingCountsV24 } from './sharing.ts'
import { isPullBlocked, isSyncStopped, type SyncErrorCode, setState, syncState } from './state.ts'
import { deviceCall, type Link, openLink, PassEnded } from './transport.ts'

/** What a higher floor adds to every pass. The steps of one stage run in the order of their list. */
export type PassStep =
  /** Before anything is written. Unless it answers true, the pass ends without a word. */
  | { readonly stage: 'gate'; readonly run: (link: Link) => Promise<boolean> }
  /**
   * Once the server has answered; after what was done here has left; after a pull that was not blocked. A failure is the
   * step's own to record.
   */
  | { readonly stage: 'afterPolicy' | 'beforePull' | 'afterPull'; readonly run: (link: Link) => Promise<unknown> }

/** Answers false where a gate stays shut. */
async function runStage(link: Link, steps: readonly PassStep[], stage: PassStep['stage']): Promise<boolean> {
  for (const step of steps.filter((step) => step.stage === stage)) {
    const answer = await step.run(link).catch((error) => {
      if (error instanceof PassEnded) throw error
      logFault('sync', error)
    })
    link.assertHeld()
    if (stage === 'gate' && answer !== true) return false
  }
  return true
}

function errorCodeOf({ reason, source }: Quarantined): SyncErrorCode {
  if (/^(stale_entity_version$|entity_version_conflict$|STALE_REMOTE_)/.test(reason)) return 'stale_entity_version'
  return source === 'inbox' ? 'inbox_apply_blocked' : 'outbox_rejected'
}

function recordSuccess(db: Db): void {
  const [oldest] = openQuarantine(db)
  const progress = sharingPendingCountsV24(db).pending > 0 ? 'syncing' : 'up_to_date'
  setState(db, {
    status: oldest ? 'needs_attention' : progress,
    last_success_at: sqlTime(),
    last_error: oldest?.reason ?? null,
    last_error_code: oldest ? errorCodeOf(oldest) : null,
  })
}

function recordFailure(db: Db, error: unknown): void {
  const failure = messageOf(error).slice(0, 500)
  tx(db, () => {
    // The owner is asked for as long as the state names the conflict.
    if (!isPullBlocked(db)) setState(db, { status: 'offline', last_error: failure, last_error_code: 'transport_error' })
    backOff(db, failure)
  })
}

async function exchange(link: Link, steps: readonly PassStep[]): Promise<void> {
  const { db } = link
  recoverUnitConstraintBlockV24(db)
  if (!(await runStage(link, steps, 'gate'))) return
  if (isSyncStopped(db)) return
  setState(db, { ...(!isPullBlocked(db) && { status: 'syncing' }), last_attempt_at: sqlTime() })
  await refreshCloudSharingV24(link, deviceCall)
  await runStage(link, steps, 'afterPolicy')
  releaseBackOff(db)
  await seedIfNeeded(link)
  await queuePublications(link)
  await pushPending(link)
  await completeBootstrapIfReady(link)
  await runStage(link, steps, 'beforePull')
  // Asked only now, as he may have chosen meanwhile. Another pull would fetch the same page every five seconds.
  if (isPullBlocked(db) || (await pullRemote(link))) return
  await runStage(link, steps, 'afterPull')
  recordSuccess(db)
}

/**
 * Of several windows on one database, one passes at a time, and the others leave that pass out: two at once would each
 * settle the same refused edit. A failure is written into the state, where the owner's panel finds it.
 */
async function runPass(steps: readonly PassStep[]): Promise<void> {
  if (isPausedForRecovery()) return
  const db = getDb()
  const isHeld = holdDatabase(db)
  let letGo: (() => void) | undefined
  try {
    const link = openLink(db)
    if (link) {
      letGo = takeLock(`${getDatabasePath()}.syncing`)
      if (letGo) await exchange(link, steps)
    }
    // Most businesses never connect: their disk is left alone.
    else if (syncState(db).status !== 'offline') setState(db, { status: 'offline' })
  } catch (error) {
    logFault('sync', error)
    if (!(error instanceof PassEnded) && isHeld()) recordFailure(db, error)
  } finally {
    letGo?.()
  }
}

export const syncJob = (steps: readonly PassStep[]): Job => ({
  name: 'sync',
  label: 'Quillmart sync',
  first: 750,
  every: 5000,
  run: () => runPass(steps),
})

/** Runs a pass and waits for its end; one that runs already is not waited for. */
export async function syncNowV201(): Promise<void> {
  if (!isJobRunning('sync')) await runJob('sync')
}
