import type { Db } from '../db/sql.ts'
import type { UserRole } from '../shared/roles.ts'
import type { Session } from '../shared/session.ts'
import type { ReadyJson } from './wire.ts'

declare const typed: unique symbol

/**
 * What the page sends. It must send the declared input, but the handler sees only unknown values, so nothing reaches
 * SQL without a reader from gateway/input.ts.
 */
export type Untrusted<Input = Record<string, unknown>> = { readonly [Key in keyof Input]?: unknown } & {
  readonly [typed]?: Input
}

/** A request before sign-in. */
export interface OpenRequest {
  readonly db: Db
}

export interface Request extends OpenRequest {
  readonly token: string
  readonly session: Session
  /**
   * Call before a wait (a dialog, the network) and call the answer after it: it repeats the access rule and the checks
   * and refuses with the message when the database or its identity changed meanwhile.
   */
  hold(message: string): () => void
}

/** A test made after the access rule, before any work. It refuses by throwing. */
export type Check = (request: Request, input: Untrusted) => void

/**
 * Who may call an operation, and what else must hold; the gateway tests it in this order. `authorize` is a rule finer
 * than the role; it answers the session to go on with.
 */
export type Access = {
  /** For the few inputs that are refused even before the session is looked at. */
  readonly first?: (input: Untrusted) => unknown
  readonly checks?: readonly Check[]
} & (
  | { readonly roles: readonly UserRole[] }
  | { readonly session: true }
  | { readonly authorize: (request: Request) => Session }
)

type Handler = (request: never, input: never) => unknown

export interface Operation<Arguments extends unknown[] = unknown[], Answer = unknown> {
  /** None for the operations before sign-in. */
  readonly access: Access | undefined
  /** A record that is missing reaches the handler empty; a single value as it is. */
  readonly takes: 'record' | 'value'
  readonly run: Handler
  readonly [typed]?: (...args: Arguments) => Answer
}

/** A record whose every member may be missing may be missing itself. */
type Input<Value> = Record<string, never> extends Value ? [input?: Value] : [input: Value]

/** An operation of a signed-in user: session token first, then one input record where the handler takes one. */
export function operation<Answer>(
  access: Access,
  run: (request: Request) => Answer,
): Operation<[token: string], Awaited<Answer>>
export function operation<Value, Answer>(
  access: Access,
  run: (request: Request, input: Untrusted<Value>) => Answer,
): Operation<[token: string, ...Input<Value>], Awaited<Answer>>
export function operation(access: Access, run: Handler): Operation<never[]> {
  return { access, takes: 'record', run }
}

/** The few operations whose second argument is a single value: `onValue<number>()(access, (request, id) => …)`. */
export function onValue<Value>() {
  return <Answer>(
    access: Access,
    run: (request: Request, value: unknown) => Answer,
  ): Operation<[token: string, value: Value], Awaited<Answer>> => ({ access, takes: 'value', run })
}

/** An operation before sign-in: no token. */
export function openOperation<Answer>(run: (request: OpenRequest) => Answer): Operation<[], Awaited<Answer>>
export function openOperation<Value, Answer>(
  run: (request: OpenRequest, input: Untrusted<Value>) => Answer,
): Operation<Input<Value>, Awaited<Answer>>
export function openOperation(run: Handler): Operation<never[]> {
  return { access: undefined, takes: 'record', run }
}

/** The same operation, after whose success something of a higher floor begins. */
export function followedBy<Arguments extends unknown[], Answer>(
  first: Operation<Arguments, Answer>,
  next: (answer: Answer) => void,
): Operation<Arguments, Answer> {
  return {
    ...first,
    async run(request, input) {
      const answer = (await first.run(request, input)) as Answer
      next(answer)
      return answer
    },
  }
}

/** The same operation, whose answer waits for the work of a higher floor and takes in what that has to say. */
export function completedBy<Arguments extends unknown[], Answer extends object, More extends object>(
  first: Operation<Arguments, Answer>,
  next: (request: Request) => Promise<More>,
): Operation<Arguments, Answer & More> {
  const { access, takes, run } = first
  return {
    access,
    takes,
    run: async (request, input) => ({ ...((await run(request, input)) as Answer), ...(await next(request)) }),
  }
}

type Received<Answer> = Answer extends ReadyJson<infer Value> ? Value : Answer

/** The page's side of a registry: the same groups and methods, each answering later. */
export type Bridge<Registry> = {
  readonly [Group in keyof Registry]: {
    readonly [Method in keyof Registry[Group]]: Registry[Group][Method] extends Operation<infer Arguments, infer Answer>
      ? (...args: Arguments) => Promise<Received<Answer>>
      : never
  }
}
