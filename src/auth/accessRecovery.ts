/*
 * Exports a request for access recovery and takes in the signed approval that answers it. The two
 * halves are tied by a random nonce, which the export stores in the database and writes into the
 * file. The import checks the approval by itself first, then against this installation, the stored
 * request and the owner's account. Only after that does it change the password, lift the locks and
 * mark the nonce as used, all in one transaction. The owner's sessions end afterwards.
 */
import { createPublicKey, randomBytes, verify } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { getSettings } from '../business/settings/record.ts'
import { now, readSqlTime, sqlTime } from '../db/clock.ts'
import { getDb } from '../db/connection.ts'
import { writeWhole } from '../db/files.ts'
import { all, type Db, get, insert, run, tx, update } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import type { OpenRequest } from '../gateway/operation.ts'
import { platform } from '../platform/platform.ts'
import { build } from '../shared/build.ts'
import { getInstallationId } from './installationId.ts'
import { hasSharedStaffMarker } from './managed/marker.ts'
import { destroySessionsForUser } from './sessions.ts'
import { liftLocks } from './throttle.ts'

/*
 * An owner without a password writes a request file for the maker, whose signed answer carries a new password, already
 * hashed. It works once, on this computer, within a week.
 */

const RECOVERY_PREFIX = 'ORVREC1'
/**
 * Used twice: the export clears away requests older than this, and the import refuses them.
 */
const REQUEST_MAX_AGE_MS = 7 * 24 * 60 * 60 * 1000
/**
 * The longest time an approval may run from issue to expiry, whatever expiry has been signed into
 * it.
 */
const APPROVAL_MAX_SPAN_MS = 48 * 60 * 60 * 1000

interface AccessRecoveryRequest {
  readonly schema: 1
  readonly kind: 'orvanta-access-recovery-request'
  readonly product: 'Orvanta'
  readonly version: string
  readonly businessName: string
  readonly installationId: string
  /**
   * The same text as in the stored row. An approval must return it, or the import finds no
   * request.
   */
  readonly requestNonce: string
  /**
   * The ids are what an approval can name as targetUserId.
   */
  readonly owners: readonly { readonly id: number; readonly fullName: string }[]
  readonly generatedAt: string
}

interface AccessRecoveryApproval {
  readonly installationId: string
  readonly requestNonce: string
  readonly targetUserId: number
  readonly passwordSalt: string
  readonly passwordHash: string
}

function accessRecoveryInfoV24(db: Db) {
  return {
    product: 'Orvanta',
    businessName: getSettings(db)?.shopName ?? 'ORVANTA',
    installationId: getInstallationId(),
  } as const
}

export function accessHelp({ db }: OpenRequest) {
  return { ...accessRecoveryInfoV24(db), version: platform().version }
}

function createAccessRecoveryRequestV24(db: Db, version: string): AccessRecoveryRequest {
  const { product, businessName, installationId } = accessRecoveryInfoV24(db)
  const owners = all<{ id: number; fullName: string }>(
    db,
    "SELECT id, full_name AS fullName FROM users WHERE role = 'owner' AND is_active = 1 ORDER BY id",
  )
  // Checked before anything is stored, so a refusal leaves no request behind.
  if (owners.length === 0) throw new Error('No active Owner account is available for recovery')
  // 24 random bytes give 32 characters of base64url.
  const requestNonce = randomBytes(24).toString('base64url')
  tx(db, () => {
    // Clears away used and outdated requests only. An unused one of the last week stays, so an
    // approval for an earlier export still works after a new one.
    run(
      db,
      'DELETE FROM auth_access_recovery_requests WHERE used_at IS NOT NULL OR created_at < ?',
      sqlTime(new Date(now().getTime() - REQUEST_MAX_AGE_MS)),
    )
    insert(db, 'auth_access_recovery_requests', {
      nonce: requestNonce,
      installation_id: installationId,
      created_at: sqlTime(),
    })
  })
  return {
    schema: 1,
    kind: 'orvanta-access-recovery-request',
    product,
    version,
    businessName,
    installationId,
    requestNonce,
    owners,
    generatedAt: now().toISOString(),
  }
}

