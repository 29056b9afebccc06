import { useState } from 'react'
import { Dialog, PasswordField, toast, useAction, useApi, useText } from '../../kit/index.ts'
import type { Account } from './accounts.ts'

export function ResetPasswordDialog({ account, onClose }: { readonly account: Account; readonly onClose: () => void }) {
  const api = useApi()
  const { t } = useText()
  const [run, busy] = useAction()
  const [password, setPassword] = useState('')
  const reset = () =>
    run(async () => {
      await api.users.resetPassword({ userId: account.id, password })
      toast.success(t('passwordReset'))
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
    </Dialog>
  )
}
