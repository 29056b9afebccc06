/*
 * Gives staff access to computers: it issues signed packages of staff credentials, signs staff in
 * by challenge and proof, and lets new computers join. A package is sealed to the key that a
 * device has registered, then signed by the server, and held until it no longer stands. Joining
 * runs through the other two: a signed-in member files a request, and once that is approved the
 * device is registered and its package travels inside a sealed receipt.
 */
import { createHmac, randomBytes, randomUUID } from 'node:crypto'
import { registerDevice } from './devices.ts'
import { publicText, sealFor, signed } from './keys.ts'
import { type CloudState, type Device, type Json, ok, type Reply, type Route, refusal } from './model.ts'
import { serverTime } from './staff.ts'

const DAY = 24 * 60 * 60 * 1000

/**
 * The business carries the first desktop's branch, so the device's own `branchId` has to come
 * after the spread.
 */
const scopeOf = ({ business }: CloudState, { id, branchId }: Device) => ({ ...business, branchId, deviceId: id })

/** Holds a package for its device, until the staff changes or the lease ends. */
function hold(state: CloudState, envelope: Json): Json {
  // Scope, revision and lease are read from the readable context, so a package sealed by a desktop
  // and one sealed by the server are held alike. The credential revision is the server's current
  // one.
  const { scope, revision, issuedAt, expiresAt } = JSON.parse(envelope.context)
  const { credentialRevision, packages } = state.staff
  const held = { signed: signed(state, envelope), revision, credentialRevision, issuedAt, expiresAt }
  packages.set(scope.deviceId, held)
  return held
}

/** A managed desktop has no hashes, so every package after the first is the server's own. */
function issue(state: CloudState, device: Device): Json {
  const { revision, credentialRevision, passwords, recipients, packages, eventKeys, proofs } = state.staff
  const scope = scopeOf(state, device)
  // Each package is later than the one before, even when the clock is stopped: if the last was
  // issued at 1000 and it is still 1000, this one gets 1001.
  const issuedAt = Math.max(serverTime(state), (packages.get(device.id)?.issuedAt ?? 0) + 1)
  const expiresAt = issuedAt + DAY
  // Staff without a stored password are left out of the package altogether.
  const members = [...state.staff.members.values()].filter(({ staff_id }) => passwords.has(staff_id))
  const credentials = members.map((member) => {
    const { staff_id, role } = member
    const place = [scope.businessId, scope.branchId, scope.deviceId, scope.dataEpoch]
    // The values are told apart by their place in the array alone, so their order is part of the
    // format.
    const grant = [...place, staff_id, role, revision, credentialRevision, issuedAt, expiresAt]
    // Made once per member and kept, so packages for other devices, and later ones, carry the same
    // key.
    if (!eventKeys.has(staff_id)) eventKeys.set(staff_id, randomBytes(32))
    const eventAuthority = proofs.material ? { grant, key: eventKeys.get(staff_id)?.toString('base64') } : undefined
    return { ...member, ...passwords.get(staff_id), eventAuthority }
  })
  const lease = { financialActorProofs: proofs.policy, credentialRevision, revision, issuedAt, expiresAt }
  // The header with the lease and the members stays readable as the context; salts, hashes and
  // event keys go into the encrypted part.
  return hold(state, sealFor(recipients.get(device.id) ?? '', { scope, ...lease, members }, credentials))
}

/**
 * The held package is reused while both revisions match and its lease runs. Setting its
 * `expiresAt` to 0 is enough to get a new one at the next asking.
 */
function packageFor(state: CloudState, device: Device): Json {
  const { packages, revision, credentialRevision } = state.staff
  const held = packages.get(device.id)
  const stands = held?.revision === revision && held.credentialRevision === credentialRevision
  return (stands && held.expiresAt > serverTime(state) ? held : issue(state, device)).signed
}

const provisioningRoutes = (state: CloudState, trust: Json): Route[] => [
  { at: 'GET /staff-provisioning/trust', token: 'device', answer: () => ok({ ...trust }) },
  {
    at: 'POST /staff-provisioning/key',
    token: 'device',
    answer({ device, body }) {
      state.staff.recipients.set(device.id, body.publicKey)
      return ok({ ...trust })
    },
  },
  {
    at: 'GET /owner/staff-provisioning/:device/key',
    token: 'account or device',
    answer(_, id = '') {
      const publicKey = state.staff.recipients.get(id)
      if (!publicKey) return refusal(404, 'recipient_not_found')
      return ok({ publicKey, branchId: state.devices.get(id)?.branchId, dataEpoch: state.business.dataEpoch })
    },
  },
  { at: 'POST /owner/staff-provisioning', token: 'account or device', answer: ({ body }) => ok(hold(state, body)) },
  {
    at: 'GET /staff-provisioning',
    token: 'device',
    // Until a first package has been held for the device the answer is pending; the server does
    // not start one here.
    answer: ({ device }) =>
      state.staff.packages.has(device.id)
        ? ok({ data_epoch: state.business.dataEpoch, signed: packageFor(state, device) })
        : refusal(409, 'staff_provisioning_pending'),
  },
]