/** An approval would be used up for a password that no sign-in reads. So nobody should send a request for one either. */
function refuseSharedStaff(): void {
  if (hasSharedStaffMarker())
    throw new Error(
      'Staff passwords of this business are kept in the Cloud, so an access recovery approval cannot change them. Reset the password with the Owner Cloud account.',
    )
}

export async function exportAccessRecovery() {
  refuseSharedStaff()
  const { businessName, installationId } = accessRecoveryInfoV24(getDb())
  const path = await platform().chooseSaveFile({
    path: join(platform().folders.documents, `Orvanta-Access-Recovery-${installationId}.json`),
    types: [{ name: 'Orvanta access recovery request', extensions: ['json'] }],
  })
  // Nothing has been stored yet, so a cancelled dialog leaves no request in the database.
  if (!path) return { canceled: true } as const
  // Asked for only now: a restore may have replaced it while the dialog was open.
  const db = getDb()
  // The row is stored before the file is written, so no file goes out with a nonce the database
  // does not know. If the writing fails, the unused row stays until a later export clears it away.
  const request = createAccessRecoveryRequestV24(db, platform().version)
  writeWhole(path, (temporary) => writeFileSync(temporary, JSON.stringify(request, null, 2)))
  audit(db, {
    user: null,
    action: 'ACCESS_RECOVERY_REQUEST_EXPORTED',
    type: 'auth',
    id: installationId,
    details: { businessName, owners: request.owners.map(({ id }) => id) },
  })
  return { canceled: false, path, request } as const
}

/**
 * Accepts one spelling for each content, apart from '=' signs at the end. 'AB' decodes to a single
 * zero byte, which is spelt 'AA' again, so 'AB' is refused.
 */
function decodePart(part: string): Buffer {
  const bytes = Buffer.from(part, 'base64url')
  // The decoder skips what it doesn't know; what it read must spell the same text again.
  if (!part || bytes.toString('base64url') !== part.replace(/=+$/, ''))
    throw new Error('Orvanta access recovery encoding is invalid')
  return bytes
}

function isSigned(payload: Buffer, signature: Buffer): boolean {
  try {
    const key = Buffer.from(build.recoveryPublicKey, 'base64')
    // The null leaves the choice of digest to the type of the key, as Ed25519 needs it.
    return verify(null, payload, createPublicKey({ key, format: 'der', type: 'spki' }), signature)
  } catch {
    // A key or signature that can't be read counts as not signed, so the caller has one kind of
    // refusal to handle.
    return false
  }
}

function readApproval(text: string): AccessRecoveryApproval {
  const parts = text.trim().split('.')
  const [prefix, encoded = '', signature = ''] = parts
  if (parts.length !== 3 || prefix !== RECOVERY_PREFIX)
    throw new Error('This is not an Orvanta access recovery approval')
  const payload = decodePart(encoded)
  // The signature covers the decoded bytes. It is checked before they are parsed, so no unsigned
  // content is interpreted.
  if (!isSigned(payload, decodePart(signature))) throw new Error('Orvanta access recovery signature is invalid')
  let approval: Record<string, unknown>
  try {
    // Valid JSON can also be a number or null, from which no field could be read below. The error
    // thrown for that is caught right here and gets the same message as broken JSON.
    approval = JSON.parse(payload.toString('utf8'))
    if (typeof approval !== 'object' || approval === null) throw new Error('not a record')
  } catch {
    throw new Error('Orvanta access recovery payload is invalid')
  }
  if (approval.schema !== 1 || approval.kind !== 'orvanta-owner-access-recovery')
    throw new Error('Unsupported Orvanta access recovery format')
  const { installationId, requestNonce, targetUserId, passwordSalt, passwordHash } = approval
  const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
  if (
    !isText(installationId) ||
    !isText(requestNonce) ||
    !Number.isSafeInteger(targetUserId) ||
    Number(targetUserId) < 1
  )
    throw new Error('Access recovery identity is incomplete')
  // In hex digits: 16 bytes of salt and 64 bytes of hash.
  if (!/^[0-9a-f]{32}$/i.test(String(passwordSalt)) || !/^[0-9a-f]{128}$/i.test(String(passwordHash)))
    throw new Error('Access recovery credential is invalid')
  const issued = Date.parse(String(approval.issuedAt))
  const expires = Date.parse(String(approval.expiresAt))
  // Written as a negation because an unreadable date gives NaN, for which each comparison is
  // false, so it is refused too. Issued on Monday at 10:00 and expiring on Wednesday at 10:00 is
  // exactly 48 hours and passes; a minute more does not.
  if (!(expires > now().getTime() && expires - issued <= APPROVAL_MAX_SPAN_MS))
    throw new Error('Access recovery approval has expired')
  return {
    installationId,
    requestNonce,
    targetUserId: Number(targetUserId),
    passwordSalt: String(passwordSalt),
    passwordHash: String(passwordHash),
  }
}

