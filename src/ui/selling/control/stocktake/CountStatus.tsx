/*
 * Shows a count's status as a coloured badge and tells whether the count is still in progress.
 */
import type { StockCountStatus } from '../../../../stock/countViews.ts'
import { Badge, useText } from '../../../kit/index.ts'
import { stockCountStatusTextKey } from '../../../text/codeKeys.ts'

interface WithStatus {
  readonly status: StockCountStatus
}

/**
 * A status without an entry here gets an undefined tone.
 */
const tones: Partial<Record<StockCountStatus, 'info' | 'warn' | 'good'>> = {
  draft: 'info',
  submitted: 'warn',
  reconciled: 'good',
}

/**
 * A submitted count is still unfinished, because it awaits approval.
 */
export const isUnfinished = ({ status }: WithStatus) => status === 'draft' || status === 'submitted'

export function CountStatus({ status }: WithStatus) {
  const { t } = useText()
  const tone = tones[status]
  return <Badge tone={tone}>{t(stockCountStatusTextKey(status))}</Badge>
}
