import { sealServer } from '../../auth/managed/marker.ts'
import { sqlTime } from '../../db/clock.ts'
import { adoptFreshPeerIdentity, type InstallationIdentity, isSameIdentity } from '../../db/identity.ts'
import { type Db, run, tx, update } from '../../db/sql.ts'
import { asNumber, asText, isRecord, recordOf } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { DOMAIN_CONTRACT_REVISION, SUPPORTED_EVENT_TYPES_V12 } from '../../journal/events.ts'
import { identity } from '../../journal/outbox.ts'
import { removeCredential, saveCredential } from '../../sync/credential.ts'
import { proposeHighWater, setCursor, setState } from '../../sync/state.ts'
import { request } from '../../sync/transport.ts'
import { bodyOf } from './branches.ts'

/* What every enrolment does once the server has issued a device token, whoever authorised it. */

/** "existing" publishes the business that is here; "fresh_peer" has none, and downloads the server's. */
export type EnrollmentMode = 'existing' | 'fresh_peer'

/** A token that the server has issued, and for whom. */
export interface IssuedDevice {
  readonly serverUrl: string
  readonly token: string
  readonly identity: InstallationIdentity
}

/** Each way to enrol has its own words. */
export interface EnrolmentMessages {
  readonly otherIdentity: string
  readonly otherProtocol: string
  readonly otherContract: (revision: number) => string
  /** In place of their list. */
  readonly missingEvents?: string
  readonly notConverged: string
}

/** The identity that an answer of the server names. */
export const identityIn = (named: Untrusted): InstallationIdentity => ({
  businessId: asText(named.business_id),
  branchId: asText(named.branch_id),
  deviceId: asText(named.device_id),
  dataEpoch: asNumber(named.data_epoch),
})

function assertCompatible(bootstrap: Untrusted, issued: Untrusted, messages: EnrolmentMessages): void {
  const revision = asNumber(bootstrap.required_contract_revision ?? issued.required_contract_revision ?? 1)
  const required = [bootstrap.required_event_types, issued.required_event_types].find(Array.isArray) ?? []
  const missing = required.map(asText).filter((type) => !SUPPORTED_EVENT_TYPES_V12.some((known) => known === type))
  if (missing.length > 0) throw new Error(messages.missingEvents ?? `Missing required events: ${missing.join(', ')}`)
  const { compatibility } = bootstrap
  const state = isRecord(compatibility) ? compatibility.state : compatibility
  if (revision > DOMAIN_CONTRACT_REVISION || state === 'upgrade_required' || state === 'blocked')
    throw new Error(messages.otherContract(revision))
}

/** Refuses a bootstrap that is another device's, or that asks for more than this version can do. */
export function assertBootstrap(
  bootstrap: Untrusted,
  own: InstallationIdentity,
  issued: Untrusted,
  messages: EnrolmentMessages,
): void {
  const authorised = identityIn(recordOf(bootstrap.identity))
  if (!isSameIdentity(authorised, own)) throw new Error(messages.otherIdentity)
  if (asNumber(bootstrap.protocol_version) !== 2) throw new Error(messages.otherProtocol)
  assertCompatible(bootstrap, issued, messages)
}

/** Tries the new token before anything here changes, and answers the server's bootstrap. `issued` came with the token. */
export async function verifyDevice(
  device: IssuedDevice,
  issued: Untrusted,
  messages: EnrolmentMessages,
): Promise<Untrusted> {
  const bootstrap = bodyOf(await request(device, '/bootstrap'), 'Enrollment verification failed', 'bootstrap_failed')
  assertBootstrap(bootstrap, device.identity, issued, messages)
  return bootstrap
}

const positionIn = (given: unknown) => asText(given) || '0'

function adoptEmptyJournal(db: Db, adopted: InstallationIdentity, bootstrap: Untrusted): void {
  adoptFreshPeerIdentity(db, adopted)
  for (const table of ['v2_sync_outbox', 'v2_sync_inbox', 'v2_sync_quarantine', 'v2_entity_versions'])
    run(db, `DELETE FROM ${table}`)
  setCursor(db, { cursor: positionIn(bootstrap.start_cursor), bootstrap_high_water: positionIn(bootstrap.high_water) })
  setState(db, { bootstrap_seeded: 1, bootstrap_completed: 0 })
}

/** Token and record are stored without a wait between them: no pass sees one without the other. */
export function adoptDevice(
  db: Db,
  device: IssuedDevice,
  { mode, bootstrap, messages }: { mode: EnrollmentMode; bootstrap: Untrusted; messages: EnrolmentMessages },
): void {
  saveCredential(device.token)
  try {
    tx(db, () => {
      if (mode === 'fresh_peer') adoptEmptyJournal(db, device.identity, bootstrap)
      else proposeHighWater(db, positionIn(bootstrap.high_water))
      if (!isSameIdentity(identity(db), device.identity)) throw new Error(messages.notConverged)
      update(db, 'v2_sync_enrollment', 1, {
        server_url: device.serverUrl,
        device_id: device.identity.deviceId,
        enrolled_at: sqlTime(),
        revoked_at: null,
      })
      setState(db, {
        auth_paused: 0,
        status: 'offline',
        last_error: null,
        last_error_code: null,
        compatibility_state: 'compatible',
      })
      sealServer(db)
    })
  } catch (error) {
    removeCredential()
    throw error
  }
}
