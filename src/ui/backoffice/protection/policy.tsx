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

type Alerts = OnlineStatus['transactionEmailPolicy']

interface Changes extends Partial<Omit<OnlineStatus, 'transactionEmailPolicy'>> {
  readonly transactionEmailPolicy?: Partial<Alerts>
}

function withChanges(status: OnlineStatus, { transactionEmailPolicy: alerts, ...changes }: Changes): OnlineStatus {
  return { ...status, ...changes, transactionEmailPolicy: { ...status.transactionEmailPolicy, ...alerts } }
}

/** Changes last until the status is read again or their dialog closes: the other dialog's Save must not store them. */
export function usePolicyDraft(status: OnlineStatus) {
  const [edited, setEdited] = useState<{ from: OnlineStatus; changes: Changes }>()
  const changes = edited?.from === status ? edited.changes : {}
  const typedOver = (stored: OnlineStatus) => withChanges(stored, changes)
  const values = typedOver(status)
  const set = (more: Changes) => setEdited({ from: status, changes: { ...changes, ...more } })
  const field = <Name extends keyof OnlineStatus>(name: Name) => ({
    value: values[name],
    onChange: (value: OnlineStatus[Name]) => set({ [name]: value }),
  })
  const setAlert = (alert: keyof Alerts, on: boolean) =>
    set({ transactionEmailPolicy: { ...changes.transactionEmailPolicy, [alert]: on } })
  return { values, typedOver, set, setAlert, field }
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
        call={async () => api.online.setPolicy(draft.typedOver(await api.online.status()))}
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
