/** The files that a commercial document can be saved as. "doc" is rich text, which every Word opens. */
export const documentFormats = ['pdf', 'csv', 'xlsx', 'docx', 'doc'] as const
export type DocumentFormat = (typeof documentFormats)[number]
