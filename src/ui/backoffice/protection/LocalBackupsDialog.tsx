/*
 * Shows the local backup files in a searchable, paged table, where a file can be restored or
 * deleted, and sets how many files are kept. The folder as the cards know it serves the retention
 * choice, while the list that follows the search and the page supplies the rows, the totals and
 * the page count. The dialog holds the typed Owner password and hands it to the table inside a
 * guard, from which both row actions take it. Retention, restore and deletion share one `work`;
 * opening the folder goes round it and reports a failure as the page error.
 */
import { useEffect, useState } from 'react'
import { backupRetentions } from '../../../shared/choices.ts'
import type { Answer } from '../../bridge.ts'
import { formatDateTime } from '../../kit/format/dates.ts'
import { formatBytes } from '../../kit/format/numbers.ts'
import {
  askConfirm,
  Button,
  type Column,
  DataTable,
  EmptyState,
  PageSteps,
  PasswordField,
  SearchField,
  Select,
  useApi,
  useList,
  useListView,
  usePageError,
  useText,
} from '../../kit/index.ts'
import { askOwner, type OwnerGuard, ProtectionDialog, RestoreButton, useRestoreWarning } from './parts.tsx'
import { TaskButton, type Work } from './work.tsx'

/**
 * Both types are derived from the answer of the list call, so a change of its shape shows up here
 * as a type error.
 */
export type BackupPage = Answer<'backup', 'list'>
type BackupFile = BackupPage['rows'][number]

/**
 * The select deals in strings, so the counts become text here and numbers again in
 * `changeRetention`.
 */
const retentions = backupRetentions.map(String)

interface Props {
  /** The whole folder as the cards know it; it is read again after every task. */
  readonly folder: BackupPage
  readonly work: Work
  readonly onClose: () => void
}

export function LocalBackupsDialog({ folder, work, onClose }: Props) {
  const api = useApi()
  const { setError } = usePageError()
  const { t, l } = useText()
  const [password, setPassword] = useState('')
  // The folder of the cards stands in for as long as `data` is undefined, so the rows and totals
  // below have something to show from the first render.
  const { data: list = folder, outdated, toolbar, bar } = useList(useListView({}, 20), api.backup.list, folder)
  const { page, pageSize, onPage } = bar
  // With 20 files to a page, 41 files make 3 pages. An empty list still counts as one page, so the
  // footer reads 1 / 1 and not 1 / 0.
  const pages = Math.max(1, Math.ceil(list.total / pageSize))
  // A deletion or a lower retention may take the last pages away.
  useEffect(() => {
    // The effect has no dependency list and runs after each render; this condition keeps it from
    // setting the page endlessly. On page 3, when only 2 pages remain, it moves to page 2 and then
    // rests.
    if (page > pages) onPage(pages)
  })
  const passwordMissing = l('Enter the Owner password first.', 'Banza wandike ijambo ry’ibanga rya Owner.')
  const keepLatest = l('Keep latest', 'Bika izigezweho')
  const changeRetention = async (choice: string) => {
    const retention = Number(choice)
    // Counted on the whole folder, since a search may be narrowing `list`. With 12 files, a
    // retention of 5 loses 7 and has to be confirmed; a retention of 30 gives -18 and is set
    // without a question.
    const lost = folder.total - retention
    const question = {
      title: l('Delete the oldest backups permanently?', 'Gusiba burundu backup za kera?'),
      message: l(`Kept: ${retention} · Deleted: ${lost}`, `Izisigara: ${retention} · Izisibwa: ${lost}`),
      confirmLabel: t('delete'),
      danger: true,
    }
    // One arrow key in the list would be enough to lose them.
    if (lost > 0 && !(await askConfirm(question))) return
    // Reached only when nothing is lost or the loss was confirmed. The select shows
    // `folder.retention` and not a local copy, so a declined choice has nothing to undo.
    await work.run('retention', {
      call: () => api.backup.setRetention({ retention }),
      done: l('Local retention updated.', 'Local retention yavuguruwe.'),
    })
  }

  return (
    <ProtectionDialog
      title={l('Manage local backups', 'Genzura local backups')}
      size="wide"
      work={work}
      onClose={onClose}
    >
      <div className="protection-tools">
        <SearchField
          placeholder={l('Search backups…', 'Shakisha backup…')}
          value={toolbar.search}
          onChange={toolbar.onSearch}
        />
        <span className="muted">{keepLatest}</span>
        <Select
          aria-label={keepLatest}
          options={retentions.map((count) => [count, count])}
          value={String(folder.retention)}
          disabled={work.busy}
          onChange={changeRetention}
        />
        <Button icon="folder" onClick={() => api.backup.openFolder().catch(setError)}>
          {l('Open folder', 'Fungura folder')}
        </Button>
      </div>
      <p className="muted">
        {list.total} {l('backups', 'backup')} · {formatBytes(list.totalBytes)} {l('on disk', 'kuri disk')} · Automatic
        retention: {list.retention}
      </p>
      <PasswordField
        label={l('Owner password (required only for restore/delete)', 'Owner password (ikenewe kuri restore/delete)')}
        value={password}
        onChange={setPassword}
      />
      <BackupTable files={list.rows} outdated={outdated} work={work} guard={{ password, passwordMissing }} />
      <div className="row end">
        <PageSteps page={page} pages={pages} onPage={onPage} names={[l('Previous', 'Ibanza'), l('Next', 'Ikurikira')]}>
          <span className="muted num">
            Page {page} / {pages}
          </span>
        </PageSteps>
      </div>
    </ProtectionDialog>
  )
}

