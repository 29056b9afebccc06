/*
 * Draws the input half of the intake panel: a switch between a file field and a paste box, then
 * the attached original and the choice among extracted tables. It keeps no state of its own. What
 * it shows comes from the draft in useIntake, and what the user does goes back through the
 * functions of that same object. The original and the table choice stand below both modes, because
 * a file that can't be read switches the draft to manual while its original stays attached.
 */
import { acceptedExtensions } from '../../../shared/intake/files.ts'
import { Button, FileField, Icon, Segmented, SelectField, TextAreaField, useText } from '../../kit/index.ts'
import type { Intake } from './useIntake.ts'

interface Props {
  /**
   * The one result of useIntake, handed down to the parts below. A second call of the hook here
   * would start a separate draft.
   */
  readonly intake: Intake
}

/** Where the rows come from: a file or the paste box, and the table of a document that has several. */
export function IntakeSource({ intake }: Props) {
  const { l } = useText()
  return (
    <>
      <div className="row">
        <Segmented
          label={l('Source', 'Inkomoko')}
          value={intake.mode}
          onChange={intake.setMode}
          options={[
            ['upload', l('Upload document', 'Shyiramo inyandiko')],
            ['manual', l('Enter manually / paste table', 'Andika / shyiramo imbonerahamwe')],
          ]}
        />
      </div>
      {intake.mode === 'upload' ? (
        <FileField
          label={l('Choose original document (up to 5 MiB)', 'Hitamo inyandiko y’umwimerere (itarenza 5 MiB)')}
          help={l(
            'Offline extraction: CSV, TSV, TXT, DOCX tables and XLSX sheets, up to 500 requirements. PDF text, scanned pages, photographs and legacy DOC/XLS have offline adapters. OCR and detected tables require review.',
            'CSV, TSV, TXT, imbonerahamwe za DOCX n’impapuro za XLSX bisomwa nta murandasi, kugeza ku mirongo 500. PDF, amashusho na DOC/XLS za kera bisomwa nta murandasi. Suzuma ibyabonetse mbere yo kubika.',
          )}
          accept={acceptedExtensions.map((extension) => `.${extension}`).join(',')}
          onChoose={intake.chooseFile}
        />
      ) : (
        <PasteBox intake={intake} />
      )}
      <HeldOriginal intake={intake} />
      <TableChoice intake={intake} />
    </>
  )
}

/**
 * The box holds the draft's text, which may also be that of a file or a chosen table, so a reading
 * that failed can be corrected here. Typing clears the earlier rows through paste; new ones come
 * from the button, which stays disabled for blank text.
 */
function PasteBox({ intake }: Props) {
  const { l } = useText()
  return (
    <>
      <TextAreaField
        label={l('Paste a table or source text', 'Shyiramo imbonerahamwe cyangwa inyandiko')}
        help={l(
          'Use headings where possible. Headerless tables use Description, Specification, Unit, Quantity, Unit price (five columns), or Description, Unit, Quantity (three). Plain text becomes one editable requirement per line.',
          'Koresha imitwe y’inkingi niba bishoboka. Imbonerahamwe y’inkingi eshanu: Ibisobanuro, Ibisabwa, Igipimo, Ingano, Igiciro; iy’inkingi eshatu: Ibisobanuro, Igipimo, Ingano. Inyandiko isanzwe iba ikenewe kuri buri murongo.',
        )}
        placeholder={'Description\tSpecification\tUnit\tQuantity\tUnit price'}
        rows={6}
        spellCheck={false}
        value={intake.text}
        onChange={intake.paste}
      />
      <div className="row">
        <Button
          look={intake.rows.length === 0 ? 'primary' : 'plain'}
          disabled={!intake.text.trim()}
          onClick={intake.preview}
        >
          {l('Build editable preview', 'Tegura ibikosorwa')}
        </Button>
      </div>
    </>
  )
}

/**
 * Removing drops the original and the confirmation, but leaves rows and text as they are. The size
 * is rounded up: 1 byte shows as 1 KiB, 2049 bytes as 3 KiB.
 */
function HeldOriginal({ intake: { original, removeOriginal } }: Props) {
  const { l } = useText()
  if (!original) return null
  return (
    <div className="intake-original row">
      <Icon name="pdf" />
      <span className="grow">
        {l('Original ready to save', 'Inyandiko y’umwimerere iriteguye kubikwa')}: <b>{original.name}</b> ·{' '}
        {Math.ceil(original.size / 1024)} KiB
      </span>
      <Button look="text" onClick={removeOriginal}>
        {l('Remove attachment', 'Kuraho inyandiko')}
      </Button>
    </div>
  )
}

function TableChoice({ intake }: Props) {
  const { l } = useText()
  const { tables } = intake.extraction
  // The list is filled by the back end's extraction. Text that the browser decodes itself leaves
  // it empty, and then there is nothing to choose.
  if (tables.length === 0) return null
  const onlyOne = l(
    'Only the selected table is imported. Review and import other tables separately; the complete original is preserved.',
    'Imbonerahamwe wahisemo ni yo yinjizwa. Suzuma izindi uzinjize ukwazo; umwimerere wose urabikwa.',
  )
  // The value is the index and not the source name, so two tables of one name stay apart. It
  // travels as text: the second table is "1" and becomes 1 again for chooseTable, which reads the
  // rows anew.
  return (
    <SelectField
      label={l('Source table / sheet', 'Imbonerahamwe / urupapuro')}
      help={tables.length > 1 && onlyOne}
      className="intake-table-choice"
      value={String(intake.tableIndex)}
      onChange={(index) => intake.chooseTable(Number(index))}
      options={tables.map(({ source }, index) => [String(index), source] as const)}
    />
  )
}
