/*
 * Lists staff expenses and offers the next step to whoever may take it. The owner approves or
 * rejects pending requests in a table of their own, and the employee turns an approved one into a
 * recorded expense from the history. Approval by itself records no payment; that takes the second
 * step. These actions go through `command`, which reports success and then reloads, and they share
 * one busy flag, so their buttons are disabled together.
 */
import type { ReactNode } from 'react'
import { isStillValid } from '../../../../shared/expenseRequests.ts'
import { formatDay, todayIsoDate } from '../../../kit/format/dates.ts'
import {
  askConfirm,
  Badge,
  Button,
  type Column,
  DataTable,
  EmptyState,
  PagedTable,
  TwoLines,
  toast,
  useAction,
  useApi,
  useSession,
} from '../../../kit/index.ts'
import type { StaffRequest } from '../records.ts'

interface Props {
  readonly requests: readonly StaffRequest[] | undefined
  readonly reload: () => Promise<void>
  /** An owner sees her own expenses beside them. */
  readonly underFinance: boolean
}

/** What waits for the owner's word, then all that was asked and spent. */
export function StaffRequests({ requests, reload, underFinance }: Props) {
  const api = useApi()
  const { t, l, money, user } = useSession()
  const [run, busy] = useAction()
  const isOwner = user.role === 'owner'
  // Stays empty for staff and while the requests are loading, which also leaves out the heading
  // and table of waiting requests.
  const pending = isOwner ? (requests ?? []).filter(({ status }) => status === 'pending') : []

  // If `work` fails, neither the message nor the reload follows. Success is announced before the
  // reload, because the command has taken effect even if fetching the new list fails.
  const command = (work: () => Promise<unknown>, done: string) =>
    run(async () => {
      await work()
      toast.success(done)
      await reload()
    })
  const approve = (requestId: number) =>
    command(
      () => api.staffOperating.decide({ requestId, decision: 'approve' }),
      l('Approved; employee may pay and record.', 'Byemejwe; umukozi ashobora kwishyura no kwandika.'),
    )
  const reject = async (request: StaffRequest) => {
    // Asked before `command` starts, so the buttons aren't marked busy while the question is open,
    // and declining sends nothing.
    const agreed = await askConfirm({
      title: l('Reject this request?', 'Guhakana iki cyifuzo?'),
      message: `${request.staffName} · ${request.category} · ${money(request.amount)}`,
      confirmLabel: l('Reject', 'Hakana'),
      danger: true,
    })
    if (!agreed) return
    await command(
      () => api.staffOperating.decide({ requestId: request.id, decision: 'reject' }),
      l('Request rejected.', 'Icyifuzo cyanzwe.'),
    )
  }
  // Only the id is sent: amount, category and method can't be altered here between approval and
  // payment.
  const pay = (requestId: number) =>
    command(
      () => api.staffOperating.finalize({ requestId }),
      l('Approved expense paid and recorded.', 'Amafaranga yemejwe yishyuwe kandi yanditswe.'),
    )

  // Needs an entry for each status, as the table looks its badge up by `status` with no fallback.
  const statuses = {
    pending: <Badge tone="warn">{l('Awaiting approval', 'Bitegereje kwemezwa')}</Badge>,
    approved: <Badge tone="info">{l('Approved, not yet paid', 'Byemejwe, ntibirishyurwa')}</Badge>,
    posted: <Badge tone="good">{l('Recorded', 'Byanditswe')}</Badge>,
    rejected: <Badge>{l('Rejected', 'Byanzwe')}</Badge>,
    voided: <Badge>{t('voided')}</Badge>,
  }
  /** The button, while what was asked for can still be paid. */
  const whileValid = ({ expenseDate }: StaffRequest, button: ReactNode) =>
    isStillValid(expenseDate, todayIsoDate()) ? (
      button
    ) : (
      <Badge>{l('Expired: request again', 'Igihe cyarangiye: byongere gusabwa')}</Badge>
    )
  const category = l('Category', 'Icyiciro')
  // Shared by both tables; the history hides it from staff, who see their own entries there.
  const employee: Column<StaffRequest> = { title: l('Employee', 'Umukozi'), cell: ({ staffName }) => staffName }
  const amount: Column<StaffRequest> = {
    title: l('Amount', 'Amafaranga'),
    number: true,
    // A voided amount stays readable but struck through, so it isn't taken for money spent.
    cell: ({ status, amount }) => (status === 'voided' ? <s>{money(amount)}</s> : money(amount)),
  }
  const pendingColumns: Column<StaffRequest>[] = [
    employee,
    { title: category, cell: (request) => request.category },
    amount,
    { title: l('Requested for', 'Icyifuzo'), cell: ({ description, reference }) => description || reference || '—' },
    {
      actions: true,
      // Reject stands outside `whileValid` on purpose: an expired request can't be approved any
      // more, but the owner can still clear it from the list.
      cell: (request) => (
        <>
          {whileValid(
            request,
            <Button look="text" disabled={busy} onClick={() => approve(request.id)}>
              {l('Approve', 'Emeza')}
            </Button>,
          )}
          <Button look="text danger" disabled={busy} onClick={() => reject(request)}>
            {l('Reject', 'Hakana')}
          </Button>
        </>
      ),
    },
  ]
  // One set of columns serves both roles: the owner sees the employee and no actions, staff see
  // the actions and no employee.
  const columns: Column<StaffRequest>[] = [
    { title: l('Date', 'Itariki'), cell: ({ expenseDate }) => formatDay(expenseDate) },
    { ...employee, hidden: !isOwner },
    { title: category, cell: (request) => <TwoLines title={request.category} detail={request.description} /> },
    amount,
    {
      title: l('Status', 'Imiterere'),
      cell: ({ status, voidReason }) => (
        <>
          {statuses[status]}
          {voidReason && <small className="beneath">{voidReason}</small>}
        </>
      ),
    },
    {
      actions: true,
      hidden: isOwner,
      // While still valid, an approved request shows the button and a pending one shows nothing,
      // as there is nothing for the employee to do yet. Once expired, both show the badge that
      // asks for a new request. For posted, rejected and voided entries the condition is false,
      // and the cell stays empty.
      cell: (request) =>
        (request.status === 'pending' || request.status === 'approved') &&
        whileValid(
          request,
          request.status === 'approved' && (
            <Button look="text" disabled={busy} onClick={() => pay(request.id)}>
              {l('Paid — record expense', 'Yishyuwe — andika')}
            </Button>
          ),
        ),
    },
  ]

  const awaiting = l('Awaiting your approval', 'Bitegereje kwemezwa nawe')
  const activity = isOwner
    ? l('Staff expense activity', 'Ibikorwa by’abakozi')
    : l('My recent expense activity', 'Amateka y’amafaranga nanditse')
  // An owner who reads that there are none would enter her own once more.
  const none =
    isOwner && !underFinance
      ? l('None by staff. All expenses are under Finance.', 'Nta y’abakozi. Dépenses zose ziri mu Imari.')
      : l('No expenses recorded yet.', 'Nta mafaranga arandikwa.')
  return (
    <>
      {pending.length > 0 && (
        <>
          <h3>{`${awaiting} (${pending.length})`}</h3>
          <DataTable label={awaiting} columns={pendingColumns} rows={pending} rowKey={({ id }) => id} empty={null} />
        </>
      )}
      <h3>{activity}</h3>
      <PagedTable
        label={activity}
        columns={columns}
        rows={requests}
        empty={<EmptyState icon="finance" title={none} />}
      />
    </>
  )
}
