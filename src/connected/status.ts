import { tenderPolicyAuthorityV24 } from '../business/desktopAuthority.ts'
import type { Db } from '../db/sql.ts'
import { statusV201 } from '../sync/status.ts'
import { businessNameSyncStatusV24 } from './configuration/name.ts'
import { businessConfigurationStatusV24 } from './configuration/state.ts'

/** Where the journal stands, and the settings and the name that travel beside it. */
export const connectedStatus = (db: Db) => ({
  ...statusV201(db),
  joined: !tenderPolicyAuthorityV24(db).editable,
  businessConfiguration: businessConfigurationStatusV24(db),
  businessDisplayName: businessNameSyncStatusV24(db),
})

export type ConnectedStatus = ReturnType<typeof connectedStatus>
