import { now } from '../../db/clock.ts'
import type { InstallationIdentity } from '../../db/identity.ts'
import { asText, recordOf } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { secretFile } from '../../gateway/secretFile.ts'
import { identityIn } from '../enrolment/adoption.ts'

/** How far a recovery has come. It lies beside the database, so that it outlives the restore and any interruption. */
export interface RecoverySession extends InstallationIdentity {
  readonly version: 1
  readonly stage: 'claimed' | 'restored'
  readonly serverUrl: string
  readonly recoveryId: string
  /** Never audited, logged or shown. */
  readonly deviceToken: string
  readonly backupId: string
  readonly backupDownloadPath: string
  readonly cipherSha256: string | null
  /** The position in the server's journal after which this device goes on. */
  readonly resumeAfter: string
  readonly createdAt: string
  /** The device id of the database that the restore set out to replace: any other shows that it has done so. */
  readonly replacedDeviceId?: string
  readonly restoredAt?: string
  /** The end of that journal, as it stood after the restore. */
  readonly targetHighWater?: string
}

export const NO_PROTECTED_STORAGE =
  'Windows protected storage is unavailable; recovery cannot safely store its replacement credential'

const file = secretFile<RecoverySession>('v2-recovery-session.bin', NO_PROTECTED_STORAGE)

export function readSession(): RecoverySession | undefined {
  const session = file.read()
  return session.version === 1 && session.recoveryId && session.deviceToken ? (session as RecoverySession) : undefined
}

export function writeSession(session: RecoverySession): RecoverySession {
  file.write(session)
  return session
}

export const clearSession = () => file.remove()

export const isPosition = (text: string) => /^\d+$/.test(text)

/** The token goes to this path, so it must be one of the vault's. */
const downloadPath = /^\/api\/v2\/continuity\/backups\/[0-9a-fA-F-]+\/download$/

export function claimedSession(serverUrl: string, answer: Untrusted): RecoverySession {
  const backup = recordOf(answer.backup)
  const session = {
    version: 1,
    stage: 'claimed',
    serverUrl,
    recoveryId: asText(answer.recovery_id),
    ...identityIn(answer),
    deviceToken: asText(answer.device_token),
    backupId: asText(backup.backup_id),
    backupDownloadPath: asText(answer.backup_download_path),
    cipherSha256: asText(backup.cipher_sha256) || null,
    resumeAfter: asText(answer.resume_after) || '0',
    createdAt: now().toISOString(),
  } as const
  const { recoveryId, businessId, branchId, deviceId, deviceToken, backupId, dataEpoch } = session
  const isComplete =
    [recoveryId, businessId, branchId, deviceId, deviceToken, backupId].every(Boolean) &&
    downloadPath.test(session.backupDownloadPath) &&
    Number.isInteger(dataEpoch) &&
    dataEpoch >= 1 &&
    isPosition(session.resumeAfter)
  if (!isComplete) throw new Error('Recovery claim response is incomplete')
  return session
}

export function desktopRecoveryStatusV24() {
  const session = readSession()
  if (!session) return { active: false } as const
  const { stage, recoveryId, backupId, businessId, branchId, dataEpoch, resumeAfter, createdAt } = session
  const { restoredAt = null, targetHighWater = null } = session
  const whose = { recoveryId, backupId, businessId, branchId, dataEpoch }
  return { active: true, stage, ...whose, resumeAfter, restoredAt, targetHighWater, createdAt } as const
}
