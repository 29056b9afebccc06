/*
 * A dialog that creates a staff account from four fields. `useFields` holds the input, and
 * submitting sends it all in one call; the caller is told to close the dialog and then to refresh
 * through `onAdded`.
 */
import type { UserRole } from '../../../shared/roles.ts'
import {
  Dialog,
  Field,
  PasswordField,
  SelectField,
  toast,
  useAction,
  useApi,
  useFields,
  useSession,
} from '../../kit/index.ts'
import { roleOptions } from './accounts.ts'

interface Props {
  readonly onClose: () => void
  readonly onAdded: () => Promise<void>
}

export function AddStaffDialog({ onClose, onAdded }: Props) {
  const api = useApi()
  const { t, sharedStaff } = useSession()
  const [run, busy] = useAction()
  // The role starts as the salesperson, but is typed as any `UserRole` so that the select can
  // change it.
  const { values, field } = useFields({
    fullName: '',
    username: '',
    password: '',
    role: 'salesperson' as UserRole,
  })
  const add = () =>
    run(async () => {
      // If this throws, nothing after it runs: the dialog isn't closed and keeps what was typed.
      await api.users.create(values)
      toast.success(t('accountCreated'))
      onClose()
      // Comes after closing, so the dialog doesn't wait for the refresh, though the action stays
      // busy until it ends.
      await onAdded()
    })
  return (
    <Dialog
      title={t('addUser')}
      description={t(sharedStaff ? 'staffPublishWarning' : 'userAccessWarning')}
      onClose={onClose}
      onSubmit={add}
      submitLabel={t('addUser')}
      busy={busy}
    >
      <div className="fields">
        <Field label={t('fullName')} wide required maxLength={120} data-focus {...field('fullName')} />
        <Field
          label={t('username')}
          required
          maxLength={40}
          autoCapitalize="none"
          spellCheck={false}
          {...field('username')}
        />
        <SelectField
          label={t('role')}
          options={roleOptions(t, ['salesperson', 'housekeeper', 'owner'])}
          {...field('role')}
        />
        <PasswordField
          label={t('password')}
          wide
          required
          minLength={8}
          maxLength={256}
          autoComplete="new-password"
          help={t('passwordMinimum')}
          {...field('password')}
        />
      </div>
    </Dialog>
  )
}
