/*
 * Tells the owner how the connection stands and offers the way to waiting tasks, a sync and a
 * fresh status. The headline and the tasks are both worked out from the one shared status at each
 * render. A sync goes through the panel's shared `run`: its answer replaces the status, the parent
 * is told, the owner's requests are loaded again, and the outcome ends as a success message, as
 * silence or as a thrown error.
 */
import { EVENTS_A_PASS } from '../../../shared/eventsAPass.ts'
import { saysUnreachable, saysWrongClock } from '../../../shared/unreachable.ts'
import { formatDateTime } from '../../kit/format/dates.ts'
import { Button, Notice, toast, useApi, usePageError, useText } from '../../kit/index.ts'
import type { SectionProps } from './connection.ts'
import { Cells, StateBox } from './parts.tsx'
import { awaitsQuotationActivation, isUpToDate, syncStatusSummary } from './summary.ts'
import { type TaskId, tasksOf } from './tasks.ts'

interface Props extends SectionProps {
  /**
   * Called with the id of the task whose button was pressed. The panel uses it to find the section
   * in the page.
   */
  readonly onTask: (id: TaskId) => void
  /**
   * Called after each sync that gave an answer, even one that carries an error. A call that throws
   * does not get this far.
   */
  readonly onSynced: () => void
}

/** Whether all is well, and the way to whatever waits for the owner. */
export function StatusSection({ connection, onTask, onSynced }: Props) {
  const api = useApi()
  const { l, lang } = useText()
  const { error } = usePageError()
  const { status, busy, run, show, refresh } = connection
  const { tone, title, detail } = syncStatusSummary(status)
  // Tasks can be waiting even when the headline is good, so they are worked out apart from it.
  const tasks = tasksOf(status)

  // Judges the outcome by `after`, not by `status`, which still belongs to the render in which the
  // button was pressed.
  async function runSyncNow() {
    const after = await api.syncV201.syncNow()
    show(after)
    onSynced()
    // Awaited inside `run`, so the buttons stay busy until the requests have arrived too.
    await connection.reloadRequests()
    if (isUpToDate(after)) return toast.success(l('ORVANTA is up to date.', 'ORVANTA ifite amakuru agezweho.'))
    // Not up to date, yet without an error, for instance with changes still pending. The headline
    // already says so, and no message is added.
    if (!after.lastError) return
    // An error that fits both descriptions counts as clock trouble and keeps its own wording,
    // since "couldn't be reached" would hide the cause.
    const isUnreachable = saysUnreachable(after.lastError) && !saysWrongClock(after.lastError)
    const reason = isUnreachable ? l('The Cloud couldn’t be reached.', 'Cloud ntiyabonetse.') : after.lastError
    // Thrown so that `run` reports it. A missing activation gets its own instructions, and any
    // other error is passed on with the reason found above.
    throw new Error(
      awaitsQuotationActivation(after)
        ? l(
            'Quotation sync needs Owner activation in the correct business branch. Use Quorvel → Branch → Activate customer_quotation (revision 9), after reviewing device compatibility. Do not reset this PC or discard pending work.',
            'Guhuza Devis bisaba ko Owner abyemerera mu ishami riboneye. Jya muri Quorvel → Branch → Activate customer_quotation (rev 9), ubanje kugenzura ibikoresho. Ntusibe amakuru ategereje guhuzwa.',
          )
        : l(
            `ORVANTA is still working locally. Sync needs attention: ${reason}`,
            `ORVANTA iracyakora kuri iyi mudasobwa. Guhuza amakuru bikeneye kwitabwaho: ${reason}`,
          ),
    )
  }

  // A good tone turns to a warning while tasks wait, but the title and detail stay as they were.
  // Other tones are kept, so danger is not softened. The note on adding a computer needs an
  // enrolled desktop and more pending changes than `EVENTS_A_PASS`; at exactly that number it is
  // absent.
  return (
    <>
      <StateBox tone={tone === 'good' && tasks.length > 0 ? 'warn' : tone} title={l(...title)} detail={l(...detail)}>
        {tasks.length > 0 && (
          <div className="row wrap">
            {status.enrolled && <span className="strong">{l('Waiting for you:', 'Ibigutegereje:')}</span>}
            {tasks.map(({ id, label: [english, kinyarwanda] }) => (
              <Button key={id} size="small" iconAfter="forward" onClick={() => onTask(id)}>
                {l(english, kinyarwanda)}
              </Button>
            ))}
          </div>
        )}
      </StateBox>
      <Notice message={error} />
      {status.staffSetupWarning && (
        <Notice
          type="warning"
          message={l(
            `Employee access needs an automatic secure retry: ${status.staffSetupWarning}`,
            `Konti z’abakozi zizongera kugerageza mu mutekano: ${status.staffSetupWarning}`,
          )}
        />
      )}
      <Cells
        live
        cells={[
          [
            l('Connection status', 'Uko ihuza rihagaze'),
            l(...title),
            l('Local work always available', 'Akazi ko hano karakomeza'),
          ],
          [
            l('Last successful sync', 'Igihe amakuru aheruka guhuzwa'),
            status.lastSynced ? formatDateTime(status.lastSynced, lang) : l('Not yet', 'Ntibiraba'),
          ],
          [
            l('Changes waiting to sync', 'Ibitegereje guhuzwa'),
            status.pending,
            status.enrolled && status.pending > EVENTS_A_PASS
              ? l('Add another computer only at 0', 'Ongeraho indi mudasobwa bigeze kuri 0')
              : undefined,
          ],
        ]}
      />
      <div className="row wrap">
        <Button
          look={status.enrolled ? 'primary' : 'plain'}
          busy={busy}
          busyLabel={l('Checking…', 'Biragenzurwa…')}
          onClick={() => run(runSyncNow)}
        >
          {l('Sync now', 'Huza amakuru ubu')}
        </Button>
        <Button disabled={busy} onClick={refresh}>
          {l('Refresh status', 'Ongera urebe uko bihagaze')}
        </Button>
      </div>
    </>
  )
}
