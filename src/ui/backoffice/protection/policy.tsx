/** The two dialogs about mail edit one stored policy. */
import type { ReactNode } from 'react'
import type { Answer } from '../../bridge.ts'
import { Button, EmptyState, useApi, useEdits, useText } from '../../kit/index.ts'
import { ActivateButton, ProtectionDialog, Strip } from './parts.tsx'
import { TaskButton, type Work } from './work.tsx'

export type OnlineStatus = Answer<'online', 'status'>

export interface MailDialogProps {
  readonly status: OnlineStatus
  readonly work: Work
  readonly onClose: () => void
}

export type PolicyDraft = ReturnType<typeof usePolicyDraft>

/** What is typed in one dialog, and gone with it: the other dialog's Save must not store it. */
export function usePolicyDraft(status: OnlineStatus) {
  // Two separate sets of edits: one over the whole status, one over the transactionEmailPolicy
  // nested in it. Whoever stores or drops a draft has to handle both.
  const policy = useEdits(status)
  const alerts = useEdits(status.transactionEmailPolicy)
  // The outer edits are spread out, so draft.forget and draft.typedOver belong to them alone.
  // Those of the nested policy are reached through draft.alerts.
  return { ...policy, alerts }
}

interface PolicyDialogProps extends Omit<MailDialogProps, 'status'> {
  readonly title: string
  readonly draft: PolicyDraft
  /**
   * False keeps Save disabled without giving a reason; waitsFor disables it as well and puts its
   * text beside the button.
   */
  readonly savable: boolean
  /** What must be done before "Save" works. */
  readonly waitsFor?: string | undefined
  /** Between Cancel and Save. */
  readonly action?: ReactNode
  readonly children: ReactNode
}

export function PolicyDialog({ draft, savable, waitsFor, action, children, ...dialog }: PolicyDialogProps) {
  const api = useApi()
  const { l } = useText()
  const { work, onClose } = dialog
  const { alerts } = draft
  const save = async () => {
    // The status is read again at the moment of saving, so what was typed goes over what is stored
    // now and not over what the dialog was opened with. If this read fails, setPolicy isn't
    // reached, and the error goes to the caller, work.run.
    const now = await api.online.status()
    const transactionEmailPolicy = alerts.typedOver(now.transactionEmailPolicy)
    // The nested policy must come after the spread: the outer object has a transactionEmailPolicy
    // of its own, which would otherwise win over the typed alerts.
    return api.online.setPolicy({ ...draft.typedOver(now), transactionEmailPolicy })
  }
  // Handed to TaskButton as "after", so it runs only when the save succeeded and the reload has
  // finished. After a failed save the typed values stay.
  const forget = () => {
    draft.forget()
    alerts.forget()
  }
  // Without a configured mailer neither the children nor Save are rendered, only the button that
  // imports a setup file.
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
      {waitsFor && (
        <p role="status" className="grow muted">
          {waitsFor}
        </p>
      )}
      <TaskButton
        work={work}
        look="primary"
        className="last"
        disabled={!savable || waitsFor !== undefined}
        call={save}
        after={forget}
        done={l('Protection settings saved.', 'Igenamiterere ryabitswe.')}
      >
        {l('Save', 'Bika')}
      </TaskButton>
      <Button onClick={onClose}>{l('Cancel', 'Reka')}</Button>
      {action}
    </>
  )
  // Here the import button gets "again", which takes away its primary look, so that Save remains
  // the primary one of the two.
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
