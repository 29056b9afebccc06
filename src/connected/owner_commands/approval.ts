/*
 * Decides one stored owner command on this desktop and writes the receipt that tells the outcome.
 * Identity, role, stored text and freshness are checked first, then one transaction runs the
 * kind's check and apply and stores the receipt with the change. Refusals travel as
 * OwnerRequestRejected and end as a rejected or expired receipt, while other errors pass on to the
 * caller. Times follow the cloud's clock, estimated from the latest delivery.
 */
import { activeRoleOf } from '../../auth/activeRole.ts'
import { now } from '../../db/clock.ts'
import { ensureEntityGlobalIdV24 } from '../../db/globalIds.ts'
import type { InstallationIdentity } from '../../db/identity.ts'
import { type Db, tx } from '../../db/sql.ts'
import { sha256 } from '../../gateway/fingerprint.ts'
import type { Session } from '../../shared/session.ts'
import { decode, FRESH_FOR, sameScope } from './delivery.ts'
import { kindOf, type OwnerCommand, type OwnerCommandKind, OwnerRequestRejected, rejectUnless } from './kinds.ts'
import { commandTime, uuid } from './rules.ts'
import {
  assertCurrentIdentity,
  type OwnerCommandReceipt,
  type StoredCommand,
  storedCommand,
  writeReceipt,
} from './store.ts'

const EXPIRED = 'command_expired'

/** What the local rules refuse is refused for good. A failure of the database says nothing of the request. */
function applyLocally<Name extends OwnerCommandKind>(db: Db, session: Session, command: OwnerCommand<Name>): object {
  // The check stays outside the try, so its refusal codes reach the receipt unchanged. Only errors
  // of apply are turned into local_validation_failed.
  const { check, apply } = kindOf(command)
  check?.(db, command.payload)
  try {
    return { kind: command.kind, ...apply(db, session, command) }
  } catch (error) {
    if (error instanceof OwnerRequestRejected || (error as { errcode?: number }).errcode !== undefined) throw error
    throw new OwnerRequestRejected('local_validation_failed')
  }
}

/** The cloud's clock now, counted on from the latest delivery. Refuses unless that was a moment ago. */
function cloudTime(stored: StoredCommand, expiry: number, time: number): number {
  // A negative age means that this desktop's clock was set back since the delivery. Delivered at
  // 100,000 ms, a command can be approved at 104,000 (age 4,000) but not at 116,000 (age 16,000).
  const age = time - stored.received_at_ms
  if (age < 0 || age > FRESH_FOR) throw new Error('fresh_connected_approval_required')
  const estimate = commandTime(stored.server_time, 'round up') + age
  // The later of the two clocks decides. This is a plain Error, so no receipt is written and the
  // command stays pending.
  if (Math.max(estimate, time) >= expiry) throw new Error(EXPIRED)
  return estimate
}

/** Decides a command once: what it changes and its receipt are one transaction. Any other failure leaves it pending. */
export function approveOwnerCommandV1(
  db: Db,
  session: Session,
  identity: InstallationIdentity,
  { id, reject }: { readonly id: string; readonly reject: boolean },
): OwnerCommandReceipt {
  assertCurrentIdentity(db, identity)
  if (activeRoleOf(db, session.userId) !== 'owner') throw new Error('local_owner_required')
  const stored = storedCommand(db, id)
  const command = stored && sha256(stored.command_json) === stored.command_hash && decode(stored.command_json)
  if (!command || !sameScope(command, identity)) throw new Error('command_target_mismatch')
  // A command that was decided before answers its first receipt, without being applied again or
  // needing a fresh delivery.
  if (stored.receipt_json) return JSON.parse(stored.receipt_json)

  const start = now().getTime()
  const expiry = commandTime(command.expires_at)
  const begun = cloudTime(stored, expiry, start)
  const local_actor_id = ensureEntityGlobalIdV24(db, 'staff', session.userId)
  if (!uuid(local_actor_id)) throw new Error('local_owner_identity_unavailable')
  const { command_hash, receipt_token } = stored
  const settle = (state: OwnerCommandReceipt['state'], time: number, result: object, reason: string) => {
    const executed_at = new Date(time).toISOString()
    return writeReceipt(db, id, { command_hash, receipt_token, state, executed_at, local_actor_id, result, reason })
  }

  try {
    const receipt = tx(db, () => {
      rejectUnless(!reject, 'local_owner_rejected')
      const result = applyLocally(db, session, command)
      const finished = begun + Math.max(0, now().getTime() - start)
      // Thrown inside the transaction, so a change that finished too late is rolled back and the
      // receipt says expired.
      rejectUnless(finished < expiry, EXPIRED)
      return settle('applied', finished, result, 'local_owner_approved')
    })
    // Waits for the commit, since its effects could not be rolled back with the transaction.
    kindOf(command).afterwards?.(db, command.payload)
    return receipt
  } catch (error) {
    if (!(error instanceof OwnerRequestRejected)) throw error
    // Written after the rollback, or the receipt would be undone together with the change.
    return settle(error.message === EXPIRED ? 'expired' : 'rejected', begun, {}, error.message)
  }
}
