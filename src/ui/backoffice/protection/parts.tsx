/** What the dialogs and cards share. */
import { type ComponentProps, type ReactNode, useEffect } from 'react'
import { dotted } from '../../../shared/format/joined.ts'
import { formatDateTime } from '../../kit/format/dates.ts'
import { askConfirm, Dialog, Icon, Notice, toast, useApi, useLoad, useText } from '../../kit/index.ts'
import type { Bilingual } from '../../text/texts.ts'
import { type Task, TaskButton, type Work } from './work.tsx'

/** What a service that is switched on may lack: it then sends nothing, and reports no error either. */
export const lacksMailbox: Bilingual = ['Online delivery is not provisioned yet', 'Online delivery ntirashyirwaho']
const lacksKey: Bilingual = ['Recovery key must be exported', 'Recovery key igomba kubikwa']
const lostKey: Bilingual = [
  'The recovery key that was exported earlier must be imported',
  'Recovery key yabitswe mbere igomba gushyirwamo',
]

interface KeyStatus {
  readonly recoveryKeyExportedAt: string
  readonly recoveryKeyLost?: true
}

export function lackingKey({ recoveryKeyExportedAt, recoveryKeyLost }: KeyStatus): Bilingual | undefined {
  if (recoveryKeyExportedAt) return undefined
  return recoveryKeyLost ? lostKey : lacksKey
}

type DialogProps = Omit<ComponentProps<typeof Dialog>, 'busy'> & { readonly work: Work }

/** Nothing closes it while a restore runs. */
export function ProtectionDialog({ work, children, ...dialog }: DialogProps) {
  const { l } = useText()
  const { forgetRefusal } = work
  useEffect(() => forgetRefusal, [forgetRefusal])
  return (
    <Dialog eyebrow="QUILLMART" closeOnBackdrop busy={work.restoring} {...dialog}>
      <Notice message={work.refusal} />
      {work.restoring && (
        <Notice
          type="info"
          message={l(
            'Restoring. This can take some minutes; leave ORVANTA open.',
            'Amakuru ari kugarurwa. Bishobora gutwara iminota mike; ntufunge ORVANTA.',
          )}
        />
      )}
      <div className="protection-body">{children}</div>
    </Dialog>
  )
}

