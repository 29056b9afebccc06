/*
 * Lets an owner put an insight aside for some days and leaves it out of the active list until
 * then. Dismissing stores an expiry, which is compared with the clock at each reading, so an
 * insight comes back without any further step. The table must have been created before either is
 * called.
 */
import { now } from '../../db/clock.ts'
import { all, type Db, run, tx } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { asNumber, asText } from '../../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import type { ReportFigures } from '../data/figures.ts'
import { type BusinessInsight, DAY, mostUrgent } from './insight.ts'
import { physicalObservationInsightsV24 } from './observations.ts'
import { buildBusinessInsightsV24 } from './rules.ts'

export function migrateInsightDismissals(db: Db): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS v2_insight_dismissals (
      insight_id TEXT PRIMARY KEY,
      dismissed_by INTEGER,
      dismissed_at TEXT NOT NULL,
      expires_at TEXT,
      reason TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_v2_insight_dismissals_expiry ON v2_insight_dismissals (expires_at);`)
}

/** The twelve are chosen first: dismissing one brings no thirteenth forward. */
export function activeBusinessInsightsV24(db: Db, data: ReportFigures): BusinessInsight[] {
  // Expiries are compared as text, which works because both sides come from toISOString. A row
  // without an expiry holds for good.
  const dismissed = all<{ id: string }>(
    db,
    'SELECT insight_id AS id FROM v2_insight_dismissals WHERE expires_at IS NULL OR expires_at > ?',
    now().toISOString(),
  )
  const found = [...buildBusinessInsightsV24(data), ...physicalObservationInsightsV24(db, data.language)]
  return mostUrgent(found).filter(({ insight_id }) => !dismissed.some(({ id }) => id === insight_id))
}

/**
 * An id beyond this length is refused, while a reason is merely cut.
 */
const LONGEST = 240

function dismiss({ db, session }: Request, input: Untrusted<{ insightId: string; days?: number; reason?: string }>) {
  const id = asText(input.insightId).trim()
  if (!id || id.length > LONGEST) throw new Error('Invalid insight')
  // Zero becomes 7 days, 45 becomes 30 and 2.9 becomes 2.
  const days = Math.floor(Math.min(30, Math.max(1, asNumber(input.days) || 7)))
  const at = now()
  const dismissedAt = at.toISOString()
  const expiresAt = new Date(at.getTime() + days * DAY).toISOString()
  const user = session.userId
  // The dismissal and its audit entry are stored together or not at all. Dismissing the same
  // insight again replaces its row, so the days count anew and the earlier reason is gone.
  tx(db, () => {
    run(
      db,
      `INSERT OR REPLACE INTO v2_insight_dismissals (insight_id, dismissed_by, dismissed_at, expires_at, reason)
       VALUES (?, ?, ?, ?, ?)`,
      id,
      user,
      dismissedAt,
      expiresAt,
      asText(input.reason).slice(0, LONGEST) || null,
    )
    audit(db, { user, action: 'BUSINESS_INSIGHT_DISMISSED', type: 'business_insight', id, details: { expiresAt } })
  })
  return { insight_id: id, dismissed_at: dismissedAt, expires_at: expiresAt }
}

export const intelligence = { dismiss: operation({ roles: ['owner'] }, dismiss) }
