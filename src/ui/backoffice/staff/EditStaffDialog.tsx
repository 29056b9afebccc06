/*
 * Edits the full name and role of one account. Saving lists the accounts afresh, lays what was
 * typed over the stored name and role, sends the update, then shows the toast, closes the dialog
 * and hands the trimmed name to the caller. Name and role live in useEdits, so leaving the dialog
 * without saving changes nothing in the caller's account.
 */
import { Dialog, Field, SelectField, toast, useAction, useApi, useEdits, useSession } from '../../kit/index.ts'
import { type Account, roleOptions, tillWarning } from './accounts.ts'

const accountForm = ({ fullName, role }: Account) => ({ fullName, role })

interface Props {
  readonly account: Account
  readonly onClose: () => void
  readonly onSaved: (fullName: string) => Promise<void>
}

export function EditStaffDialog({ account, onClose, onSaved }: Props) {
  const api = useApi()
  const { t, l, sharedStaff } = useSession()
  const [run, busy] = useAction()
  const { values, field, typedOver } = useEdits(accountForm(account))
  const save = () =>
    run(async () => {
      // The account from the props may be older than the stored one, so its values serve only when
      // the fresh list has no such id.
      const stored = (await api.users.list()).find(({ id }) => id === account.id) ?? account
      const edited = typedOver(accountForm(stored))
      await api.users.update({ userId: account.id, ...edited })
      toast.success(t('userUpdated'))
      onClose()
      // Comes after closing, so the caller's reload doesn't hold the dialog open.
      await onSaved(edited.fullName.trim())
    })
  return (
    <Dialog
      title={t('editUser')}
      description={`@${account.username}`}
      onClose={onClose}
      onSubmit={save}
      submitLabel={t('saveChanges')}
      busy={busy}
    >
      <div className="fields">
        <Field
          label={t('fullName')}
          help={l('A new person needs a new account.', 'Umukozi mushya akenera konti nshya.')}
          wide
          required
          maxLength={120}
          data-focus
          {...field('fullName')}
        />
        <SelectField
          label={t('role')}
          help={values.role === 'housekeeper' && account.role !== 'housekeeper' && l(...tillWarning)}
          wide
          options={roleOptions(t)}
          {...field('role')}
        />
      </div>
      {sharedStaff && <p className="muted">{t('staffPublishWarning')}</p>}
    </Dialog>
  )
}
