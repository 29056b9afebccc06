/** The four ways in which the business is kept safe and its owner informed, each at a glance. */
import { type ComponentProps, type ReactNode, useState } from 'react'
import { formatDateTime } from '../../kit/format/dates.ts'
import { formatBytes } from '../../kit/format/numbers.ts'
import { Badge, Button, Icon, type IconName, messageOf, useApi, useText } from '../../kit/index.ts'
import type { Bilingual } from '../../text/texts.ts'
import { backupFrequencyLabel } from './backupFrequency.ts'
import { CONTINUITY_TITLE, type ContinuityStatus } from './ContinuityDialog.tsx'
import type { BackupPage } from './LocalBackupsDialog.tsx'
import { OFFSITE_TITLE, SendBackupButton } from './OffsiteDialog.tsx'
import { Figures, LastError, lackingKey, lacksMailbox } from './parts.tsx'
import type { OnlineStatus } from './policy.tsx'
import { reportScheduleSummary } from './ReportSchedule.tsx'
import { TaskButton, type Work } from './work.tsx'

/**
 * `satisfies` checks the pairs but keeps the keys literal, so a card can't ask for a state that
 * has no wording.
 */
const states = {
  protected: ['PROTECTED', 'IRABITSWE'],
  ready: ['READY', 'ITEGUYE'],
  off: ['OFF', 'IRAZIMYE'],
  pending: ['PENDING', 'IRATEGEREJE'],
  active: ['ACTIVE', 'IRAKORA'],
  verify: ['VERIFY', 'EMEZA'],
  optional: ['OPTIONAL', 'OPTIONAL'],
  enabled: ['ENABLED', 'IRAKORA'],
} as const satisfies Record<string, Bilingual>

interface CardProps {
  readonly icon: IconName
  readonly title: string
  readonly sentence: string
  readonly state: keyof typeof states
  /** It has done its work, and not failed since. */
  readonly healthy: boolean
  /**
   * Taken from `Figures` itself, so that the cards accept just what it can show.
   */
  readonly figures: ComponentProps<typeof Figures>['rows']
  readonly error?: string
  readonly children: ReactNode
}

/**
 * The common frame of the four cards. Each card works out its own state, health and error; the
 * frame turns them into a badge, the figures and the error line, and puts the buttons in the
 * footer.
 */
function Card({ icon, title, sentence, state, healthy, figures, error, children }: CardProps) {
  const { l } = useText()
  const [english, kinyarwanda] = states[state]
  // Attention outranks health: a card with an error gets the warning tone even if `healthy` is
  // true. When neither applies, `false` is spread into the badge, which adds nothing, and the
  // badge keeps its default tone.
  const wantsAttention = Boolean(error) || state === 'pending' || state === 'verify'
  return (
    <section className="protection-card" aria-label={title}>
      <header className="row">
        <Icon name={icon} size={20} weight={1.75} />
        <h3 className="grow">{title}</h3>
        <Badge {...(wantsAttention ? { tone: 'warn' } : healthy && { tone: 'good' })}>{l(english, kinyarwanda)}</Badge>
      </header>
      <p className="muted small">{sentence}</p>
      <Figures rows={figures} />
      <LastError message={error} />
      <footer className="row wrap">{children}</footer>
    </section>
  )
}

/**
 * `work` is what the tasks on a card run through, and `onOpen` leads to the dialog behind it.
 */
interface Controls {
  readonly work: Work
  readonly onOpen: () => void
}

export function LocalCard({ folder, work, onOpen }: Controls & { readonly folder: BackupPage }) {
  const api = useApi()
  const { l, lang } = useText()
  // Lives in this card and isn't stored, so it lasts until the next attempt or until the card is
  // unmounted.
  const [failure, setFailure] = useState<string>()
  const create = async () => {
    // Cleared first, so that an old failure doesn't stand beside a new attempt.
    setFailure(undefined)
    try {
      return await api.backup.create()
    } catch (error) {
      // It may say what to do, and the short message is soon gone.
      setFailure(messageOf(error))
      // Thrown again for the button: without it the promise would resolve, and a failed backup
      // would look like a finished one.
      throw error
    }
  }
  // The state tells whether there is a backup, not how the last attempt went. If a new one fails
  // while an older one exists, the badge still reads PROTECTED, but in the warning tone and with
  // the error below.
  return (
    <Card
      icon="backup"
      title="Local backups"
      sentence={l(
        'Fast recovery copies on this computer. The oldest are deleted.',
        'Kopi zo kugarura amakuru vuba kuri iyi mudasobwa. Iza kera zigenda zisibwa.',
      )}
      state={folder.latestAt ? 'protected' : 'ready'}
      healthy={folder.latestAt !== '' && !failure}
      error={failure}
      figures={[
        [l('Last backup', 'Backup ya nyuma'), formatDateTime(folder.latestAt, lang)],
        [l('Retained', 'Zibitswe'), `${folder.total} · ${formatBytes(folder.totalBytes)}`],
      ]}
    >
      <TaskButton work={work} call={create} done={l('Local backup created.', 'Local backup yakozwe.')}>
        {l('Create backup', 'Kora backup')}
      </TaskButton>
      <Button onClick={onOpen}>{l('Manage', 'Genzura')}</Button>
    </Card>
  )
}