interface TableProps {
  readonly files: readonly BackupFile[]
  readonly outdated: boolean
  readonly work: Work
  /**
   * The password travels with the message for its absence; the dialog owns both, and the table
   * just passes them on.
   */
  readonly guard: OwnerGuard
}

function BackupTable({ files, outdated, work, guard }: TableProps) {
  const api = useApi()
  const { t, l, lang } = useText()
  const { password } = guard
  const warning = useRestoreWarning()
  const question = l(
    'Restore this local backup? Current data will be safety-backed up first.',
    'Kugarura iyi backup? Amakuru ariho azabanza kubikwa.',
  )
  // The file name is the message of the question, so that the user sees which row is about to go.
  const askToDelete = (name: string) => {
    const title = l('Delete this local backup permanently?', 'Gusiba burundu iyi local backup?')
    return askOwner(guard, { title, message: name, confirmLabel: t('delete') })
  }
  // Rebuilt on each render, so that the row actions close over the password as it is typed now. If
  // the columns were ever memoized without it, restore and delete would send an older one.
  const columns: Column<BackupFile>[] = [
    { title: 'Backup', cell: ({ name }) => name },
    { title: l('Created', 'Yakozwe'), cell: ({ modifiedAt }) => formatDateTime(modifiedAt, lang) },
    { title: l('Size', 'Ingano'), number: true, cell: ({ sizeBytes }) => formatBytes(sizeBytes) },
    {
      actions: true,
      // The name identifies the file in both calls and is the row key as well, so it has to be
      // unique within the folder.
      cell: ({ name, modifiedAt }) => (
        <>
          <RestoreButton
            work={work}
            guard={guard}
            madeAt={modifiedAt}
            question={`${question} ${warning}`}
            call={() => api.backup.restoreFile({ name, password })}
            done={l('Backup restored. ORVANTA will reload.', 'Backup yagaruwe. ORVANTA irongera gufunguka.')}
          />
          <TaskButton
            work={work}
            look="text danger"
            busyLabel={t('delete')}
            ask={() => askToDelete(name)}
            call={() => api.backup.delete({ name, password })}
            done={l('Backup deleted.', 'Backup yasibwe.')}
          >
            {t('delete')}
          </TaskButton>
        </>
      ),
    },
  ]
  return (
    <DataTable
      label="Local backups"
      columns={columns}
      rows={files}
      outdated={outdated}
      rowKey={({ name }) => name}
      empty={<EmptyState icon="backup" title={t('noData')} />}
    />
  )
}
