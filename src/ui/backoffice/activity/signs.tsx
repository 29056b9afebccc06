/*
 * Draws an activity's tone as a round icon and as a badge around its status text, both looked up
 * in tables keyed by tone.
 */
import './activity.css'
import { Badge, Icon } from '../../kit/index.ts'
import type { ActivityView } from './describeActivity.ts'

const icons = { success: 'check', attention: 'alert', info: 'activity', neutral: 'activity' } as const
/**
 * Both tables need an entry for each tone. Neutral passes no tone, so `Badge` keeps its own
 * default.
 */
const badges = { success: { tone: 'good' }, attention: { tone: 'warn' }, info: { tone: 'info' }, neutral: {} } as const

/** The round sign in front of an activity. */
export function ActivitySign({ tone, large = false }: Pick<ActivityView, 'tone'> & { readonly large?: boolean }) {
  return (
    <span className={large ? 'activity-sign large' : 'activity-sign'} data-tone={tone}>
      <Icon name={icons[tone]} size={large ? 20 : 15} />
    </span>
  )
}

export function ActivityStatus({ tone, status }: Pick<ActivityView, 'tone' | 'status'>) {
  return <Badge {...badges[tone]}>{status}</Badge>
}
