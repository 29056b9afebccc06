import { type Db, get } from '../db/sql.ts'

export interface OpenShift {
  readonly id: number
  readonly userId: number
  readonly userName: string
  readonly openingFloat: number
  readonly startedAt: string
}

/** The shift that answers for the cash a person takes or pays now. */
export function activeShiftFor(db: Db, userId: number): OpenShift | undefined {
  return get<OpenShift>(
    db,
    `SELECT s.id, s.user_id AS userId, u.full_name AS userName, s.opening_float AS openingFloat, s.started_at AS startedAt
     FROM shifts s JOIN users u ON u.id = s.user_id WHERE s.user_id = ? AND s.status = 'open' ORDER BY s.id DESC LIMIT 1`,
    userId,
  )
}