export function Figures({ rows }: { readonly rows: readonly (readonly [label: string, value: ReactNode])[] }) {
  return (
    <dl className="protection-figures">
      {rows.map(([label, value]) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  )
}

/** What went wrong the last time. It is no news, so it doesn't draw the page to itself as an error would. */
export function LastError({ message }: { readonly message: string | undefined }) {
  return <Notice type="warning" message={message} />
}

interface StripProps {
  readonly icon: ComponentProps<typeof Icon>['name']
  readonly title: string
  readonly detail?: ReactNode
  readonly children?: ReactNode
}

/** A state in words, and what can be done about it. */
export function Strip({ icon, title, detail, children }: StripProps) {
  return (
    <div className="protection-strip">
      <Icon name={icon} size={20} weight={1.75} />
      <div>
        <h3>{title}</h3>
        {detail && <p className="muted small">{detail}</p>}
      </div>
      {children && <span className="row wrap">{children}</span>}
    </div>
  )
}

interface RecoveryKeyBoxProps {
  readonly work: Work
  readonly status: KeyStatus & { readonly recoveryKeyFingerprint: string }
  readonly exportedMessage: string
  readonly importLabel: string
}

/** The key that opens every copy that has left this computer. */
export function RecoveryKeyBox({ work, status, exportedMessage, importLabel }: RecoveryKeyBoxProps) {
  const api = useApi()
  const { l } = useText()
  const lacking = lackingKey(status)
  const exportLabel = l('Export recovery key', 'Bika recovery key')
  const askForNewKey = () =>
    askConfirm({
      title: l('Export a new recovery key?', 'Kubika recovery key nshya?'),
      message: l(
        'It doesn’t open the backups made so far: only the file that was exported earlier does. Import that file instead. If it is lost, export a new key, and never save it over an older one.',
        'Ntifungura backup zakozwe kugeza ubu: zifungurwa gusa na dosiye yabitswe mbere. Shyiramo iyo dosiye. Niba yarabuze, bika key nshya, ariko ntuyisimbuze iya kera.',
      ),
      confirmLabel: exportLabel,
      danger: true,
    })
  return (
    <Strip
      icon={lacking ? 'alert' : 'control'}
      title={l(...(lacking ?? ['Recovery key safely exported', 'Recovery key yarabitswe']))}
      detail={dotted(
        status.recoveryKeyFingerprint,
        !lacking &&
          l(
            'If this PC is lost, only the exported file opens the backups: keep it elsewhere.',
            'Iyi PC ibuze, dosiye yabitswe ni yo yonyine ifungura backup: yibike ahandi.',
          ),
      )}
    >
      <TaskButton
        work={work}
        icon="download"
        {...(status.recoveryKeyLost && { ask: askForNewKey })}
        call={() => api.continuity.exportRecoveryKey()}
        done={exportedMessage}
      >
        {exportLabel}
      </TaskButton>
      <TaskButton
        work={work}
        call={() => api.continuity.importRecoveryKey()}
        done={l('Recovery key imported.', 'Recovery key yashyizwemo.')}
      >
        {importLabel}
      </TaskButton>
    </Strip>
  )
}

export interface OwnerGuard {
  readonly password: string
  /** Said when none has been typed. */
  readonly passwordMissing: string
}

/** What can't be taken back needs the owner's password and a yes. */
export async function askOwner(guard: OwnerGuard, question: Parameters<typeof askConfirm>[0]): Promise<boolean> {
  if (guard.password) return askConfirm({ ...question, danger: true })
  toast.error(guard.passwordMissing)
  return false
}

/** What the question before a restore adds: in a connected business, only this desktop goes back. */
export function useRestoreWarning(): string {
  const api = useApi()
  const { l } = useText()
  const { data } = useLoad(() => api.syncV201.status(), [api], { silent: true })
  if (!data) return ''
  // The server's address outlasts the connection. Who was connected once may keep the staff and passwords of now.
  if (!data.enrolled)
    return data.serverUrl
      ? ''
      : l(
          'Everybody then signs in with the password of that day, also staff who were disabled since.',
          'Nyuma yaho buri wese yinjira akoresheje ijambo ry’ibanga ryo kuri uwo munsi, n’abakozi bahagaritswe nyuma yaho.',
        )
  return l(
    'Then let this desktop finish synchronizing before anybody works. Sales, payments and stock that were synchronized since this backup come back; counts, closings, quotations, tenders and customer orders don’t.',
    'Nyuma yaho, reka iyi mudasobwa irangize guhuza amakuru mbere y’uko hagira ukora. Ibyagurishijwe, ubwishyu na stock byahujwe nyuma y’iyi backup biragaruka; amabarura, gusoza umunsi, devis, amasoko na komande z’abakiriya ntibigaruka.',
  )
}

interface RestoreButtonProps extends Omit<Task, 'restores'> {
  readonly work: Work
  readonly guard: OwnerGuard
  readonly question: string
  /** When the copy was made: the question covers the list, and all its rows look alike. */
  readonly madeAt: string | undefined
}

export function RestoreButton({ guard, question, madeAt, ...task }: RestoreButtonProps) {
  const { t, l, lang } = useText()
  const label = l('Restore', 'Garura')
  const title = `${t('confirmRestore')} · ${formatDateTime(madeAt, lang)}`
  const ask = () => askOwner(guard, { title, message: question, confirmLabel: label })
  return (
    <TaskButton look="text" restores ask={ask} {...task}>
      {label}
    </TaskButton>
  )
}

interface ActivateButtonProps {
  readonly work: Work
  readonly label: string
  /** The mailbox works: another file only replaces it. */
  readonly again?: boolean
}

export function ActivateButton({ work, label, again = false }: ActivateButtonProps) {
  const api = useApi()
  const { l } = useText()
  return (
    <TaskButton
      work={work}
      {...(!again && { look: 'primary' })}
      call={() => api.online.importProvisioning()}
      done={l('Online delivery activated.', 'Online delivery yashyizweho.')}
    >
      {label}
    </TaskButton>
  )
}
