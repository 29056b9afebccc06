/*
 * Takes the signed-in cashier through a shift's cash: a float opens it, movements of cash in and
 * out are booked during it, and a count closes it. One load brings both the active shift and the
 * list of shifts, and the open, close and approve commands, like each booked movement, ask for
 * that load again, so the figures on screen are the back end's answers and not sums kept here. The
 * active shift decides the form: null offers the opening, a shift offers movements and closing,
 * and while nothing is loaded neither appears. The typed movement is held above both desk panels,
 * because closing has to wait for it.
 */
import './cashControl.css'
import { type FormEvent, useState } from 'react'
import { dotted } from '../../../shared/format/joined.ts'
import type { Answer } from '../../bridge.ts'
import { formatDateTime } from '../../kit/format/dates.ts'
import {
  Badge,
  Button,
  type Column,
  EmptyState,
  type EntryForm,
  Facts,
  Field,
  goOnByEnter,
  MetricCard,
  NumberField,
  PagedTable,
  Panel,
  SelectField,
  SignedAmount,
  toast,
  useAction,
  useApi,
  useEntries,
  useFields,
  useLoad,
  useOtherMethod,
  useSession,
} from '../../kit/index.ts'
import type { TextKey } from '../../text/index.ts'

/**
 * Taken from the answer to opening, which is a shift, whereas the question for the active one may
 * also be answered with null.
 */
type Till = Answer<'control', 'openShift'>
type Shift = Answer<'control', 'listShifts'>[number]

interface Commands {
  /** The handler that sends a command, says that it is done and shows the shifts as they then stand. */
  readonly send: (done: TextKey, command: () => Promise<unknown>) => (event: FormEvent) => void
  /**
   * One flag for opening, closing and approving: while one of them runs, the buttons of the others
   * wait too.
   */
  readonly busy: boolean
}

/** The signed-in person's own till, from the float to the count, and the shifts before it. */
export function CashierShiftsTab() {
  const api = useApi()
  const { t } = useSession()
  // Both answers arrive as one value, so the form above and the table below change together. If
  // either call fails, the whole load does.
  const { data, reload } = useLoad(
    async () => ({ till: await api.control.activeShift(), shifts: await api.control.listShifts({ status: 'all' }) }),
    [],
  )
  const [run, busy] = useAction()
  // Takes the command first and the event later, so a component can prepare its handler while it
  // draws. The default is prevented at once, as the browser would otherwise submit the form and
  // load the page anew. A command that fails skips both the message and the reload.
  const send: Commands['send'] = (done, command) => (event) => {
    event.preventDefault()
    run(async () => {
      await command()
      toast.success(t(done))
      await reload()
    })
  }
  const commands = { send, busy }
  // Held here and not in the movement panel: the closing form needs to know of an amount still
  // typed, and refusals keep a place to be shown even when the shift has gone and the opening form
  // stands there. An empty amount or a typed 0 counts as no movement, since both become the number
  // 0.
  const movement = useEntries(emptyMovement)
  return (
    <>
      {data?.till === null && (
        <>
          <OpenShift {...commands} />
          {movement.refusals}
        </>
      )}
      {data?.till && (
        <div className="desk">
          <ActiveShift till={data.till} movement={movement} reload={reload} />
          {/* Before the last movement is booked, nobody knows what the till should hold. */}
          <CloseShift
            till={data.till}
            // "5000 frw" is no number, and waits, too.
            hasMovement={Number(movement.values.amount) !== 0 && !movement.hasComeBack}
            send={send}
            busy={busy || movement.busy}
          />
        </div>
      )}
      <RecentShifts shifts={data?.shifts} {...commands} />
    </>
  )
}

function OpenShift({ send, busy }: Commands) {
  const api = useApi()
  const { t } = useSession()
  // A 0 that nobody typed would miss the change in the drawer.
  const [float, setFloat] = useState('')
  // The button looks at the typed text, not at its number: "0" opens a shift with an empty drawer,
  // while an empty field leaves the button disabled.
  const open = send('shiftOpened', () => api.control.openShift({ openingFloat: Number(float) }))
  return (
    <Panel flush>
      <EmptyState
        icon="sales"
        title={t('noOpenShift')}
        description={t('openShiftHelp')}
        action={
          <form className="desk-form shift-opening" onSubmit={open}>
            <NumberField label={t('openingFloat')} step={1} value={float} onChange={setFloat} />
            <Button type="submit" look="primary" disabled={!float} busy={busy}>
              {t('openShift')}
            </Button>
          </form>
        }
      />
    </Panel>
  )
}

/**
 * The cast keeps both directions in the type; without it the field would be any string and could
 * not pick its hint from `notThese`. The amount stays text, so that an empty field differs from 0.
 */
