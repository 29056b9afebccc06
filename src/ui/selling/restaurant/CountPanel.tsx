/*
 * Shows the end-of-day count of prepared food as a table, and saves it as a draft or submits it.
 * The rows are computed from the day as it was read and from what was typed since; the typed
 * values live with the parent, which gets them through `onTyped`. Draft and submission share one
 * `save`, which reads the day anew before writing. A submitted day has no editable fields, and a
 * day that ended unsaved offers a way to the new day in place of the save buttons.
 */
import type { FormEvent, KeyboardEvent, MouseEvent } from 'react'
import { joined } from '../../../shared/format/joined.ts'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import { countVariance, type PreparedMenuDisposition } from '../../../shared/preparedFood.ts'
import { unitLabel } from '../../kit/format/units.ts'
import { goDown } from '../../kit/hands/nextField.ts'
import {
  askConfirm,
  Badge,
  Button,
  type Column,
  DataTable,
  Field,
  Notice,
  NumberField,
  type Option,
  Panel,
  Select,
  type Session,
  TextAreaField,
  TwoLines,
  toast,
  useAction,
  useApi,
  useSession,
} from '../../kit/index.ts'
import { NoBatchItems } from './batches.tsx'
import { type Count, type CountedLine, countedLines, noteOf, type PreparedDay, type Typed } from './preparedDay.ts'

/**
 * Each field reports only its own part of the count, so the receiver has to keep the item's other
 * values.
 */
type OnCount = (menuItemId: number, count: Partial<Count>) => void

interface Props {
  readonly day: PreparedDay
  /**
   * Entries not yet saved. The "not saved yet" badge depends on this being empty once nothing is
   * outstanding.
   */
  readonly typed: readonly Typed[]
  /**
   * Comes without a date, so whoever keeps the entries must add the day they belong to.
   */
  readonly onTyped: (one: Omit<Typed, 'date'>) => void
  /** Given when the day has ended under a salesperson, who can only ever save today's count. */
  readonly onMoveOn: (() => void) | undefined
  /** What was typed till then is stored. */
  readonly onSaved: () => Promise<void>
}

