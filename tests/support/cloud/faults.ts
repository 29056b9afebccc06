import { randomUUID } from 'node:crypto'
import type { Call, CloudState, Json, Reply } from './model.ts'

/** What goes wrong with one call. */
export interface Fault {
  /** Answered in place of doing anything. */
  readonly reply?: Reply
  /** Changes the call, or the server, before the work. */
  readonly before?: (call: Call, state: CloudState) => unknown
  /** Runs between the work and its answer, whose body it may change. */
  readonly after?: (body: Json) => unknown
  /** Where the connection is cut. */
  readonly cut?: 'before the work' | 'after the work'
  /** Half of the answer is sent, and the connection is cut once this has ended. */
  readonly stall?: () => unknown
}

export const faults = {
  noConnection: { cut: 'before the work' },
  lostAnswer: { cut: 'after the work' },
  redirect: { reply: { status: 307, headers: { location: '/api/v2/elsewhere' }, body: {} } },
  /** From something on the way, such as a filter: the cloud never hears the call. */
  webPage: (status = 200): Fault => ({
    reply: { status, body: Buffer.from('\r\n<html>Welcome to our network</html>') },
  }),
  answer: (status: number, body: Json = {}): Fault => ({ reply: { status, body } }),
  /** To sell, edit or kill in the middle of a pass. */
  meanwhile: (work: () => unknown): Fault => ({ after: work }),
  /** Without an end of its own it stalls until the desktop gives up or is killed. */
  stalls: (meanwhile: () => unknown = () => new Promise(() => {})): Fault => ({ stall: meanwhile }),
  /** For a push: all is stored, but only the first events get their receipt. */
  someReceipts: (count: number): Fault => ({ after: (body) => body.receipts?.splice(count) }),
  /** For a pull: the page begins so many entries before the cursor. */
  repeatedEntries: (count: number): Fault => ({
    before: ({ query }) => query.set('after', String(Math.max(0, Number(query.get('after')) - count))),
  }),
  /** For a pull: the last event of the type stands in the journal once more, under a new id. */
  factAgain: (eventType: string): Fault => ({
    before(_, { journal }) {
      const fact = journal.findLast(({ event_type }) => event_type === eventType)
      if (fact) journal.push({ ...fact, event_id: randomUUID(), idempotency_key: randomUUID() })
    },
  }),
} as const satisfies Record<string, Fault | ((...args: never[]) => Fault)>
