import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import { type Db, get, insert, run } from '../../db/sql.ts'
import { sha256 } from '../../gateway/fingerprint.ts'
import { derive, isPasswordForm } from '../passwords.ts'
import { type SignedAuthority, wiping } from './envelope.ts'
import type { EventAuthority, StaffCredential } from './packages.ts'
import { keepingOpened, protect, unprotect } from './storage.ts'

/** Enough to test a member's password here. The hash itself would also sign in at the cloud, so it is not kept. */
interface ProtectedVerifier {
  readonly staffId: string
  /** In lower case. */
  readonly username: string
  readonly salt: string
  readonly pepper: string
  readonly verifier: string
  readonly authorityDigest?: string
  /** Earlier versions kept the whole package in place of its digest. */
  readonly signed?: SignedAuthority
  readonly eventAuthority?: EventAuthority
}

const openVerifier = keepingOpened(unprotect<ProtectedVerifier>)

const peppered = (pepper: string, hash: Buffer) =>
  wiping(hash, () => createHmac('sha256', Buffer.from(pepper, 'base64')).update(hash).digest())

export function replaceVerifiers(db: Db, credentials: readonly StaffCredential[], authorityDigest: string): void {
  run(db, 'DELETE FROM offline_staff_vault_v24')
  for (const { staff_id: staffId, salt, hash, eventAuthority, ...member } of credentials) {
    const username = member.username.toLowerCase()
    const pepper = randomBytes(32).toString('base64')
    const verifier = peppered(pepper, Buffer.from(hash, 'hex')).toString('hex')
    const entry: ProtectedVerifier = { staffId, username, salt, pepper, verifier, authorityDigest, eventAuthority }
    insert(db, 'offline_staff_vault_v24', {
      staff_id: staffId,
      username_key: username,
      protected_verifier: protect(entry),
    })
  }
}

/** The entry in a row of the vault. Only the entry is sealed: the row's own columns may have been edited. */
export function findVerifier(db: Db, column: 'staff_id' | 'username_key', key: string) {
  const row = get<{ staffId: string; sealed: Uint8Array }>(
    db,
    `SELECT staff_id AS staffId, protected_verifier AS sealed FROM offline_staff_vault_v24 WHERE ${column} = ?`,
    key,
  )
  return row && { staffId: row.staffId, entry: openVerifier(db, row.sealed, row.staffId) }
}

/** Of the package that the entry came with. */
export function digestOf({ authorityDigest, signed }: ProtectedVerifier): string {
  return authorityDigest ?? sha256(Buffer.from(signed?.payload ?? '', 'base64url'))
}

export function acceptsPassword({ salt, pepper, verifier }: ProtectedVerifier, password: unknown): boolean {
  return (
    isPasswordForm(password) && timingSafeEqual(peppered(pepper, derive(password, salt)), Buffer.from(verifier, 'hex'))
  )
}
