/*
 * Joins the intake draft to the parts that fill, correct and confirm it, and passes the result to
 * the host's onImport. IntakeSource and IntakeReview work on the one draft that useIntake holds,
 * while Content counts the problems of its rows. Rows go out in a fixed order: confirmed and free
 * of problems, then agreed to by mayImport if the host gives one, then turned into the payload
 * inside the save action. The original alone goes with an empty list and skips these checks.
 */
import './intake.css'
import { type KeyboardEvent, useMemo } from 'react'
import type { OriginalSource } from '../../../shared/intake/files.ts'
import {
  problemsOfRow,
  type RowProblem,
  type TenderImportLine,
  type TenderImportRow,
  tenderImportPayloadV24,
} from '../../../shared/intake/rows.ts'
import { sumOf } from '../../../shared/sumOf.ts'
import {
  Button,
  Checkbox,
  Notice,
  PageErrorProvider,
  Panel,
  useAction,
  usePageError,
  useText,
  useUnsaved,
} from '../../kit/index.ts'
import { focusFirstChoice } from '../focusFirstChoice.ts'
import { useLossQuestions } from '../useLossQuestions.ts'
import { type CheckedRow, IntakeReview } from './IntakeReview.tsx'
import { IntakeSource } from './IntakeSource.tsx'
import { type Intake, useIntake } from './useIntake.ts'

interface Props {
  /** Changes words only. A customer's order uses the tender's. */
  readonly context?: keyof typeof wording
  /** The currency that the lines' prices are in, and its decimals. Empty where the list's prices can't be used. */
  readonly currency: string
  readonly currencyPrecision: number
  /**
   * Disables the panel from outside, in addition to its own reading and saving.
   */
  readonly busy?: boolean
  /** Whether the rows were changed after they were handed over. */
  readonly typedSince?: boolean | undefined
  /** Asked before rows are handed over. */
  readonly mayImport?: (rows: readonly TenderImportRow[]) => Promise<boolean>
  /** No lines means the original alone. What it throws shows in the panel, which keeps all that it holds. */
  readonly onImport: (lines: TenderImportLine[], original: OriginalSource | undefined, intake: Intake) => unknown
  /**
   * Called once the question about typed rows, where one is due, has been passed. The panel
   * doesn't close itself.
   */
  readonly onCancel: () => void
}

/**
 * Each pair is in the order in which l takes its two texts. Both contexts need the same keys,
 * since say looks up a key of tender in either of them.
 */
const wording = {
  tender: {
    name: ['Import tender requirements', 'Kwinjiza ibikenewe ku isoko'],
    title: ['Upload document or enter manually', 'Shyiramo inyandiko cyangwa wandike'],
    handOver: ['Import reviewed requirements', 'Injiza ibikenewe byasuzumwe'],
    originalOnly: ['Save original only; enter requirements later', 'Bika umwimerere gusa; ibikenewe nyuma'],
  },
  quotation: {
    name: ['Import quotation requirements', 'Kwinjiza ibikenewe kuri devis'],
    title: ['Import quotation lines', 'Injiza imirongo ya devis'],
    handOver: ['Continue to product matching', 'Komeza uhuze ibicuruzwa'],
    originalOnly: [
      'Stage original; save quotation draft to retain it',
      'Tegura umwimerere; bika devis kugira ngo ugumeho',
    ],
  },
} as const

/** Turns a buyer's list into reviewed lines and hands them to its host. It saves nothing, and has its own error line. */
export function RequirementIntakePanel(props: Props) {
  // A component can't read a context from a provider that it renders itself, so the part that
  // calls usePageError has to be a child of it.
  return (
    <PageErrorProvider>
      <Content {...props} />
    </PageErrorProvider>
  )
}

