import { AsyncLocalStorage } from 'node:async_hooks'
import type { Session } from '../shared/session.ts'

/** What belongs to one request, reachable from everything that its handler calls, also after a wait. */
export interface RequestContext {
  /** The session that the request was made under, once it was checked. */
  session?: Session
}

const contexts = new AsyncLocalStorage<RequestContext>()

export function runInRequest<Result>(work: () => Result): Result {
  return contexts.run({}, work)
}

export function requestContext(): RequestContext | undefined {
  return contexts.getStore()
}

/** What the work does, also after a wait, is done in nobody's name. */
export function outsideRequest<Result>(work: () => Result): Result {
  return contexts.exit(work)
}

/** Starts work that outlives its request: outside the request's context, with its failure logged under the label. */
export function background(label: string, work: () => unknown): void {
  outsideRequest(() => {
    setImmediate(async () => {
      try {
        await work()
      } catch (error) {
        console.error(`Quillmart ${label}:`, error)
      }
    })
  })
}
