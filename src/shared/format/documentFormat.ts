/** The files that a commercial document can be saved as. "doc" is rich text, which every Word opens. */
export type DocumentFormat = 'pdf' | 'csv' | 'xlsx' | 'docx' | 'doc'

const formats: ReadonlySet<unknown> = new Set<DocumentFormat>(['pdf', 'csv', 'xlsx', 'docx', 'doc'])

export function isDocumentFormat(value: unknown): value is DocumentFormat {
  return formats.has(value)
}