const emptyMovement = () => ({ movementType: 'OUT' as 'OUT' | 'IN', amount: '', reason: '' })

/**
 * Each name serves twice, as a field of the till and as the key of its label, so a new figure
 * needs both. The cards follow this order.
 */
const tillFigures = ['openingFloat', 'cashSales', 'cashIn', 'cashOut', 'cashRefunds', 'expectedCash'] as const

interface ActiveShiftProps {
  readonly till: Till
  readonly movement: EntryForm<ReturnType<typeof emptyMovement>>
  readonly reload: () => Promise<void>
}

function ActiveShift({ till, movement, reload }: ActiveShiftProps) {
  const api = useApi()
  const { t, l, lang, money } = useSession()
  const otherMethod = useOtherMethod()
  const { values, field, send, refusals } = movement
  // What is sent, named and announced comes from the values of the drawing in which the button was
  // pressed; typing on meanwhile does not change it.
  const record = (event: FormEvent<HTMLFormElement>) => {
    const { movementType, reason } = values
    const amount = Number(values.amount)
    const direction = t(movementType === 'IN' ? 'cashIn' : 'cashOut')
    send(event, {
      values,
      name: [dotted(direction, reason), money(amount)],
      record: () => api.control.cashMovement({ movementType, amount, reason }),
      // The reload brings the new expected cash, against which the closing form measures the
      // count.
      recorded() {
        toast.success(dotted(t('cashMovementRecorded'), direction, money(amount)))
        return reload()
      },
    })
  }
  // Warns against entering money that the till's figures already cover, which would count it
  // twice. The hint appears once an amount is typed and changes with the direction. Its paragraph
  // stays in the page while empty, so that a screen reader can announce the text when it comes.
  const notThese = {
    OUT: l(
      'Not for returns that you recorded, this shift’s voided sales, or what was entered as paid from this till. An expense, such as airtime, an owner also enters under Finance.',
      'Si ay’ibyagaruwe wanditse, ay’ibyagurishijwe muri iyi shift byateshejwe agaciro, cyangwa ayanditswe ko yishyuwe n’iyi till. Ayaguzwe ibintu nk’ama unite, nyir’ubucuruzi ayandika no mu Imari.',
    ),
    IN: l(
      `Not for sales and debts that you recorded as paid. Enter an advance here, and in its later sale as paid with “${otherMethod}”.`,
      `Si ay’ibyagurishijwe n’amadeni wanditse ko byishyuwe. Avansi yandike hano, uzayandike no mu igurisha ryayo nk’iyishyuwe muri “${otherMethod}”.`,
    ),
  }
  // Part of the expected cash, yet not among the cards: without the sentence below, a cashier
  // adding up the cards would not arrive at the expected amount.
  const collected = money(till.creditCashCollections)
  return (
    <Panel
      eyebrow={dotted(t('activeShift'), formatDateTime(till.startedAt, lang))}
      title={till.userName}
      actions={<Badge tone="good">{t('open')}</Badge>}
    >
      <div className="stack">
        <div className="metrics desk-figures">
          {tillFigures.map((figure) => (
            <MetricCard key={figure} label={t(figure)} value={money(till[figure])} />
          ))}
        </div>
        {till.creditCashCollections > 0 && (
          <p className="small muted">
            {l(
              `Expected cash includes ${collected} collected on customer credit.`,
              `Cash iteganyijwe irimo ${collected} yishyuwe ku madeni y’abakiriya.`,
            )}
          </p>
        )}
        <h3>{t('tillMovement')}</h3>
        <form className="desk-form till-movement" onSubmit={record}>
          <SelectField
            wide
            label={t('type')}
            options={[
              ['OUT', t('cashOut')],
              ['IN', t('cashIn')],
            ]}
            {...field('movementType')}
          />
          <NumberField label={t('amount')} min={1} step={1} {...field('amount')} />
          <Field wide label={t('reason')} required {...field('reason')} />
          <Button type="submit" disabled={!values.amount}>
            {t('record')}
          </Button>
          <p className="small muted" role="status">
            {values.amount && notThese[values.movementType]}
          </p>
        </form>
        {refusals}
      </div>
    </Panel>
  )
}

interface CloseShiftProps extends Commands {
  readonly till: Till
  /** A movement is typed and not yet recorded: its amount would be booked as a difference. */
  readonly hasMovement: boolean
}

/**
 * While a movement is typed, the count can still be entered, but the button is disabled, the help
 * under the reason says what to do first, and the reason is not yet required.
 */
