/*
 * Replaces a lost device by a new one in three steps: approval creates a grant, a claim trades it
 * for a registered device and the latest backup's details, and completion closes the case. The
 * cases live in the shared state, where the journal also looks up which replacement may send a
 * lost device's events.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import type { StoredBackup } from '../vault.ts'
import { registerDevice, revokeDevice } from './devices.ts'
import { type CloudState, type Json, ok, type Reply, type Route, refusal } from './model.ts'

export interface RecoveryCase {
  readonly id: string
  readonly grant: string
  readonly lostDeviceId: string
  /** From the claim on. */
  replacementId?: string
  completed?: true
}

/** The maker approves the replacement of a device. */
export function approveRecovery({ recoveries }: CloudState, lostDeviceId: string): RecoveryCase {
  const approved = { id: randomUUID(), grant: randomBytes(32).toString('base64url'), lostDeviceId }
  recoveries.push(approved)
  return approved
}

/** A grant is good once. The lost device's token ends with it. */
function claim(state: CloudState, backup: StoredBackup | undefined, body: Json): Reply {
  // A case with a `replacementId` is used up, so a second claim with the same grant finds nothing.
  const open = state.recoveries.find(({ grant, replacementId }) => grant === body.claim_token && !replacementId)
  // Checked before anything changes, so a claim made while there is no backup leaves the grant
  // usable.
  if (!open || !backup) return refusal(403, 'recovery_grant_invalid')
  open.replacementId = randomUUID()
  revokeDevice(state, open.lostDeviceId)
  const branch_id = state.devices.get(open.lostDeviceId)?.branchId
  // Id and branch come after the body and override whatever it says of them.
  const device = registerDevice(state, { ...body, device_id: open.replacementId, branch_id }).body as Json
  return ok({
    ...device,
    recovery_id: open.id,
    backup: { backup_id: backup.id, cipher_sha256: backup.metadata.cipher_sha256 },
    backup_download_path: `/api/v2/continuity/backups/${backup.id}/download`,
    resume_after: backup.metadata.checkpoint_position,
  })
}

export const recoveryRoutes = (state: CloudState, backups: readonly StoredBackup[]): Route[] => [
  { at: 'POST /recovery/claim', token: 'any', answer: ({ body }) => claim(state, backups.at(-1), body) },
  {
    at: 'POST /recovery/:id/complete',
    token: 'device',
    answer({ device }, id) {
      // The case can be completed by its own replacement alone; asking again gives the same
      // answer.
      const claimed = state.recoveries.find((known) => known.id === id && known.replacementId === device.id)
      if (!claimed) return refusal(403, 'recovery_not_claimed')
      claimed.completed = true
      return ok({ status: 'completed' })
    },
  },
]
