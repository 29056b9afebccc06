/*
 * Asks for a loss summary of a period and shows it as headline cards above a table by stock
 * movement type. The period being edited and the period on show are separate: the filter changes
 * `period`, while badge, cards and table read only the last answer. The two meet again when the
 * button reloads.
 */
import './cashControl.css'
import { useState } from 'react'
import { sumOf } from '../../../shared/sumOf.ts'
import type { Answer } from '../../bridge.ts'
import { formatDay, todayIsoDate } from '../../kit/format/dates.ts'
import {
  Badge,
  type Column,
  DataTable,
  EmptyState,
  MetricCard,
  Panel,
  PeriodFilter,
  TwoLines,
  useApi,
  useLoad,
  usePageError,
  useSession,
} from '../../kit/index.ts'
import { movementTypeTextKey } from '../../text/codeKeys.ts'

type StockLoss = Answer<'control', 'lossSummary'>['inventory'][number]

/** What the business lost over some days: stock, refunds, voided sales and cash. */
export function LossControlTab() {
  const api = useApi()
  const { t, l, money } = useSession()
  const { clearError } = usePageError()
  // Both ends start as today, so the first load covers a single day.
  const [period, setPeriod] = useState(() => ({ from: todayIsoDate(), to: todayIsoDate() }))
  // biome-ignore lint/correctness/useExhaustiveDependencies: another period is asked for by the button
  const { data: losses, loading, reload } = useLoad(() => api.control.lossSummary(period), [])
  // The load lists no dependencies, so editing the dates fetches nothing by itself. Without this
  // reload the figures would stay those of the earlier period, which is also why the badge takes
  // its days from the answer and not from `period`.
  const apply = () => {
    clearError()
    reload()
  }
  // The amounts of this table are what the first card adds up: rows of 3,000 and 2,000 make 5,000
  // there. The voids card is the one that shows a number of events instead of money.
  const columns: Column<StockLoss>[] = [
    { title: t('type'), cell: ({ type }) => <TwoLines title={t(movementTypeTextKey(type))} detail={type} /> },
    { title: t('events'), number: true, cell: ({ events }) => events },
    { title: t('amount'), number: true, cell: ({ amount }) => money(amount) },
  ]
  return (
    <>
      <PeriodFilter period={period} onChange={setPeriod} onApply={apply} busy={loading} />
      {losses && (
        <div>
          <Badge>{`${formatDay(losses.from)} → ${formatDay(losses.to)}`}</Badge>
        </div>
      )}
      {losses && (
        <div className="metrics desk-figures loss-figures">
          <MetricCard label={t('inventoryLosses')} value={money(sumOf(losses.inventory, ({ amount }) => amount))} />
          <MetricCard label={t('refunds')} value={money(losses.refunds.amount)} />
          <MetricCard label={t('voids')} value={losses.voids.events} />
          <MetricCard label={t('cashShortages')} value={money(losses.cash.shortages)} />
          <MetricCard label={t('cashOverages')} value={money(losses.cash.overages)} />
        </div>
      )}
      <Panel
        fill
        title={t('inventoryLossBreakdown')}
        actions={
          losses?.inventory.some(({ type }) => type === 'CORRECTION') && (
            <small className="muted">
              {l(
                'Stock corrections count by size, also what was found.',
                'Ikosora ry’ububiko ribarwa uko ringana, n’iry’ibyabonetse.',
              )}
            </small>
          )
        }
      >
        <DataTable
          label={t('inventoryLossBreakdown')}
          columns={columns}
          rows={losses?.inventory}
          rowKey={({ type }) => type}
          empty={<EmptyState icon="reports" title={t('noLosses')} />}
        />
      </Panel>
    </>
  )
}
