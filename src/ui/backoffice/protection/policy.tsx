/** The two dialogs about mail edit one stored policy. */
import { type ReactNode, useState } from 'react'
import type { Answer } from '../../bridge.ts'
import { Button, EmptyState, useApi, useText } from '../../kit/index.ts'
import { ActivateButton, ProtectionDialog, Strip } from './parts.tsx'
import { TaskButton, type Work } from './work.tsx'

export type OnlineStatus = Answer<'online', 'status'>

export interface MailDialogProps {
  readonly status: OnlineStatus
  readonly work: Work
  readonly onClose: () => void
}

export type PolicyDraft = ReturnType<typeof usePolicyDraft>

/** Changes last until the status is read again or their dialog closes: the other dialog's Save must not store them. */
export function usePolicyDraft(status: OnlineStatus) {
  const [edited, setEdited] = useState({ from: status, values: status })
  const values = edited.from === status ? edited.values : status
  const set = (changes: Partial<OnlineStatus>) => setEdited({ from: status, values: { ...values, ...changes } })
  const field = <Name extends keyof OnlineStatus>(name: Name) => ({
    value: values[name],
    onChange: (value: OnlineStatus[Name]) => set({ [name]: value }),
  })
  return { values, set, field }
}

interface PolicyDialogProps extends Omit<MailDialogProps, 'status'> {
  readonly title: string
  readonly draft: PolicyDraft
  readonly savable: boolean
  /** Between Cancel and Save. */
  readonly action?: ReactNode
  readonly children: ReactNode
}

export function PolicyDialog({ draft, savable, action, children, ...dialog }: PolicyDialogProps) {
  const api = useApi()
  const { l } = useText()
  const { work, onClose } = dialog
  if (!draft.values.mailerConfigured) {
    return (
      <ProtectionDialog {...dialog}>
        <EmptyState
          icon="join"
          title={l('Online delivery needs one-time operator setup.', 'Online delivery ikeneye setup rimwe.')}
          action={<ActivateButton work={work} label={l('Activate online delivery', 'Shyiraho')} />}
        />
      </ProtectionDialog>
    )
  }
  const actions = (
    <>
      <Button onClick={onClose}>{l('Cancel', 'Reka')}</Button>
      {action}
      <TaskButton
        work={work}
        look="primary"
        disabled={!savable}
        call={() => api.online.setPolicy(draft.values)}
        done={l('Protection settings saved.', 'Igenamiterere ryabitswe.')}
      >
        {l('Save', 'Bika')}
      </TaskButton>
    </>
  )
  return (
    <ProtectionDialog size="wide" actions={actions} {...dialog}>
      {children}
      <Strip
        icon="join"
        title="Delivery service"
        detail={l(
          'A new setup file replaces the mailbox and its password.',
          'Dosiye nshya ya setup isimbura email yohereza n’ijambo ry’ibanga ryayo.',
        )}
      >
        <ActivateButton work={work} again label={l('Activate online delivery', 'Shyiraho online delivery')} />
      </Strip>
    </ProtectionDialog>
  )
}
