import { bareCode } from './productCode.ts'

const bareReference = (reference: string) => bareCode(reference.replace(/\p{Pd}/gu, ''))

/** Whether both name one paper, however they were typed. Without a digit it names none: “MoMo” stands with each payment. */
export function namesSamePaper(typed: string, earlier: string | null): boolean {
  return earlier !== null && /\d/.test(typed) && bareReference(typed) === bareReference(earlier)
}