export function OffsiteCard({ status, work, onOpen }: Controls & { readonly status: OnlineStatus }) {
  const { l, lang } = useText()
  const { backupEnabled, backupPending, backupLastSuccessAt } = status
  // The mailbox comes first: a missing key is looked at only once there is a mailer to send with.
  const lacking = status.mailerConfigured ? lackingKey(status) : lacksMailbox
  // While the backup is on, something lacking hides the last error, since it has to be settled
  // first. While it is off, nothing is reported as lacking, but the last error is still shown.
  const error = backupEnabled && lacking ? l(...lacking) : status.backupLastError
  const healthy = backupEnabled && backupLastSuccessAt !== '' && !error
  // A pending backup outranks an earlier success: with both, the card reads PENDING. Without
  // either, or with an error, a backup that is on reads ACTIVE and not PROTECTED.
  const whileOn = backupPending ? 'pending' : healthy ? 'protected' : 'active'
  return (
    <Card
      icon="open"
      title={OFFSITE_TITLE}
      sentence={l(
        'An encrypted backup leaves this computer automatically when the internet is available. It needs no Tessaran vault.',
        'Backup ifunze iva kuri iyi mudasobwa mu buryo bwikora iyo internet ihari, idakeneye ububiko bwa Tessaran.',
      )}
      state={backupEnabled ? whileOn : 'off'}
      healthy={healthy}
      figures={[
        [l('Last success', 'Iheruka'), formatDateTime(backupLastSuccessAt, lang)],
        ['Frequency', l(...backupFrequencyLabel(status.backupIntervalHours))],
      ]}
      error={error}
    >
      <Button onClick={onOpen}>{l('Configure', 'Hindura')}</Button>
      {backupEnabled && <SendBackupButton work={work}>{l('Back up now', 'Bika ubu')}</SendBackupButton>}
    </Card>
  )
}

export function ReportsCard({ status, work, onOpen }: Controls & { readonly status: OnlineStatus }) {
  const api = useApi()
  const text = useText()
  const { l } = text
  const { reportsEnabled, reportVerified, reportRecipient } = status
  // A missing mailbox matters only while reports are on; it then takes the place of the last
  // error.
  const error = reportsEnabled && !status.mailerConfigured ? l(...lacksMailbox) : status.reportLastError
  // Prepared here but used only if there is an address; otherwise the figure is a dash.
  const recipient = (
    <>
      {reportRecipient}
      <small>{reportVerified ? l('✓ Verified', '✓ Yemejwe') : l('Not verified', 'Ntiyemejwe')}</small>
    </>
  )
  // Reports that are on for an unproved address ask for verification, which also gives the badge
  // its warning tone.
  const whileOn = reportVerified ? 'active' : 'verify'
  // The button for a Business Update depends on the mailer and the proved address, not on
  // `reportsEnabled`: an update can be sent by hand while the automatic reports are off.
  return (
    <Card
      icon="reports"
      title={l('Owner reports & Zedarado Rivod', 'Raporo za Owner & Zedarado Rivod')}
      sentence={l(
        'Daily, weekly and monthly decision-ready reports, and Business Updates whenever you ask.',
        'Raporo za buri munsi, icyumweru n’ukwezi zifasha gufata ibyemezo, n’Incamake igihe uyisabye.',
      )}
      state={reportsEnabled ? whileOn : 'off'}
      healthy={reportsEnabled && reportVerified && status.reportLastSuccessAt !== '' && !error}
      figures={[
        [l('Recipient', 'Uyakira'), reportRecipient ? recipient : '—'],
        [l('Schedule', 'Gahunda'), reportScheduleSummary(status, text)],
      ]}
      error={error}
    >
      <Button onClick={onOpen}>{l('Configure', 'Hindura')}</Button>
      {status.mailerConfigured && reportVerified && (
        <TaskButton
          work={work}
          call={() => api.online.sendReportNow()}
          done={l('Business Update sent to Owner.', 'Incamake y’Ubucuruzi yoherejwe kuri Owner.')}
        >
          {l('Send Business Update', 'Ohereza Incamake')}
        </TaskButton>
      )}
    </Card>
  )
}

export function ContinuityCard({ vault, work, onOpen }: Controls & { readonly vault: ContinuityStatus }) {
  const { l, lang } = useText()
  // Counts only once the vault is configured. Before that the card reads OPTIONAL, so OFF is kept
  // for a vault that was set up and is not enabled.
  const whileEnrolled = vault.enabled ? 'enabled' : 'off'
  // A missing key is worth a message only for a vault in use. In the other cases this is falsy,
  // and the card gets no error text.
  const lacking = vault.configured && vault.enabled && lackingKey(vault)
  return (
    <Card
      icon="cloud"
      title={CONTINUITY_TITLE}
      sentence={l(
        'Optional managed continuity by Tessaran. ORVANTA stays fully usable without it.',
        'Continuity icungwa na Tessaran, si ngombwa. ORVANTA ikora neza n’iyo utayifite.',
      )}
      state={vault.configured ? whileEnrolled : 'optional'}
      healthy={vault.configured && vault.enabled && !vault.lastError}
      error={lacking ? l(...lacking) : ''}
      figures={[
        [l('Last backup', 'Backup ya nyuma'), formatDateTime(vault.lastSuccessAt, lang)],
        ['Store', vault.storeId || l('Not enrolled', 'Ntirashyirwaho')],
      ]}
    >
      {/* Its dialog runs tasks of its own, which must not start beside one of the cards'. */}
      <Button disabled={work.busy} onClick={onOpen}>
        {l('Manage', 'Genzura')}
      </Button>
    </Card>
  )
}