function consumeAccessRecoveryArtifactV24(db: Db, text: string) {
  const approval = readApproval(text)
  const installationId = getInstallationId()
  if (approval.installationId !== installationId)
    throw new Error('This recovery approval belongs to another Orvanta installation')
  // An unknown nonce and a used one look the same here: no row is found.
  const request = get<{ installation_id: string; created_at: string }>(
    db,
    'SELECT installation_id, created_at FROM auth_access_recovery_requests WHERE nonce = ? AND used_at IS NULL',
    approval.requestNonce,
  )
  if (!request) throw new Error('This access recovery request is missing or has already been used')
  // The row has its own record of the installation that made it, so a request carried here inside
  // a database from elsewhere does not count.
  if (request.installation_id !== installationId)
    throw new Error('Access recovery request does not match this installation')
  const created = readSqlTime(request.created_at)
  // A creation time that can't be read counts as expired. An age of exactly seven days still
  // passes.
  if (!created || now().getTime() - created.getTime() > REQUEST_MAX_AGE_MS)
    throw new Error('Access recovery request has expired')
  // Asked again now, because the account may have been disabled or lost its role since the request
  // listed it.
  const owner = get<{ id: number; fullName: string; username: string }>(
    db,
    `SELECT id, full_name AS fullName, username FROM users WHERE id = ? AND role = 'owner' AND is_active = 1`,
    approval.targetUserId,
  )
  if (!owner) throw new Error('The selected Owner account is not available for recovery')
  // If the password could change without the nonce being marked, the same approval would work a
  // second time.
  tx(db, () => {
    const time = sqlTime()
    update(db, 'users', owner.id, {
      password_hash: approval.passwordHash,
      password_salt: approval.passwordSalt,
      updated_at: time,
    })
    // Locks left by failed sign-ins would otherwise keep the owner out despite the new password.
    liftLocks(db, owner.id)
    run(
      db,
      'UPDATE auth_access_recovery_requests SET used_at = ? WHERE nonce = ? AND used_at IS NULL',
      time,
      approval.requestNonce,
    )
  })
  return { userId: owner.id, fullName: owner.fullName, username: owner.username, requestNonce: approval.requestNonce }
}

export async function importAccessRecovery() {
  const path = await platform().chooseFile({
    types: [{ name: 'Orvanta access recovery approval', extensions: ['orvantaaccess', 'txt'] }],
  })
  if (!path) return { canceled: true } as const
  refuseSharedStaff()
  // Fetched after the dialog, for the same reason as in the export.
  const db = getDb()
  const recovered = consumeAccessRecoveryArtifactV24(db, readFileSync(path, 'utf8'))
  // Comes after the transaction, so a refused approval ends no session.
  destroySessionsForUser(recovered.userId)
  // Records the name of the chosen file without its folder.
  audit(db, {
    user: null,
    action: 'OWNER_ACCESS_RECOVERED',
    type: 'user',
    id: recovered.userId,
    details: { username: recovered.username, requestNonce: recovered.requestNonce, source: basename(path) },
  })
  return { canceled: false, ok: true, ...recovered } as const
}