function signInRoutes({ staff, account, business }: CloudState): Route[] {
  // Open challenges by their id, each good for one attempt.
  const challenges = new Map<string, { member: Json; context: string }>()
  function challenge({ business_code, username }: Json): Reply {
    const member = [...staff.members.values()].find((known) => known.username === username && known.is_active)
    if (business_code !== account.businessCode || !member) return refusal(401, 'invalid_credentials')
    const challengeId = randomUUID()
    const { businessId } = business
    const context = JSON.stringify({ schema: 1, purpose: 'staff-login', challengeId, businessId, nonce: randomUUID() })
    challenges.set(challengeId, { member, context })
    // The context is stored as the exact string sent, since the proof is computed over that text.
    return ok({ challenge_id: challengeId, salt: staff.passwords.get(member.staff_id)?.salt, context })
  }
  function prove({ challenge_id, proof }: Json): Reply {
    // The defaults let an unknown challenge run on to the same refusal as a wrong proof.
    const { member = {}, context = '' } = challenges.get(challenge_id) ?? {}
    const key = Buffer.from(staff.passwords.get(member.staff_id)?.hash ?? '', 'hex')
    // Deleting comes first in the condition, so a wrong proof uses up the challenge as well;
    // `delete` gives false for an id that is unknown or already used.
    if (!challenges.delete(challenge_id) || proof !== createHmac('sha256', key).update(context).digest('base64url'))
      return refusal(401, 'invalid_credentials')
    const token = randomBytes(32).toString('base64url')
    staff.sessions.set(token, member.staff_id)
    return ok({ access_token: token, business_id: business.businessId, data_epoch: business.dataEpoch, staff: member })
  }
  return [
    { at: 'POST /staff-auth/challenge', token: 'any', answer: ({ body }) => challenge(body) },
    { at: 'POST /staff-auth/prove', token: 'any', answer: ({ body }) => prove(body) },
    { at: 'DELETE /staff-auth/session', token: 'staff', answer: ({ token = '' }) => ok(staff.sessions.delete(token)) },
  ]
}

/** A fresh receipt at every asking, with the same token. */
function deliver(state: CloudState, requestId: string, trust: Json): Reply {
  // Requests are stored by device id but asked for by their own id, hence the search.
  const request = [...state.staff.requests.values()].find(({ id }) => id === requestId)
  if (!request) return refusal(404, 'device_request_not_found')
  if (!request.approved) return ok({ state: 'pending' })
  const { device_id, branch_id, publicKey } = request.body
  // Registered at the first asking after approval. Later ones find the device, which is why the
  // token stays the same.
  if (!state.devices.has(device_id)) registerDevice(state, request.body)
  // Must come before `packageFor`, which seals a new package to the key registered here.
  state.staff.recipients.set(device_id, publicKey)
  const device = state.devices.get(device_id) as Device
  const { businessId: business_id, dataEpoch: data_epoch } = state.business
  const enrollment = { business_id, branch_id, device_id, data_epoch, device_token: device.token }
  // The receipt can be used for 300,000 ms, which is five minutes by the server's clock.
  const header = {
    purpose: 'device-join-receipt',
    scope: scopeOf(state, device),
    expiresAt: serverTime(state) + 300_000,
  }
  const receipt = { staff_id: request.staffId, enrollment, trust, signed: packageFor(state, device) }
  return ok({ state: 'approved', sealed: sealFor(publicKey, header, receipt) })
}

const joinRoutes = (state: CloudState, trust: Json): Route[] => [
  { at: 'GET /staff-auth/branches', token: 'staff', answer: () => ok({ branches: state.branches }) },
  { at: 'GET /staff-auth/provisioning-key', token: 'staff', answer: () => ok({ ...trust }) },
  {
    at: 'POST /staff-auth/device-requests',
    token: 'staff',
    answer({ token = '', body }) {
      const { requests, sessions } = state.staff
      // A device that asks again keeps its request id, its approval and the member who first
      // asked, while the new body replaces the old. A changed `publicKey` is thus used for the
      // next receipt.
      const { id = randomUUID(), approved = false, staffId = sessions.get(token) } = requests.get(body.device_id) ?? {}
      requests.set(body.device_id, { id, approved, staffId, body })
      return ok({ request_id: id })
    },
  },
  { at: 'GET /staff-auth/device-requests/:id', token: 'staff', answer: (_, id = '') => deliver(state, id, trust) },
]

/**
 * The three groups share one state. `trust` is the public half of the signing key, with which a
 * computer can check the packages.
 */
export function staffAccessRoutes(state: CloudState): Route[] {
  const trust = { publicKey: publicText(state.keys.signing) }
  return [...provisioningRoutes(state, trust), ...signInRoutes(state), ...joinRoutes(state, trust)]
}
