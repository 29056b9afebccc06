import type { Db } from '../../db/sql.ts'
import { asNumber, asText, recordOf } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { identity } from '../../journal/outbox.ts'
import { normalizeSyncServerUrl } from '../../sync/serverUrl.ts'
import { request } from '../../sync/transport.ts'
import { bodyOf, type EnrollmentBranch, listBranches, type OwnerAccess } from './branches.ts'

/** The owner's account at the cloud. The password goes into the sign-in and nowhere else. */
export interface AccountCredentials {
  readonly email: string
  readonly password: string
}

export interface AccountInput extends AccountCredentials {
  readonly serverUrl: string
}

/** It lives for one operation, in memory. */
export interface CentralAccountSession extends OwnerAccess {
  readonly businessId: string
  readonly businessCode: string | null
  readonly businessName: string | null
  readonly dataEpoch: number
  readonly email: string
  readonly displayName: string | null
}

async function centralAccountSessionV24(
  input: Untrusted<AccountInput>,
  businessId: string | undefined,
): Promise<CentralAccountSession> {
  const serverUrl = normalizeSyncServerUrl(input.serverUrl)
  const email = asText(input.email).trim().toLowerCase()
  const password = asText(input.password)
  if (!email || !password) throw new Error('Orvanta account email and password are required')
  const answer = await request({ serverUrl }, '/account-auth/login', {
    body: { email, password, client_type: 'desktop', business_id: businessId },
  })
  if (answer.status === 401) throw new Error('Invalid Orvanta account email or password')
  const body = bodyOf(answer, 'Orvanta account sign-in failed')
  const [business, user] = [recordOf(body.business), recordOf(body.user)]
  const session = {
    serverUrl,
    token: asText(body.access_token),
    businessId: asText(business.business_id),
    businessCode: asText(business.business_code) || null,
    businessName: asText(business.name) || null,
    dataEpoch: asNumber(business.data_epoch),
    email: asText(user.email) || email,
    displayName: asText(user.display_name) || null,
  }
  const hasEpoch = Number.isInteger(session.dataEpoch) && session.dataEpoch >= 1
  if (session.token.length < 40 || !session.businessId || !asText(business.branch_id) || !hasEpoch)
    throw new Error('Orvanta account sign-in response is incomplete')
  return session
}

/** Signs in, to the named business or to the one that the cloud chooses, and signs out however the work ends. */
export async function withAccountSession<Result>(
  input: Untrusted<AccountInput>,
  businessId: string | undefined,
  work: (session: CentralAccountSession) => Promise<Result>,
): Promise<Result> {
  const session = await centralAccountSessionV24(input, businessId)
  try {
    return await work(session)
  } finally {
    await request(session, '/account-auth/logout', { body: {}, timeLimit: 8000 }).catch(() => {})
  }
}

/** Acts as the owner of the business that is open here. The account of another business, or of its past, may not. */
export function withAccount<Result>(
  { db, serverUrl }: { readonly db: Db; readonly serverUrl: string },
  { email, password }: Untrusted<AccountCredentials>,
  work: (account: OwnerAccess) => Promise<Result>,
): Promise<Result> {
  const own = identity(db)
  return withAccountSession({ serverUrl, email, password }, own.businessId, (session) => {
    if (session.businessId !== own.businessId || session.dataEpoch !== own.dataEpoch)
      throw new Error('Cloud business identity differs from this workspace')
    return work(session)
  })
}

/** Where neither address nor password is given, the device's own token speaks for the owner who is signed in here. */
export const isDelegated = ({ email, password }: Untrusted<AccountCredentials>) => !asText(email) && !asText(password)

interface AccountBranches extends Pick<CentralAccountSession, 'businessId' | 'businessCode' | 'businessName'> {
  readonly branches: EnrollmentBranch[]
  readonly accountEmail: string
  readonly accountDisplayName: string | null
}

export function listAccountEnrollmentBranchesV24(db: Db, input: Untrusted<AccountInput>): Promise<AccountBranches> {
  return withAccountSession(input, identity(db).businessId, async (session) => ({
    branches: await listBranches(session, '/account-auth/branches'),
    businessId: session.businessId,
    businessCode: session.businessCode,
    businessName: session.businessName,
    accountEmail: session.email,
    accountDisplayName: session.displayName,
  }))
}
