import type { Job } from '../gateway/scheduler.ts'

/** What runs in the background, in the order in which it is started: sync, vault, mailed backups, reports, notices. */
export const jobs: readonly Job[] = []
