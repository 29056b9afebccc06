/*
 * Lists a tender's requirements and offers two ways to add to them: a form for one line and the
 * import of a reviewed list. The form's values are held here and not in the editor, so that Edit
 * can fill them, a changed tender can be merged into them, and they outlast the editor while it is
 * hidden. Opening the import sets an id, which also takes the editor and the Edit buttons away
 * until the import is saved or cancelled.
 */
import { useRef, useState } from 'react'
import { formatMinorExact, formatQuantity } from '../../../../shared/format/numbers.ts'
import type { TenderImportRow } from '../../../../shared/intake/rows.ts'
import type { TenderLine } from '../../../../shared/tenders/records.ts'
import {
  askConfirm,
  type Column,
  newRequestId,
  PagedTable,
  Panel,
  TwoLines,
  useApi,
  useEntries,
  useUnsaved,
} from '../../../kit/index.ts'
import { plainName } from '../../../selling/inventory/products.ts'
import { RequirementIntakePanel } from '../../intake/RequirementIntakePanel.tsx'
import { NON_CATALOG, StateBadge, tenderFulfilmentLabels, useTenderText } from '../words.tsx'
import { useWorkspace } from '../workspace.ts'
import { LineEditor } from './LineEditor.tsx'
import { blankLine, changedElsewhere, isEdited, lineValues } from './lineForm.ts'
import { Command } from './parts.tsx'

export function LinesSection() {
  const api = useApi()
  const { l, say } = useTenderText()
  const { tender, access, busy, changed } = useWorkspace()
  const form = useEntries(() => blankLine)
  const { lineId, productId, description } = form.values
  // The import is offered in this state only. Editing single lines goes further: it is also
  // possible in a won tender for those who may edit the contract.
  const drafting = access.canDraft && tender.status === 'draft'
  // Once the offer is out, a price that was given up would make each delivery ask.
  useUnsaved(lineId ? drafting && isEdited(form.values, tender) : Boolean(productId || description))
  // The tender last rendered, compared by identity. When another object arrives, the state is
  // adjusted during rendering, so the outdated form values are never painted. Storing the new
  // tender first is what ends the repetition: the next pass finds both equal. The old one is still
  // needed for the merge, which compares the form with both.
  const [seen, setSeen] = useState(tender)
  if (seen !== tender) {
    setSeen(tender)
    // Else its next save would take back the price that another window has changed.
    if (lineId) form.set(changedElsewhere(form.values, seen, tender))
  }
  // Null while the editor isn't mounted, hence the optional calls in edit().
  const editor = useRef<HTMLFormElement>(null)
  /** Made when the panel opens, so that a second try is the same import. */
  const [importId, setImportId] = useState<string>()
  // A line saved while the panel is open would lead the guided view away from the rows under review.
  const editable = !importId && (drafting || (tender.status === 'won' && access.canEditContract))

  // Replaces whatever the form holds with the stored line. The first select is the fulfilment
  // field, at the top of the form; preventScroll keeps the focus from moving the page again after
  // the scroll just made.
  const edit = (line: TenderLine) => {
    form.set(lineValues(line, tender))
    editor.current?.scrollIntoView({ block: 'nearest' })
    editor.current?.querySelector('select')?.focus({ preventScroll: true })
  }
  /** A corrected list is imported again, as if that would correct the lines. */
  const mayAdd = async (rows: readonly TenderImportRow[]) => {
    // Both sides go through plainName(), so descriptions are compared in the same reduced form.
    // Rows are counted, not distinct names: with "Chair" in the tender, a list of Chair, Chair and
    // Desk gives 2 / 3.
    const present = new Set(tender.lines.map(({ description }) => plainName(description)))
    const known = rows.filter(({ description }) => present.has(plainName(description))).length
    const question = {
      title: l('Add these requirements once more?', 'Kongera kwinjiza ibi bikenewe?'),
      message: l(
        `Already in this tender: ${known} / ${rows.length}. The import doesn’t change them: it adds each once more, and then none can be removed.`,
        `Ibisanzwe muri iri soko: ${known} / ${rows.length}. Kwinjiza ntibibihindura: byongera kwinjizwa, kandi ntibishobora gukurwaho.`,
      ),
      confirmLabel: l('Add once more', 'Ongera ubyinjize'),
      danger: true,
    }
    // A list without any known description passes without a question.
    return known === 0 || askConfirm(question)
  }
  // Stands in for the product name on lines that have none, and tells a service from an item
  // outside the catalogue.
  const kindOf = ({ lineKind }: TenderLine) =>
    l(...(lineKind === 'service' ? tenderFulfilmentLabels.service_non_stock : NON_CATALOG))
  const columns: Column<TenderLine>[] = [
    { title: '#', cell: (line) => line.lineNo },
    {
      title: say('Requirement'),
      cell: (line) => <TwoLines title={line.description} detail={line.productName ?? kindOf(line)} />,
    },
    { title: say('Fulfilment'), cell: (line) => l(...tenderFulfilmentLabels[line.fulfilmentMode]) },
    { title: say('Qty'), number: true, cell: (line) => `${formatQuantity(line.quantity)} ${line.unit}` },
    {
      title: say('Quote'),
      number: true,
      cell: (line) => formatMinorExact(line.quotedGrossMinor, tender.currencyCode, tender.currencyPrecision),
    },
    { title: say('Readiness'), cell: (line) => <StateBadge state={line.readiness} /> },
    {
      actions: true,
      hidden: !editable,
      // Shown only while the column is: an open import hides it, so a line can't be loaded into a
      // form that isn't there.
      cell: (line) => (
        <Command look="text" onClick={() => edit(line)}>
          {say('Edit')}
        </Command>
      ),
    },
  ]
  const title = l('Requirements', 'Ibikenewe')
  return (
    <>
      {importId && (
        <RequirementIntakePanel
          // A line with a price would refuse the whole import.
          currency={access.canPrice ? tender.currencyCode : ''}
          currencyPrecision={tender.currencyPrecision}
          busy={busy}
          onCancel={() => setImportId(undefined)}
          mayImport={mayAdd}
          onImport={async (rows, sourceDocument) => {
            // Of the tender as it is shown now: a document ticked meanwhile must not cost the reviewed rows.
            const into = { tenderId: tender.id, expectedRevision: tender.revision }
            // If this fails, the lines below don't run. The panel then stays open with its rows,
            // and a second try sends the same importId.
            const answer = await api.tenders.importRequirements({ ...into, importId, rows, sourceDocument })
            setImportId(undefined)
            // The answer is handed on with the message only after the panel has been told to
            // close, which also brings the editor back.
            changed(l('Requirements and original saved locally', 'Ibikenewe n’umwimerere byabitswe hano'), answer)
          }}
        />
      )}
      <div className="tender-lines">
        <Panel
          flush
          title={title}
          description={tender.lines.length === 0 && l('No requirements yet.', 'Nta bikenewe birandikwa.')}
          actions={
            drafting && (
              <Command icon="folder" disabled={importId !== undefined} onClick={() => setImportId(newRequestId())}>
                {l('Upload document / enter requirements', 'Shyiramo inyandiko / andika ibikenewe')}
              </Command>
            )
          }
        >
          <PagedTable label={title} columns={columns} rows={tender.lines} empty={null} />
        </Panel>
      </div>
      {editable && <LineEditor ref={editor} form={form} />}
    </>
  )
}
