import type { FormEvent } from 'react'
import { formatDay } from '../format/dates.ts'
import { useText } from '../hooks/text.tsx'
import { Button } from './Button.tsx'
import { DateField } from './DateField.tsx'
import { Badge } from './page.tsx'

interface Period {
  readonly from: string
  readonly to: string
}

interface PeriodFilterProps {
  readonly period: Period
  readonly onChange: (period: Period) => void
  readonly onApply: () => void
  readonly busy?: boolean
}

/** The days of a list or report. Nothing is loaded before "Apply": a period half typed may be years long. */
export function PeriodFilter({ period, onChange, onApply, busy = false }: PeriodFilterProps) {
  const { t } = useText()
  const apply = (event: FormEvent) => {
    event.preventDefault()
    onApply()
  }
  return (
    <form className="period" onSubmit={apply}>
      <DateField label={t('from')} value={period.from} onChange={(from) => onChange({ ...period, from })} />
      <DateField label={t('to')} value={period.to} onChange={(to) => onChange({ ...period, to })} />
      <Button type="submit" look="primary" busy={busy} busyLabel={t('processing')}>
        {t('apply')}
      </Button>
    </form>
  )
}

interface OtherDaysProps {
  /** Of the figures below; none while others are on their way. */
  readonly shown: Period | undefined
  readonly typed: Period
}

/** Typed but not applied, or refused: the figures would be taken for those of the days above them. */
export function OtherDays({ shown, typed }: OtherDaysProps) {
  const { t } = useText()
  if (!shown || (shown.from === typed.from && shown.to === typed.to)) return null
  return <Badge tone="warn">{`${t('reportPeriod')}: ${formatDay(shown.from)} → ${formatDay(shown.to)}`}</Badge>
}
