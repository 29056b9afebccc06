import '../cashControl.css'
import { type MouseEvent, useState } from 'react'
import { localTimeOf } from '../../../../shared/format/dates.ts'
import { joined } from '../../../../shared/format/joined.ts'
import { SESSION_EXPIRED } from '../../../../shared/session.ts'
import { formatDay, todayIsoDate } from '../../../kit/format/dates.ts'
import { workbookBase64 } from '../../../kit/format/workbook.ts'
import {
  askConfirm,
  Button,
  DateField,
  EmptyState,
  messageOf,
  Notice,
  saveExport,
  toast,
  useAction,
  useApi,
  useLoad,
  usePageError,
  useSession,
} from '../../../kit/index.ts'
import { orderTitle } from '../../restaurant/orders.ts'
import { ClosingSection } from './ClosingSection.tsx'
import { type Closing, chosenSections, closingWorkbookRows } from './closingRows.ts'

const exportButtons = [
  ['csv', 'exportCsv'],
  ['excel', 'exportExcel'],
  ['pdf', 'exportPdf'],
] as const

/** One day's figures, to be looked through, frozen and saved as a file. */
export function DailyClosingTab() {
  const api = useApi()
  const { t, l, money, settings } = useSession()
  const { error, setError, clearError } = usePageError()
  const [date, setDate] = useState(todayIsoDate)
  const {
    data: shown,
    current,
    reload,
  } = useLoad(async () => {
    const day = await api.control.closingPreview({ date })
    const tills = day.openShifts > 0 ? await api.control.listShifts({ status: 'open', from: date, to: date }) : []
    return { ...day, cashiers: tills.map(({ userName }) => userName).join(', ') }
  }, [date])
  const [run, busy] = useAction()
  // The figures of the day before stay in sight for a while, but only a day that was seen is closed or saved.
  const day = current ? shown : undefined

  const choose = (next: string) => {
    clearError()
    setDate(next || todayIsoDate())
  }
  // While the field holds something that is no date ("8/3/26"), the chosen day is still the one from before.
  const onChosenDay = (command: (day: Closing) => Promise<unknown>) => (event: MouseEvent<HTMLButtonElement>) =>
    day && event.currentTarget.form?.reportValidity() && command(day)
  /** The Commandes of this day and before that nobody has paid yet. */
  const unpaidOrders = async () => {
    const { rows } = await api.orders.list({ scope: 'active', pageSize: 100 })
    const unpaid = rows.filter(({ createdAt }) => localTimeOf(createdAt).slice(0, 10) <= date)
    // The newest: those that were left behind weeks ago would hide tonight's.
    const orders = unpaid.slice(0, 6).map(orderTitle).join(', ')
    const hasOthers = unpaid.length > 6
    return (
      orders &&
      l(
        `Not paid yet, and not in these figures: ${orders}${hasOthers ? ' and others' : ''}.`,
        `Ibitarishyurwa, bitari muri iyi mibare: ${orders}${hasOthers ? ' n’ibindi' : ''}.`,
      )
    )
  }
  const close = async ({ transactions }: Closing) => {
    let unpaid = ''
    // Only now: a table may have paid since the page was opened.
    const readUnpaid = async () => {
      try {
        unpaid = await unpaidOrders()
      } catch (error) {
        // The day can be closed all the same, but the question must not wait for whoever signs in next.
        if (messageOf(error) === SESSION_EXPIRED) throw error
        setError(error)
      }
    }
    if (settings.businessType !== 'retail' && !(await run(readUnpaid))) return
    const agreed = await askConfirm({
      title: `${t('closeBusinessDay')} · ${formatDay(date)}`,
      message: joined(
        ' ',
        // After midnight, the day that is offered has only just begun.
        transactions === 0 &&
          l(
            'Nothing was sold on this day: make sure that it is the right one.',
            'Nta cyagurishijwe kuri uyu munsi: banza urebe ko ari wo ushaka gusoza.',
          ),
        transactions > 0 &&
          date === todayIsoDate() &&
          new Date().getHours() < 6 &&
          l(
            'This day has only just begun: choose the evening before to close that one.',
            'Uyu munsi ugitangira: niba ushaka gusoza uw’ejo hashize, hitamo itariki yawo.',
          ),
        unpaid,
        l(
          'The figures of this day are frozen as they stand. This cannot be undone.',
          'Imibare y’uyu munsi izabikwa uko iri ubu. Ibi ntibisubirwaho.',
        ),
      ),
      confirmLabel: t('confirm'),
    })
    if (!agreed) return
    await run(async () => {
      await api.control.closeDay({ date })
      toast.success(t('businessDayClosed'))
      await reload()
    })
  }
  const save = async (format: (typeof exportButtons)[number][0]) => {
    if (format !== 'excel') return api.control.exportClosing({ date, format })
    // Another till may have sold since this day was read.
    const day = await api.control.closingPreview({ date })
    const base64 = workbookBase64([
      { name: t('dailyClosing'), rows: closingWorkbookRows(day, settings, { t, l, money }) },
    ])
    return api.reports.exportExcel({ base64, fileName: `ORVANTA_Daily_Closing_${date}.xlsx` })
  }
  const sections = chosenSections(settings)
  const obstacles = [
    date > todayIsoDate() && l('This day has not begun yet.', 'Uyu munsi nturatangira.'),
    day?.openShifts && `${day.openShifts} ${t('openShiftsBlockClosing')}`,
    day?.cashiers &&
      l(
        `To be closed by ${day.cashiers}. If the account was disabled or given another role, undo that first.`,
        `Zifungwa na ${day.cashiers}. Niba konti ye yazimijwe cyangwa yahinduriwe inshingano, banza ubisubize uko byari.`,
      ),
    day?.pendingCounts && `${day.pendingCounts} ${t('pendingCountsBlockClosing')}`,
  ].filter(Boolean)
  return (
    <>
      <form className="desk-form closing-bar" onSubmit={(event) => event.preventDefault()}>
        <DateField label={t('date')} value={date} onChange={choose} />
        <div className="row end">
          {exportButtons.map(([format, label]) => (
            <Button
              key={format}
              disabled={!day || busy}
              onClick={onChosenDay(() => run(() => saveExport(save(format), t('exported'))))}
            >
              {t(label)}
            </Button>
          ))}
        </div>
        {!day?.closed && (
          <Button look="primary" disabled={!day || busy || obstacles.length > 0} onClick={onChosenDay(close)}>
            {t('closeBusinessDay')}
          </Button>
        )}
      </form>
      <Notice type="warning" message={obstacles.join(' ')} />
      {day?.closed && <Notice type="success" message={t('businessDayAlreadyClosed')} />}
      {/* The staff's shortages may stand beside their names, but the owner's own till isn't there. */}
      {!sections.includes('cash') && (
        <Notice
          type="info"
          message={l(
            `Missing cash is not shown here: choose “${t('closingSectionCash')}” under Settings → ${t('settingsClosingReports')}.`,
            `Cash ibura ntigaragara hano: hitamo “${t('closingSectionCash')}” mu Igenamiterere → ${t('settingsClosingReports')}.`,
          )}
        />
      )}
      {shown ? (
        <div className="stack closing-sections" aria-busy={!day}>
          {sections.map((section) => (
            <ClosingSection key={section} section={section} day={shown} />
          ))}
        </div>
      ) : (
        !error && <EmptyState icon="reports" title={t('loading')} />
      )}
    </>
  )
}
