/** A barcode is printed with blanks, typed with them or without, and may be copied with marks that nobody sees. */
export const withoutBlanks = (code: string) => code.replace(/[\s\p{Cf}]/gu, '')

/** The same however a code was written. Zeros at the front may differ, since spreadsheets drop them. */
export const bareCode = (code: string) => withoutBlanks(code.toLowerCase()).replace(/^0+(?=.)/, '')
