import { createContext, useContext } from 'react'
import type { DocumentFormat } from '../../../shared/format/documentFormat.ts'
import type { TenderAccess } from '../../../shared/tenders/access.ts'
import type { ProjectedTender } from '../../../shared/tenders/submissions.ts'
import type { TenderDocumentType } from '../../../shared/tenders/vocabulary.ts'
import { messageOf, useAction, useText } from '../../kit/index.ts'
import type { TenderTask } from './nextStep.ts'
import type { TenderSection, TenderTab } from './tabs.ts'
import { tenderText } from './texts.ts'
import type { TenderChoices, TenderProduct } from './useTenderChoices.ts'

/** What every section of an open tender gets. One command runs at a time. */
export interface Workspace {
  readonly tender: ProjectedTender
  readonly access: TenderAccess
  readonly isOwner: boolean
  readonly choices: TenderChoices
  readonly products: readonly TenderProduct[]
  /** The person follows the current task, and has not chosen a section. */
  readonly guided: boolean
  /** Whether the form of a task is shown: the guided view has only that of the current one. */
  readonly offers: (task: TenderTask) => boolean
  readonly format: DocumentFormat
  readonly busy: boolean
  readonly baseMoney: (minor: number) => string
  readonly run: (work: () => Promise<unknown>) => Promise<boolean>
  /** Shows the tender that a change has answered, and says what was done and what comes next. */
  readonly changed: (done: string, tender: ProjectedTender) => void
  /** `run`, then `changed`. `after` comes between them: it empties the form. */
  readonly change: (done: string, request: () => Promise<ProjectedTender>, after?: () => void) => Promise<boolean>
  /** For a form that takes one entry after another. Commands wait meanwhile, for the tender as it is then. */
  readonly enter: (done: string, request: () => Promise<ProjectedTender>) => Promise<void>
  readonly exportPaper: (kind: TenderDocumentType, recordId?: number) => void
  readonly goTo: (section: TenderSection, tab?: TenderTab) => void
  readonly reloadChoices: () => Promise<void>
  /** Their stock is shown, so it is due whenever goods have left or come back. */
  readonly reloadProducts: () => Promise<void>
}

export const WorkspaceContext = createContext<Workspace | undefined>(undefined)

export function useWorkspace(): Workspace {
  const workspace = useContext(WorkspaceContext)
  if (!workspace) throw new Error('No open tender')
  return workspace
}

/** Tells failures in the person's language where the workspace knows them. */
export function useTranslated() {
  const { lang } = useText()
  const translate = (error: unknown) => Promise.reject(new Error(tenderText(messageOf(error), lang === 'rw')))
  return <Answer>(work: () => Promise<Answer>): Promise<Answer> => work().catch(translate)
}

export function useTenderAction(): ReturnType<typeof useAction> {
  const [run, busy] = useAction()
  const translated = useTranslated()
  return [(work) => run(() => translated(work)), busy]
}