/** What is left and what was thrown away, held against what should be left. */
export function CountPanel({ day, typed, onTyped, onMoveOn, onSaved }: Props) {
  const api = useApi()
  const session = useSession()
  const { t, l } = session
  const [run, busy] = useAction()
  const { businessDate } = day
  // Computed on every render, so variances, the notice about undecided leftovers and the question
  // before submitting all follow the typing at once.
  const lines = countedLines(day, typed)
  const isSubmitted = day.status === 'submitted'
  const title = l('End-of-day prepared food count', 'Ibarura ry’ibyateguwe ku mpera y’umunsi')
  const submitLabel = l('Submit closing report', 'Ohereza raporo')

  // If reading or writing fails, the rest is skipped: `onSaved` runs only once the count is
  // stored, and a caller doesn't go on to its success message.
  const save = async () => {
    // Another window may have sold since this day was read: what nobody typed is sent as it is now.
    const now = await api.preparedMenu.get({ date: businessDate })
    // Lines and note are both built on `now`. The `lines` on screen rest on the older `day` and
    // must not be sent in their place.
    await api.preparedMenu.save({ businessDate, notes: noteOf(now, typed), lines: countedLines(now, typed) })
    await onSaved()
  }
  // Reached by the draft button and by Enter in the last figure, which clicks that button. Without
  // `preventDefault` the browser would submit the form itself and load a page.
  const saveDraft = (event: FormEvent) => {
    event.preventDefault()
    run(async () => {
      await save()
      toast.success(l('Prepared-menu count saved.', 'Ibarura rya menu ryabitswe.'))
    })
  }
  const submit = async ({ currentTarget }: MouseEvent<HTMLButtonElement>) => {
    // This runs from a click and not from the form's submit event, so the browser's field checks
    // have to be asked for here. `reportValidity` also shows the message at a field that fails.
    if (!currentTarget.form?.reportValidity()) return
    // Lines meant for the next day that are counted as zero although the variance is negative.
    // They don't block the submission; they are only named in the question. An item that sold out
    // exactly, with a variance of 0, isn't named.
    const gone = lines.filter(
      (line) => line.disposition === 'carry_forward' && line.physicalRemaining === 0 && countVariance(line) < 0,
    )
    const names = gone.map(({ name }) => name).join(', ')
    const message = joined(
      ' ',
      names && l(`${names}: by this count, nothing is left.`, `${names}: ukurikije iri barura, nta gisigaye.`),
      l(
        'Submit this closing report? After submission it becomes read-only unless the Owner reopens it.',
        'Kohereza iyi raporo? Nyuma yo koherezwa ntihindurwa keretse Owner ayifunguye.',
      ),
    )
    // Asked before `run`, so the buttons aren't held busy while the question is open, and
    // declining leaves everything unsaved.
    if (!(await askConfirm({ title: submitLabel, message, confirmLabel: submitLabel }))) return
    // `submit` sends just the date, so the count must be stored first. If the submission then
    // fails, the draft stays saved. `onSaved` runs twice on success: inside `save`, and again here
    // because the day's status has changed since.
    await run(async () => {
      await save()
      await api.preparedMenu.submit({ businessDate })
      toast.success(`${l('Prepared-menu closing submitted', 'Raporo ya menu yoherejwe')} · ${businessDate}`)
      await onSaved()
    })
  }
  return (
    <Panel
      flush
      title={title}
      description={l(
        'Carried in, produced and POS sold are system values. Staff only counts what physically remains and what spoiled/expired.',
        'Ibyaraye, ibyateguwe n’ibyagurishijwe bibarwa na sisitemu. Abakozi babara gusa ibisigaye n’ibyangiritse.',
      )}
    >
      <form className="counts" onSubmit={saveDraft}>
        <DataTable
          label={title}
          rows={lines}
          rowKey={(line) => line.menuItemId}
          columns={columnsOf(session, isSubmitted ? undefined : (menuItemId, count) => onTyped({ menuItemId, count }))}
          empty={<NoBatchItems />}
        />
        <TextAreaField
          label={l('Closing note', 'Ibisobanuro byo gusoza')}
          placeholder={l('Optional note for the Owner', 'Ubutumwa bugenewe Owner (si ngombwa)')}
          rows={2}
          maxLength={500}
          disabled={isSubmitted}
          value={noteOf(day, typed)}
          onChange={(note) => onTyped({ note })}
        />
        {lines.some((line) => line.disposition === 'manual' && line.physicalRemaining > 0) && (
          <Notice
            type="info"
            message={l(
              'What waits for the Owner’s decision can’t be sold tomorrow until the Owner reopens this report and chooses “Carry forward”.',
              'Ibitegereje icyemezo cya Owner ntibigurishwa ejo, keretse Owner afunguye iyi raporo agahitamo “Bijya ku munsi ukurikiye”.',
            )}
          />
        )}
        {onMoveOn && <DayEnded onMoveOn={onMoveOn} />}
        {!onMoveOn && !isSubmitted && lines.length > 0 && (
          <footer className="panel-foot">
            <p>
              {l(
                'For same-day food, record unsellable leftovers as Waste/expired. Any unexplained difference stays visible to the Owner.',
                'Ku biryo by’umunsi umwe, andika ibisigaye bitagurishwa nk’ibyangiritse. Itandukaniro ridasobanuwe rikomeza kugaragarira Owner.',
              )}
            </p>
            {/* Its place is kept: the words beside it would else wrap, and move the buttons. */}
            <span style={{ visibility: typed.length > 0 ? 'visible' : 'hidden' }}>
              <Badge tone="warn">{t('notSavedYet')}</Badge>
            </span>
            <Button type="submit" disabled={busy}>
              {l('Save draft', 'Bika by’agateganyo')}
            </Button>
            <Button look="primary" disabled={busy} onClick={submit}>
              {submitLabel}
            </Button>
          </footer>
        )}
      </form>
    </Panel>
  )
}

function DayEnded({ onMoveOn }: { onMoveOn: () => void }) {
  const { l } = useSession()
  const label = l('Go to the new day', 'Jya ku munsi mushya')
  const moveOn = async () => {
    const message = l(
      'The count that was not saved will be cleared. Have you written it down for the Owner?',
      'Ibarura ritabitswe rirasibwa. Waryandikiye Owner?',
    )
    // Declining keeps the typed figures on screen, so they can still be written down.
    if (await askConfirm({ title: label, message, confirmLabel: label })) onMoveOn()
  }
  return (
    <footer className="panel-foot">
      <Notice
        message={l(
          'The day ended before this count was saved. Only the Owner can save a past day: write the figures down for the Owner before you leave this page.',
          'Umunsi warangiye iri barura ritarabikwa. Owner wenyine ni we ubika umunsi warangiye: mwandikire iyi mibare mbere yo kuva kuri uru rupapuro.',
        )}
      />
      <Button onClick={moveOn}>{label}</Button>
    </footer>
  )
}

