/** An insight is a finding with its evidence and its limits, in the owner's language. None is ever stored. */
import { now } from '../../db/clock.ts'
import type { DayRange } from '../../db/localDay.ts'
import { inLanguage, type ReportLanguage, type TextPair } from '../format.ts'
import { type InsightType, type Wording, wordings } from './texts.ts'

/** The most urgent first. */
const severities = ['critical', 'warning', 'info', 'positive'] as const

type Confidence = 'high' | 'medium' | 'low'
/** The page on which an action is taken. */
type Workflow = 'inventory' | 'control' | 'finance' | 'reports'

export interface BusinessInsight {
  /** Carries the period: the same finding on the next day is another insight. */
  readonly insight_id: string
  readonly type: InsightType
  readonly severity: (typeof severities)[number]
  readonly title: string
  readonly plain_language_summary: string
  readonly why: string
  readonly source_period: DayRange
  readonly evidence: Readonly<Record<string, string | number | boolean | null>>
  /** In English, whatever the language. */
  readonly calculation: string
  readonly confidence: Confidence
  readonly limitations: string[]
  readonly recommended_actions: { readonly label: string; readonly workflow: Workflow }[]
  readonly expires_at: string
  readonly dismissed_at: null
  readonly created_at: string
}

/** What a rule found. Unless it says otherwise: of the whole business, with high confidence, good for a day. */
export interface Finding extends Pick<BusinessInsight, 'type' | 'severity' | 'evidence' | 'calculation'> {
  readonly workflow: Workflow
  /** What stands for each <placeholder> of the type's texts. */
  readonly shown: Readonly<Record<string, string | number>>
  readonly subject?: string
  readonly confidence?: Confidence
  readonly days?: number
  /** Takes the second summary of a type that has two. */
  readonly otherwise?: boolean
}

export const DAY = 86_400_000

function subjectKey(subject = ''): string {
  const key = subject.toLowerCase().replace(/[^a-z0-9_-]+/g, '-')
  return key.replace(/^-+|-+$/g, '').slice(0, 80) || 'business'
}

export function insightOf(finding: Finding, language: ReportLanguage, { from, to }: DayRange, at = now()) {
  const { type, workflow, shown } = finding
  const wording: Wording = wordings[type]
  const say = (text: TextPair) => inLanguage(language, text).replace(/<([a-z ]+)>/g, (_, name) => String(shown[name]))
  return {
    // The period of an observation is a moment; an id takes its date.
    insight_id: [type, subjectKey(finding.subject), from.slice(0, 10), to.slice(0, 10)].join(':'),
    type,
    severity: finding.severity,
    title: say(wording.title),
    plain_language_summary: say((finding.otherwise && wording.otherSummary) || wording.summary),
    why: say(wording.why),
    source_period: { from, to },
    evidence: finding.evidence,
    calculation: finding.calculation,
    confidence: finding.confidence ?? 'high',
    limitations: wording.limitations.map(say),
    recommended_actions: wording.actions.map((action) => ({ label: say(action), workflow })),
    expires_at: new Date(at.getTime() + (finding.days ?? 1) * DAY).toISOString(),
    dismissed_at: null,
    created_at: at.toISOString(),
  } satisfies BusinessInsight
}

const byText = new Intl.Collator('en').compare

/** The twelve that matter most. Among equals stock comes last: many goods may run out at once, and would hide a debt. */
export function mostUrgent(insights: readonly BusinessInsight[]): BusinessInsight[] {
  const rank = ({ severity }: BusinessInsight) => severities.indexOf(severity)
  const isStock = ({ recommended_actions: [action] }: BusinessInsight) => Number(action?.workflow === 'inventory')
  return insights
    .toSorted((a, b) => rank(a) - rank(b) || isStock(a) - isStock(b) || byText(a.insight_id, b.insight_id))
    .slice(0, 12)
}

/** An insight in short. */
export interface PulseItem {
  readonly insightId: string
  readonly severity: 'critical' | 'attention' | 'positive'
  readonly title: string
  readonly detail: string
  readonly action: string
}

export function pulseItem(insight: BusinessInsight): PulseItem {
  const { severity } = insight
  return {
    insightId: insight.insight_id,
    severity: severity === 'critical' || severity === 'positive' ? severity : 'attention',
    title: insight.title,
    detail: insight.plain_language_summary,
    action: insight.recommended_actions[0]?.label ?? '',
  }
}
