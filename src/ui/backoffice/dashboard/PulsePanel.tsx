/*
 * Shows a pulse as a headline, three figures and a list of insights, each of which can be
 * explained, acted on or hidden for seven days. The panel keeps no copy of the pulse: a dismissal
 * fetches a new one and passes it up through onChange, and the list changes when the parent
 * renders with it. An item holds only whether its explanation is open and whether its dismissal is
 * running. The tab that an action opens is found from the insight's id, not from the action.
 */
import { useState } from 'react'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import { formatDateTime } from '../../kit/format/dates.ts'
import { displayValue } from '../../kit/format/words.ts'
import { Badge, Button, Facts, Icon, useAction, useApi, useSession } from '../../kit/index.ts'
import type { BusinessPulse, Navigate } from './records.ts'

/**
 * Named after the attention list but used for the positive one as well, so the entries of both
 * must fit the same shape.
 */
type PulseItem = BusinessPulse['attention'][number]

interface PulsePanelProps {
  readonly pulse: BusinessPulse
  /**
   * Null is allowed because the api may answer without a pulse; the page then drops this panel.
   */
  readonly onChange: (pulse: BusinessPulse | null) => void
  readonly navigate: Navigate
}

/** What wants the owner's attention today, the most urgent first. */
export function PulsePanel({ pulse, onChange, navigate }: PulsePanelProps) {
  const { l, money } = useSession()
  // Attention comes first so that the cut at seven takes positive insights away before urgent
  // ones: 5 and 4 show as 5 and 2, and 7 or more leave no room for a positive one. Nothing is
  // sorted here, so each list must arrive in the order it should be read.
  const items = [...pulse.attention, ...pulse.positive].slice(0, 7)
  return (
    <section className="panel pulse">
      <header>
        <div>
          <span className="row wrap">
            <small className="eyebrow">ZEDARADO RIVOD 2.0</small>
            <Badge>{l('LOCAL · EXPLAINABLE', 'KUGEZA UBU')}</Badge>
          </span>
          <h2>{l('What needs my attention today?', 'Ni iki gikeneye kwitabwaho uyu munsi?')}</h2>
          <p>{pulse.headline}</p>
        </div>
        <Facts
          rows={[
            [l('Net sales', 'Igurishwa'), money(pulse.netSales)],
            [l('Net operating profit', 'Inyungu nyuma y’imikorere'), money(pulse.netOperatingProfit)],
            [l('Transactions', 'Ibikorwa byo kugurisha'), pulse.transactions],
          ]}
        />
      </header>
      {items.length > 0 && (
        <ul>
          {items.map((item) => (
            <PulseInsightItem key={item.insightId + item.title} item={item} onChange={onChange} navigate={navigate} />
          ))}
        </ul>
      )}
    </section>
  )
}

/** By the type of insight, which its id begins with. All others are of goods, or lead to a page without tabs. */
const tabs: Readonly<Record<string, string>> = {
  cash_variance: 'shift',
  refund_pressure: 'returns',
  overdue_receivables: 'credit',
  receivables: 'credit',
  customer_multi_debt: 'credit',
  overdue_payables: 'payables',
  payables: 'payables',
  recorded_stock_loss: 'movements',
}

/**
 * One icon for each severity. The names are kept as const so that they stay exact icon names and
 * not plain strings.
 */
const signs = { critical: 'alert', attention: 'info', positive: 'check' } as const

interface PulseInsightItemProps extends Pick<PulsePanelProps, 'onChange' | 'navigate'> {
  readonly item: PulseItem
}

function PulseInsightItem({ item, onChange, navigate }: PulseInsightItemProps) {
  const api = useApi()
  const { l } = useSession()
  const [run, dismissing] = useAction()
  const [open, setOpen] = useState(false)
  const dismiss = () =>
    run(async () => {
      // The order matters: a pulse fetched before the dismissal is stored could still hold the
      // insight. A failure ends in the catch below, so run sees the action as completed either
      // way.
      try {
        await api.intelligence.dismiss({ insightId: item.insightId, days: 7 })
        onChange(await api.online.pulse())
      } catch {
        // The insight stays in the list, and can be dismissed again.
      }
    })
  // Only the first recommendation gets a button. An empty list gives undefined, and then there is
  // no button.
  const [action] = item.recommendedActions
  // The type is what stands before the first colon: an id such as 'cash_variance:12' gives
  // 'cash_variance', which opens the tab 'shift'. An id without a colon is taken whole, and a type
  // that is not in tabs falls back to 'products'.
  const [type = ''] = item.insightId.split(':')
  return (
    <li className="insight" data-severity={item.severity}>
      <span className="insight-sign">
        <Icon name={signs[item.severity]} size={17} />
      </span>
      <div>
        <div className="insight-title">
          <h3>{item.title}</h3>
          <small className="muted small">
            {l('Confidence', 'Icyizere')} · {item.confidence}
          </small>
        </div>
        <p>
          {item.detail}{' '}
          <Button look="text" iconAfter="chevronRight" aria-expanded={open} onClick={() => setOpen(!open)}>
            {l('See why', 'Reba impamvu')}
          </Button>
        </p>
      </div>
      <div className="insight-actions">
        {action && (
          <Button look="text" iconAfter="forward" onClick={() => navigate(action.workflow, tabs[type] ?? 'products')}>
            {action.label}
          </Button>
        )}
        {item.severity !== 'positive' && (
          <Button
            look="quiet"
            size="small"
            busy={dismissing}
            busyLabel="…"
            // The next insight moves under the pointer.
            waitsWhenNew
            onClick={dismiss}
          >
            {l('Dismiss 7 days', 'Hisha iminsi 7')}
          </Button>
        )}
      </div>
      {open && <Explanation item={item} />}
    </li>
  )
}

/** Figures and times as the rest of the page writes them. */
function evidenceText(key: string, value: unknown, lang: string): string {
  // Numbers are caught first, so one under a key ending in '_at' is still written as a quantity.
  // Only a string under such a key is read as a time.
  if (typeof value === 'number') return formatQuantity(value)
  return typeof value === 'string' && key.endsWith('_at') ? formatDateTime(value, lang) : displayValue(value)
}

function Explanation({ item }: { readonly item: PulseItem }) {
  const { l, lang } = useSession()
  // At most eight entries, in the order the object gives them. The label swaps underscores for
  // spaces, so 'last_sale_at' reads 'last sale at', but evidenceText must get the raw key, since
  // it looks for the ending '_at'.
  const evidence = Object.entries(item.evidence).slice(0, 8)
  return (
    <div className="insight-why">
      <div>
        <h4>{l('Why it matters', 'Impamvu')}</h4>
        <p>{item.why}</p>
        <h4>{l('Calculation', 'Uko byabazwe')}</h4>
        <p>{item.calculation || '—'}</p>
        {item.limitations.length > 0 && (
          <>
            <h4>{l('Limitations', 'Imipaka y’iri sesengura')}</h4>
            <ul>
              {item.limitations.map((limitation) => (
                <li key={limitation}>{limitation}</li>
              ))}
            </ul>
          </>
        )}
      </div>
      <div>
        <h4>{l('Evidence', 'Ibimenyetso')}</h4>
        <Facts rows={evidence.map(([key, value]) => [key.replaceAll('_', ' '), evidenceText(key, value, lang)])} />
      </div>
    </div>
  )
}
