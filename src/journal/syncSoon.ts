import { background } from '../gateway/context.ts'
import { runJob } from '../gateway/scheduler.ts'

/** Starts a sync pass without waiting for it. It may be called inside a transaction: the pass begins after its end. */
export function syncSoon(): void {
  background('sync', () => runJob('sync'))
}
