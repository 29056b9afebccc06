import { randomBytes } from 'node:crypto'
import { now, readSqlTime } from '../../db/clock.ts'
import { type Db, get, tx, update } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { asNumber } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import type { AuditAction } from '../../shared/auditActions.ts'
import { type ConnectedAccess, connectedAccessV201 } from '../../sync/credential.ts'
import { continuitySecrets, keyFingerprint } from './keys.ts'

export interface ContinuityRow {
  readonly enabled: number
  readonly endpoint: string
  readonly store_id: string
  readonly device_id: string
  readonly vault_id: string
  readonly auto_backup: number
  readonly interval_hours: number
  readonly last_attempt_at: string | null
  readonly last_success_at: string | null
  readonly last_error: string | null
  readonly recovery_key_exported_at: string | null
}

/** What this computer knows of its vault, leaving the connected mode aside. */
export interface ContinuityConfig {
  readonly configured: boolean
  readonly enabled: boolean
  readonly endpoint: string
  readonly storeId: string
  readonly deviceId: string
  readonly vaultId: string
  readonly autoBackup: boolean
  readonly intervalHours: number
  readonly lastAttemptAt: string
  readonly lastSuccessAt: string
  readonly lastError: string
  readonly recoveryKeyReady: boolean
  readonly recoveryKeyExportedAt: string
  readonly recoveryKeyFingerprint: string
  /** Earlier copies were sealed with an exported key that this computer no longer has. Absent where that isn't so. */
  readonly recoveryKeyLost?: true
}

interface ContinuityStatus extends ContinuityConfig {
  readonly connectedProvider: 'velkor-v2' | 'legacy-v1' | 'none'
}

export function continuityRow(db: Db): ContinuityRow | undefined {
  return get<ContinuityRow>(db, 'SELECT * FROM cloud_continuity WHERE id = 1')
}

export function updateContinuity(db: Db, changes: Partial<ContinuityRow>): void {
  update(db, 'cloud_continuity', 1, changes)
}

export function auditContinuity(db: Db, user: number | null, action: AuditAction, details: object): void {
  audit(db, { user, action, type: 'business_continuity', id: 'cloud', details })
}

/** Asks the system's keyring, as the status does: neither belongs in the path of a sale. */
export function continuityConfig(db: Db): ContinuityConfig {
  const row: Partial<ContinuityRow> = continuityRow(db) ?? {}
  const { deviceToken, backupKey, unexported } = continuitySecrets.read()
  const exportedAt = row.recovery_key_exported_at ?? ''
  const holdsExportedKey = Boolean(backupKey) && !unexported
  return {
    configured: Boolean(row.endpoint && row.store_id && row.device_id && deviceToken),
    enabled: Boolean(row.enabled),
    endpoint: row.endpoint ?? '',
    storeId: row.store_id ?? '',
    deviceId: row.device_id ?? '',
    vaultId: row.vault_id || row.store_id || '',
    autoBackup: Boolean(row.auto_backup),
    intervalHours: row.interval_hours || 24,
    lastAttemptAt: row.last_attempt_at ?? '',
    lastSuccessAt: row.last_success_at ?? '',
    lastError: row.last_error ?? '',
    recoveryKeyReady: Boolean(backupKey),
    // The row's date outlives a lost key, and would go on telling the owner that all is well.
    recoveryKeyExportedAt: holdsExportedKey ? exportedAt : '',
    recoveryKeyFingerprint: backupKey ? keyFingerprint(Buffer.from(backupKey, 'base64url')) : '',
    ...(exportedAt && !holdsExportedKey && { recoveryKeyLost: true }),
  }
}

/** Nothing where this desktop is not enrolled in the connected mode, or can't use its enrolment. */
export function connectedAccess(): ConnectedAccess | undefined {
  try {
    return connectedAccessV201()
  } catch {
    return undefined
  }
}

export function continuityStatus(db: Db): ContinuityStatus {
  const config = continuityConfig(db)
  const access = connectedAccess()
  if (!access) return { ...config, connectedProvider: config.configured ? 'legacy-v1' : 'none' }
  return {
    ...config,
    configured: true,
    endpoint: access.serverUrl,
    storeId: access.businessId,
    deviceId: access.deviceId,
    connectedProvider: 'velkor-v2',
  }
}

/** No copy leaves the computer before its key has: it would be worthless on the day that the computer is lost. */
export function recoveryReadyForOffDeviceBackup(db: Db): boolean {
  return continuityConfig(db).recoveryKeyExportedAt !== ''
}

export function requireExportedKey(db: Db, exportFirst: string): void {
  if (!recoveryReadyForOffDeviceBackup(db)) throw new Error(recoveryKeyWanted(db, exportFirst))
}

/** What the owner is told while it isn't. A new key would not open what an earlier one has sealed. */
export function recoveryKeyWanted(db: Db, exportFirst: string): string {
  if (!continuityConfig(db).recoveryKeyLost) return exportFirst
  return 'Import the recovery key file that was exported earlier: this computer no longer has its key'
}

/** A business that has no backup yet is due at once. So is one whose last was dated far ahead by a wrong clock. */
export function isBackupDue(lastSuccess: string | null, intervalHours: number): boolean {
  return Math.abs(now().getTime() - (readSqlTime(lastSuccess)?.getTime() ?? 0)) >= intervalHours * 60 * 60_000
}

/** The name under which all encrypted copies of this business belong together; made at first need. */
export function ensureContinuityVaultId(db: Db): string {
  const row = continuityRow(db)
  if (!row) throw new Error('Business Continuity configuration is unavailable')
  if (row.vault_id.trim()) return row.vault_id.trim()
  const vaultId = row.store_id.trim() || `vault_${randomBytes(16).toString('hex')}`
  updateContinuity(db, { vault_id: vaultId })
  return vaultId
}

interface ContinuityPolicy {
  readonly enabled: boolean
  readonly autoBackup?: boolean
  readonly intervalHours?: number
}

export function setContinuityPolicy({ db, session }: Request, input: Untrusted<ContinuityPolicy>): ContinuityConfig {
  const enabled = Boolean(input.enabled)
  const autoBackup = Boolean(input.autoBackup)
  const intervalHours = Math.min(168, Math.max(6, Math.round(asNumber(input.intervalHours) || 24)))
  tx(db, () => {
    updateContinuity(db, { enabled: Number(enabled), auto_backup: Number(autoBackup), interval_hours: intervalHours })
    auditContinuity(db, session.userId, 'CONTINUITY_POLICY_UPDATED', { enabled, autoBackup, intervalHours })
  })
  return continuityConfig(db)
}
