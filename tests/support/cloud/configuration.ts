/*
 * Keeps the published business configurations and the display name, each guarded by a revision
 * that the sender must expect. The list of configurations is its own counter: its length is the
 * current revision. Devices fetch the newest one as a signed manifest made for their branch.
 */
import { sha256, signed } from './keys.ts'
import { type CloudState, type Json, ok, type Reply, type Route, refusal } from './model.ts'

const digestOf = (body: string) => sha256(body).toString('hex')

/** A publication that was taken before gets its first receipt again. */
function publish({ configurations }: CloudState, { expected_revision: expected, body }: Json): Reply {
  // With two stored, expecting 2 appends a third and answers revision 3. The same call again finds
  // its body at index 2 and gets the same receipt, while another body there is a conflict.
  if (expected === configurations.length) configurations.push(body)
  return configurations[expected] === body
    ? ok({ revision: expected + 1, digest: digestOf(body) })
    : refusal(409, 'business_configuration_revision_conflict')
}

function latest(state: CloudState, branchId: string): Reply {
  const { sharing, configurations, business } = state
  const body = configurations.at(-1)
  if (!sharing.enabled || !sharing.domains.settings) return refusal(403, 'business_configuration_disabled')
  if (body === undefined) return refusal(409, 'business_configuration_pending')
  // The asking device's branch comes after the spread, so it replaces the branch of the business.
  const manifest = { ...business, branchId, revision: configurations.length, body, digest: digestOf(body) }
  return ok({ signed: signed(state, { schema: 1, purpose: 'business-configuration', ...manifest }) })
}

export function configurationRoutes(state: CloudState): Route[] {
  const { business, displayName } = state
  const name = () => ok({ business_id: business.businessId, ...displayName })
  return [
    {
      at: 'POST /owner/business-configuration',
      token: 'account or device',
      answer: ({ body }) => publish(state, body),
    },
    { at: 'GET /business-configuration', token: 'device', answer: ({ device }) => latest(state, device.branchId) },
    { at: 'GET /business-display-name', token: 'device', answer: name },
    {
      at: 'PUT /business-display-name',
      token: 'device',
      answer({ body }) {
        if (body.expected_revision !== displayName.revision) return refusal(409, 'display_name_revision_conflict')
        // Changed in place, since `name` reads this same object for its answer.
        Object.assign(displayName, { name: body.name, revision: displayName.revision + 1 })
        return name()
      },
    },
  ]
}
