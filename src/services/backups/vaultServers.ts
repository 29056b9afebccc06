/*
 * Describes the two kinds of vault server as one `Vault` record and carries the calls to them.
 * `currentVault` builds the record from the enrolment or the stored settings, and callers hand it
 * to `askVault` for JSON answers or to `callVault` for a download. Both add the credential and the
 * time limit and turn a refusal into an error. The record's own functions shape the upload
 * metadata, read the answers and finish a restore in the new database.
 */
import { now, sqlTime } from '../../db/clock.ts'
import { type InstallationIdentity, installationIdentity } from '../../db/identity.ts'
import type { Db } from '../../db/sql.ts'
import { asNumber, asText, isRecord, jsonRecord } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { type HttpAnswer, type HttpCall, request } from '../../platform/https.ts'
import type { AuditAction } from '../../shared/auditActions.ts'
import type { ConnectedAccess } from '../../sync/credential.ts'
import { continuitySecrets } from './keys.ts'
import { CHANGED_DURING_SNAPSHOT, type EncryptedSnapshot, type RestoreSource } from './snapshots.ts'
import { auditContinuity, type ContinuityRow, connectedAccess, continuityConfig, updateContinuity } from './state.ts'

/**
 * Only the id is required, so whoever shows an entry must cope with the other fields being absent.
 */
interface CloudBackup {
  readonly id: string
  readonly createdAt?: string
  readonly sourceCreatedAt?: string
  readonly sizeBytes?: number
  readonly appVersion?: string
  readonly status?: string
  readonly checkpointPosition?: string
  readonly cipherSha256?: string
}

/** A first-generation server's list arrives as it was sent. */
export interface CloudBackupList {
  readonly provider?: 'velkor-v2'
  readonly backups?: readonly CloudBackup[]
  readonly retentionCount?: number
}

/** All in which the two generations of the vault differ. */
export interface Vault {
  readonly provider: RestoreSource['provider']
  /** Names the server in messages. */
  readonly name: string
  /**
   * While this is false, `callVault` throws before it sends anything, so the address and the
   * credential may be incomplete.
   */
  readonly configured: boolean
  /** What every path of this vault begins with. */
  readonly address: string
  readonly credential: Readonly<Record<string, string>>
  readonly timeLimit: number
  readonly upload: {
    readonly header: string
    /**
     * Called once the snapshot is sealed and before it is sent. It may throw to stop the upload.
     */
    readonly metadata: (snapshot: EncryptedSnapshot) => object
    readonly succeeded: AuditAction
    readonly failed: AuditAction
    /** What the audit entry tells beside the reason, the checksum and the size. */
    readonly details: (answer: Untrusted, snapshot: EncryptedSnapshot) => object
    readonly result: (answer: Untrusted) => object
  }
  readonly list: (answer: Untrusted) => CloudBackupList
  readonly restore: {
    /**
     * Must be anchored at both ends, since an id that matches goes straight into a URL path.
     */
    readonly idForm: RegExp
    readonly invalidId: string
    readonly identity: (db: Db) => InstallationIdentity
    /**
     * Runs once the password and the id are accepted, before the download, and still on the old
     * database.
     */
    readonly begun?: (db: Db) => void
    /** Runs on the restored database. */
    readonly done: (db: Db, restored: { backupId: string; user: number | null; before?: ContinuityRow }) => void
  }
}

/**
 * Called without an error when an attempt begins, which clears the old message, and again with one
 * when it fails, which moves the attempt time to the failure.
 */
export function stampAttempt(db: Db, error: string | null = null): void {
  updateContinuity(db, { last_attempt_at: sqlTime(), last_error: error })
}

/** The enrolment must outlive a backup from before it: the token beside the database belongs to it. */
function keepEnrollment(db: Db, before: ContinuityRow): void {
  // Taken out so that the restored row keeps its own attempt time. The other settings are written
  // over the restored ones, and the fields named after the spread win over both. With the success
  // time set to now, the next automatic backup waits a full interval.
  const { last_attempt_at, ...settings } = before
  updateContinuity(db, {
    ...settings,
    vault_id: before.vault_id || before.store_id,
    recovery_key_exported_at: before.recovery_key_exported_at || now().toISOString(),
    last_success_at: sqlTime(),
    last_error: null,
  })
}

/**
 * With no endpoint stored the address is only a path, but `configured` is then false and no call
 * is made.
 */
export function firstGenerationVault(db: Db): Vault {
  const { configured, endpoint } = continuityConfig(db)
  return {
    provider: 'tessaran',
    name: 'Tessaran',
    configured,
    address: `${endpoint}/v1/device`,
    credential: { 'x-quillmart-device-token': continuitySecrets.read().deviceToken ?? '' },
    timeLimit: 30_000,
    upload: {
      header: 'x-quillmart-backup-meta',
      // The checksum covers the whole sealed file, so it can't stand in that file's header and is
      // taken from the snapshot beside it.
      metadata: ({ header, cipherSha256 }) => ({
        sourceCreatedAt: header.sourceCreatedAt,
        appVersion: header.appVersion,
        plainSha256: header.plainSha256,
        cipherSha256,
        databaseSchema: 'quillmart-sqlite-v1.8',
        vaultId: header.vaultId,
      }),
      succeeded: 'CONTINUITY_BACKUP_UPLOADED',
      failed: 'CONTINUITY_BACKUP_FAILED',
      // The backup is already stored when this runs, and a throw would record it as failed. An
      // answer without a backup record therefore just leaves the id out.
      details: ({ backup }, { header }) => ({
        backup: isRecord(backup) ? backup.id : undefined,
        vaultId: header.vaultId,
      }),
      result: (answer) => answer,
    },
    list: (answer) => answer as CloudBackupList,
    restore: {
      idForm: /^backup_[0-9a-f]+$/,
      invalidId: 'Invalid backup selection',
      identity: installationIdentity,
      begun: stampAttempt,
      // Where the old database had no continuity row there is nothing to carry over, and the
      // restored one stays as it is.
      done: (restored, { before }) => before && keepEnrollment(restored, before),
    },
  }
}

