/*
 * Edits the policy for the encrypted backup that leaves by itself, and shows how the last sending
 * went. The controls change a draft, which `PolicyDialog` receives together with the condition for
 * saving it, while times, errors and the state of the recovery key are read from the stored
 * `status`. That key governs the rest: until its export is recorded, the backup can't be switched
 * on, a draft with it on can't be saved, and the test button is absent.
 */
import type { ReactNode } from 'react'
import { formatDateTime } from '../../kit/format/dates.ts'
import { Checkbox, SelectField, Switch, useApi, useText } from '../../kit/index.ts'
import { backupFrequencies } from './backupFrequency.ts'
import { Figures, LastError, RecoveryKeyBox } from './parts.tsx'
import { type MailDialogProps, PolicyDialog, usePolicyDraft } from './policy.tsx'
import { TaskButton, type Work } from './work.tsx'

export const OFFSITE_TITLE = 'Automatic off-device backup'

/**
 * The label comes from the caller, so the dialog can offer a test and the card a backup now, with
 * the same call and the same message behind both.
 */
export function SendBackupButton({ work, children }: { readonly work: Work; readonly children: ReactNode }) {
  const api = useApi()
  const { l } = useText()
  return (
    <TaskButton
      work={work}
      call={() => api.online.backupNow()}
      done={l('Encrypted off-device backup sent.', 'Backup yoherejwe.')}
    >
      {children}
    </TaskButton>
  )
}

/** The sealed copy that leaves by mail. It can't be switched on before its key has left too. */
export function OffsiteDialog({ status, work, onClose }: MailDialogProps) {
  const { l, lang } = useText()
  const draft = usePolicyDraft(status)
  // `field` binds a control directly to a value of the draft. The frequency goes through `set`
  // instead, because its select deals in strings and the policy in numbers: "168" is stored as
  // 168.
  const { values, field, set } = draft
  // Read from the stored status and not from the draft, so the export must have been recorded
  // before the switch opens.
  const keyExported = status.recoveryKeyExportedAt !== ''
  // A lost key has to be imported, any other missing one exported. The sentence takes the place of
  // the switch's help until the export is recorded.
  const firstStep = status.recoveryKeyLost
    ? l(
        'Import the recovery key first, then enable automatic backup',
        'Banza ushyiremo recovery key, hanyuma ufungure automatic backup',
      )
    : l(
        'Export the recovery key first, then enable automatic backup',
        'Banza ubike recovery key, hanyuma ufungure automatic backup',
      )
  // A backup that is already on without an exported key can still be switched off: the switch is
  // usable while the draft has it on. Once off, the draft can be saved, but the switch is locked
  // until the key has been exported.
  return (
    <PolicyDialog
      title={OFFSITE_TITLE}
      work={work}
      onClose={onClose}
      draft={draft}
      savable={keyExported || !values.backupEnabled}
      action={
        keyExported && (
          <SendBackupButton work={work}>{l('Send test backup', 'Ohereza backup yo kugerageza')}</SendBackupButton>
        )
      }
    >
      <Figures
        rows={[
          ['Delivery service', `✓ ${l('Ready', 'Iteguye')}`],
          [l('Last attempt', 'Iheruka kugeragezwa'), formatDateTime(status.backupLastAttemptAt, lang)],
          [l('Last success', 'Iheruka kugenda neza'), formatDateTime(status.backupLastSuccessAt, lang)],
        ]}
      />
      <LastError message={status.backupLastError} />
      <Switch
        label={OFFSITE_TITLE}
        help={keyExported ? l('Encrypted before leaving this PC', 'Ifungwa mbere yo kuva kuri PC') : firstStep}
        disabled={!keyExported && !values.backupEnabled}
        {...field('backupEnabled')}
      />
      <div className="fields">
        <SelectField
          label="Backup frequency"
          options={[...backupFrequencies].map(([hours, label]) => [String(hours), l(...label)])}
          value={String(values.backupIntervalHours)}
          onChange={(hours) => set({ backupIntervalHours: Number(hours) })}
        />
        <div className="level">
          <Checkbox
            label={l('Also back up after Daily Closing', 'Nanone bika nyuma yo gusoza umunsi')}
            {...field('backupSendOnClosing')}
          />
        </div>
      </div>
      <RecoveryKeyBox
        work={work}
        status={status}
        exportedMessage={l(
          'Recovery key exported. Keep it away from this PC.',
          'Recovery key yabitswe. Yibike ahandi hatari kuri iyi PC.',
        )}
        importLabel={l('Import key', 'Shyiramo key')}
      />
    </PolicyDialog>
  )
}
