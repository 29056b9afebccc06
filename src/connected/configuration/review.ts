/** Where the settings here and at the cloud have both changed, the owner sees the two side by side and takes one. */
import { randomUUID } from 'node:crypto'
import { managedStaffContextV24, renewMarker } from '../../auth/managed/marker.ts'
import { createOfflineStaffRecipientV24 } from '../../auth/managed/state.ts'
import { holdDatabase } from '../../db/hold.ts'
import { type Db, tx } from '../../db/sql.ts'
import { contentHash } from '../../gateway/fingerprint.ts'
import { asText, jsonRecord } from '../../gateway/input.ts'
import { canonicalJson } from '../../shared/canonicalJson.ts'
import { openLink, request } from '../../sync/transport.ts'
import { adoptSnapshot, isRollback, type SignedSnapshot, verified } from './apply.ts'
import { readDocument } from './check.ts'
import { type BusinessConfigurationSnapshot, LOGO, PROFILE, refuse } from './document.ts'
import { exportBusinessConfigurationV24 } from './export.ts'
import { configurationState, setConfigurationState } from './state.ts'

/** The caller's test that the owner still may; it refuses by throwing. */
export type StillAllowed = () => void

/** Call before a wait. The answer is the owner check with words of its own for a business that is no longer open. */
export function ownerGuard(db: Db, stillAllowed: StillAllowed): (workspaceChanged: string) => void {
  const isSameDatabase = holdDatabase(db)
  return (workspaceChanged) => {
    if (!isSameDatabase()) throw new Error(workspaceChanged)
    stillAllowed()
  }
}

export async function configurationForOwnerV24(db: Db, stillAllowed: StillAllowed): Promise<SignedSnapshot> {
  const link = openLink(db)
  if (!link) throw new Error('Connect this business before reviewing shared configuration')
  const context = managedStaffContextV24(db)
  const guard = ownerGuard(db, stillAllowed)
  const fetched = async (path: string, subject: string) => {
    const { ok, error, status, body } = await request(link, path)
    if (!ok) throw new Error(`Configuration ${subject} is unavailable: ${error || status}`)
    guard('Business workspace changed; review again')
    return body
  }
  const trust = await fetched('/staff-provisioning/trust', 'trust')
  createOfflineStaffRecipientV24(context, asText(trust.publicKey))
  return verified(context, (await fetched('/business-configuration', 'review')).signed)
}

interface Change {
  readonly key: string
  readonly local: unknown
  readonly cloud: unknown
}

interface BusinessConfigurationReview {
  readonly reviewId: string
  /** Of the cloud's snapshot. */
  readonly revision: number
  readonly digest: string
  readonly expectedLocalRevision: number
  readonly localDigest: string
  readonly changedSections: string[]
  /** Of a logo only whether there is one. */
  readonly profileChanges: Change[]
  /** Every other section that differs, whole. */
  readonly sectionChanges: Change[]
}

function changesOf<Key extends string>(keys: readonly Key[], ...both: Partial<Record<Key, unknown>>[]): Change[] {
  return keys
    .map((key) => ({ key, local: both[0]?.[key], cloud: both[1]?.[key] }))
    .filter(({ local, cloud }) => canonicalJson(local) !== canonicalJson(cloud))
}

function reviewBusinessConfigurationV24(db: Db, snapshot: SignedSnapshot): BusinessConfigurationReview {
  // With its members in the cloud's order, so that the two read alike.
  const local: BusinessConfigurationSnapshot = JSON.parse(canonicalJson(exportBusinessConfigurationV24(db)))
  const cloud = readDocument(snapshot.body)
  if (isRollback(db, snapshot)) refuse('review revision rollback or conflict')
  const sections = changesOf(Object.keys(local) as (keyof BusinessConfigurationSnapshot)[], local, cloud)
  const review = {
    reviewId: randomUUID(),
    revision: snapshot.revision,
    digest: snapshot.digest,
    expectedLocalRevision: configurationState(db).revision,
    localDigest: contentHash(local),
    changedSections: sections.map(({ key }) => key),
    profileChanges: changesOf(PROFILE, local.profile, cloud.profile).map((change) =>
      change.key === LOGO ? { key: LOGO, local: !!change.local, cloud: !!change.cloud } : change,
    ),
    sectionChanges: sections.filter(({ key }) => key !== 'profile'),
  }
  setConfigurationState(db, { review_json: JSON.stringify(review) })
  return review
}

export async function reviewSharedConfigurationV24(db: Db, stillAllowed: StillAllowed) {
  return reviewBusinessConfigurationV24(db, await configurationForOwnerV24(db, stillAllowed))
}

/** Carries out the owner's choice, as long as both versions are still those that were shown. */
export function resolveReview(db: Db, snapshot: SignedSnapshot, reviewId: unknown, carryOut: () => void): void {
  const { review_json, revision } = configurationState(db)
  const shown = jsonRecord(review_json ?? '')
  const present = {
    reviewId: asText(reviewId),
    revision: snapshot.revision,
    digest: snapshot.digest,
    expectedLocalRevision: revision,
    localDigest: contentHash(exportBusinessConfigurationV24(db)),
  }
  if (Object.entries(present).some(([key, value]) => shown?.[key] !== value))
    refuse('review changed or is stale; review again')
  tx(db, () => {
    setConfigurationState(db, { pending_json: null, review_json: null })
    carryOut()
  })
}

export async function acceptSharedConfigurationV24(db: Db, reviewId: unknown, stillAllowed: StillAllowed) {
  const snapshot = await configurationForOwnerV24(db, stillAllowed)
  resolveReview(db, snapshot, reviewId, () => adoptSnapshot(snapshot))
  renewMarker(db)
  return { revision: snapshot.revision, replay: false, publicationRequired: false }
}
