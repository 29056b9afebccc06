import { publicText } from './keys.ts'
import { type CloudState, ok, type Route } from './model.ts'

export const staffAccessRoutes = (state: CloudState): Route[] => [
  {
    at: 'GET /staff-provisioning/trust',
    token: 'device',
    answer: () => ok({ publicKey: publicText(state.keys.signing) }),
  },
]
