import { bootstrap, setup } from '../app/setup.ts'
import { system } from '../app/system.ts'
import { workspace } from '../app/workspaceRequests.ts'
import { auth } from '../auth/signIn.ts'
import { users } from '../auth/users.ts'
import { trading } from '../business/money/currencies.ts'
import { payments } from '../business/payments.ts'
import { settings } from '../business/settings/settings.ts'
import { taxPolicy } from '../business/tax/operations.ts'
import { taxProfileOperations } from '../business/tax/taxProfiles.ts'
import type { Bridge } from './operation.ts'

/** Every operation of the application, by group and method, as the page calls them. One line a group. */
export const registry = {
  bootstrap,
  workspace,
  setup,
  auth,
  users,
  system,
  settings,
  trading,
  payments,
  taxPolicy,
  tenders: taxProfileOperations,
}

export type BridgeApi = Bridge<typeof registry>
