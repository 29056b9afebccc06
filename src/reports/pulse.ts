/** The short view of what needs the owner's attention right now. */
import { localDateIso } from '../db/clock.ts'
import type { Db } from '../db/sql.ts'
import { reportSettings } from '../services/mail/record.ts'
import type { pulseModes } from '../shared/choices.ts'
import { reportFigures } from './data/figures.ts'
import type { StockAlert } from './data/stock.ts'
import { inLanguage, type ReportLanguage, type TextPair } from './format.ts'
import { activeBusinessInsightsV24 } from './insights/dismissals.ts'
import { type BusinessInsight, type PulseItem, pulseItem } from './insights/insight.ts'
import { localClock } from './periods.ts'

/** "important" leaves the good news out. */
export type PulseMode = (typeof pulseModes)[number]

/** How the pulse shows on a channel; nothing where the owner has switched it off. */
export function pulseModeOn(db: Db, channel: 'dashboard' | 'email' | 'pdf'): PulseMode | undefined {
  const row = reportSettings(db)
  // Two switches must be on, the one for the whole pulse and the one of the channel, whose column
  // name is put together here.
  if (!row.business_pulse_enabled || !row[`business_pulse_${channel}`]) return undefined
  // A stored mode other than 'full' counts as 'important'.
  return row.business_pulse_mode === 'full' ? 'full' : 'important'
}

/** What needs attention, and what goes well where the mode tells of that. */
export function splitPulse<Item extends { readonly severity: string }>(items: readonly Item[], mode: PulseMode) {
  // In the "important" mode a positive item is in neither list. Both keep the order of `items`, on
  // which the cuts in businessPulseNow depend.
  return {
    attention: items.filter(({ severity }) => severity !== 'positive'),
    positive: items.filter(({ severity }) => severity === 'positive' && mode === 'full'),
  }
}

interface ExplainedPulseItem
  extends PulseItem,
    Pick<BusinessInsight, 'why' | 'evidence' | 'calculation' | 'confidence' | 'limitations'> {
  readonly recommendedActions: BusinessInsight['recommended_actions']
}

/**
 * A pulse that is switched off is null, so `enabled` has no other value.
 */
interface BusinessPulse {
  readonly enabled: true
  readonly mode: PulseMode
  readonly language: ReportLanguage
  /** On the computer's own clock: "2026-12-26 14:05". */
  readonly asOf: string
  readonly netSales: number
  readonly netOperatingProfit: number
  readonly transactions: number
  readonly attention: ExplainedPulseItem[]
  readonly positive: ExplainedPulseItem[]
  /**
   * The same insights as in `attention` and `positive`, in that order, but whole.
   */
  readonly insights: BusinessInsight[]
  readonly stockAlerts: StockAlert[]
  readonly headline: string
}

/**
 * Asks for the mode first, so that no figures are computed where the dashboard's pulse is off.
 */
export function businessPulseNow(db: Db): BusinessPulse | null {
  const mode = pulseModeOn(db, 'dashboard')
  if (!mode) return null
  const data = reportFigures(db, 'update')
  const active = splitPulse(activeBusinessInsightsV24(db, data), mode)
  // The cuts come before everything that is built from the lists, so the headline counts what is
  // shown: 8 warnings and 4 positive insights in the full mode leave 6 and 3, nine in `insights`,
  // and "6 item(s) need attention".
  const attention = active.attention.slice(0, 6)
  const positive = active.positive.slice(0, 3)
  return {
    enabled: true,
    mode,
    language: data.language,
    asOf: `${localDateIso()} ${localClock()}`,
    netSales: data.netSales,
    netOperatingProfit: data.netOperatingProfit,
    transactions: data.transactions,
    attention: attention.map(explained),
    positive: positive.map(explained),
    insights: [...attention, ...positive],
    stockAlerts: data.stockAlerts.slice(0, 5),
    headline: inLanguage(data.language, headline(attention.length, positive.length)),
  }
}

function explained(insight: BusinessInsight): ExplainedPulseItem {
  const { why, evidence, calculation, confidence, limitations, recommended_actions: recommendedActions } = insight
  return { ...pulseItem(insight), why, evidence, calculation, confidence, limitations, recommendedActions }
}

/**
 * Anything that needs attention outweighs the good news. In the "important" mode `positive` is 0
 * here, so a day with only good news gets the last text. English stands first in each pair.
 */
function headline(attention: number, positive: number): TextPair {
  if (attention > 0) return [`${attention} item(s) need attention`, `${attention} bikeneye kwitabwaho`]
  return positive > 0
    ? ['No urgent issues; positive signals are shown below', 'Nta kibazo cyihutirwa; ibiri kugenda neza biri hasi']
    : ['Business is operating without major exceptions', 'Ubucuruzi burakora nta kibazo gikomeye cyagaragaye']
}
