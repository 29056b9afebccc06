/** An entry of the activity log as the owner reads it: an event of the business, not a code with a record. */
import type { AuditAction } from '../../../shared/auditActions.ts'
import {
  auditActionLabel,
  type DetailRow,
  hasValue,
  hiddenAuditFields,
  humanizeCode,
  paymentStatusLabel,
  withoutEmpty,
} from '../../kit/format/words.ts'
import { moneyRules } from './moneyRules.ts'
import { type ActivityTone, type Reading, type Rule, recordOf, rowsOf, textOf, wordsOf } from './reading.ts'
import { serviceRules } from './serviceRules.ts'
import { stockRules } from './stockRules.ts'
import { tradingRules } from './tradingRules.ts'

/** The dashboard's entries carry less than those of the full list. */
interface ActivityEntry {
  readonly id?: number
  readonly action?: string | null
  readonly entityType?: string | null
  readonly entityId?: string | number | null
  readonly details?: unknown
}

export interface ActivityView {
  readonly title: string
  readonly summary: string
  readonly status: string
  readonly tone: ActivityTone
  readonly detailRows: readonly DetailRow[]
  readonly technicalRows: readonly DetailRow[]
}

const known: { readonly [Action in AuditAction]?: Rule } = {
  ...moneyRules,
  ...stockRules,
  ...tradingRules,
  ...serviceRules,
}
const rules: ReadonlyMap<string, Rule> = new Map(Object.entries(known))

const moneyKey = /amount|total|revenue|cash|outstanding|price|refund/i

/** The details of an action without a rule of its own, each in words as far as its name tells what it is. */
function genericActivityRows({ details, language, currency, money }: Reading): DetailRow[] {
  const inWords = (key: string, value: unknown) => {
    // 150 cents are not "150 RWF". The entry doesn't say where their point stands, and an older one not even whose they
    // are, so they stay as stored.
    if (key.endsWith('Minor') && details.currency !== currency) return textOf(value)
    // A switch about prices is no amount, though it reads as 1.
    if (moneyKey.test(key) && typeof value !== 'boolean' && Number.isFinite(Number(value))) return money(value)
    return /status/i.test(key) ? paymentStatusLabel(textOf(value), language) : textOf(value)
  }
  return Object.entries(details)
    .filter(([key, value]) => !hiddenAuditFields.has(key) && hasValue(value) && typeof value !== 'object')
    .slice(0, 8)
    .map(([key, value]) => ({ label: humanizeCode(key), value: inWords(key, value) }))
}

function toneOf(action: string): ActivityTone {
  if (/FAILED|VOIDED|DISABLED|CANCELLED/.test(action)) return 'attention'
  return /EMAIL|REPORT|BACKUP/.test(action) ? 'info' : 'neutral'
}

const anyOther: Rule = (reading) => {
  const { action, l } = reading
  const rows = genericActivityRows(reading)
  const told = rows.slice(0, 3).map(({ label, value }) => `${label}: ${value}`)
  return {
    summary: told.length > 0 ? told : [l('Recorded in ORVANTA.', 'Igikorwa cyanditswe muri ORVANTA.')],
    lines: rows.map(({ label, value }) => [label, label, value]),
    tone: toneOf(action),
    ...(action.includes('FAILED') && { status: l('Attention', 'Ikeneye kwitabwaho') }),
  }
}

/** `currency` is the business's own: the log's amounts don't name one. */
export function describeActivity(entry: ActivityEntry, language: string, currency: string): ActivityView {
  const action = textOf(entry.action)
  const title = auditActionLabel(action, language)
  const details = recordOf(entry.details)
  const words = wordsOf(language, currency)
  const told = (rules.get(action) ?? anyOther)({ action, title, details, entityId: textOf(entry.entityId), ...words })
  return {
    title,
    summary: withoutEmpty(told.summary).join(' · '),
    status: told.status ?? words.l('Completed', 'Byarangiye'),
    tone: told.tone ?? 'success',
    detailRows: rowsOf(told.lines, language),
    technicalRows: rowsOf(
      [
        ['File fingerprint', 'Ikimenyetso cya dosiye', details.documentHash],
        ['Audit ID', 'Audit ID', entry.id],
        ['Action code', 'Action code', action || '—'],
        ['Entity', 'Entity', entry.entityType],
        ['Entity ID', 'Entity ID', entry.entityId],
      ],
      language,
    ),
  }
}
