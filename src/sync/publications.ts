import { randomUUID } from 'node:crypto'
import { now } from '../db/clock.ts'
import type { Db } from '../db/sql.ts'
import { advancePublicationAllowedV12, queuePurchasingAdvanceProjectionsV12 } from '../finance/advances/projection.ts'
import { identity } from '../journal/outbox.ts'
import {
  hasInactiveQuotationQuarantineV24,
  recoverQuotationCapabilityQuarantineV24,
} from '../journal/quotationEvents.ts'
import { logFault } from '../platform/log.ts'
import {
  hasCustomerOrders,
  poPublicationAllowedV11,
  queueCustomerOrderProjectionsV11,
} from '../purchase_orders/peers/publication.ts'
import { messageOf } from '../shared/messageOf.ts'
import { recallLostRevisions } from './lostRevisions.ts'
import { closeQuarantine, openQuarantine, quarantine } from './quarantine.ts'
import { inTurns, type Link, PassEnded, send } from './transport.ts'

/** Records that the pass itself turns into events, once the server says that every device of the branch takes them. */
interface Publication {
  /** What the reason of a failure begins with. */
  readonly label: string
  /** Whether there is anything to ask the server for; always, if nothing is said. */
  readonly isNeeded?: (db: Db) => boolean
  readonly isAllowed: (bootstrap: unknown) => boolean
  readonly queue: (link: Link) => unknown
}

const publications: readonly Publication[] = [
  {
    label: 'CUSTOMER_PO_PUBLICATION',
    isNeeded: hasCustomerOrders,
    isAllowed: poPublicationAllowedV11,
    queue: (link) => queueCustomerOrderProjectionsV11(link.db, identity(link.db), (ids) => inTurns(link, ids)),
  },
  {
    label: 'ADVANCE_PUBLICATION',
    isAllowed: advancePublicationAllowedV12,
    queue: ({ db }) => queuePurchasingAdvanceProjectionsV12(db, identity(db)),
  },
]

const ACTIVATION_LIFETIME = 60_000
const activations = new Map<Publication, { scope: string; takenAt: number; allowed: boolean }>()

async function isActivated(link: Link, publication: Publication): Promise<boolean> {
  const { businessId, branchId, dataEpoch } = identity(link.db)
  const scope = [link.serverUrl, businessId, branchId, dataEpoch].join(':')
  const known = activations.get(publication)
  if (known?.scope === scope && Math.abs(now().getTime() - known.takenAt) <= ACTIVATION_LIFETIME) return known.allowed
  const answer = await send(link, '/bootstrap')
  if (answer.ok && !answer.isJson) throw new Error('BOOTSTRAP_INVALID_ANSWER')
  const allowed = answer.ok && publication.isAllowed(answer.body)
  activations.set(publication, { scope, takenAt: now().getTime(), allowed })
  return allowed
}

/** A record that can't be published holds up nothing else: the owner is told, until it can. */
async function queueOrReport(link: Link, { label, queue }: Publication): Promise<void> {
  const { db } = link
  try {
    await queue(link)
    closeQuarantine(db, 'reason GLOB ?', `${label}: *`)
  } catch (error) {
    if (error instanceof PassEnded) throw error
    logFault(`sync ${label}`, error)
    const reason = `${label}: ${messageOf(error).slice(0, 240)}`
    if (openQuarantine(db, 'reason = ?', reason).length === 0)
      quarantine(db, { eventId: randomUUID(), source: 'outbox', reason, payload: {} })
  }
}

/** Quotations that the server refused because the branch did not take them yet go again once it does. */
async function releaseQuotations(link: Link): Promise<void> {
  if (!hasInactiveQuotationQuarantineV24(link.db)) return
  const answer = await send(link, '/bootstrap')
  if (answer.ok) recoverQuotationCapabilityQuarantineV24(link.db, answer.body)
}

export async function queuePublications(link: Link): Promise<void> {
  await recallLostRevisions(link)
  await releaseQuotations(link)
  for (const publication of publications)
    if ((publication.isNeeded?.(link.db) ?? true) && (await isActivated(link, publication)))
      await queueOrReport(link, publication)
}
