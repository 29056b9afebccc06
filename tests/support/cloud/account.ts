/*
 * Answers the calls of the owner's cloud account: signing in and out, setting its email and
 * password, and managing branches and devices. A sign-in adds a random token to the account's set,
 * and `answerBy` admits later account calls by that same set. Devices are registered and revoked
 * by the same functions that serve the owner's token.
 */
import { randomBytes } from 'node:crypto'
import { registerDevice, revokeDevice } from './devices.ts'
import { type CloudState, type Json, ok, type Reply, type Route, refusal } from './model.ts'

function signIn({ account, business }: CloudState, { email, password }: Json): Reply {
  if (email !== account.email || password !== account.password) return refusal(401, 'invalid_credentials')
  const token = randomBytes(32).toString('base64url')
  // Earlier tokens stay valid, so several sessions can be open at once.
  account.tokens.add(token)
  return ok({
    access_token: token,
    user: { email, display_name: 'Aline Uwase' },
    business: {
      business_id: business.businessId,
      business_code: account.businessCode,
      name: 'Kigali Corner Shop',
      branch_id: business.branchId,
      data_epoch: business.dataEpoch,
    },
  })
}

export const accountRoutes = (state: CloudState): Route[] => [
  { at: 'POST /account-auth/login', token: 'any', answer: ({ body }) => signIn(state, body) },
  {
    at: 'POST /account-auth/logout',
    token: 'account',
    answer: ({ token = '' }) => ok({ signed_out: state.account.tokens.delete(token) }),
  },
  {
    at: 'POST /account-auth/first-owner-setup',
    token: 'device',
    // The email is stored in lower case, and the receipt shows the stored form. Tokens already
    // given out are not touched.
    answer({ body: { email, password } }) {
      Object.assign(state.account, { email: email.toLowerCase(), password })
      return ok({ business_id: state.business.businessId, email: state.account.email })
    },
  },
  { at: 'GET /account-auth/branches', token: 'account', answer: () => ok({ branches: state.branches }) },
  { at: 'POST /account-auth/devices', token: 'account', answer: ({ body }) => registerDevice(state, body) },
  { at: 'POST /account-auth/devices/:id/revoke', token: 'account', answer: (_, id = '') => revokeDevice(state, id) },
]
