/*
 * Lists the accounts with search, filters and paging, and opens the dialogs that add, edit, reset
 * a password or publish. One task state says which dialog is open and for whom, so two can't be
 * open together. Enabling, disabling and preparing the device run from the page itself and share
 * one busy flag. The accounts come from a single load; adding, renaming and changing access reload
 * it.
 */
import { useState } from 'react'
import { joined } from '../../../shared/format/joined.ts'
import { formatDateTime } from '../../kit/format/dates.ts'
import {
  Avatar,
  askConfirm,
  Badge,
  Button,
  type Column,
  DataTable,
  EmptyState,
  Page,
  PaginationBar,
  Panel,
  Select,
  TableToolbar,
  TwoLines,
  toast,
  useAction,
  useApi,
  useFields,
  useLoad,
  usePaged,
  useSession,
} from '../../kit/index.ts'
import { AddStaffDialog } from './AddStaffDialog.tsx'
import { type Account, type AccountFilters, matchingAccounts, roleOptions, tillWarning } from './accounts.ts'
import { EditStaffDialog } from './EditStaffDialog.tsx'
import { type PublishChoices, PublishStaffDialog } from './PublishStaffDialog.tsx'
import { ResetPasswordDialog } from './ResetPasswordDialog.tsx'

/**
 * Edit and password carry their account, add and publish have none. Checking open in the markup
 * below therefore also proves that task.account is there.
 */
type Task = { readonly open: 'add' | 'publish' } | { readonly open: 'edit' | 'password'; readonly account: Account }

interface Props {
  /** The signed-in owner has a new name. */
  readonly onRenamed: (fullName: string) => void
}

