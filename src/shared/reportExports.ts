/** As many rows as a period's report has of the products sold, and of the losses and adjustments. */
export const LONGEST_REPORT_LIST = 500

/** The longest content, in characters, that the back end takes for each kind of report file, and its refusal. */
const limits = {
  csv: { longest: 5_000_000, refusal: 'Invalid CSV report' },
  xlsx: { longest: 20_000_000, refusal: 'Invalid Excel report' },
  pdf: { longest: 5_000_000, refusal: 'Invalid PDF report' },
} as const

export function checkReportLength(extension: keyof typeof limits, length: number): void {
  const { longest, refusal } = limits[extension]
  if (length === 0 || length > longest) throw new Error(refusal)
}

/** The page asks this too before it sends: a request far beyond the limit would only hold up the till. */
export function checkedReportContent(extension: keyof typeof limits, content: string): string {
  checkReportLength(extension, content.length)
  return content
}