function CloseShift({ till, hasMovement, send, busy }: CloseShiftProps) {
  const api = useApi()
  const { t, l, money, settings } = useSession()
  // These values last as long as the form is shown. Once the reload finds no active shift, the
  // form goes, and the next shift starts with both empty.
  const { values, field } = useFields({ counted: '', reason: '' })
  const countedCash = Number(values.counted)
  // An empty count would become 0 and show the whole expected cash as missing, so it gives a dash,
  // as does text that is no number. With 50000 expected, a count of 48000 shows −2000; at a
  // tolerance of 500 that requires a reason, while a difference of exactly 500 does not.
  const variance =
    values.counted && !Number.isNaN(countedCash) ? <SignedAmount amount={countedCash - till.expectedCash} /> : '—'
  // The difference is for the cashier's eyes: only the count and the reason are sent.
  const close = send('shiftClosed', () => api.control.closeShift({ countedCash, reason: values.reason }))
  return (
    <Panel title={t('closeShift')}>
      <form className="stack till-closing" onSubmit={close}>
        <Facts rows={[[t('expectedCash'), money(till.expectedCash)]]} />
        <NumberField
          label={t('countedCash')}
          step={1}
          {...field('counted')}
          // The browser leads to a missing reason only where the button can be pressed.
          onKeyDown={hasMovement ? goOnByEnter : undefined}
        />
        <Facts rows={[[t('cashVariance'), variance]]} />
        <Field
          label={t('varianceReason')}
          help={
            hasMovement ? (
              <span className="warn">
                {l(
                  'First record the typed cash movement, or clear it.',
                  'Banza wandike amafaranga yinjiye cyangwa yasohotse wanditse, cyangwa uyasibe.',
                )}
              </span>
            ) : (
              t('varianceReasonHelp')
            )
          }
          required={!hasMovement && Math.abs(countedCash - till.expectedCash) > settings.cashVarianceTolerance}
          {...field('reason')}
        />
        <Button type="submit" look="primary" disabled={busy || hasMovement || !values.counted}>
          {t('closeShift')}
        </Button>
      </form>
    </Panel>
  )
}

function RecentShifts({ shifts, send, busy }: Commands & { readonly shifts: readonly Shift[] | undefined }) {
  const api = useApi()
  const { t, lang, money, user } = useSession()
  // Tests for null and not for falsehood, so an amount of 0 is shown as money and only a missing
  // one as a dash.
  const onceClosed = (amount: number | null) => (amount === null ? '—' : money(amount))
  // Answers a handler, so calling it while a row is drawn sends nothing yet.
  const approve = (shiftId: number) => send('shiftApproved', () => api.control.approveShift({ shiftId }))
  // Decides twice: whether the owner sees the column of actions at all, and which rows have the
  // button in it. An open shift can't be approved.
  const awaitsOwner = ({ status, approvedBy }: Shift) => status === 'closed' && approvedBy === null
  const columns: Column<Shift>[] = [
    { title: t('cashier'), cell: ({ userName }) => <b className="strong shift-cashier">{userName}</b> },
    { title: t('opened'), cell: ({ startedAt }) => formatDateTime(startedAt, lang) },
    { title: t('openingFloat'), number: true, cell: ({ openingFloat }) => money(openingFloat) },
    {
      title: t('expectedCash'),
      number: true,
      // The movements stand beneath the expected cash, each only where it is above 0.
      cell: (shift) => (
        <>
          {onceClosed(shift.expectedCash)}
          {(['cashIn', 'cashOut'] as const).map(
            (moved) =>
              shift[moved] > 0 && (
                <small key={moved} className="beneath till-moved">
                  {t(moved)} <span className="num">{money(shift[moved])}</span>
                </small>
              ),
          )}
        </>
      ),
    },
    { title: t('countedCash'), number: true, cell: ({ countedCash }) => onceClosed(countedCash) },
    {
      title: t('cashVariance'),
      number: true,
      cell: ({ variance }) => (variance === null ? '—' : <SignedAmount amount={variance} />),
    },
    {
      title: t('status'),
      cell: ({ status, closeReason }) => (
        <>
          {status === 'open' ? <Badge tone="warn">{t('open')}</Badge> : <Badge>{t('closed')}</Badge>}
          {closeReason && <small className="beneath">{closeReason}</small>}
        </>
      ),
    },
    {
      actions: true,
      hidden: user.role !== 'owner' || !shifts?.some(awaitsOwner),
      cell: (shift) =>
        awaitsOwner(shift) && (
          <Button look="text" disabled={busy} onClick={approve(shift.id)}>
            {t('approve')}
          </Button>
        ),
    },
  ]
  return (
    <Panel flush title={t('recentShifts')} actions={shifts && <Badge>{shifts.length}</Badge>}>
      <PagedTable
        label={t('recentShifts')}
        columns={columns}
        rows={shifts}
        empty={<EmptyState icon="sales" title={t('noShiftsYet')} />}
      />
    </Panel>
  )
}
