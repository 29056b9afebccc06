/*
 * Runs the business day of food that is made in batches: its production, the count of what is left
 * and, for the owner, the reopening of a submitted report. The chosen date decides which day is
 * loaded. Counts that are typed but not saved are held here for the days together and filtered by
 * date, then laid over the loaded lines for the figures. After a save the day is loaded again and
 * the typed counts dropped. At midnight the page moves to the new day unless a count is still
 * under way.
 */
import './restaurant.css'
import { type FormEvent, useState } from 'react'
import { addDays } from '../../../shared/format/dates.ts'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import { closingTotals } from '../../../shared/preparedFood.ts'
import { formatDateTime, todayIsoDate } from '../../kit/format/dates.ts'
import {
  Badge,
  Button,
  DateField,
  Field,
  MetricCard,
  Notice,
  Panel,
  toast,
  useAction,
  useApi,
  useLoad,
  useNewDay,
  useSession,
  useUnsaved,
} from '../../kit/index.ts'
import { BatchesPanel, ProductionPanel, useBatchForm } from './batches.tsx'
import { CountPanel } from './CountPanel.tsx'
import { type CountedLine, countedLines, type PreparedDay, type Typed } from './preparedDay.ts'

/** Food that is made ahead of its sale: the day's batches, and the count of what is left of them. */
export function PreparedMenuClosingTab() {
  const api = useApi()
  const { l, user } = useSession()
  // Held in state, so that it changes when the new day is announced below and not at some chance
  // render after midnight.
  const [today, setToday] = useState(todayIsoDate)
  // Parts from today when another day is chosen, or when midnight passes over an unsaved count.
  const [date, setDate] = useState(today)
  /** For all days, in the order in which it was typed. */
  const [typed, setTyped] = useState<readonly Typed[]>([])
  // Kept here, so that a batch that is being typed at midnight goes along to the new day.
  const batch = useBatchForm()
  const { data, current, reload } = useLoad(() => api.preparedMenu.get({ date }), [api, date])
  // The last answer stays while another day is asked for: its counts must not be saved under that one.
  const day = current ? data : undefined
  // False while the day is still loading, which is why the badge for an open day also asks whether
  // there is a day.
  const isSubmitted = day?.status === 'submitted'
  // Asks for the counts of all days, so those typed for a day that is no longer on screen are
  // guarded too.
  useUnsaved(typed.length > 0)
  // Holds the very objects of the typed list, and not copies: forgetting recognises them by
  // identity.
  const typedHere = typed.filter((one) => one.date === date)
  // Also keeps the call during render below from repeating: once the entries are gone this is
  // false and the next render passes it by.
  const isCounting = typedHere.length > 0
  /** Sent again, a count would undo what was sold since. What was typed later remains. */
  const forget = () => setTyped((now) => now.filter((one) => !typedHere.includes(one)))
  // What was typed while the count was being submitted never got there. Nor may it come back when the day is reopened.
  if (isSubmitted && isCounting) forget()
  // The loaded lines with the typed counts of this date worked in. Undefined without a day, which
  // the figures show as dashes.
  const lines = day && countedLines(day, typedHere)
  const choose = (chosen: string) => {
    // A cleared date field gives '', which means today.
    const next = chosen || todayIsoDate()
    // ISO dates sort as text in the order of time. A later day is ignored and the present one
    // stays. The clock is asked again here, because the state may lag behind it just after
    // midnight.
    if (next <= todayIsoDate()) setDate(next)
  }
  // A café counts around midnight: what is not saved yet stays in sight, under the day that it belongs to.
  useNewDay((ended, begun) => {
    // Moves on even when the shown date stays, since the lateness check and the notice about
    // yesterday depend on it.
    setToday(begun)
    // Someone looking at an older day is left there, and so is a count in progress on the day that
    // has just ended.
    if (date === ended && !isCounting) choose(begun)
  })
  // The way out for a salesperson whose count was overtaken by midnight: the date field is
  // disabled for that role, so the unsaved count is given up here and today opened.
  const moveOn = () => {
    forget()
    choose(today)
  }
  // A salesperson can't pick a date, so this comes about when midnight passes while a count is
  // unsaved. An owner may still work on an earlier day.
  const isTooLate = user.role === 'salesperson' && date < today
  // The panels wait for the loaded day, while the header with its date field stays, so another day
  // can be chosen meanwhile. A typed count is added with the date on screen and replaces no
  // earlier one, so the list keeps the order of typing.
  return (
    <div className="prepared-day">
      <section className="panel">
        <header>
          <div>
            <small className="eyebrow">{l('BATCH PREPARED MENU', 'MENU ITEGURWA MBERE')}</small>
            <h2>
              {l('Ingredients → production → sales → leftovers', 'Ibigize → gutegura → kugurisha → ibisigaye')}{' '}
              {isSubmitted && <Badge tone="good">{l('SUBMITTED', 'YOHEREJWE')}</Badge>}
              {day && !isSubmitted && <Badge tone="info">{l('OPEN', 'IRAFUNGUYE')}</Badge>}
            </h2>
            <p>
              {l(
                'Cupcakes, chapati, mandazi, samosa and similar food must be configured with a recipe first. Recording a production batch consumes those ingredients immediately; POS sales then consume the prepared quantity, not the ingredients again.',
                'Cupcakes, chapati, amandazi, sambusa n’ibisa na byo bibanza gushyirirwaho recipe. Kwandika batch bihita bigabanya ibigize; igurisha rigabanya ibyateguwe, ntiryongere kugabanya ibigize.',
              )}
            </p>
          </div>
          <DateField
            label={l('Business date', 'Itariki y’ubucuruzi')}
            max={todayIsoDate()}
            disabled={user.role === 'salesperson'}
            value={date}
            onChange={choose}
          />
        </header>
        <Figures day={day} lines={lines} />
      </section>
      {day && lines && (
        <>
          {date === today && !isSubmitted && <ForgottenCount today={today} />}
          <ProductionPanel day={day} form={batch} onRecorded={reload} />
          {day.productions.length > 0 && <BatchesPanel day={day} />}
          <CountPanel
            day={day}
            typed={typedHere}
            onTyped={(one) => setTyped((now) => [...now, { date, ...one }])}
            onMoveOn={isTooLate ? moveOn : undefined}
            onSaved={async () => {
              // The reload comes first, so that the typed counts stay in sight until the saved
              // ones can take their place. In the other order the old figures would show in
              // between.
              await reload()
              // Needed as well for a day that comes back still open, since the clearing during
              // render acts on submitted days alone.
              forget()
            }}
          />
          {isSubmitted && day.reportId !== null && user.role === 'owner' && (
            <ReopenPanel reportId={day.reportId} onReopened={reload} />
          )}
        </>
      )}
    </div>
  )
}