/**
 * Translates the server's field names. An entry without a creation time shows its upload time as
 * the source time.
 */
function connectedBackup(entry: Untrusted): CloudBackup {
  return {
    id: asText(entry.backup_id),
    createdAt: asText(entry.uploaded_at),
    sourceCreatedAt: asText(entry.created_at || entry.uploaded_at),
    sizeBytes: asNumber(entry.size_bytes) || 0,
    appVersion: asText(entry.app_version),
    status: asText(entry.status),
    checkpointPosition: asText(entry.checkpoint_position),
    cipherSha256: asText(entry.cipher_sha256),
  }
}

function connectedMetadata({ header, cipherSha256, sizeBytes }: EncryptedSnapshot, dataEpoch: number): object {
  // A snapshot that holds no valid epoch takes the enrolment's and passes. One from epoch 3 under
  // an enrolment for epoch 4 is refused.
  if ((header.dataEpoch ?? dataEpoch) !== dataEpoch) throw new Error(CHANGED_DURING_SNAPSHOT)
  return {
    data_epoch: dataEpoch,
    checkpoint_position: header.checkpointPosition,
    app_version: header.appVersion,
    schema_version: 2,
    protocol_version: 2,
    domain_contract_revision: 4,
    backup_format_version: 2,
    cipher_sha256: cipherSha256,
    size_bytes: sizeBytes,
    created_at: header.sourceCreatedAt,
  }
}

/**
 * The address and the token are split off, so `identity` is what remains of the enrolment and can
 * go to the restore without the token. A field added to `ConnectedAccess` would end up in it as
 * well.
 */
function connectedVault({ serverUrl, deviceToken, ...identity }: ConnectedAccess): Vault {
  const provider = 'velkor-v2'
  return {
    provider,
    name: 'Velkor V2',
    configured: true,
    address: `${serverUrl}/api/v2/continuity`,
    credential: { authorization: `Bearer ${deviceToken}` },
    timeLimit: 60_000,
    upload: {
      header: 'x-quillmart-backup',
      metadata: (snapshot) => connectedMetadata(snapshot, identity.dataEpoch),
      succeeded: 'V2_CONTINUITY_BACKUP_UPLOADED',
      failed: 'V2_CONTINUITY_BACKUP_FAILED',
      details: (answer, { header }) => ({ backupId: answer.backup_id, checkpoint: header.checkpointPosition }),
      result: (backup) => ({ provider, backup }),
    },
    // An answer without an array of backups gives an empty list, entries that aren't records are
    // dropped, and a missing or zero limit counts as 100.
    list: ({ backups, limit }) => ({
      provider,
      backups: Array.isArray(backups) ? backups.filter(isRecord).map(connectedBackup) : [],
      retentionCount: asNumber(limit) || 100,
    }),
    restore: {
      idForm: /^[0-9a-f-]{36}$/i,
      invalidId: 'Invalid V2 backup selection',
      // Comes from the enrolment and ignores the database, where the first generation reads the
      // identity from the database itself.
      identity: () => identity,
      // No settings are carried over: address and token come from the enrolment and not from the
      // restored row.
      done: (db, { backupId, user }) => auditContinuity(db, user, 'V2_CONTINUITY_RESTORE_COMPLETED', { backupId }),
    },
  }
}

/** An enrolled desktop uses the connected vault, whatever else is set up. */
export function currentVault(db: Db): Vault {
  const access = connectedAccess()
  // An enrolment that can't be used counts as none, so the stored settings of the first generation
  // apply then.
  return access ? connectedVault(access) : firstGenerationVault(db)
}

/** Fails on a refusal, in the server's own words where it has some. */
export async function callVault(vault: Vault, path: string, call: Partial<HttpCall> = {}): Promise<HttpAnswer> {
  if (!vault.configured) throw new Error('Business Continuity enrollment is not configured')
  // The credential is spread last, so a caller's header of the same name can't replace it.
  const headers = { ...call.headers, ...vault.credential }
  const answer = await request(vault.address + path, { ...call, headers, timeLimit: vault.timeLimit })
  if (answer.ok) return answer
  // Without a message in the body it reads, for a 503, "Velkor V2 request failed (503)".
  throw new Error(asText(jsonRecord(answer.body)?.error) || `${vault.name} request failed (${answer.status})`)
}

/** A page that something between us and the vault answers in its place must not pass for a stored backup. */
export async function askVault(vault: Vault, path: string, call?: Partial<HttpCall>): Promise<Untrusted> {
  // Even a successful status isn't enough: an upload whose answer can't be read as a record is
  // reported as failed.
  const answer = jsonRecord((await callVault(vault, path, call)).body)
  if (!answer) throw new Error(`${vault.name} gave an answer that could not be read`)
  return answer
}

export function isThisComputer(address: string): boolean {
  // An address that can't be parsed counts as another computer. The port plays no part, and an
  // IPv6 host name keeps its brackets.
  return ['127.0.0.1', 'localhost', '[::1]'].includes(URL.parse(address)?.hostname ?? '')
}
