import { useId } from 'react'
import type { DocumentFormat } from '../../../shared/format/documentFormat.ts'
import { useText } from '../hooks/text.tsx'
import { Select } from './fields.tsx'

interface Props {
  readonly value: DocumentFormat
  readonly onChange: (format: DocumentFormat) => void
  readonly disabled?: boolean
}

/** The kind of file that the buttons near it save. Its label stands in front, so that it fits into their row. */
export function DocumentFormatSelect(props: Props) {
  const { l } = useText()
  const id = useId()
  return (
    <span className="format-choice">
      <label htmlFor={id}>{l('Document format', 'Uburyo bw’inyandiko')}</label>
      <Select<DocumentFormat>
        {...props}
        id={id}
        options={[
          ['pdf', 'PDF (.pdf)'],
          ['csv', 'CSV (.csv)'],
          ['xlsx', 'Excel (.xlsx)'],
          ['docx', 'Word (.docx)'],
          ['doc', l('Word (.doc, RTF compatible)', 'Word (.doc, ihuje na RTF)')],
        ]}
      />
    </span>
  )
}
