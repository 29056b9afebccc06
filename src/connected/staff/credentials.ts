import { createHash } from 'node:crypto'
import type { SealedEnvelope } from '../../auth/managed/envelope.ts'
import {
  isCount,
  isSameMember,
  type Lease,
  memberOf,
  type StaffCredential,
  sealOfflineStaffProvisioningV24,
} from '../../auth/managed/packages.ts'
import { nowMs } from '../../auth/managed/state.ts'
import { type Db, tx } from '../../db/sql.ts'
import { asText } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { identity } from '../../journal/outbox.ts'
import { asMember, type DirectoryMember, employees } from './directory.ts'
import { epochRow } from './tables.ts'

/* Password hashes leave this desktop only sealed: to the cloud's key, or to that of another desktop. */

const publication = epochRow<{ credential_revision: number; pending_json: string | null }>('staff_auth_publication_v24')

/** For the cloud itself, which takes it within two minutes or not at all. */
export function sealForCloud(
  db: Db,
  publicKey: unknown,
  credentials: readonly StaffCredential[],
  terms: Required<Pick<Lease, 'purpose' | 'revision' | 'credentialRevision'>>,
): SealedEnvelope {
  const issuedAt = nowMs()
  const lease = { ...terms, issuedAt, expiresAt: issuedAt + 120_000 }
  return sealOfflineStaffProvisioningV24(identity(db), asText(publicKey), credentials, lease)
}

/** The members with the hashes of their local users. With `ifChanged` one that was edited since is refused so. */
export function credentialsOf(db: Db, members: readonly DirectoryMember[], ifChanged?: string): StaffCredential[] {
  const users = new Map(employees(db).map((user) => [String(user.id), user]))
  return members.map((member) => {
    const user = users.get(member.legacy_local_id)
    if (!user || (ifChanged && !isSameMember(asMember(db, user), member)))
      throw new Error(ifChanged ?? 'User not found')
    return { ...memberOf(member), salt: user.password_salt, hash: user.password_hash }
  })
}

/** The cloud names the last envelope that it took by the same digest. */
function staffAuthEnvelopeDigestV24({ context, ephemeralKey, nonce, ciphertext, tag }: SealedEnvelope): string {
  const digest = createHash('sha256')
  for (const field of [context, ephemeralKey, nonce, ciphertext, tag]) {
    const length = Buffer.alloc(4)
    length.writeUInt32BE(Buffer.byteLength(field))
    digest.update(length).update(field)
  }
  return digest.digest('hex')
}

/**
 * The envelope to send. One that is pending goes again as it is, unless the cloud has it already, or it is stale and the
 * cloud has not moved: a fresh one must never write over a password that was changed elsewhere.
 */
export function prepareStaffAuthPublicationV24(
  db: Db,
  cloud: Untrusted,
  credentials: readonly StaffCredential[],
  revision: number,
): SealedEnvelope {
  return tx(db, () => {
    const row = publication.read(db)
    let credentialRevision = row?.credential_revision ?? 0
    if (row?.pending_json) {
      const pending: SealedEnvelope = JSON.parse(row.pending_json)
      const lease: Lease = JSON.parse(pending.context)
      const isStale = lease.expiresAt <= nowMs() || lease.revision !== revision
      const hasArrived = cloud.lastPublicationDigest === staffAuthEnvelopeDigestV24(pending)
      if (hasArrived && isCount(cloud.credentialRevision, credentialRevision))
        credentialRevision = cloud.credentialRevision
      else if (!isStale || cloud.credentialRevision !== credentialRevision) return pending
    }
    const terms = { purpose: 'staff-auth-registration', revision, credentialRevision }
    const envelope = sealForCloud(db, cloud.publicKey, credentials, terms)
    publication.write(db, { credential_revision: credentialRevision, pending_json: JSON.stringify(envelope) })
    return envelope
  })
}

export function confirmStaffAuthPublicationV24(db: Db, sent: SealedEnvelope, revision: unknown): void {
  if (!isCount(revision, 0)) throw new Error('Invalid staff credential receipt')
  const row = publication.read(db)
  if (row?.pending_json === JSON.stringify(sent) && row.credential_revision <= revision)
    publication.write(db, { credential_revision: revision, pending_json: null })
}

export const areCredentialsPublished = (db: Db) => !!publication.read(db)?.credential_revision

/** From the first attempt on the cloud may hold the passwords, and one changed only here would stay valid there. */
export function usesSharedStaffCredentialsV24(db: Db): boolean {
  return areCredentialsPublished(db) || !!publication.read(db)?.pending_json
}
