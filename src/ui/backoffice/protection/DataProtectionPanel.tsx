/*
 * Gathers the state of local backups, off-site copies, reports and continuity into cards, and
 * opens the dialog behind each. Three independent loads feed the cards, and a card appears as soon
 * as its own data is there. The cards and three of the dialogs share one work object, built on a
 * reload of all three sources. The continuity dialog keeps its own status and work, so this panel
 * reloads when it closes.
 */
import './protection.css'
import { useState } from 'react'
import { Badge, Button, useApi, useLoad, useText } from '../../kit/index.ts'
import { ContinuityDialog } from './ContinuityDialog.tsx'
import { ContinuityCard, LocalCard, OffsiteCard, ReportsCard } from './cards.tsx'
import { LocalBackupsDialog } from './LocalBackupsDialog.tsx'
import { OffsiteDialog } from './OffsiteDialog.tsx'
import { ActivateButton, lacksMailbox, Strip } from './parts.tsx'
import { ReportsDialog } from './ReportsDialog.tsx'
import { useWork } from './work.tsx'

/** The owner's one place for backups and for the mail that the business sends. */
export function DataProtectionPanel() {
  const api = useApi()
  const { l } = useText()
  // Each by itself: a backup folder that can't be read must not hide the copies that leave the computer.
  const online = useLoad(() => api.online.status(), [api])
  // Serves the card only; the dialog asks for the status again when it opens.
  const continuity = useLoad(() => api.continuity.status(), [api])
  const local = useLoad(() => api.backup.list({}), [api])
  // Kept together for the reload and for the strip below, which appears when at least one load has
  // ended without data.
  const loads = [online, continuity, local]
  // Starts the three reloads side by side and waits for all of them. The void drops their results,
  // so callers get a promise without a value.
  const reload = async () => void (await Promise.all(loads.map((load) => load.reload())))
  const work = useWork(reload)
  // One name at a time, so two dialogs can't be open together. Apart from continuity, a dialog
  // also needs its data to be loaded before it renders.
  const [dialog, setDialog] = useState<'local' | 'offsite' | 'reports' | 'continuity'>()
  const [status, vault, folder] = [online.data, continuity.data, local.data]
  // The props that the cards have in common; just the name of the dialog to open differs.
  const opening = (name: typeof dialog) => ({ work, onOpen: () => setDialog(name) })
  // The same for the dialogs that work on this panel's data. Continuity takes no part in it
  // because it brings its own work.
  const shown = { work, onClose: () => setDialog(undefined) }

  return (
    <>
      <Heading />
      <div className="protection-cards">
        {folder && <LocalCard folder={folder} {...opening('local')} />}
        {status && <OffsiteCard status={status} {...opening('offsite')} />}
        {status && <ReportsCard status={status} {...opening('reports')} />}
        {vault && <ContinuityCard vault={vault} {...opening('continuity')} />}
      </div>
      {loads.some(({ data, loading }) => !data && !loading) && (
        <Strip icon="alert" title={l('Some of this could not be read.', 'Bimwe muri ibi ntibyashoboye gusomwa.')}>
          <Button onClick={reload}>{l('Try again', 'Ongera ugerageze')}</Button>
        </Strip>
      )}
      {status?.mailerConfigured === false && (
        <Strip
          icon="join"
          title={l(...lacksMailbox)}
          detail={l(
            'This is normally completed once by your ORVANTA installer/support operator.',
            'Ibi bikorwa rimwe na ORVANTA installer/support operator.',
          )}
        >
          <ActivateButton work={work} label={l('Activate online delivery', 'Shyiraho online delivery')} />
        </Strip>
      )}
      {dialog === 'local' && folder && <LocalBackupsDialog folder={folder} {...shown} />}
      {dialog === 'offsite' && status && <OffsiteDialog status={status} {...shown} />}
      {dialog === 'reports' && status && <ReportsDialog status={status} {...shown} />}
      {dialog === 'continuity' && (
        <ContinuityDialog
          onClose={() => {
            setDialog(undefined)
            // What was changed in there reached only the dialog's own status, so without this the
            // card would go on showing the old state. Closing doesn't wait for it.
            reload()
          }}
        />
      )}
    </>
  )
}

/**
 * Fixed words that depend on the language alone, so they stand even while nothing has loaded.
 */
function Heading() {
  const { l } = useText()
  return (
    <header className="row">
      <div className="grow">
        <small className="eyebrow">{l('DATA PROTECTION & REPORTS', 'KUBIKA AMAKURU & RAPORO')}</small>
        <h3>{l('Simple on the surface. Protected underneath.', 'Byoroshye gukoresha, amakuru arinzwe.')}</h3>
        <p className="muted small">
          {l(
            'Local recovery, off-device protection, Owner reports and managed continuity work independently of each other.',
            'Backup zo kuri mudasobwa, izibikwa hanze yayo, raporo za Owner na continuity bikora buri kimwe ukwacyo.',
          )}
        </p>
      </div>
      <Badge tone="info">OFFLINE-FIRST</Badge>
    </header>
  )
}
