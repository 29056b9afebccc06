/*
 * Turns the report on display into a CSV, Excel or PDF file, with one button for each format. A
 * click marks the page busy through the parent's onBusy, builds the content from the report and
 * the tab, and hands it to the api method for that format. The outcome is a message naming the
 * report's days, or the page's error. Busy is held by the parent, so it has to come back as a prop
 * for the buttons to lock.
 */
import { dotted } from '../../../shared/format/joined.ts'
import { checkedReportContent } from '../../../shared/reportExports.ts'
import { formatDay } from '../../kit/format/dates.ts'
import { reportFileName } from '../../kit/format/fileName.ts'
import { Button, saveExport, useApi, usePageError, useSession } from '../../kit/index.ts'
import { reportPrintHtml } from './print.ts'
import type { PeriodReport, ReportTab } from './report.ts'
import { reportCsv } from './tables.ts'
import { buildReportWorkbook } from './workbook.ts'

/**
 * One entry makes one button, in this order. The format is also the file's extension, and "as
 * const" keeps the label and saved keys literal.
 */
const formats = [
  { format: 'csv', icon: 'csv', label: 'exportCsv', saved: 'exportedCsv' },
  { format: 'xlsx', icon: 'download', label: 'exportExcel', saved: 'exportedExcel' },
  { format: 'pdf', icon: 'pdf', label: 'exportPdf', saved: 'exportedPdf' },
] as const

type Format = (typeof formats)[number]

interface ExportButtonsProps {
  readonly report: PeriodReport | undefined
  readonly tab: ReportTab
  readonly busy: boolean
  readonly onBusy: (busy: boolean) => void
}

/** They save the report that is in sight, whatever dates have been typed since, and say of which days it is. */
export function ExportButtons({ report, tab, busy, onBusy }: ExportButtonsProps) {
  const api = useApi()
  const { t, settings } = useSession()
  const { setError } = usePageError()

  const send = (report: PeriodReport, { format }: Format) => {
    const fileName = `${reportFileName(settings, report, tab)}.${format}`
    // The workbook goes out as base64 and returns early; only the two text formats pass through
    // checkedReportContent.
    if (format === 'xlsx')
      return api.reports.exportExcel({ fileName, base64: buildReportWorkbook(report, settings, tab) })
    const text = checkedReportContent(format, (format === 'csv' ? reportCsv : reportPrintHtml)(report, settings, tab))
    return format === 'csv'
      ? api.reports.exportCsv({ fileName, content: text })
      : api.reports.exportPdf({ fileName, html: text })
  }
  // The report comes as an argument, so the file and the days in the message belong to the same
  // report even if the prop changes during the wait.
  const save = async (report: PeriodReport, chosen: Format) => {
    onBusy(true)
    try {
      // A long period's file takes seconds, in which the page stands still: it first shows that it is at work.
      await new Promise((resolve) => setTimeout(resolve, 20))
      const days = `${formatDay(report.from)} → ${formatDay(report.to)}`
      await saveExport(send(report, chosen), dotted(t(chosen.saved), days))
    } catch (error) {
      setError(error)
    }
    // Reached after a failure too, since the catch doesn't throw again; otherwise the buttons
    // would stay disabled.
    onBusy(false)
  }
  return formats.map((chosen) => (
    <Button
      key={chosen.format}
      look={chosen.format === 'pdf' ? 'primary' : 'plain'}
      icon={chosen.icon}
      disabled={!report || busy}
      onClick={() => report && save(report, chosen)}
    >
      {t(chosen.label)}
    </Button>
  ))
}
