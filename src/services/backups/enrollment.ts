/*
 * Takes the enrolment file that the user picks, checks it and makes this computer a device of the
 * store it names. The checks throw before anything is written. Then the device token, with a new
 * backup key where one is needed, goes into the protected secrets, and the rest into the
 * continuity settings, in one transaction with the audit entry. The vault is called last, because
 * the call builds on what those settings then hold.
 */
import { type Db, tx } from '../../db/sql.ts'
import { readChosenJson } from '../../gateway/chosenJson.ts'
import { asNumber, asText } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { platform } from '../../platform/platform.ts'
import { continuitySecrets, newBackupKey } from './keys.ts'
import { forgetTries } from './retries.ts'
import { auditContinuity, type ContinuityConfig, continuityConfig, updateContinuity } from './state.ts'
import { callVault, firstGenerationVault, isThisComputer } from './vaultServers.ts'

const invalidFile = 'Invalid Orvanta Cloud enrollment file'

function readEndpoint(value: unknown): string {
  const url = URL.parse(asText(value))
  if (!url) throw new Error('Tessaran URL is invalid')
  if (url.protocol !== 'http:' && url.protocol !== 'https:') throw new Error('Tessaran URL must use http or https')
  if (url.protocol === 'http:' && !isThisComputer(url.href))
    throw new Error('Tessaran URL must use https unless the server is on this computer')
  // The parser gives a bare host a closing slash. Without it the endpoint is stored alike, whether
  // the file wrote the slash or not.
  return url.href.replace(/\/$/, '')
}

function readEnrollment(file: Untrusted) {
  if (file.format !== 'Quillmart-Cloud-Enrollment' || asNumber(file.version) !== 1) throw new Error(invalidFile)
  const endpoint = readEndpoint(file.endpoint)
  // Trimmed before the check below, so an id of blanks alone counts as missing.
  const [storeId, deviceId, deviceToken] = [file.storeId, file.deviceId, file.deviceToken].map((id) =>
    asText(id).trim(),
  )
  if (!storeId || !deviceId || !deviceToken) throw new Error('Enrollment file is incomplete')
  return { endpoint, storeId, deviceId, deviceToken, replacementDevice: Boolean(file.replacementDevice) }
}

function enroll(db: Db, user: number, file: Untrusted): void {
  const { endpoint, storeId, deviceId, deviceToken, replacementDevice } = readEnrollment(file)
  const before = continuityConfig(db)
  const storeChanged = before.storeId !== '' && before.storeId !== storeId
  // With store A and vault V before, a file for store B gives vault B, and a file for A keeps V. A
  // computer with a vault but no store yet keeps its vault too; one with neither takes the store's
  // id.
  const vaultId = storeChanged ? storeId : before.vaultId || storeId
  const secrets = continuitySecrets.read()
  // The later spreads win: the new token replaces the old one, and the key changes only for
  // another store or where there was none. Otherwise it must stay, since earlier copies open with
  // it alone.
  continuitySecrets.write({ ...secrets, deviceToken, ...(storeChanged || !secrets.backupKey ? newBackupKey() : {}) })
  tx(db, () => {
    updateContinuity(db, { enabled: 1, endpoint, store_id: storeId, device_id: deviceId, vault_id: vaultId })
    // For the same vault, a lost key stays known as lost: its file still opens the earlier copies.
    if (storeChanged || (before.storeId !== storeId && !before.recoveryKeyLost))
      updateContinuity(db, { recovery_key_exported_at: null })
    forgetTries(db, 'vault')
    // The token is left out, so the audit entry doesn't carry it.
    const details = { storeId, deviceId, vaultId, endpoint, replacementDevice, storeChanged }
    auditContinuity(db, user, 'CONTINUITY_ENROLLED', details)
  })
}

/** Ties this computer to a first-generation vault, by the file that its keeper sent. */
export async function importEnrollment(request: Request): Promise<{ canceled: boolean; status: ContinuityConfig }> {
  const { db, session } = request
  const types = [{ name: 'Orvanta Cloud enrollment', extensions: ['orvacloud', 'json'] }]
  const chosen = await readChosenJson(request, { types }, invalidFile)
  if (!chosen) return { canceled: true, status: continuityConfig(db) }
  enroll(db, session.userId, chosen.record)
  const status = continuityConfig(db)
  // A greeting only: the enrolment holds without a network too.
  await callVault(firstGenerationVault(db), '/heartbeat', {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ appVersion: platform().version, installationId: status.deviceId }),
  }).catch(() => {})
  return { canceled: false, status }
}