/** Behind the last one it saves the draft, once: the cursor then stands nowhere, or the next figure would join the old one. */
function toNextLine(event: KeyboardEvent<HTMLInputElement>): void {
  const { key, currentTarget: field } = event
  // Enter is taken over completely, since by default it would submit the form from any figure. It
  // moves to the next field instead, and only where there is none does it save.
  if (key !== 'Enter') return
  event.preventDefault()
  if (goDown(field)) return
  field.blur()
  field.form?.querySelector<HTMLElement>('[type="submit"]')?.click()
}

/** Without `onCount` the day is only read. */
function columnsOf({ l, lang }: Session, onCount: OnCount | undefined): Column<CountedLine>[] {
  const wasteReason = l('Waste reason', 'Impamvu')
  const ruleTitle = l('End-of-day rule', 'Ibisigaye bijya he')
  const rules: Option<PreparedMenuDisposition>[] = [
    ['expires_today', l('Expires today', 'Birarangira none')],
    ['carry_forward', l('Carry forward', 'Bijya ku munsi ukurikiye')],
    ['manual', l('Owner decision', 'Owner azagena')],
  ]
  // A column that staff can't change. `source` is the small text under the figure that says where
  // it comes from; it is empty for the expected quantity.
  const known = (title: string, source: string, figure: (line: CountedLine) => number): Column<CountedLine> => ({
    title,
    number: true,
    cell: (line) => <TwoLines title={formatQuantity(figure(line))} detail={source} />,
  })
  // A column that staff fills in. `name` both picks the value to show and becomes the key of the
  // change: typing 3 as waste for item 7 calls `onCount(7, { waste: '3' })`.
  const counted = (title: string, name: 'remaining' | 'waste'): Column<CountedLine> => ({
    title,
    number: true,
    cell: (line) =>
      onCount ? (
        <NumberField
          labelHidden
          label={`${title}: ${line.name}`}
          min={0}
          value={line[name]}
          onChange={(text) => onCount(line.menuItemId, { [name]: text })}
          onKeyDown={toNextLine}
        />
      ) : (
        formatQuantity(line[name])
      ),
  })
  return [
    {
      title: l('Menu item', 'Ikiri kuri menu'),
      // The reason is asked under the item's name only while its waste is above zero and the day
      // can still be edited.
      cell: (line) => (
        <>
          <TwoLines title={line.name} detail={unitLabel(line.unit, 1, lang)} />
          {onCount && line.wasteQuantity > 0 && (
            <Field
              labelHidden
              label={`${wasteReason}: ${line.name}`}
              placeholder={wasteReason}
              maxLength={200}
              value={line.wasteReason}
              onChange={(text) => onCount(line.menuItemId, { wasteReason: text })}
            />
          )}
        </>
      ),
    },
    known(l('Carried in', 'Byaraye'), l('automatic', 'byikora'), (line) => line.carriedInQuantity),
    known(l('Produced', 'Byateguwe'), l('from production', 'mu gikoni'), (line) => line.preparedQuantity),
    known(l('POS sold', 'Byagurishijwe'), l('from POS', 'kuri POS'), (line) => line.soldQuantity),
    known(l('Expected', 'Biteganyijwe'), '', (line) => line.expectedRemaining),
    counted(l('Physical remaining', 'Ibisigaye'), 'remaining'),
    counted(l('Waste', 'Byangiritse'), 'waste'),
    {
      title: ruleTitle,
      // A day that is only read shows the rule's label in place of its code: `carry_forward`
      // appears as "Carry forward".
      cell: ({ menuItemId, name, disposition }) =>
        onCount ? (
          <Select
            aria-label={`${ruleTitle}: ${name}`}
            options={rules}
            value={disposition}
            onChange={(chosen) => onCount(menuItemId, { disposition: chosen })}
          />
        ) : (
          rules.find(([rule]) => rule === disposition)?.[1]
        ),
    },
    { title: l('Variance', 'Itandukaniro'), number: true, cell: (line) => <Variance servings={countVariance(line)} /> },
  ]
}

/**
 * Only the plus has to be added, as a negative number brings its own sign: 2 shows as "+2".
 * Anything but zero is a warning, a surplus as much as a shortage.
 */
function Variance({ servings }: { servings: number }) {
  return (
    <Badge tone={servings === 0 ? 'good' : 'warn'}>
      {servings > 0 && '+'}
      {formatQuantity(servings)}
    </Badge>
  )
}
