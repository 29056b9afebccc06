/*
 * Signs an employee in at the cloud in two requests. The first sends the business code and
 * username and brings back a challenge; the second sends a proof computed from the password and
 * that challenge, and its answer becomes the session. Nothing is stored here, and any refusal or
 * malformed challenge ends the sign-in with an error.
 */
import { createHmac } from 'node:crypto'
import { wiping } from '../../auth/managed/envelope.ts'
import { isSalt } from '../../auth/managed/packages.ts'
import { derive, isPasswordForm } from '../../auth/passwords.ts'
import { asNumber, asText, jsonRecord, recordOf } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { request } from '../../sync/transport.ts'

export interface StaffSignIn {
  readonly businessCode: string
  readonly username: string
  readonly password: string
}

/** An employee at the cloud. It lives for one operation, in memory. */
export interface StaffAccountSession {
  readonly serverUrl: string
  readonly token: string
  readonly businessId: string
  readonly dataEpoch: number
  readonly staffId: string
  readonly username: string
  readonly fullName: string
  readonly role: string
}

const INVALID = 'Invalid staff sign-in challenge'

/** Shows that the password is known, without sending it. Nothing but a sign-in challenge is ever signed so. */
function staffLoginProofV24(password: string, { challenge_id, salt, context }: Untrusted) {
  if (!isSalt(salt) || typeof context !== 'string' || context.length > 2048) throw new Error(INVALID)
  // A context that is no JSON record yields no fields and so fails the checks below. The id inside
  // the signed text must equal the one beside it, which ties the proof to this challenge.
  const { schema, purpose, challengeId, businessId, nonce } = jsonRecord(context) ?? {}
  const isComplete = [challengeId, businessId, nonce].every((text) => typeof text === 'string')
  if (schema !== 1 || purpose !== 'staff-login' || challengeId !== challenge_id || !isComplete) throw new Error(INVALID)
  // The HMAC covers the context exactly as received. Parsing it and writing it out again could
  // change its bytes, and the proof would no longer match. The derived key is used inside `wiping`
  // and isn't returned.
  const proof = wiping(derive(password, asText(salt)), (key) =>
    createHmac('sha256', key).update(context).digest('base64url'),
  )
  return { challenge_id, proof }
}

export async function staffAccountSessionV24(
  serverUrl: string,
  { businessCode, username, password }: StaffSignIn,
): Promise<StaffAccountSession> {
  async function post(path: string, body: object): Promise<Untrusted> {
    const answer = await request({ serverUrl }, `/staff-auth/${path}`, { body, timeLimit: 15_000 })
    if (!answer.ok) throw new Error(`Staff sign-in failed: ${answer.error || answer.status}`)
    return answer.body
  }
  // Refused before the first request, so a malformed password causes no traffic.
  if (!isPasswordForm(password)) throw new Error(INVALID)
  const challenge = await post('challenge', { business_code: businessCode, username })
  const session = await post('prove', staffLoginProofV24(password, challenge))
  const staff = recordOf(session.staff)
  return {
    serverUrl,
    token: asText(session.access_token),
    businessId: asText(session.business_id),
    dataEpoch: asNumber(session.data_epoch),
    staffId: asText(staff.staff_id),
    username: asText(staff.username),
    fullName: asText(staff.full_name),
    role: asText(staff.role),
  }
}
