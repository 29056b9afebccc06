/*
 * Offers the owner's operations on the shared settings and the business name, and shares settings
 * after a local save. The operations pass their work to the review, publication and name modules
 * and record what was done in the activity log. The two functions for saves meet in `publishSave`,
 * which turns a failed publication into a value instead of an exception, so that each caller can
 * word its own notice.
 */
import { isFirstDesktop, tenderPolicyAuthorityV24 } from '../../business/desktopAuthority.ts'
import { holdDatabase } from '../../db/hold.ts'
import { audit } from '../../gateway/audit.ts'
import { operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { logFault } from '../../platform/log.ts'
import type { AuditAction } from '../../shared/auditActions.ts'
import { messageOf } from '../../shared/messageOf.ts'
import { connectedStatus } from '../status.ts'
import { type BusinessNameChoice, resolveBusinessNameV24 } from './name.ts'
import { type ConfigurationPublishing, publishSharedConfigurationV24 } from './publication.ts'
import { sharesSettings } from './refresh.ts'
import { acceptSharedConfigurationV24, reviewSharedConfigurationV24 } from './review.ts'

const owner = { roles: ['owner'] } as const
const WORKSPACE_CHANGED = 'Business workspace changed'
const theSettings = { type: 'business_settings', id: 1 }

/**
 * Called after the awaited work, so a failed acceptance or publication leaves no entry. The answer
 * passes through unchanged.
 */
function audited<Answer extends { revision: number }>({ db, session }: Request, action: AuditAction, answer: Answer) {
  audit(db, { user: session.userId, action, ...theSettings, details: { revision: answer.revision } })
  return answer
}

export const configurationOperations = {
  reviewConfiguration: operation(owner, ({ db, hold }) => reviewSharedConfigurationV24(db, hold(WORKSPACE_CHANGED))),
  acceptConfiguration: operation(owner, async (request: Request, input: Untrusted<{ reviewId: string }>) => {
    // `hold` runs as an argument, before the waiting begins. What it returns goes along as the
    // check to repeat once the cloud has answered.
    const accepted = await acceptSharedConfigurationV24(request.db, input.reviewId, request.hold(WORKSPACE_CHANGED))
    return audited(request, 'BUSINESS_CONFIGURATION_ACCEPTED', accepted)
  }),
  publishConfiguration: operation(owner, async (request: Request, input: Untrusted<ConfigurationPublishing>) => {
    const published = await publishSharedConfigurationV24(request.db, input, request.hold(WORKSPACE_CHANGED))
    return audited(request, 'BUSINESS_CONFIGURATION_PUBLISHED', published)
  }),
  resolveBusinessName: operation(owner, (request: Request, input: Untrusted<BusinessNameChoice>) => {
    // No `audited` here, because resolving writes its own entry within its transaction. The answer
    // is the fresh status, as the cloud hasn't been asked yet.
    resolveBusinessNameV24(request, input)
    return connectedStatus(request.db)
  }),
}

/** What the activity log says of a save's publication. */
interface SharedSave {
  readonly entity: { readonly type: string; readonly id?: number }
  readonly published: AuditAction
  readonly pending: AuditAction
}

/** The first desktop shares what its owner has just saved. Whatever fails here, the save stands. */
async function publishSave(
  { db, session, hold }: Request,
  { entity, published, pending }: SharedSave,
): Promise<{ revision?: number; failure?: string }> {
  // Neither revision nor failure: there was nothing to share from here, and the callers show no
  // warning.
  if (!sharesSettings(db) || !isFirstDesktop(db)) return {}
  // Taken before the first wait, for the check in the catch below.
  const isSameDatabase = holdDatabase(db)
  const entry = { user: session.userId, ...entity }
  try {
    const { revision } = await publishSharedConfigurationV24(db, {}, hold(WORKSPACE_CHANGED))
    audit(db, { ...entry, action: published, details: { revision } })
    return { revision }
  } catch (error) {
    logFault('shared settings', error)
    const failure = messageOf(error)
    // Another database may be open by now, and the entry must not land in that one. The log gets
    // at most 200 characters of the reason, the caller all of it.
    if (isSameDatabase()) audit(db, { ...entry, action: pending, details: { reason: failure.slice(0, 200) } })
    return { failure }
  }
}

export async function shareSavedSettings(request: Request): Promise<{ cloudSettingsNotice: string | null }> {
  // A peer doesn't try to publish. It gets the notice at once, and no entry is written.
  if (sharesSettings(request.db) && tenderPolicyAuthorityV24(request.db).scope === 'connected-peer')
    return {
      cloudSettingsNotice:
        'Saved on this Desktop only: change shared settings on the Owner’s first Desktop. Its later changes may not arrive here until you choose “Compare with Cloud” under Settings → Corvanet & devices.',
    }
  const { failure } = await publishSave(request, {
    entity: theSettings,
    published: 'BUSINESS_CONFIGURATION_PUBLISHED',
    pending: 'BUSINESS_CONFIGURATION_SHARE_PENDING',
  })
  const notice = `Saved locally, but Business Settings were not shared. Open Corvanet to review publication: ${failure}`
  // Compared with undefined, so that even a failure with an empty message brings the notice.
  return { cloudSettingsNotice: failure === undefined ? null : notice }
}

export async function shareSavedTenderPolicy(
  request: Request,
): Promise<{ publicationWarning: string | null; publishedRevision: number | null }> {
  const { revision, failure } = await publishSave(request, {
    entity: { type: 'tender_policy' },
    published: 'TENDER_POLICY_PUBLISHED',
    pending: 'TENDER_POLICY_SHARE_PENDING',
  })
  const warning = `Tender permissions were saved locally but not shared. Open Corvanet and share Business Settings: ${failure}`
  // A null revision alone doesn't mean failure: it is also the answer when this desktop doesn't
  // share. Only the warning tells the two apart.
  return { publicationWarning: failure === undefined ? null : warning, publishedRevision: revision ?? null }
}
