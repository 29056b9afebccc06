/*
 * Builds one snapshot of the synchronization for display. The stored state, enrolment and cursor
 * are joined with counts taken from the outbox, the inbox, the quarantine and the stock at the
 * moment of the call. Nothing is cached between calls, and empty state fields get a fallback such
 * as 'offline' or 'compatible', so the reader need not handle them.
 */
import { all, type Db, value } from '../db/sql.ts'
import { identity } from '../journal/outbox.ts'
import { customerAccountOvercollectionReviewV24 } from '../sales/credit/accounts.ts'
import { credential } from './credential.ts'
import { openQuarantine } from './quarantine.ts'
import { sharingLocalV24, sharingPendingCountsV24 } from './sharing.ts'
import { syncCursor, syncEnrollment, syncState } from './state.ts'

interface OversoldProduct {
  readonly id: number
  readonly name: string
  readonly sku: string | null
  readonly unit: string
  readonly stock: number
}

/** Two devices that were apart may each have sold the last piece. Both sales stand: the owner is shown the worst. */
function negativeStockReviewV24(db: Db): { count: number; products: OversoldProduct[] } {
  // The small margin keeps remainders of fractional arithmetic out: a stock of -0.0000001 is not
  // reported, one of -0.001 is. The ascending order puts the largest shortage first, which the cut
  // to five below relies on.
  const products = all<OversoldProduct>(
    db,
    `SELECT id, name, sku, unit, stock_quantity AS stock FROM products
     WHERE stock_quantity < -0.0000005 AND item_type <> 'menu' ORDER BY stock_quantity, id`,
  )
  // The count is taken before the cut, so eight oversold products give a count of 8 with five
  // rows.
  return { count: products.length, products: products.slice(0, 5) }
}

/** Where the connected mode stands. It only reads. */
export function statusV201(db: Db) {
  const state = syncState(db)
  const enrolment = syncEnrollment(db)
  // Read once, so that the total and the counts by reason below describe the same entries.
  const open = openQuarantine(db)
  const refused = (why: string) => open.filter(({ source, reason }) => source === 'outbox' && reason === why).length
  // Kept apart because it is reported twice: with two invalid and three expired proofs,
  // `financialProofBlocked` is 5 and `financialProofExpired` is 3. The two must not be added up.
  const financialProofExpired = refused('financial_actor_lease_expired')
  return {
    status: state.status || 'offline',
    ...sharingPendingCountsV24(db),
    quarantined: open.length,
    financialProofBlocked: refused('financial_actor_proof_invalid') + financialProofExpired,
    financialProofExpired,
    inboxPending: value<number>(db, 'SELECT COUNT(*) FROM v2_sync_inbox WHERE applied_at IS NULL') ?? 0,
    cursor: syncCursor(db).cursor || '0',
    negativeStock: negativeStockReviewV24(db),
    customerCreditReview: customerAccountOvercollectionReviewV24(db),
    blockedEventPosition: state.blocked_event_position || null,
    blockedEventType: state.blocked_event_type || null,
    compatibilityState: state.compatibility_state || 'compatible',
    lastSynced: state.last_success_at,
    lastError: state.last_error,
    lastErrorCode: state.last_error_code,
    authPaused: state.auth_paused !== 0,
    enrolled: !!enrolment.enrolled_at && !enrolment.revoked_at && credential() !== undefined,
    serverUrl: enrolment.server_url,
    deviceId: identity(db).deviceId,
    cloudSharing: sharingLocalV24(db) ?? null,
  }
}
