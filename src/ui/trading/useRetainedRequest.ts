import { useState } from 'react'
import { SESSION_EXPIRED } from '../../shared/session.ts'
import { messageOf, newRequestId } from '../kit/index.ts'

/**
 * Holds a request from its first sending until it succeeds. One that failed may have been recorded all the same, with
 * only its answer lost: sent again as it was, it is recorded once. Call `send` and `retry` inside `useAction`.
 */
export function useRetainedRequest<Request, Answer>(deliver: (request: Request) => Promise<Answer>) {
  const [pending, setPending] = useState<Request>()

  async function attempt(request: Request): Promise<Answer> {
    setPending(request)
    try {
      const answer = await deliver(request)
      setPending(undefined)
      return answer
    } catch (error) {
      // It was not even read. One that was sent before stays: that time it may have been recorded.
      if (messageOf(error) === SESSION_EXPIRED) setPending(pending)
      throw error
    }
  }

  return {
    pending,
    /** The form's fields must not change now: they would show something else than is sent. */
    locked: pending !== undefined,
    /** Repeats the request that is held, else builds one. Nothing is held when `build` throws. */
    send: async (build: (requestId: string) => Request) => attempt(pending ?? build(newRequestId())),
    /** For a button that stands apart from the form; none while nothing is held. */
    retry: pending === undefined ? undefined : () => attempt(pending),
    drop: () => setPending(undefined),
  }
}