/** The owner's list of the people who use this computer. */
export function UsersPage({ onRenamed }: Props) {
  const api = useApi()
  const { t, l, lang, user, sharedStaff } = useSession()
  // Undefined until the first answer. The table gets accounts && visible, so it can tell waiting
  // from a list in which nothing matches.
  const { data: accounts, reload } = useLoad(() => api.users.list(), [])
  const { values: filters, field } = useFields<AccountFilters>({ search: '', role: '', status: '' })
  // Filters work on the whole list before it's cut into pages of 25, so a match from a later page
  // is found too.
  const { visible, bar } = usePaged(matchingAccounts(accounts ?? [], filters), 25, filters)
  const [task, setTask] = useState<Task>()
  // Kept here since the reset dialog is unmounted on closing. It's separate from choices.email:
  // what is typed in one dialog doesn't appear in the other.
  const [ownerEmail, setOwnerEmail] = useState('')
  // Lives as long as this page, so a second opening of the publish dialog starts with the email,
  // checkbox and device of the first.
  const [choices, setChoices] = useState<PublishChoices>({
    email: '',
    enableStaffAuthentication: false,
    targetDeviceId: '',
  })
  const [run, busy] = useAction()
  const close = () => setTask(undefined)

  // When the signed-in user renamed their own account, the rest of the program hears of it before
  // the reload, so a failing reload can't keep the new name back.
  const edited = async (id: number, fullName: string) => {
    if (id === user.id) onRenamed(fullName)
    await reload()
  }
  // Asks first, then switches access. The message depends on the case: enabling shared staff gives
  // the name and the publish warning; disabling someone who isn't a housekeeper gives the name,
  // the access warning and the till warning, and with shared staff also the line about other
  // computers.
  const changeAccess = async (account: Account) => {
    // Settled before the question and used for its wording, the call and the toast, so what was
    // agreed to is what gets sent, even if the list changes meanwhile.
    const disabling = account.isActive === 1
    const agreed = await askConfirm({
      title: t(disabling ? 'confirmDisableUser' : 'confirmEnableUser'),
      message: joined(
        ' ',
        `${account.fullName}.`,
        t(sharedStaff && !disabling ? 'staffPublishWarning' : 'userAccessWarning'),
        disabling && account.role !== 'housekeeper' && l(...tillWarning),
        disabling &&
          sharedStaff &&
          l(
            'The other computers let them in until you choose “Publish staff to business”.',
            'Izindi mudasobwa zikomeza kumwemerera kwinjira kugeza uhisemo “Ohereza abakozi ku kigo”.',
          ),
      ),
      confirmLabel: t(disabling ? 'disable' : 'enable'),
      danger: disabling,
    })
    // A refusal ends here, before run, so nothing is sent and nothing is reloaded.
    if (!agreed) return
    await run(async () => {
      await api.users.setActive({ userId: account.id, isActive: !disabling })
      toast.success(t(disabling ? 'activityUserDisabled' : 'activityUserEnabled'))
      await reload()
    })
  }

  // Shares run and busy with changeAccess: while the device is being prepared, the enable and
  // disable buttons are off too.
  const prepareDevice = () =>
    run(async () => {
      await api.users.prepareSharedAccess()
      toast.success(
        l(
          'Device prepared. The Owner can now publish staff access to it.',
          'Igikoresho kirateguwe. Nyir’ikigo ashobora kucyoherezaho abakozi.',
        ),
      )
    })

  const columns: Column<Account>[] = [
    {
      title: t('fullName'),
      cell: (account) => (
        <span className="row">
          <Avatar name={account.fullName} />
          <TwoLines title={account.fullName} detail={`@${account.username} · ${t(account.role)}`} />
        </span>
      ),
    },
    {
      title: t('lastLogin'),
      // An account that has never signed in has no date to format, hence the word instead.
      cell: ({ lastLoginAt }) => (lastLoginAt ? formatDateTime(lastLoginAt, lang) : t('never')),
    },
    {
      title: t('status'),
      cell: ({ isActive }) => (isActive ? <Badge tone="good">{t('active')}</Badge> : <Badge>{t('disabled')}</Badge>),
    },
    {
      actions: true,
      // The signed-in user's own row has its access button disabled, so they can't shut themselves
      // out here. Edit and password stay open for that row and while busy.
      cell: (account) => (
        <>
          <Button look="text" onClick={() => setTask({ open: 'edit', account })}>
            {t('edit')}
          </Button>
          <Button look="text" onClick={() => setTask({ open: 'password', account })}>
            {t('resetPassword')}
          </Button>
          <Button
            look={account.isActive ? 'text danger' : 'text'}
            disabled={busy || account.id === user.id}
            onClick={() => changeAccess(account)}
          >
            {t(account.isActive ? 'disable' : 'enable')}
          </Button>
        </>
      ),
    },
  ]

  // Each dialog is mounted only while its task is set, so its inner state, passwords included,
  // starts anew with every opening.
  return (
    <Page
      eyebrow={t('ownerOnly')}
      title={t('users')}
      actions={
        <>
          <Button disabled={busy} onClick={prepareDevice}>
            {l('Prepare shared staff access', 'Tegura igikoresho ku bakozi')}
          </Button>
          <Button onClick={() => setTask({ open: 'publish' })}>
            {l('Publish staff to business', 'Ohereza abakozi ku kigo')}
          </Button>
        </>
      }
    >
      <Panel fill>
        <TableToolbar placeholder={t('searchUsers')} search={filters.search} onSearch={field('search').onChange}>
          <Select aria-label={t('role')} options={[['', t('allRoles')], ...roleOptions(t)]} {...field('role')} />
          <Select
            aria-label={t('status')}
            options={[
              ['', t('all')],
              ['active', t('active')],
              ['disabled', t('disabled')],
            ]}
            {...field('status')}
          />
          <Button look="primary" icon="add" className="end" onClick={() => setTask({ open: 'add' })}>
            {t('addUser')}
          </Button>
        </TableToolbar>
        <DataTable
          label={t('accountManagement')}
          columns={columns}
          rows={accounts && visible}
          rowKey={(account) => account.id}
          empty={<EmptyState icon="users" title={t('noMatchingRows')} />}
        />
        <PaginationBar {...bar} />
      </Panel>
      {task?.open === 'add' && <AddStaffDialog onClose={close} onAdded={reload} />}
      {task?.open === 'edit' && (
        <EditStaffDialog
          account={task.account}
          onClose={close}
          onSaved={(fullName) => edited(task.account.id, fullName)}
        />
      )}
      {task?.open === 'password' && (
        <ResetPasswordDialog account={task.account} email={ownerEmail} onEmail={setOwnerEmail} onClose={close} />
      )}
      {task?.open === 'publish' && <PublishStaffDialog choices={choices} onChoose={setChoices} onClose={close} />}
    </Page>
  )
}