function Content({ context = 'tender', currency, currencyPrecision, busy = false, ...host }: Props) {
  const { l } = useText()
  const { error } = usePageError()
  const [save, saving] = useAction()
  const { insteadOfRows } = useLossQuestions()
  const intake = useIntake(currency, currencyPrecision)
  // Any one of the three is enough: an original without rows, or text that was never turned into
  // rows, would be lost just as well.
  useUnsaved(intake.rows.length > 0 || intake.original !== undefined || intake.text !== '')
  const rows = useCheckedRows(intake.rows, currencyPrecision)
  // Counts over the whole list and not just the page on show, so a problem on a later page still
  // blocks the import. Three rows with 2, 0 and 1 problems give 3.
  const problems = sumOf(rows, (row) => row.problems.length)
  const say = (text: keyof typeof wording.tender) => l(wording[context][text][0], wording[context][text][1])
  // The lines come as a function, so that they are built inside the action: an error while
  // building them takes the same way as one from the host.
  const handOver = (lines: () => TenderImportLine[]) =>
    save(async () => host.onImport(lines(), intake.original, intake))
  // Cancelling and saving the original alone both leave the rows behind, so both pass through
  // here. Typing counts whether it was done in this review or, as typedSince tells, after an
  // earlier hand-over.
  const withoutRows = (step: () => unknown) => insteadOfRows(intake.isTypedInto || host.typedSince === true, step)
  // A disabled fieldset disables the controls within it, so the draft can't be edited while a file
  // is being read or the host is saving.
  return (
    <fieldset
      ref={focusFirstChoice}
      className="bare intake"
      aria-label={say('name')}
      disabled={busy || intake.reading || saving}
      onKeyDown={keepEnter}
    >
      <Panel
        eyebrow={l('Requirement intake', 'Kwinjiza ibikenewe')}
        title={say('title')}
        actions={<Button onClick={() => withoutRows(host.onCancel)}>{l('Cancel', 'Hagarika')}</Button>}
        flush
      >
        <div className="intake-source stack">
          <Notice message={error} />
          <IntakeSource intake={intake} />
          {intake.reading && <Notice type="info" message={l('Reading document locally…', 'Gusoma inyandiko…')} />}
          <Messages messages={intake.messages} />
        </div>
        {(rows.length > 0 || intake.mode === 'manual') && <IntakeReview intake={intake} rows={rows} />}
        {(rows.length > 0 || intake.original) && (
          <footer className="stack">
            {problems > 0 && (
              <p className="danger strong" role="status">
                {problems} {l('fields need correction before import.', 'bigomba gukosorwa mbere yo kwinjiza.')}
              </p>
            )}
            {rows.length > 0 && (
              <Checkbox
                label={l(
                  'I reviewed the descriptions, units, quantities, duplicates and missing prices.',
                  'Nasuzumye ibisobanuro, ibipimo, ingano, ibisa n’ibiciro bibura.',
                )}
                value={intake.confirmed}
                onChange={intake.confirm}
              />
            )}
            <div className="row wrap">
              {rows.length > 0 && (
                <Button
                  look="primary"
                  className="last"
                  disabled={!intake.confirmed || problems > 0}
                  busy={saving}
                  busyLabel={l('Saving…', 'Kubika…')}
                  onClick={async () =>
                    (!host.mayImport || (await host.mayImport(intake.rows))) &&
                    handOver(() => tenderImportPayloadV24(intake.rows, currencyPrecision))
                  }
                >
                  {say('handOver')}
                </Button>
              )}
              {intake.original && (
                <Button onClick={() => withoutRows(() => handOver(() => []))}>{say('originalOnly')}</Button>
              )}
            </div>
          </footer>
        )}
      </Panel>
    </fieldset>
  )
}

/** The panel may stand inside its host's form, which Enter in a row would send. */
function keepEnter(event: KeyboardEvent): void {
  // Only input elements are held back. In a text area Enter still starts a new line, on a button
  // it still presses, and on the file input it is left to the browser.
  if (event.key === 'Enter' && event.target instanceof HTMLInputElement && event.target.type !== 'file')
    event.preventDefault()
}

/** A key changes one row of up to 500; only that one is looked at again. */
function useCheckedRows(rows: readonly TenderImportRow[], precision: number): CheckedRow[] {
  // The memo keeps this function, and with it the map, from one render to the next. Another
  // precision starts an empty map, because the problems were found for the old one.
  const problemsOf = useMemo(() => {
    // The key is the row object itself. editRow copies the row that changed and passes the others
    // on as they are, so those are found here. A row must not be changed in place, or its old
    // problems would stand. Weak keys let replaced rows be freed.
    const known = new WeakMap<TenderImportRow, RowProblem[]>()
    return (row: TenderImportRow) => {
      // A row without problems is remembered too: its empty array isn't undefined, so ?? doesn't
      // check it again.
      const problems = known.get(row) ?? problemsOfRow(row, precision)
      known.set(row, problems)
      return problems
    }
  }, [precision])
  // The index is the place in the whole list, as editRow and removeRow need it, and not the place
  // on a page.
  return rows.map((row, index) => ({ row, index, problems: problemsOf(row) }))
}

/**
 * Unlike the problems of rows, these messages don't hold back the import.
 */
function Messages({ messages }: { readonly messages: readonly string[] }) {
  if (messages.length === 0) return null
  return (
    <div className="notice warning" role="status">
      <ul>
        {messages.map((message) => (
          <li key={message}>{message}</li>
        ))}
      </ul>
    </div>
  )
}
