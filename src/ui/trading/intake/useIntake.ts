import { useState } from 'react'
import { inCurrency, nothingParsed, type TenderImportParse, withColumn } from '../../../shared/intake/columns.ts'
import {
  decodeTenderDocumentTextV24,
  type OriginalSource,
  TENDER_DOCUMENT_LIMIT_V24,
} from '../../../shared/intake/files.ts'
import type { HeadingKey } from '../../../shared/intake/headings.ts'
import { type ExtractionResult, parseExtractedTable, parseTenderImportTextV24 } from '../../../shared/intake/parse.ts'
import { emptyIntakeRow, type TenderImportRow, withUsablePrice } from '../../../shared/intake/rows.ts'
import { useAction, useApi, usePageError, useText } from '../../kit/index.ts'
import { useLossQuestions } from '../useLossQuestions.ts'
import { readChosenFile } from './chosenFile.ts'

export const INTAKE_REVIEW_PAGE_SIZE = 25

interface Draft extends TenderImportParse {
  readonly mode: 'upload' | 'manual'
  readonly original: OriginalSource | undefined
  /** Whether it was only attached, because of the rows that were there. */
  readonly isUnread: boolean
  readonly extraction: ExtractionResult
  readonly tableIndex: number
  /** What the paste box holds. */
  readonly text: string
  /** Whether text and rows were read from a file, and not typed or pasted. */
  readonly isFromFile: boolean
  /** The currency for which the rows' prices were looked at, and its decimals. */
  readonly currency: string
  readonly precision: number
  /** From 0. */
  readonly page: number
  readonly confirmed: boolean
}

const nothingRead: Omit<Draft, 'mode' | 'currency' | 'precision'> = {
  ...nothingParsed,
  original: undefined,
  isUnread: false,
  extraction: { tables: [], warnings: [] },
  tableIndex: 0,
  text: '',
  isFromFile: false,
  page: 0,
  confirmed: false,
}

/** A list that was pasted over it keeps none. */
const keepsALine = (old: string, text: string) => old.split(/\r?\n/).some((line) => line.trim() && text.includes(line))

export type Intake = ReturnType<typeof useIntake>

