/*
 * Switches between the list of stock counts and a single open one. Opening reads the count in full
 * and keeps it in state, and going back clears that state. The list starts a new count or, if one
 * is unfinished, leads to that one instead.
 */
import { useState } from 'react'
import { formatQuantity } from '../../../../shared/format/numbers.ts'
import type { StockCountDetail, StockCountSummary } from '../../../../stock/countViews.ts'
import { formatDateTime } from '../../../kit/format/dates.ts'
import {
  Button,
  type Column,
  DataTable,
  EmptyState,
  Panel,
  TwoLines,
  toast,
  useAction,
  useApi,
  useLoad,
  useSession,
} from '../../../kit/index.ts'
import { CountStatus, isUnfinished } from './CountStatus.tsx'
import { OpenCount } from './OpenCount.tsx'

/** The list of counts, or the one that is open: its lines need all the room. */
export function StockCountsTab() {
  const api = useApi()
  const [count, setCount] = useState<StockCountDetail>()
  // The state changes only after the read succeeds, so a failed one leaves the present view in
  // place and the error goes to the caller.
  const open = async (id: number) => setCount(await api.control.getStockCount(id))
  if (!count) return <CountList open={open} />
  // A new id or status mounts the view afresh, which drops its search, typed entries and open
  // dialog. Reading the same count again with an unchanged status keeps them.
  return <OpenCount key={`${count.id} ${count.status}`} count={count} open={open} onBack={() => setCount(undefined)} />
}

/**
 * It is unmounted while a count is open, so coming back loads the list again with the latest
 * progress and status.
 */
function CountList({ open }: { readonly open: (id: number) => Promise<void> }) {
  const api = useApi()
  const { t, l, lang, money, settings, user } = useSession()
  const [run, busy] = useAction()
  const { data: counts, reload } = useLoad(() => api.control.listStockCounts(), [api])
  // Undefined both when no count is unfinished and while the list is loading. The main button is
  // therefore disabled until the list is there, or it could offer to start a second count.
  const active = counts?.find(isUnfinished)
  // Businesses other than retail are also told about kitchen batches and get one more sentence
  // behind it.
  const warning =
    settings.businessType === 'retail'
      ? l(
          'One sale, delivery or adjustment before its approval voids the whole count.',
          'Igurisha, iyakira cyangwa ikosora rimwe rya stock mbere y’uko ibarura ryemezwa rituma ryose riba impfabusa.',
        )
      : `${l(
          'One sale, delivery, adjustment or kitchen batch before its approval voids the whole count.',
          'Igurisha, iyakira cyangwa ikosora rimwe rya stock, cyangwa ibyatetswe byanditswe, mbere y’uko ibarura ryemezwa bituma ryose riba impfabusa.',
        )} ${t('countOncePaid')}`

  const view = ({ id }: StockCountSummary) => run(() => open(id))
  const start = async () => {
    // If the count was created but couldn't be opened, the reload below finds it as well, and the
    // button then leads to it.
    const started = await run(async () => {
      const { id, countNumber } = await api.control.createStockCount()
      toast.success(`${t('stockCountStarted')} · ${countNumber}`)
      await open(id)
    })
    // Somebody else may have started one meanwhile.
    if (!started) await reload()
  }
  const columns: Column<StockCountSummary>[] = [
    {
      title: '#',
      cell: ({ countNumber, cancelReason }) => (
        <TwoLines title={<span className="whole">{countNumber}</span>} detail={cancelReason} />
      ),
    },
    { title: t('started'), cell: ({ createdAt }) => formatDateTime(createdAt, lang) },
    { title: t('performedBy'), cell: ({ startedBy }) => startedBy },
    {
      title: t('progress'),
      number: true,
      // Counted lines out of all lines, such as 40/120.
      cell: ({ countedCount, itemCount }) => `${formatQuantity(countedCount)}/${formatQuantity(itemCount)}`,
    },
    {
      title: t('varianceValue'),
      number: true,
      hidden: user.role !== 'owner',
      cell: ({ varianceValue }) => money(varianceValue),
    },
    { title: t('status'), cell: ({ status }) => <CountStatus status={status} /> },
    {
      actions: true,
      // The button shares busy with the main one, so no second count can be asked for from here
      // while one is being opened or started.
      cell: (count) => (
        <Button look="text" disabled={busy} onClick={() => view(count)}>
          {t('view')}
        </Button>
      ),
    },
  ]
  return (
    <Panel
      title={t('stockCounts')}
      description={`${t('stockCountHelp')} ${warning}`}
      actions={
        <Button
          look="primary"
          disabled={!counts}
          busy={busy}
          busyLabel={t('processing')}
          onClick={active ? () => view(active) : start}
        >
          {t(active ? 'openActiveStockCount' : 'startStockCount')}
        </Button>
      }
      fill
    >
      <DataTable
        label={t('stockCounts')}
        columns={columns}
        rows={counts}
        rowKey={({ id }) => id}
        onOpen={view}
        empty={<EmptyState title={t('noStockCounts')} />}
      />
    </Panel>
  )
}
