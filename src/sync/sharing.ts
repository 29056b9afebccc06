import { sqlTime } from '../db/clock.ts'
import { type Db, run, value } from '../db/sql.ts'
import { isRecord, jsonRecord } from '../gateway/input.ts'
import type { Untrusted } from '../gateway/operation.ts'
import {
  CLOUD_SHARING_DOMAINS_V24,
  type CloudSharingDomain,
  domainOf,
  SUPPORTED_EVENT_TYPES_V12,
} from '../journal/events.ts'
import { unsentEvents } from '../journal/unsent.ts'
import { type CloudAnswer, type Link, send } from './transport.ts'

/** What the owner lets leave the business's computers. The cloud keeps it; each desktop has the last copy it got. */
export interface CloudSharingPolicy {
  readonly enabled: boolean
  readonly revision: number
  readonly owner_selected: boolean
  readonly domains: Readonly<Record<CloudSharingDomain, boolean>>
}

function policyOf({ enabled, revision, owner_selected, domains }: Untrusted): CloudSharingPolicy | undefined {
  if (typeof enabled !== 'boolean' || !Number.isSafeInteger(revision) || !isRecord(domains)) return undefined
  const flags = CLOUD_SHARING_DOMAINS_V24.map((domain) => [domain, domains[domain]])
  if (flags.some(([, flag]) => typeof flag !== 'boolean')) return undefined
  return {
    enabled,
    revision: Number(revision),
    owner_selected: owner_selected === true,
    domains: Object.fromEntries(flags),
  }
}

export function sharingLocalV24(db: Db): CloudSharingPolicy | undefined {
  const stored = value<string>(db, 'SELECT policy_json FROM v2_cloud_sharing_local WHERE id = 1')
  return policyOf(jsonRecord(stored ?? '') ?? {})
}

export function isShared(policy: CloudSharingPolicy | undefined, domain: CloudSharingDomain): boolean {
  return policy?.enabled === true && policy.domains[domain]
}

/** The event types that may leave. All others wait in the outbox until their domains are shared. */
export function allowedSharingEventsV24(db: Db): string[] {
  const policy = sharingLocalV24(db)
  return SUPPORTED_EVENT_TYPES_V12.filter((eventType) => {
    const domain = domainOf(eventType)
    return domain === 'always' || isShared(policy, domain)
  })
}

export function sharingPendingCountsV24(db: Db): { pending: number; notShared: number } {
  const allowed = allowedSharingEventsV24(db)
  const counts = { pending: 0, notShared: 0 }
  for (const { eventType, events } of unsentEvents(db))
    counts[allowed.includes(eventType) ? 'pending' : 'notShared'] += events
  return counts
}

/** The policy in the cloud's answer to `/cloud-sharing`. */
export function sharingIn({ ok, error, status, body }: CloudAnswer): CloudSharingPolicy {
  if (!ok) throw new Error(`ORV-CN-SHARING-${error || status}`)
  const policy = policyOf(body)
  if (!policy) throw new Error('ORV-CN-SHARING-POLICY-INVALID')
  return policy
}

/** Fetches the policy and keeps it; after a failure the last copy stays in force. A pass fetches by `deviceCall`. */
export async function refreshCloudSharingV24(link: Link, call = send): Promise<CloudSharingPolicy> {
  const policy = sharingIn(await call(link, '/cloud-sharing'))
  run(
    link.db,
    'INSERT OR REPLACE INTO v2_cloud_sharing_local (id, policy_json, fetched_at) VALUES (1, ?, ?)',
    JSON.stringify(policy),
    sqlTime(),
  )
  return policy
}