/** What the panel holds, and every way in which it changes. `currency` is that of the prices, `precision` its decimals. */
export function useIntake(currency: string, precision: number) {
  const api = useApi()
  const { l } = useText()
  const { setError, clearError } = usePageError()
  const { insteadOfRows } = useLossQuestions()
  const [read, reading] = useAction()
  const [draft, setDraft] = useState<Draft>({ ...nothingRead, mode: 'upload', currency, precision })
  const { rows } = draft
  const hasTypedRows = !draft.isFromFile && rows.some(({ cells, typed }) => cells || typed)
  const isTypedInto = rows.some(({ typed }) => typed)

  const set = (changes: Partial<Draft>) => setDraft((old) => ({ ...old, ...changes }))

  const usable = (parsed: TenderImportParse) => ({
    ...parsed,
    rows: parsed.rows.map((row) => withUsablePrice(row, precision)),
  })

  // Many choose the currency after the list, or while it is read.
  if (draft.currency !== currency || draft.precision !== precision)
    set({ ...usable(inCurrency(draft, currency)), currency, precision, confirmed: false })

  /** The review is confirmed after the last change, never before it. */
  function change(changes: Partial<Draft>): void {
    clearError()
    set({ ...changes, confirmed: false })
  }

  /** A text that gives no rows opens in the paste box, to be corrected there. */
  function review(
    parse: () => TenderImportParse,
    source: Partial<Draft> = {},
    warnings: readonly string[] = [],
    otherwise = warnings,
  ): void {
    try {
      const { messages, list, ...parsed } = usable(parse())
      const notes = [...warnings, ...list.notes]
      change({
        ...source,
        ...parsed,
        list: { ...list, notes },
        messages: [...warnings, ...messages],
        currency,
        precision,
        page: 0,
      })
    } catch (error) {
      if (!hasTypedRows) change({ ...source, rows: [], messages: otherwise, mode: 'manual' })
      setError(error)
    }
  }

  function selectIntakeTable(tableIndex: number, { tables, warnings } = draft.extraction): void {
    const table = tables[tableIndex]
    if (!table) return
    set({ tableIndex })
    review(() => parseExtractedTable(table, currency), { text: table.text, isFromFile: true }, warnings)
  }

  async function extract(original: OriginalSource): Promise<void> {
    try {
      const extraction = await api.documentIntake.extract(original)
      set({ extraction })
      if (extraction.tables.length > 0) selectIntakeTable(0, extraction)
      else set({ mode: 'manual', messages: extraction.warnings })
    } catch (error) {
      const retained = l(
        'The original is retained; enter or paste requirements manually.',
        'Umwimerere uracyahari; andika ibikenewe cyangwa ushyiremo imbonerahamwe.',
      )
      set({ mode: 'manual', messages: [retained] })
      throw error
    }
  }

  async function readIntakeFile(file: File): Promise<void> {
    if (file.size > TENDER_DOCUMENT_LIMIT_V24)
      throw new Error(l('Attachments are limited to 5 MiB', 'Inyandiko ntigomba kurenza 5 MiB'))
    const { bytes, inspection, original } = await readChosenFile(file)
    const { extraction, tableIndex } = nothingRead
    // What was typed or pasted gives way only to a file that is chosen once more.
    const isUnread = hasTypedRows && original.sha256 !== draft.original?.sha256
    change({ ...(draft.isFromFile && nothingRead), original, isUnread, extraction, tableIndex })
    if (isUnread) return
    if (inspection.extraction === 'manual_required') return extract(original)
    const text = decodeTenderDocumentTextV24(bytes)
    const correct = l(
      'The original is ready to save. Correct the text below or enter requirements manually.',
      'Inyandiko y’umwimerere iriteguye kubikwa. Kosora inyandiko cyangwa wandike ibikenewe.',
    )
    const parse = () => parseTenderImportTextV24(text, inspection.extension, currency)
    review(parse, { text, isFromFile: true }, [], [correct])
  }

  const unpriced = rows.filter((row) => row.leftOutPrice && !row.unitPrice.trim()).map(({ sourceRow }) => sourceRow)
  const leftOut = l(
    'Prices left out, because they are 0 or no plain figures: source rows ',
    'Ibiciro byasizwe kuko ari 0 cyangwa atari imibare isomeka: imirongo y’inkomoko ',
  )
  const kept = l(
    'Your rows were kept. To read this file in their place, choose it once more.',
    'Imirongo yawe yagumyeho. Niba ushaka ko iyi nyandiko isomwa mu mwanya wayo, ongera uyihitemo.',
  )
  return {
    ...draft,
    messages: [
      ...(draft.isUnread && hasTypedRows ? [kept] : []),
      ...(unpriced.length > 0 ? [`${leftOut}${unpriced.join(', ')}.`] : []),
      ...draft.messages,
    ],
    reading,
    isTypedInto,
    setMode: (mode: Draft['mode']) => set({ mode }),
    setPage: (page: number) => set({ page }),
    confirm: (confirmed: boolean) => set({ confirmed }),
    chooseFile: (file: File) => void read(() => readIntakeFile(file)),
    chooseTable: (index: number) => insteadOfRows(isTypedInto, () => selectIntakeTable(index)),
    removeOriginal: () => change({ original: undefined, isUnread: false }),
    paste(text: string) {
      // The box shows it before the answer: a text that comes later puts the cursor at its end.
      set({ text })
      const clear = () =>
        // The text of a file that gave no rows is still the file's while it is corrected.
        change({
          isFromFile: draft.isFromFile && rows.length === 0 && keepsALine(draft.text, text),
          rows: [],
          messages: [],
        })
      return insteadOfRows(isTypedInto, clear, () => set({ text: draft.text }))
    },
    preview: () =>
      insteadOfRows(isTypedInto, () => review(() => parseTenderImportTextV24(draft.text, 'paste', currency))),
    addRow: () =>
      change({
        rows: [...rows, emptyIntakeRow(rows.length + 1)],
        isFromFile: draft.isFromFile && rows.length > 0,
        page: Math.floor(rows.length / INTAKE_REVIEW_PAGE_SIZE),
      }),
    /** Under the title of this field: undefined for "No column". */
    chooseColumn: (field: HeadingKey, column: number | undefined) => change(usable(withColumn(draft, field, column))),
    editRow: (index: number, typed: Partial<TenderImportRow>) =>
      change({
        rows: rows.map((row, at) => (at === index ? { ...row, ...typed, typed: { ...row.typed, ...typed } } : row)),
      }),
    removeRow: (index: number) => change({ rows: rows.toSpliced(index, 1) }),
  }
}
