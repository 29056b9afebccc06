import { type Db, get } from '../db/sql.ts'

const reasons = {
  standalone: 'Owner can change Tender permissions on this workspace.',
  'connected-primary':
    'Owner can change Tender permissions here. Enable Business settings sharing to distribute changes.',
  'connected-peer':
    'Change shared Tender permissions on the primary desktop of this business. This joined device inherits the approved configuration.',
}

/** Whether this computer decides what holds for the whole business. */
export interface TenderPolicyAuthority {
  readonly editable: boolean
  readonly scope: keyof typeof reasons
  readonly reason: string
}

export function tenderPolicyAuthorityV24(db: Db): TenderPolicyAuthority {
  const joined = get(db, 'SELECT 1 FROM staff_join_progress_v24 WHERE id = 1')
  const connected = get(
    db,
    'SELECT 1 FROM v2_sync_enrollment WHERE id = 1 AND enrolled_at IS NOT NULL AND revoked_at IS NULL',
  )
  const scope = joined ? 'connected-peer' : connected ? 'connected-primary' : 'standalone'
  return { editable: !joined, scope, reason: reasons[scope] }
}

/** Whether the business was connected from here: what the owner changes on this desktop holds on the others. */
export const isFirstDesktop = (db: Db) => tenderPolicyAuthorityV24(db).scope === 'connected-primary'
