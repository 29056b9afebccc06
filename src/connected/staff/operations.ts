/*
 * Binds sign-in and the staff actions to the gateway. Sign-in goes through openOperation, since it
 * is what creates a session, while the other operations are declared with the owner role. An
 * owner's sign-in also starts staff setup in the background, and publishing a directory leaves an
 * audit entry once its result is known.
 */
import { requireRole } from '../../auth/sessions.ts'
import { type Credentials, type LoginResult, login } from '../../auth/signIn.ts'
import { audit } from '../../gateway/audit.ts'
import { background } from '../../gateway/context.ts'
import { asText } from '../../gateway/input.ts'
import { type OpenRequest, openOperation, operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { prepareSharedStaffAccessV24, refreshSharedStaffAccessV24 } from './access.ts'
import { ensurePrimaryDesktopStaffReadyV24 } from './firstDesktop.ts'
import { resetPassword } from './passwordReset.ts'
import { publishStaffDirectoryV24, type StaffPublicationInput, type StaffPublicationResult } from './publication.ts'

const owner = { roles: ['owner'] } as const

/** An owner's sign-in never waits for the cloud, and works without one. */
async function signIn({ db }: OpenRequest, input: Untrusted<Credentials>): Promise<LoginResult> {
  const signedIn = await login(db, input, () => refreshSharedStaffAccessV24(db))
  // Handed on as a function rather than called here, so that the background work can ask again,
  // whenever it needs to, whether this token still belongs to an owner.
  const stillAllowed = () => requireRole(signedIn.token, ['owner'])
  if (signedIn.user.role === 'owner')
    background('staff setup', () => ensurePrimaryDesktopStaffReadyV24(db, stillAllowed))
  return signedIn
}

async function publishDirectory(
  { db, session }: Request,
  input: Untrusted<StaffPublicationInput>,
): Promise<StaffPublicationResult> {
  // Anything but a string counts as not given, so a malformed id leaves that option out instead of
  // being turned into text.
  const textOf = (given: unknown) => (typeof given === 'string' ? given : undefined)
  const result = await publishStaffDirectoryV24(db, {
    email: asText(input.email),
    password: asText(input.password),
    reviewId: textOf(input.reviewId),
    targetDeviceId: textOf(input.targetDeviceId),
    enableStaffAuthentication: input.enableStaffAuthentication === true,
  })
  // A publication that throws never gets here, so an entry stands either for a confirmed directory
  // or for a review that the owner has yet to approve.
  audit(db, {
    user: session.userId,
    action: result.ok ? 'STAFF_DIRECTORY_PUBLISHED' : 'STAFF_DIRECTORY_REVIEW_REQUESTED',
    type: 'business_identity',
    id: 1,
    details: { revision: result.revision, count: result.count },
  })
  return result
}

export const signInOperations = { login: openOperation(signIn) }

export const sharedStaffOperations = {
  resetPassword: operation(owner, resetPassword),
  publishDirectory: operation(owner, publishDirectory),
  prepareSharedAccess: operation(owner, ({ db }) => prepareSharedStaffAccessV24(db)),
  refreshSharedAccess: operation(owner, ({ db }) => refreshSharedStaffAccessV24(db)),
}
