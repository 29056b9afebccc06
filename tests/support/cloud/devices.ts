/*
 * Registers and revokes devices, and tells them about their branches, each other and the start of
 * their synchronisation. The map of devices is shared with `callOf`, which finds the caller by its
 * token, so a change here takes effect at the next call. The set of seeded branches decides
 * whether a device is asked to deliver the branch's history.
 */
import { randomBytes } from 'node:crypto'
import { highWaterOf } from './journal.ts'
import { type CloudState, type Device, type Json, ok, type Reply, type Route, refusal } from './model.ts'

const identityOf = ({ business }: CloudState, device: Device) => ({
  business_id: business.businessId,
  branch_id: device.branchId,
  device_id: device.id,
  data_epoch: business.dataEpoch,
})

/** A device that enrols again loses its earlier token. */
export function registerDevice(state: CloudState, enrolment: Json): Reply {
  const { device_id: id, branch_id: branchId } = enrolment
  if (!state.branches.some(({ branch_id }) => branch_id === branchId)) return refusal(404, 'branch_not_found')
  const device = { id, branchId, token: randomBytes(32).toString('base64url'), enrolment, revoked: false }
  // Replaces the whole record under the same id, which drops the old token and also lifts an
  // earlier revocation. The map keeps the id at its first place, on which the order in
  // `/bootstrap/complete` depends.
  state.devices.set(id, device)
  return { status: 201, body: { device_token: device.token, ...identityOf(state, device) } }
}

export function revokeDevice(state: CloudState, id: string): Reply {
  const device = state.devices.get(id)
  if (!device) return refusal(404, 'device_not_found')
  // The record stays in the map, so the directory still lists the device as revoked, while its
  // token is refused with 401.
  device.revoked = true
  return ok()
}

const directoryEntry = ({ id, branchId, enrolment, revoked }: Device, asking: Device) => ({
  device_id: id,
  branch_id: branchId,
  name: enrolment.name,
  platform: enrolment.platform,
  app_version: enrolment.app_version,
  status: revoked ? 'revoked' : 'online',
  current: id === asking.id,
  last_seen_at: '2026-03-02T08:00:00.000Z',
  revoked_at: revoked ? '2026-03-02T09:00:00.000Z' : null,
})

export const deviceRoutes = (state: CloudState): Route[] => [
  { at: 'GET /owner/branches', token: 'owner', answer: () => ok({ branches: state.branches }) },
  { at: 'POST /owner/devices', token: 'owner', answer: ({ body }) => registerDevice(state, body) },
  { at: 'POST /owner/devices/:id/revoke', token: 'owner', answer: (_, id = '') => revokeDevice(state, id) },
  {
    at: 'GET /sync/branches',
    token: 'device',
    answer: ({ device }) =>
      ok({ branches: state.branches.map((branch) => ({ ...branch, current: branch.branch_id === device.branchId })) }),
  },
  {
    at: 'GET /sync/devices',
    token: 'device',
    answer: ({ device }) => ok({ devices: [...state.devices.values()].map((known) => directoryEntry(known, device)) }),
  },
  {
    at: 'GET /bootstrap',
    token: 'device',
    // The contract is read at each call, so a test can change its fields between two passes. The
    // seed is required until the branch has been marked as seeded.
    answer: ({ device }) =>
      ok({
        identity: identityOf(state, device),
        protocol_version: 2,
        ...state.contract,
        start_cursor: '0',
        high_water: highWaterOf(state, device),
        initial_domain_seed: state.seeded.has(device.branchId) ? 'complete' : 'required',
      }),
  },
  {
    at: 'POST /bootstrap/complete',
    token: 'device',
    answer({ device }) {
      // Only the first computer of a branch has a history to deliver.
      const ofBranch = [...state.devices.values()].filter(({ branchId }) => branchId === device.branchId)
      // The first device that isn't revoked, in order of enrolment, marks the branch. If A is
      // revoked, B takes its place; any other device gets the same answer, but changes nothing.
      if (ofBranch.find(({ revoked }) => !revoked) === device) state.seeded.add(device.branchId)
      return ok()
    },
  },
]
