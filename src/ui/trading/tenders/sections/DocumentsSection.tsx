/*
 * Shows the paperwork of a tender: its recorded offers, its original files and a checklist of
 * documents. The first two appear only when there is something to list, while the checklist is
 * shown even when empty. The parts share no state of their own and read the same tender from the
 * workspace. The checklist table and the form below it write through the same document call, the
 * table with the id of an existing entry and the form without one.
 */
import type { TenderDocument } from '../../../../shared/tenders/records.ts'
import type { TenderSubmissionRecord } from '../../../../shared/tenders/submissions.ts'
import { formatDateTime } from '../../../kit/format/dates.ts'
import { Checkbox, type Column, Field, PagedTable, Panel, TwoLines, useApi, useEntries } from '../../../kit/index.ts'
import { OriginalList } from '../../intake/OriginalList.tsx'
import { useTenderText } from '../words.tsx'
import { useWorkspace } from '../workspace.ts'
import { Editor, ExportButton } from './parts.tsx'

export function DocumentsSection() {
  const { tender, access } = useWorkspace()
  return (
    <>
      {tender.submissions.length > 0 && <Submissions />}
      {tender.originalDocuments.length > 0 && <Originals />}
      <Checklist />
      {access.canDraft && <ChecklistEditor />}
    </>
  )
}

function Submissions() {
  const { l, lang, say } = useTenderText()
  const { tender } = useWorkspace()
  // The record type is asked first. The legacy flag only tells apart the records that aren't
  // submissions, so a submission reads as a submitted offer even if it is flagged as legacy.
  const kindOf = ({ recordType, legacy }: TenderSubmissionRecord) => {
    if (recordType === 'submission') return l('Submitted offer', 'Devis yatanzwe')
    return legacy ? l('Legacy record', 'Inyandiko ya kera') : l('Prior awarded terms', 'Amasezerano mbere y’impinduka')
  }
  // The fingerprint is cut to its first 16 characters to keep the column narrow; the whole digest
  // stays available as the title of the cell. An empty reason shows a dash.
  const columns: Column<TenderSubmissionRecord>[] = [
    { title: l('Version', 'Inyandiko'), cell: (entry) => `#${entry.submissionNumber} · ${kindOf(entry)}` },
    { title: l('Recorded', 'Igihe'), cell: (entry) => formatDateTime(entry.submittedAt, lang) },
    { title: say('Reason'), cell: (entry) => entry.reason || '—' },
    { title: l('Fingerprint', 'Ikimenyetso'), cell: ({ digest }) => <code title={digest}>{digest.slice(0, 16)}</code> },
  ]
  const title = l('Submitted offers & amendments', 'Devis zatanzwe n’impinduka')
  return (
    <Panel
      flush
      title={title}
      description={l(
        'Immutable local commercial history. Legacy entries preserve the values available at upgrade.',
        'Amakuru y’ubucuruzi abitswe hano ntahindurwa. Inyandiko za kera zibika amakuru yari ahari igihe cyo kuvugurura porogaramu.',
      )}
    >
      <PagedTable label={title} columns={columns} rows={tender.submissions} empty={null} />
    </Panel>
  )
}

function Originals() {
  const api = useApi()
  const { l } = useTenderText()
  const { tender, busy, run } = useWorkspace()
  // Goes through run() without a success message, unlike the checklist, whose edits go through
  // change() with one.
  const save = (attachmentId: number) => run(() => api.tenders.exportOriginal({ tenderId: tender.id, attachmentId }))
  return (
    <Panel
      title={l('Original documents', 'Inyandiko z’umwimerere')}
      description={l(
        'Original files are stored on this device. Cloud transfer of the files is not enabled.',
        'Umwimerere ubitswe kuri iki gikoresho. Nturimurwa ukoresheje Cloud.',
      )}
    >
      <OriginalList
        originals={tender.originalDocuments}
        saveLabel={l('Save original copy', 'Bika kopi y’umwimerere')}
        busy={busy}
        onSave={save}
      />
    </Panel>
  )
}

