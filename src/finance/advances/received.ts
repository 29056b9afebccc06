import { activeRoleOf } from '../../auth/activeRole.ts'
import { inScope, isSameScope, type Scope, scopeValues } from '../../business/scope.ts'
import { readIdentity } from '../../db/identity.ts'
import { all, type Db, get, run } from '../../db/sql.ts'
import { passes, type SentRevision } from '../../journal/copies.ts'
import type { SyncEventEnvelope } from '../../journal/events.ts'
import { canonicalJson } from '../../shared/canonicalJson.ts'
import { balancesOf, localScope } from './balances.ts'
import {
  assertAdvanceTransitionV12,
  type ProjectionBody,
  type PurchasingAdvanceProjection,
  validatePurchasingAdvanceProjectionV12,
} from './document.ts'

/* The advances of other devices are copies to read. They never become facts of this one. */

interface Snapshot {
  readonly business_id: string
  readonly branch_id: string
  readonly data_epoch: number
  readonly authority_device_id: string
  readonly revision: number
  readonly payload_json: string
  readonly updated_at: string
}

/** Keeps the newest revision of another device's advance, inside the transaction that applies its event. */
export function applyPurchasingAdvanceProjectionV12(db: Db, event: SyncEventEnvelope, scope: Scope): void {
  const payload: unknown = event.payload
  validatePurchasingAdvanceProjectionV12(payload)
  const belongsHere = (named: Pick<Snapshot, 'business_id' | 'branch_id' | 'data_epoch'>) =>
    isSameScope(scope, { businessId: named.business_id, branchId: named.branch_id, dataEpoch: named.data_epoch })
  const fitsEnvelope =
    payload.advance_id === event.entity_id &&
    payload.revision === event.entity_version &&
    payload.authority_device_id === event.device_id
  if (!belongsHere(event) || !belongsHere(payload) || !fitsEnvelope) throw new Error('ADVANCE_ENVELOPE_SCOPE_CONFLICT')
  const stored = get<Snapshot>(db, 'SELECT * FROM v2_advance_snapshots WHERE entity_id = ?', payload.advance_id)
  if (stored && !belongsHere(stored)) throw new Error('ADVANCE_STORED_SCOPE_CONFLICT')
  const identity = readIdentity(db)
  if (!identity || !isSameScope(scope, identity)) throw new Error('ADVANCE_LOCAL_SCOPE_CONFLICT')
  if (stored && !supersedes(payload, stored)) return
  run(
    db,
    `INSERT OR REPLACE INTO v2_advance_snapshots (entity_id, business_id, branch_id, data_epoch, authority_device_id,
       revision, payload_json, source_event_id, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    payload.advance_id,
    ...scopeValues(scope),
    payload.authority_device_id,
    payload.revision,
    JSON.stringify(payload),
    event.event_id,
    event.occurred_at,
  )
}

/** Whether it is newer than what is stored. One that contradicts what is stored is refused. */
function supersedes(payload: PurchasingAdvanceProjection, stored: Snapshot): boolean {
  if (stored.authority_device_id !== payload.authority_device_id) throw new Error('ADVANCE_AUTHORITY_CONFLICT')
  if (stored.revision > payload.revision) return false
  const before = JSON.parse(stored.payload_json)
  if (stored.revision === payload.revision) {
    if (canonicalJson(before) !== canonicalJson(payload)) throw new Error('ADVANCE_REVISION_CONFLICT')
    return false
  }
  assertAdvanceTransitionV12(before, payload)
  return true
}

/** The latest revision of an advance that has come from the journal, and whether this body could follow it. */
export function heldRevision(db: Db, next: ProjectionBody): (SentRevision & { mayFollow: boolean }) | undefined {
  const held = get<Snapshot>(db, 'SELECT * FROM v2_advance_snapshots WHERE entity_id = ?', next.advance_id)
  if (!held) return undefined
  const mayFollow = passes(() => assertAdvanceTransitionV12(JSON.parse(held.payload_json), next))
  return { revision: held.revision, deviceId: held.authority_device_id, mayFollow }
}

function remoteRow(snapshot: Snapshot) {
  const { advance_id, issue, evidence }: PurchasingAdvanceProjection = JSON.parse(snapshot.payload_json)
  const { employee_name, amount_minor, currency_code, currency_precision, purpose, reference } = issue
  return {
    id: `remote:${advance_id}`,
    employee_name,
    amount_minor,
    currency_code,
    currency_precision,
    purpose,
    reference,
    ...balancesOf(amount_minor, evidence),
    events: evidence.map((entry) => ({ ...entry, id: entry.event_id })),
    readOnlyProjection: true as const,
    receivedAt: snapshot.updated_at,
    sourceDevice: snapshot.authority_device_id,
  }
}

/** For the owner alone. After a restore an advance may be here both as a fact and as a copy: the fact is shown. */
export function remotePurchasingAdvancesV12(db: Db, userId: number) {
  if (activeRoleOf(db, userId) !== 'owner') return []
  return all<Snapshot>(
    db,
    `SELECT * FROM v2_advance_snapshots s WHERE ${inScope}
       AND NOT EXISTS (SELECT 1 FROM sync_entity_map WHERE global_id = s.entity_id AND entity_type = 'purchasing_advance')
     ORDER BY updated_at DESC`,
    ...scopeValues(localScope(db)),
  ).map(remoteRow)
}
