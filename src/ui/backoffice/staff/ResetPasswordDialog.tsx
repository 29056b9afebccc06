/*
 * Sets a new password for one account, sending the owner's email and password in the same call.
 * The email is held by the caller; both passwords are state of this dialog and go when it closes.
 * A failed attempt leaves the dialog open with the new password still in its field, while the
 * owner's has to be typed again.
 */
import { useState } from 'react'
import { Dialog, Field, PasswordField, toast, useAction, useApi, useText } from '../../kit/index.ts'
import type { Account } from './accounts.ts'

interface Props {
  readonly account: Account
  /** Of the owner's account at the cloud. It stays for the next reset. */
  readonly email: string
  readonly onEmail: (email: string) => void
  readonly onClose: () => void
}

export function ResetPasswordDialog({ account, email, onEmail, onClose }: Props) {
  const api = useApi()
  const { t, l } = useText()
  const [run, busy] = useAction()
  // Submit stays disabled below 8 characters: 7 are too few, 8 will do. The owner's fields don't
  // count towards that.
  const [password, setPassword] = useState('')
  const [ownerPassword, setOwnerPassword] = useState('')
  const notRenewed = l(
    'Password changed. Connect to renew staff access on this device.',
    'Ijambo ry’ibanga ryahinduwe. Huza Internet kugira ngo uburenganzira bwo kuri iki gikoresho buvugururwe.',
  )
  const reset = () =>
    run(async () => {
      // A blank email goes out as undefined, not as ''. The owner's password is cleared whether
      // the call succeeds or fails.
      const { pendingRefresh } = await api.users
        .resetPassword({ userId: account.id, password, email: email || undefined, ownerPassword })
        .finally(() => setOwnerPassword(''))
      // With pendingRefresh the password has changed all the same, so the toast is still one of
      // success and the dialog closes; its text adds that this device must connect.
      toast.success(pendingRefresh ? notRenewed : t('passwordReset'))
      onClose()
    })
  return (
    <Dialog
      title={`${t('resetPassword')} · ${account.fullName}`}
      size="narrow"
      onClose={onClose}
      onSubmit={reset}
      submitLabel={t('resetPassword')}
      submitDisabled={password.length < 8}
      busy={busy}
    >
      <PasswordField
        label={t('newPassword')}
        maxLength={256}
        autoComplete="new-password"
        help={t('passwordMinimum')}
        data-focus
        value={password}
        onChange={setPassword}
      />
      <p className="muted">
        {l(
          'For shared business staff, confirm with the online Owner account.',
          'Ku bakozi bahujwe n’ikigo, emeza ukoresheje konti ya nyir’ubucuruzi yo kuri Internet.',
        )}
      </p>
      <Field label={l('Owner email', 'Imeyili ya nyir’ubucuruzi')} type="email" value={email} onChange={onEmail} />
      <PasswordField
        label={l('Owner account password', 'Ijambo ry’ibanga rya nyir’ubucuruzi')}
        autoComplete="off"
        value={ownerPassword}
        onChange={setOwnerPassword}
      />
    </Dialog>
  )
}