function Checklist() {
  const api = useApi()
  const { l, say } = useTenderText()
  const { tender, access, isOwner, guided, busy, change } = useWorkspace()
  // The stored flags are the numbers 0 and 1, not booleans, so they are tested by truthiness here
  // and compared with 1 where a real boolean is needed.
  const yesOrNo = (flag: 0 | 1) => say(flag ? 'Yes' : 'No')
  // Sends the whole entry back with only isComplete replaced, so ticking a box carries the label,
  // reference and notes along as they were. The stored names with underscores are mapped to the
  // names of the request, and is_required becomes a boolean: 1 gives true, 0 gives false.
  const mark = ({ id, label, uri, notes, document_type, is_required }: TenderDocument, isComplete: boolean) =>
    change(
      isComplete
        ? l('Document marked complete', 'Inyandiko yemejwe ko yuzuye')
        : l('Document marked incomplete', 'Inyandiko yemejwe ko ituzuye'),
      () =>
        api.tenders.document({
          ...{ id, label, uri, notes, isComplete },
          tenderId: tender.id,
          documentType: document_type,
          isRequired: is_required === 1,
        }),
    )
  const columns: Column<TenderDocument>[] = [
    { title: say('Document'), cell: ({ label }) => <TwoLines title={label} /> },
    { title: say('Required'), cell: (paper) => yesOrNo(paper.is_required) },
    {
      title: say('Complete'),
      // Without draft access the state is plain text. With it, the visible label is just Yes or
      // No, so the name adds the document's own label to tell the boxes apart. The box is disabled
      // while the workspace is busy, which keeps a second tick from starting during the first.
      cell: (paper) =>
        access.canDraft ? (
          <Checkbox
            label={yesOrNo(paper.is_complete)}
            name={l('Complete document: ', 'Inyandiko yuzuye: ') + paper.label}
            disabled={busy}
            value={paper.is_complete === 1}
            onChange={(isComplete) => mark(paper, isComplete)}
          />
        ) : (
          yesOrNo(paper.is_complete)
        ),
    },
    { title: say('Reference'), cell: ({ uri }) => uri || '—' },
  ]
  const title = l('Documents', 'Inyandiko')
  // The proforma button is for the owner, outside the guided view. The description is false, and
  // so absent, as soon as the checklist has one entry.
  return (
    <Panel
      flush
      title={title}
      description={tender.documents.length === 0 && l('The checklist is empty.', 'Nta cyangombwa kiri ku rutonde.')}
      actions={
        isOwner &&
        !guided && (
          <ExportButton kind="proforma">{l('Export proforma invoice', 'Sohora proforma invoice')}</ExportButton>
        )
      }
    >
      <PagedTable label={title} columns={columns} rows={tender.documents} empty={null} />
    </Panel>
  )
}

/**
 * A new entry counts as required unless its box is unticked, and as incomplete until someone says
 * otherwise.
 */
const blankDocument = { label: '', uri: '', isRequired: true, isComplete: false }

/**
 * Only adds entries; an existing one is ticked in the table above. The form isn't ready while the
 * label is empty, but the reference may stay blank.
 */
function ChecklistEditor() {
  const api = useApi()
  const { say } = useTenderText()
  const { tender, enter } = useWorkspace()
  const { values, field, send, refusals } = useEntries(() => blankDocument)
  // The keys of the form values are also the field names of the request, so they are spread as
  // they are. Renaming one here would change what is sent.
  const add = () => api.tenders.document({ tenderId: tender.id, ...values })
  return (
    <Editor
      title={say('Document checklist')}
      submitLabel={say('Add document')}
      aside
      open
      ready={values.label !== ''}
      refusals={refusals}
      onSubmit={(event) =>
        send(event, {
          values,
          name: [values.label, values.uri],
          // Handed over as a function, so building this object doesn't yet start the request.
          record: () => enter(say('Document checklist updated'), add),
        })
      }
    >
      <div className="fields">
        <Field label={say('Document')} {...field('label')} />
        <Field label={say('File / link reference')} {...field('uri')} />
        <Checkbox label={say('Required before submission')} {...field('isRequired')} />
        <Checkbox label={say('Complete')} {...field('isComplete')} />
      </div>
    </Editor>
  )
}
