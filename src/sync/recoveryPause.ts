import { isJobRunning } from '../gateway/scheduler.ts'

/** While a recovery replaces the database and its identity, no pass runs. */
let paused = false

export const isPausedForRecovery = () => paused

export function pauseSyncForRecoveryV201(): void {
  if (isJobRunning('sync'))
    throw new Error('Synchronization is active; retry recovery after the current sync pass finishes')
  paused = true
}

export function resumeSyncAfterRecoveryV201(): void {
  paused = false
}
