import { requireRole, requireSession } from '../auth/sessions.ts'
import { checkpointWhenQuiet } from '../db/checkpoints.ts'
import { getDb } from '../db/connection.ts'
import { holdDatabase } from '../db/hold.ts'
import type { Db } from '../db/sql.ts'
import { isOwnAddress, type OwnPage, type Sender } from '../platform/page.ts'
import { platform } from '../platform/platform.ts'
import { SESSION_EXPIRED, type Session } from '../shared/session.ts'
import { runInRequest } from './context.ts'
import { recordOf } from './input.ts'
import type { Access, Operation, Request, Untrusted } from './operation.ts'

const operations = new Map<string, Operation>()

/** The start hands over every operation by group and method, so that this floor knows no subject. */
export function offerOperations(registry: Readonly<Record<string, object>>): void {
  for (const [group, methods] of Object.entries(registry))
    for (const [method, operation] of Object.entries(methods)) operations.set(`${group}.${method}`, operation)
}

/** The application's own page, once the start has chosen it. */
let trustedPage: OwnPage | undefined

export function trustPage(page: OwnPage): void {
  trustedPage = page
}

/** Only the application's own page, in its own window and in no embedded frame, is answered. */
export function trustedIpcRenderer(sender: Sender): boolean {
  if (!trustedPage || !sender.window || !sender.mainFrame) return false
  return isOwnAddress(trustedPage, sender.address || sender.pageAddress)
}

function admit(access: Access, token: unknown, input: Untrusted, db: Db): { session: Session; token: string } {
  access.first?.(input)
  const checked = 'roles' in access ? requireRole(token, access.roles) : requireSession(token)
  const request = { db, token: token as string, session: checked, hold: neverHolds }
  const session = 'authorize' in access ? access.authorize(request) : checked
  for (const check of access.checks ?? []) check({ ...request, session }, input)
  return { session, token: token as string }
}

const neverHolds = () => {
  throw new Error('A check cannot wait')
}

function serve(operation: Operation, args: readonly unknown[]): unknown {
  const db = getDb()
  const { access, takes } = operation
  const run = operation.run as (request: unknown, input: unknown) => unknown
  if (!access) return run({ db }, recordOf(args[0]))
  const [token, given] = args
  const input = takes === 'record' ? recordOf(given) : given
  const checked = recordOf(input)
  const request: Request = {
    db,
    ...admit(access, token, checked, db),
    hold(message) {
      const isSame = holdDatabase(db)
      return () => {
        if (!isSame()) throw new Error(message)
        admit(access, token, checked, db)
      }
    },
  }
  return run(request, input)
}

/**
 * Answers one request of the page: plain data, or a failure whose message is written for the user. When the request's
 * session has ended, the page is told at once, with the token, so that it leaves its protected screens.
 */
export async function handleRequest(
  sender: Sender,
  group: string,
  method: string,
  args: readonly unknown[],
): Promise<unknown> {
  if (!trustedIpcRenderer(sender)) throw new Error('Blocked IPC request from an untrusted renderer')
  const operation = operations.get(`${group}.${method}`)
  if (!operation) throw new Error(`Unknown operation ${group}.${method}`)
  try {
    return await runInRequest(() => serve(operation, args))
  } catch (error) {
    const [token] = args
    const expired = error instanceof Error && error.message === SESSION_EXPIRED
    if (expired && typeof token === 'string' && `${group}.${method}` !== 'auth.logout') platform().sessionExpired(token)
    throw error
  } finally {
    checkpointWhenQuiet()
  }
}
