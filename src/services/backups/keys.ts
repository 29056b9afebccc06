import { createHash, randomBytes } from 'node:crypto'
import { secretFile } from '../../gateway/secretFile.ts'

interface ContinuitySecrets {
  /** This device's token at a first-generation vault. */
  readonly deviceToken: string
  /** Seals every copy that leaves the computer; base64url. */
  readonly backupKey: string
  /**
   * The key exists on this computer alone. This stands beside the key and not in the database, whose date of the last
   * export outlives a lost key and comes back with every restore.
   */
  readonly unexported: true
}

export const KEY_BYTES = 32

export const continuitySecrets = secretFile<ContinuitySecrets>(
  'continuity-secrets.bin',
  'Windows protected storage is unavailable; Business Continuity secrets cannot be stored safely',
)

/** The members that a record of secrets takes to hold a new key. */
export function newBackupKey(): Pick<ContinuitySecrets, 'backupKey' | 'unexported'> {
  return { backupKey: randomBytes(KEY_BYTES).toString('base64url'), unexported: true }
}

export function ensureBackupKey(): Buffer {
  const secrets = continuitySecrets.read()
  if (secrets.backupKey) return Buffer.from(secrets.backupKey, 'base64url')
  const made = newBackupKey()
  continuitySecrets.write({ ...secrets, ...made })
  return Buffer.from(made.backupKey, 'base64url')
}

/** Stores a key of which the owner holds a file. */
export function keepExportedKey(key: Buffer): void {
  const { unexported, ...secrets } = continuitySecrets.read()
  continuitySecrets.write({ ...secrets, backupKey: key.toString('base64url') })
}

/** Names a key without giving it away. */
export function keyFingerprint(key: Buffer): string {
  return createHash('sha256').update(key).digest('hex').slice(0, 24)
}

/** Other writers shorten the fingerprint, or leave it out. */
export function fitsKey(fingerprint: unknown, key: Buffer): boolean {
  return !fingerprint || (typeof fingerprint !== 'object' && keyFingerprint(key).startsWith(String(fingerprint)))
}
