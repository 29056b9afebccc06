/** Counts that people confirmed on other devices. They never change the stock, so a difference is the owner's to see. */
import { now } from '../../db/clock.ts'
import { all, type Db } from '../../db/sql.ts'
import { QUANTITY_TOLERANCE } from '../../shared/quantities.ts'
import { quantity, type ReportLanguage } from '../format.ts'
import { type BusinessInsight, DAY, type Finding, insightOf } from './insight.ts'

/** But for its id, under the names that its evidence has. */
type Observation = Record<'id' | 'product' | 'unit' | 'captured_at', string> &
  Record<'recorded_quantity' | 'observed_quantity' | 'difference' | 'confidence', number>

/** The four largest differences of the last week; of each product only the latest count. */
export function physicalObservationInsightsV24(db: Db, language: ReportLanguage): BusinessInsight[] {
  // The left join keeps a count whose product row is gone: its name then falls back to the
  // snapshot or to 'Product'. A count without a local_product_id drops out, as the subquery finds
  // no maximum for null. Columns that the Observation type leaves out, such as source and
  // actor_id, still reach the evidence, because findingOf spreads the whole row.
  const observations = all<Observation>(
    db,
    `SELECT o.entity_id AS id, COALESCE(NULLIF(o.product_name_snapshot, ''), p.name, 'Product') AS product,
       o.product_gid AS product_id, o.recorded_quantity, o.observed_quantity,
       o.observed_quantity - o.recorded_quantity AS difference, COALESCE(NULLIF(o.unit, ''), 'pcs') AS unit, o.confidence,
       o.source, o.runtime, o.model_version, o.captured_at, o.branch_id AS source_branch_id,
       o.device_id AS source_device_id, o.actor_id
     FROM v2_stock_observations o LEFT JOIN products p ON p.id = o.local_product_id
     WHERE o.human_confirmed = 1 AND o.stock_mutation_performed = 0 AND o.captured_at >= ?
       AND ABS(difference) >= ${QUANTITY_TOLERANCE}
       AND o.captured_at = (SELECT MAX(captured_at) FROM v2_stock_observations WHERE local_product_id = o.local_product_id)
     ORDER BY ABS(difference) DESC, o.captured_at DESC LIMIT 4`,
    new Date(now().getTime() - 7 * DAY).toISOString(),
  )
  // The period is the moment of capture, but insightOf counts the two days of validity from the
  // time of the call.
  return observations.map((seen) =>
    insightOf(findingOf(seen), language, { from: seen.captured_at, to: seen.captured_at }),
  )
}

/**
 * The id leaves the evidence and becomes the subject, so two counts on one day keep separate
 * insight ids.
 */
function findingOf({ id, ...seen }: Observation): Finding {
  const { product, unit, difference, confidence } = seen
  // A confidence of 0.92 gives a warning held as high, 0.8 a warning held as medium, 0.6 an info
  // held as low. With 10 recorded and 7 observed the difference is -3, and the first summary shows
  // 3; with 12 observed it is 2, and the second summary is taken.
  return {
    type: 'physical_stock_observation',
    severity: confidence >= 0.75 ? 'warning' : 'info',
    subject: id,
    confidence: confidence >= 0.9 ? 'high' : confidence >= 0.75 ? 'medium' : 'low',
    days: 2,
    workflow: 'inventory',
    otherwise: difference > 0,
    shown: {
      product,
      unit,
      recorded: quantity(seen.recorded_quantity),
      observed: quantity(seen.observed_quantity),
      difference: quantity(Math.abs(difference)),
    },
    evidence: { ...seen, human_confirmed: true, stock_mutation_performed: false },
    calculation: 'difference = confirmed_observed_quantity - recorded_quantity_at_capture',
  }
}
