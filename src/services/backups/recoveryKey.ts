import { readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { localDateIso, now, sqlTime } from '../../db/clock.ts'
import { writeWhole } from '../../db/files.ts'
import { type Db, tx } from '../../db/sql.ts'
import { readChosenJson } from '../../gateway/chosenJson.ts'
import { asText } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { platform } from '../../platform/platform.ts'
import { reportSettings, updateOnline } from '../mail/record.ts'
import { ensureBackupKey, fitsKey, KEY_BYTES, keepExportedKey, keyFingerprint } from './keys.ts'
import {
  auditContinuity,
  type ContinuityConfig,
  continuityConfig,
  continuityRow,
  ensureContinuityVaultId,
  updateContinuity,
} from './state.ts'

const FORMAT = 'Quillmart-Recovery-Key'
const fileType = 'Orvanta recovery key'
const invalidFile = 'Invalid Orvanta recovery key file'

type KeyExport =
  | { readonly canceled: true }
  | { readonly canceled: false; readonly path: string; readonly fingerprint: string; readonly vaultId: string }

/** Writes the file that opens every encrypted copy of this business. */
export async function exportRecoveryKey({ db, session, hold }: Request): Promise<KeyExport> {
  // A lost key's file alone opens the earlier copies: the new one must not be saved over it.
  const date = continuityConfig(db).recoveryKeyLost ? `-${localDateIso()}` : ''
  // A vault id may come from an enrolment file: it must not choose the folder.
  const name = `Orvanta-Recovery-${ensureContinuityVaultId(db).replace(/[\\/]/g, '_')}${date}.orvarecovery`
  ensureBackupKey()
  const again = hold('Business changed while choosing the file. Try again.')
  const path = await platform().chooseSaveFile({
    types: [{ name: fileType, extensions: ['orvarecovery'] }],
    path: join(platform().folders.documents, name),
  })
  if (!path) return { canceled: true }
  again()

  // Read only now: what is marked as exported is what the file holds, whatever happened behind the dialog.
  const vaultId = ensureContinuityVaultId(db)
  const key = ensureBackupKey()
  refuseOverAnother(path, key)
  const fingerprint = keyFingerprint(key)
  const file = {
    format: FORMAT,
    version: 2,
    vaultId,
    storeId: continuityRow(db)?.store_id || undefined,
    key: key.toString('base64url'),
    fingerprint,
    createdAt: now().toISOString(),
  }
  writeWhole(path, (temporary) => writeFileSync(temporary, JSON.stringify(file, null, 2), { mode: 0o600 }))
  keepExportedKey(key)
  tx(db, () => {
    updateContinuity(db, { recovery_key_exported_at: sqlTime() })
    stopAskingForKey(db)
    const details = { path: basename(path), vaultId, fingerprint }
    auditContinuity(db, session.userId, 'CONTINUITY_RECOVERY_KEY_EXPORTED', details)
  })
  return { canceled: false, path, fingerprint, vaultId }
}

/**
 * The next mailed backup, which would end the message, may be a month away. What waits for its next try has failed for
 * another reason.
 */
function stopAskingForKey(db: Db): void {
  if (!reportSettings(db).backup_pending) updateOnline(db, { backup_last_error: null })
}

/** Once a new key is exported, the usual name is proposed again, and under it may lie the only file of a lost one. */
function refuseOverAnother(path: string, key: Buffer): void {
  let held: Buffer
  try {
    held = readKeyFile(JSON.parse(readFileSync(path, 'utf8'))).key
  } catch {
    return
  }
  if (!held.equals(key))
    throw new Error('This file holds another recovery key, which may open earlier backups. Choose another name')
}

export function readKeyFile(file: Untrusted): { key: Buffer; vaultId: string } {
  if (file.format !== FORMAT || !asText(file.key)) throw new Error(invalidFile)
  const key = Buffer.from(asText(file.key), 'base64url')
  if (key.length !== KEY_BYTES) throw new Error('Recovery key is invalid')
  if (!fitsKey(file.fingerprint, key)) throw new Error('Recovery key fingerprint is invalid')
  return { key, vaultId: asText(file.vaultId).trim() || asText(file.storeId).trim() }
}

/** The way back to the encrypted copies, on a new computer or after this one lost its secrets. */
export async function importRecoveryKey(request: Request): Promise<{ canceled: boolean; status: ContinuityConfig }> {
  const { db, session } = request
  const types = [{ name: fileType, extensions: ['orvarecovery', 'json'] }]
  const chosen = await readChosenJson(request, { types }, invalidFile)
  if (!chosen) return { canceled: true, status: continuityConfig(db) }
  const { key, vaultId } = readKeyFile(chosen.record)
  const ownVault = continuityConfig(db).vaultId
  if (ownVault && vaultId && ownVault !== vaultId)
    throw new Error('Recovery key belongs to a different Orvanta continuity vault')

  keepExportedKey(key)
  tx(db, () => {
    updateContinuity(db, {
      vault_id: ownVault || vaultId,
      recovery_key_exported_at: continuityRow(db)?.recovery_key_exported_at ?? sqlTime(),
    })
    stopAskingForKey(db)
    const details = { vaultId, fingerprint: keyFingerprint(key) }
    auditContinuity(db, session.userId, 'CONTINUITY_RECOVERY_KEY_IMPORTED', details)
  })
  return { canceled: false, status: continuityConfig(db) }
}
