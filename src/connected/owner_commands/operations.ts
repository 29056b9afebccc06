/*
 * Lets the owner list the requests waiting on this desktop and decide one of them. Listing reads
 * only the local store, while a decision first fetches a fresh delivery, then approves or rejects,
 * then tries to post the receipt. A request whose receipt is still unconfirmed is not decided
 * again, but its receipt is posted once more.
 */
import { getDb } from '../../db/connection.ts'
import type { Db } from '../../db/sql.ts'
import { asText } from '../../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { identity } from '../../journal/outbox.ts'
import { connectedAccessV201 } from '../../sync/credential.ts'
import { approveOwnerCommandV1 } from './approval.ts'
import { refreshOwnerRequestsV1 } from './channel.ts'
import { kindOf, type OwnerCommand, type RequestTarget } from './kinds.ts'
import { type OwnerCommandReceipt, pendingOwnerCommandsV1, pendingOwnerReceiptsV1 } from './store.ts'

export type OwnerRequest = OwnerCommand & { readonly target: RequestTarget | null }

export interface OwnerRequestList {
  readonly requests: readonly OwnerRequest[]
  /** The receipts that the cloud has not confirmed. */
  readonly unconfirmed: number
}

type OwnerRequestDecision = Pick<OwnerCommandReceipt, 'state' | 'reason'> & Pick<OwnerRequestList, 'unconfirmed'>

const NO_LONGER_OPEN = 'This request is no longer awaiting approval on this device. Refresh requests.'

/**
 * The store lists at most 100 receipts, so the count drawn from this goes no higher.
 */
const unconfirmedOf = (db: Db) => pendingOwnerReceiptsV1(db, identity(db))

function localOwnerRequestsV1(db: Db): OwnerRequestList {
  const requests = pendingOwnerCommandsV1(db, identity(db)).map((command) => ({
    ...command,
    target: kindOf(command).target?.(db, command.payload) ?? null,
  }))
  return { requests, unconfirmed: unconfirmedOf(db).length }
}

/** Begins with a delivery of its own: a request that the owner has withdrawn meanwhile is not carried out. */
async function decideAfresh({ db, session, hold }: Request, id: string, reject: boolean): Promise<OwnerCommandReceipt> {
  // Read before the wait, so the approval can compare the identity of that moment with the current
  // one.
  const own = identity(db)
  const again = hold(NO_LONGER_OPEN)
  const delivered = await refreshOwnerRequestsV1(db)
  again()
  // The list is also empty when the cloud does not offer the channel, so nothing can be decided
  // then.
  if (!delivered.includes(id)) throw new Error(NO_LONGER_OPEN)
  return approveOwnerCommandV1(db, session, own, { id, reject })
}

async function approveOwnerRequest(
  request: Request,
  input: Untrusted<{ id: string; reject?: boolean }>,
): Promise<OwnerRequestDecision> {
  const { db } = request
  // Refuses on a desktop that is not enrolled.
  connectedAccessV201()
  const id = asText(input.id)
  // The stored decision stands, even if the input now asks for the opposite.
  const decided = unconfirmedOf(db).find((waiting) => waiting.id === id)?.receipt
  const { state, reason } = decided ?? (await decideAfresh(request, id, input.reject === true))
  // The receipt is stored: if it doesn't get through now, a later pass takes it.
  await refreshOwnerRequestsV1(db).catch(() => {})
  // Asks getDb() again, as another database may have been opened during the wait.
  return { state, reason, unconfirmed: unconfirmedOf(getDb()).length }
}

const owner = { roles: ['owner'] } as const

export const ownerRequestOperations = {
  ownerRequests: operation(owner, ({ db }) => localOwnerRequestsV1(db)),
  approveOwnerRequest: operation(owner, approveOwnerRequest),
}