/** Without yesterday's count the till doesn't offer what was left: entered as a batch, it would take its flour twice. */
function ForgottenCount({ today }: { readonly today: string }) {
  const api = useApi()
  const { l } = useSession()
  const { data } = useLoad(() => api.preparedMenu.get({ date: addDays(today, -1) }), [api, today], { silent: true })
  // One line with something left is enough: 12 expected and 12 wasted leaves nothing to carry
  // over, 12 expected and 5 wasted leaves 7 and brings the notice. Until yesterday is loaded the
  // second half is undefined, and nothing shows.
  const isForgotten =
    data?.status !== 'submitted' && data?.lines.some((line) => line.expectedRemaining > line.wasteQuantity)
  return (
    isForgotten && (
      <Notice
        type="warning"
        message={l(
          'Yesterday’s count was not submitted, so what was left can’t be sold today. The Owner can still submit it with “Carry forward”. Don’t record leftovers as a new batch: that takes their ingredients again.',
          'Ibarura ry’ejo ntiryoherejwe, ni yo mpamvu ibyasigaye bidashobora kugurishwa uyu munsi. Owner aracyashobora kuryohereza ahisemo “Bijya ku munsi ukurikiye”. Ntukandike ibyasigaye nka batch nshya: byongera kugabanya ibigize.',
        )}
      />
    )
  )
}

/**
 * Takes the lines with the typed counts apart from the day, so the totals follow the typing before
 * it is saved.
 */
function Figures({ day, lines }: { day: PreparedDay | undefined; lines: readonly CountedLine[] | undefined }) {
  const { l, lang } = useSession()
  const totals = closingTotals(lines ?? [])
  // Without lines the totals come from an empty list, so a dash is shown in place of figures that
  // aren't known yet.
  const figure = (value: number) => (lines ? formatQuantity(value) : '—')
  // Spreading false adds no property, so the warning tone is set when the variance is above 0; at
  // 0 or below the card stays plain.
  return (
    <div className="panel-body stack">
      {day?.status === 'submitted' && (
        <p>
          {l('Submitted by', 'Yoherejwe na')}: <b>{day.submittedBy || '—'}</b>
          {day.submittedAt && ` · ${formatDateTime(day.submittedAt, lang)}`}
        </p>
      )}
      <div className="metrics">
        <MetricCard label={l('Produced', 'Ibyateguwe')} value={figure(totals.prepared)} />
        <MetricCard label={l('Sold by POS', 'Ibyagurishijwe')} value={figure(totals.sold)} />
        <MetricCard label={l('Physical remaining', 'Ibisigaye')} value={figure(totals.remaining)} />
        <MetricCard label={l('Waste / expired', 'Ibyangiritse')} value={figure(totals.waste)} />
        <MetricCard
          label={l('Unexplained variance', 'Itandukaniro ridasobanuwe')}
          value={figure(totals.variance)}
          {...(totals.variance > 0 && { tone: 'warn' })}
        />
      </div>
    </div>
  )
}

/**
 * Shown by the tab to an owner on a submitted day that has a report id.
 */
function ReopenPanel({ reportId, onReopened }: { reportId: number; onReopened: () => Promise<void> }) {
  const api = useApi()
  const { t, l } = useSession()
  const [run, busy] = useAction()
  const [reason, setReason] = useState('')
  const reopen = (event: FormEvent) => {
    event.preventDefault()
    run(async () => {
      // If this is refused, neither the message nor the reload follows, and the reason stays in
      // the field for another try.
      await api.preparedMenu.reopen({ reportId, reason })
      toast.success(l('Report reopened with an audit trail.', 'Raporo yongeye gufungurwa kandi byanditswe muri audit.'))
      // Loads the day anew; once it is no longer submitted, the tab takes this panel away and
      // counting can go on.
      await onReopened()
    })
  }
  // The button stays disabled for a reason of nothing but spaces, though the text itself is sent
  // as typed.
  return (
    <Panel
      title={l('Correction required?', 'Hakenewe gukosora?')}
      description={l(
        'Reopening preserves the original submission in the audit trail.',
        'Kongera gufungura bigumisha raporo ya mbere muri audit.',
      )}
    >
      <form className="field-and-button" onSubmit={reopen}>
        <Field
          label={t('reason')}
          placeholder={l('Reason for reopening', 'Impamvu yo kongera gufungura')}
          maxLength={300}
          value={reason}
          onChange={setReason}
        />
        <Button type="submit" disabled={!reason.trim()} busy={busy}>
          {l('Reopen for correction', 'Ongera ufungure ukosore')}
        </Button>
      </form>
    </Panel>
  )
}
