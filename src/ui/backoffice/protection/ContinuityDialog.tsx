/*
 * Runs the vault's dialog: its state and policy, uploading a backup, the recovery key, and
 * restoring a snapshot. The dialog loads the status itself and picks the content by it: Vault and
 * Snapshots for a configured store, NotEnrolled otherwise. One work object is passed to all parts,
 * so they share its busy state, and it is given the status reload. The snapshot list is a separate
 * request that follows the last successful backup.
 */
import { useState } from 'react'
import type { Answer } from '../../bridge.ts'
import { formatDateTime } from '../../kit/format/dates.ts'
import { Checkbox, PasswordField, TwoLines, useApi, useLoad, useText } from '../../kit/index.ts'
import { Figures, LastError, ProtectionDialog, RecoveryKeyBox, RestoreButton, useRestoreWarning } from './parts.tsx'
import { TaskButton, useWork, type Work } from './work.tsx'

export type ContinuityStatus = Answer<'continuity', 'status'>

export const CONTINUITY_TITLE = 'Business Continuity'

/** The vault: sealed copies on the maker's server, and the way back from one of them. */
export function ContinuityDialog({ onClose }: { readonly onClose: () => void }) {
  const api = useApi()
  const { l } = useText()
  // While the first request runs there is no status and neither branch shows, so an enrolled store
  // doesn't see the enrolment offer flash by. That offer appears once a status says the store is
  // not configured, or when loading has ended without one.
  const { data: status, loading, reload } = useLoad(() => api.continuity.status(), [api])
  // Gets the reload because the parts keep no copy of the status: the figures, the checkboxes and
  // the choice of content change only when a new one is loaded.
  const work = useWork(reload)
  return (
    <ProtectionDialog
      title={CONTINUITY_TITLE}
      description={l(
        'Encrypted off-device database snapshots. ORVANTA still works fully offline.',
        'Backup zibitswe kandi zifunze neza hanze ya mudasobwa. ORVANTA ikomeza gukora nta internet.',
      )}
      size="wide"
      work={work}
      onClose={onClose}
    >
      {status?.configured ? (
        <>
          <Vault status={status} work={work} />
          <Snapshots status={status} work={work} />
        </>
      ) : (
        (status || !loading) && <NotEnrolled work={work} />
      )}
    </ProtectionDialog>
  )
}

interface VaultProps {
  readonly status: ContinuityStatus
  /**
   * The same object for both parts, so the controls of one can be held back while the other is at
   * work.
   */
  readonly work: Work
}

/**
 * Shows the status and offers what can be done with it. A paused vault disables both the manual
 * backup and the automatic one, while the recovery key box and the main checkbox stay, the latter
 * being the way to switch it on again.
 */
function Vault({ status, work }: VaultProps) {
  const api = useApi()
  const { l, lang } = useText()
  const { enabled, autoBackup, lastSuccessAt } = status
  // Each checkbox names just the field it changes and brings its own message.
  const changePolicy = (change: { enabled?: boolean; autoBackup?: boolean }, done: string) =>
    work.run('policy', {
      // Reads the status afresh and lays the change over it, since the policy is sent as a whole.
      // With enabled and autoBackup both true, a change of enabled to false sends false and true.
      // Taking the rendered status instead could put back an older value of the other field.
      call: async () => api.continuity.setPolicy({ ...(await api.continuity.status()), ...change }),
      done,
    })
  return (
    <>
      <Figures
        rows={[
          [l('Status', 'Imiterere'), enabled ? l('Enabled', 'Irakora') : l('Paused', 'Yahagaritswe')],
          [
            l('Last successful backup', 'Backup ya nyuma'),
            lastSuccessAt ? formatDateTime(lastSuccessAt, lang) : l('None yet', 'Nta n’imwe'),
          ],
          ['Recovery copy', status.recoveryKeyExportedAt ? l('EXPORTED', 'YABIKWE') : l('NOT EXPORTED', 'NTIRABIKWA')],
        ]}
      />
      <LastError message={status.lastError} />
      <div className="row">
        <TaskButton
          work={work}
          look="primary"
          icon="cloud"
          disabled={!enabled}
          call={() => api.continuity.backupNow()}
          done={l('Encrypted backup uploaded.', 'Backup yafunzwe kandi yoherejwe.')}
        >
          {l('Back up now', 'Bika backup ubu')}
        </TaskButton>
        <span className="muted small end">
          <code>{status.endpoint}</code> · {status.storeId}
        </span>
      </div>
      <RecoveryKeyBox
        work={work}
        status={status}
        exportedMessage={l(
          'Recovery key exported. Keep it away from this PC.',
          'Recovery key yabitswe. Yibike ahandi hatari kuri iyi PC.',
        )}
        importLabel={l('Import recovery key', 'Shyiramo recovery key')}
      />
      <Checkbox
        label={l('Enable Business Continuity', 'Koresha Business Continuity')}
        value={enabled}
        disabled={work.busy}
        onChange={(on) =>
          changePolicy({ enabled: on }, l('Continuity policy updated.', 'Politiki ya continuity yavuguruwe.'))
        }
      />
      <Checkbox
        label={l(
          'Automatic backup when due (default every 24 hours while ORVANTA is running)',
          'Automatic backup iyo igihe kigeze (24h iyo ORVANTA iri gukora)',
        )}
        value={autoBackup}
        disabled={work.busy || !enabled}
        onChange={(on) =>
          changePolicy(
            { autoBackup: on },
            l('Automatic backup policy updated.', 'Politiki ya automatic backup yavuguruwe.'),
          )
        }
      />
    </>
  )
}

