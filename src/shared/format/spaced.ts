/** A stored code as words: "zero_rated" is "zero rated". */
export const spaced = (code: string) => code.replaceAll('_', ' ')
