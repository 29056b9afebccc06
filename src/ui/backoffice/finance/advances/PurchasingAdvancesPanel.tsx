/*
 * Shows the purchasing advances in a table and opens one of two dialogs to change them. A single
 * loaded view feeds the table, the state of the buttons and both dialogs, so all of them work from
 * the same figures. A dialog sends its own command and hands the resulting view to `done`, which
 * shows it and closes the dialog. `Advances` is a component of its own because its `usePageError`
 * call has to run beneath the `PageErrorProvider` that the exported component renders.
 */
import { useState } from 'react'
import { formatMinorAmount } from '../../../kit/format/numbers.ts'
import {
  Badge,
  Button,
  type Column,
  EmptyState,
  PagedTable,
  PageErrorProvider,
  Panel,
  TwoLines,
  useApi,
  useLoad,
  usePageError,
  useSession,
} from '../../../kit/index.ts'
import { PanelError } from '../PanelError.tsx'
import type { Advance, AdvancesView } from '../records.ts'
import { IssueAdvanceDialog } from './IssueAdvanceDialog.tsx'
import { openAdvances, ReconcileAdvanceDialog } from './ReconcileAdvanceDialog.tsx'
import '../finance.css'

interface Props {
  /** A new number whenever the page around it has changed something that may serve as evidence. */
  readonly changes?: number
}

/** Money that employees hold to buy with: all of it for the owner, their own for staff. */
export function PurchasingAdvancesPanel(props: Props) {
  return (
    <PageErrorProvider>
      <Advances {...props} />
    </PageErrorProvider>
  )
}

function Advances({ changes }: Props) {
  const api = useApi()
  const { l, user } = useSession()
  const { clearError } = usePageError()
  // The view carries the receipts, payments and expenses that can be chosen as evidence along with
  // the advances. `changes` is therefore a dependency: an expense posted elsewhere on the page has
  // to reach the reconcile dialog too.
  const { data: view, reload, show } = useLoad(() => api.purchasingAdvances.list(), [changes])
  // One value for both dialogs, so they can't be open together; undefined means that none is.
  const [task, setTask] = useState<'issue' | 'reconcile'>()
  const close = () => setTask(undefined)
  // The command answers with the whole view, so the table and the evidence lists are brought up to
  // date from it and no reload is requested.
  const done = (answer: AdvancesView) => {
    show(answer)
    close()
  }
  // The message of an earlier failure goes first, or it would stay above rows that have since
  // loaded well.
  const refresh = () => {
    clearError()
    reload()
  }
  return (
    <Panel
      title={l('Purchasing advances', 'Amafaranga yo guhaha')}
      description={l(
        'Money held by an employee stays unsettled until linked to a paid purchase or confirmed as returned. It is not an expense.',
        'Amafaranga umukozi afite akomeza kugaragara kugeza ahujwe n’ibyaguzwe cyangwa yemejwe ko yasubijwe. Kuyatanga si ikiguzi.',
      )}
      actions={
        <div className="row wrap">
          <Button disabled={!view || openAdvances(view).length === 0} onClick={() => setTask('reconcile')}>
            {l('Reconcile advance', 'Huza amafaranga n’ibyaguzwe')}
          </Button>
          {user.role === 'owner' && (
            <Button icon="add" disabled={!view} onClick={() => setTask('issue')}>
              {l('Issue advance', 'Tanga amafaranga yo guhaha')}
            </Button>
          )}
          <Button onClick={refresh}>{l('Refresh', 'Ongera urebe')}</Button>
        </div>
      }
      flush
    >
      <PanelError />
      {view ? (
        <AdvancesTable advances={view.rows} />
      ) : (
        <p className="panel-body muted">{l('Loading advances…', 'Turimo kureba amafaranga…')}</p>
      )}
      {view && task === 'issue' && <IssueAdvanceDialog view={view} onClose={close} onDone={done} />}
      {view && task === 'reconcile' && <ReconcileAdvanceDialog view={view} onClose={close} onDone={done} />}
    </Panel>
  )
}

function AdvancesTable({ advances }: { readonly advances: readonly Advance[] }) {
  const { l } = useSession()
  // Goes by the currency and precision of the advance itself, not by those of the view, so rows in
  // different currencies can stand in one table.
  const amount = (advance: Advance, minor: number) =>
    formatMinorAmount(minor, advance.currency_precision, advance.currency_code)
  // Builds the columns that show a bare amount. `name` is limited to three fields in minor units,
  // which lets `advance[name]` be formatted without a further check. The unsettled amount has its
  // own column below because it carries a badge.
  const figure = (title: string, name: 'amount_minor' | 'purchaseMinor' | 'returnedMinor'): Column<Advance> => ({
    title,
    number: true,
    cell: (advance) => amount(advance, advance[name]),
  })
  // Two words are enough, though the dialog offers four kinds of evidence: it sends receipts,
  // supplier payments and expenses alike as `purchase`.
  const kinds = { purchase: l('purchase', 'ibyaguzwe'), return: l('return', 'ayasubijwe') }
  const columns: Column<Advance>[] = [
    {
      title: l('Employee / purpose', 'Umukozi / impamvu'),
      // The mark depends on the key being there, whatever its value. `openAdvances` makes the same
      // test, so a row marked here isn't offered for reconciliation.
      cell: (advance) => (
        <TwoLines
          title={advance.employee_name}
          detail={
            <>
              {advance.purpose} · <span className="advance-reference">{advance.reference}</span>
              {'readOnlyProjection' in advance && l(' · Synced, read only', ' · Byahujwe, birasomwa gusa')}
            </>
          }
        />
      ),
    },
    figure(l('Issued', 'Ayatanzwe'), 'amount_minor'),
    figure(l('Purchased', 'Ayaguzwe'), 'purchaseMinor'),
    figure(l('Returned', 'Ayasubijwe'), 'returnedMinor'),
    {
      title: l('Unsettled', 'Asigaye'),
      number: true,
      // The badge follows `status`, whereas `openAdvances` goes by `unsettledMinor` when it
      // decides what can still be reconciled.
      cell: (advance) => (
        <>
          <div className="strong">{amount(advance, advance.unsettledMinor)}</div>
          {advance.status === 'settled' ? (
            <Badge tone="good">{l('settled', 'byarangiye')}</Badge>
          ) : (
            <Badge tone="warn">{l('unsettled', 'ntibirarangira')}</Badge>
          )}
        </>
      ),
    },
    {
      title: l('Evidence', 'Ikimenyetso'),
      // An event whose expense was reversed stays in the list with a note, so its reference can
      // still be found. Event amounts are formatted in the currency of the advance they belong to.
      cell: (advance) =>
        advance.events.length === 0
          ? '—'
          : advance.events.map((event) => (
              <small key={event.id} className="beneath">
                {kinds[event.kind]}
                {!event.active && l(' (expense reversed)', ' (dépense yateshejwe agaciro)')}
                {` · ${event.reference} · `}
                <span className="num">{amount(advance, event.amount_minor)}</span>
              </small>
            )),
    },
  ]
  return (
    <PagedTable
      label={l('Purchasing advances', 'Amafaranga yo guhaha')}
      columns={columns}
      rows={advances}
      empty={<EmptyState icon="cash" title={l('No advances yet', 'Nta mafaranga yo guhaha aratangwa')} />}
    />
  )
}
