import { requireArrivedBusiness } from '../../business/settings/guards.ts'
import { type Db, tx } from '../../db/sql.ts'
import { sha256 } from '../../gateway/fingerprint.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { identity } from '../../journal/outbox.ts'
import { canonicalJson } from '../../shared/canonicalJson.ts'
import { type CloudAnswer, openLink, request } from '../../sync/transport.ts'
import { type AccountCredentials, isDelegated, withAccount } from '../enrolment/account.ts'
import type { OwnerAccess } from '../enrolment/branches.ts'
import { refuse } from './document.ts'
import { exportBusinessConfigurationV24 } from './export.ts'
import { configurationForOwnerV24, ownerGuard, resolveReview, type StillAllowed } from './review.ts'
import { baselineOf, configurationState, setConfigurationState } from './state.ts'

interface BusinessConfigurationPublication {
  readonly branch_id: string
  readonly expected_revision: number
  readonly body: string
}

const localBody = (db: Db) => canonicalJson(exportBusinessConfigurationV24(db))

/**
 * A publication without a receipt is sent again unchanged: the cloud may have taken it, and knows it by its text. Of two
 * windows at one moment, the second sends what the first has prepared.
 */
function prepareBusinessConfigurationPublicationV24(db: Db): BusinessConfigurationPublication {
  requireArrivedBusiness(db)
  return tx(db, () => {
    const { pending_json, revision } = configurationState(db)
    if (pending_json) return JSON.parse(pending_json)
    const publication = { branch_id: identity(db).branchId, expected_revision: revision, body: localBody(db) }
    setConfigurationState(db, { pending_json: JSON.stringify(publication) })
    return publication
  })
}

function confirmBusinessConfigurationPublicationV24(
  db: Db,
  sent: BusinessConfigurationPublication,
  { revision, digest }: Untrusted,
): void {
  const held = configurationState(db)
  const isPending = canonicalJson(JSON.parse(held.pending_json ?? 'null')) === canonicalJson(sent)
  // Another window, or a pass, may have sent the same text and had its receipt first.
  if (!isPending && !(Number(revision) <= held.revision)) refuse('publication acknowledgement is stale')
  if (!Number.isSafeInteger(revision) || Number(revision) < 1 || digest !== sha256(sent.body))
    refuse('publication receipt is invalid')
  if (isPending)
    setConfigurationState(db, { ...baselineOf(Number(revision), sent.body), pending_json: null, last_error: null })
}

/** Of two versions that were made apart only the owner can take one. */
export const CHANGED_IN_CLOUD = 'Configuration changed in Cloud. Review both versions before choosing.'

const ownersRefusal = ({ status, error }: CloudAnswer) =>
  status === 409 ? CHANGED_IN_CLOUD : `Configuration publication failed: ${error || status}`

let underWay = 0

/** Whether somebody's settings are on their way from this window. */
export const isSendingConfiguration = () => underWay > 0

/** Brings the settings as they stand now to the cloud, and answers their revision. What fails stays pending. */
export async function sendConfiguration(
  db: Db,
  access: OwnerAccess,
  stillAllowed: StillAllowed,
  refusal = ownersRefusal,
): Promise<number> {
  const guard = ownerGuard(db, stillAllowed)
  async function publish(): Promise<void> {
    const publication = prepareBusinessConfigurationPublicationV24(db)
    const answer = await request(access, '/owner/business-configuration', { body: publication })
    if (!answer.ok) throw new Error(refusal(answer))
    guard('Business workspace changed; publication receipt will be recovered on retry')
    tx(db, () => confirmBusinessConfigurationPublicationV24(db, publication, answer.body))
  }
  underWay++
  try {
    await publish()
    // That may have been left by an older attempt. Then today's settings follow.
    if (configurationState(db).applied_json !== localBody(db)) await publish()
    return configurationState(db).revision
  } finally {
    underWay--
  }
}

export interface ConfigurationPublishing extends Partial<AccountCredentials> {
  /** The review in which the owner chose this desktop's version over the cloud's. */
  readonly reviewId?: string
}

export async function publishSharedConfigurationV24(
  db: Db,
  input: Untrusted<ConfigurationPublishing>,
  stillAllowed: StillAllowed,
): Promise<{ revision: number; published: true }> {
  const link = openLink(db)
  if (!link) throw new Error('Connect this business before publishing configuration')
  const guard = ownerGuard(db, stillAllowed)
  async function publishAs(access: OwnerAccess): Promise<number> {
    guard('Business workspace changed')
    if (typeof input.reviewId === 'string' && input.reviewId) {
      const cloud = await configurationForOwnerV24(db, stillAllowed)
      resolveReview(db, cloud, input.reviewId, () => {
        setConfigurationState(db, {
          ...baselineOf(cloud.revision, cloud.body),
          last_error: 'local_publication_pending',
        })
        prepareBusinessConfigurationPublicationV24(db)
      })
    }
    return sendConfiguration(db, access, stillAllowed)
  }
  const { email, password } = input
  const revision = await (isDelegated({ email, password })
    ? publishAs(link)
    : withAccount(link, { email, password }, publishAs))
  return { revision, published: true }
}
