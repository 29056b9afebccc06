import type { ListedQuotation } from '../../../quotations/register.ts'

export type OwnQuotation = Extract<ListedQuotation, { local: true }>

/** What every section of a record with a command gets. One command runs at a time on the whole page. */
export interface SectionProps {
  readonly quotation: OwnQuotation
  readonly run: (work: () => Promise<unknown>) => unknown
  readonly busy: boolean
  /** Loads the register anew, with this quotation chosen. */
  readonly onChanged: () => Promise<void>
}