/** Asked apart from the status, which must show also while the vault can't be reached. */
function Snapshots({ status, work }: VaultProps) {
  const api = useApi()
  const { l, lang } = useText()
  // One password serves all the rows. It lives in this component only, so it is gone when the
  // dialog closes.
  const [password, setPassword] = useState('')
  // The time of the last backup is a dependency: when a reloaded status carries a new one, the
  // list is asked for again and the new snapshot can appear.
  const { data: list, loading } = useLoad(() => api.continuity.listBackups(), [api, status.lastSuccessAt])
  // Gives the rows something to map over before an answer. The messages test the list itself,
  // because no answer and an answer without snapshots are told apart. In a row, a missing size
  // counts as 0, and 5,242,880 bytes read as 5.0 MB.
  const snapshots = list?.backups ?? []
  const warning = useRestoreWarning()
  // The warning is added behind this in each row, and the row passes the snapshot's own time
  // along: the time of the source data, or else that of the snapshot.
  const question = l(
    'Restore this encrypted continuity snapshot? Current local data will be safety-backed up first.',
    'Kugarura iyi backup ibitswe? Amakuru ariho azabanza kubikwa muri safety backup.',
  )
  // Handed to the restore button together with the password, so the button has the words for an
  // empty field.
  const passwordMissing = l(
    'Enter the Owner password before restore.',
    'Andika ijambo ry’ibanga rya Owner mbere yo kugarura amakuru.',
  )
  return (
    <section className="protection-part">
      <h3>{l('Available encrypted snapshots', 'Backup zishobora kugarurwa')}</h3>
      {!list && loading && <span className="bone" />}
      {!list && !loading && <p className="muted">{l('The vault did not answer.', 'Seriveri ntiyasubije.')}</p>}
      {list && snapshots.length === 0 && (
        <p className="muted">{l('No uploaded snapshots yet.', 'Nta backup yoherejwe iraboneka.')}</p>
      )}
      {snapshots.length > 0 && (
        <PasswordField
          label={l('Owner password for restore', 'Ijambo ry’ibanga rya Owner')}
          value={password}
          onChange={setPassword}
        />
      )}
      {snapshots.map(({ id, sourceCreatedAt, createdAt, appVersion, sizeBytes }) => (
        <div key={id} className="row">
          <TwoLines
            title={formatDateTime(sourceCreatedAt || createdAt, lang)}
            detail={`v${appVersion || '—'} · ${((sizeBytes ?? 0) / 1_048_576).toFixed(1)} MB`}
          />
          <span className="end">
            <RestoreButton
              work={work}
              guard={{ password, passwordMissing }}
              madeAt={sourceCreatedAt || createdAt}
              question={`${question} ${warning}`}
              call={() => api.continuity.restore({ backupId: id, password })}
              done={l(
                'Continuity backup restored. ORVANTA will reload.',
                'Backup yagaruwe. ORVANTA irongera gufunguka.',
              )}
            />
          </span>
        </div>
      ))}
    </section>
  )
}

/**
 * Offers two separate imports, the enrolment and the recovery key alone. Neither switches the view
 * by itself: the vault shows once a loaded status says configured.
 */
function NotEnrolled({ work }: { readonly work: Work }) {
  const api = useApi()
  const { l } = useText()
  return (
    <>
      <p>
        {l(
          'Not enrolled for the legacy continuity channel. V2 replacement recovery can still use the customer-held recovery key and a one-time Velkor recovery grant. Normal daily operation never requires cloud.',
          'Legacy continuity ntirashyirwaho. V2 recovery ishobora gukoresha recovery key y’umukiriya na grant ikoreshwa rimwe. Akazi ka buri munsi ntigakeneye cloud.',
        )}
      </p>
      <div className="row wrap">
        <TaskButton
          work={work}
          look="primary"
          call={() => api.continuity.importEnrollment()}
          done={l('Business Continuity enrolled.', 'Business Continuity yashyizweho.')}
        >
          {l('Import legacy enrollment', 'Shyiramo legacy enrollment')}
        </TaskButton>
        <TaskButton
          work={work}
          call={() => api.continuity.importRecoveryKey()}
          done={l(
            'Recovery key imported. You can now use the V2 replacement recovery grant.',
            'Recovery key yashyizwemo. Ushobora gukoresha V2 recovery grant.',
          )}
        >
          {l('Import recovery key for replacement', 'Shyiramo recovery key')}
        </TaskButton>
      </div>
    </>
  )
}
