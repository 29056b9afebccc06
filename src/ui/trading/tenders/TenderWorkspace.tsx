/*
 * Shows one tender and carries out what is done to it. The component builds a workspace object
 * from its props, the next step and the running requests, and shares it by context with the task
 * panel, the print menu and the sections. In the guided view the next step decides which section
 * is open; a section that the person chose overrides it. A finished request hands the new tender
 * to the page, announces what was done and names the next step, and the new props then lead the
 * guided view on.
 */
import { Activity, type ReactNode, type SyntheticEvent, useLayoutEffect, useRef, useState } from 'react'
import type { DocumentFormat } from '../../../shared/format/documentFormat.ts'
import { dotted } from '../../../shared/format/joined.ts'
import { formatMinorExact } from '../../../shared/format/numbers.ts'
import type { TenderAccess } from '../../../shared/tenders/access.ts'
import type { ProjectedTender } from '../../../shared/tenders/submissions.ts'
import {
  Button,
  DocumentFormatSelect,
  Menu,
  Page,
  toast,
  useApi,
  usePageError,
  useSession,
  useText,
} from '../../kit/index.ts'
import type { Bilingual } from '../../text/texts.ts'
import { NotSharedNotice } from '../words.tsx'
import { type TenderNextStep, tenderNextStep } from './nextStep.ts'
import { availableTenderDocuments } from './printable.ts'
import { DeliverySection } from './sections/DeliverySection.tsx'
import { DocumentsSection } from './sections/DocumentsSection.tsx'
import { LinesSection } from './sections/LinesSection.tsx'
import { MoneySection } from './sections/MoneySection.tsx'
import { OverviewSection } from './sections/OverviewSection.tsx'
import { SourcingSection } from './sections/SourcingSection.tsx'
import { TaxSection } from './sections/TaxSection.tsx'
import { type TenderSection, type TenderTab, tabOfSection } from './tabs.ts'
import { StateBadge, useTenderText } from './words.tsx'
import { useTenderAction, useTranslated, useWorkspace, type Workspace, WorkspaceContext } from './workspace.ts'

/**
 * `Content` takes no props, so a section gets the tender and its actions from the context or from
 * hooks.
 */
interface Section {
  readonly Content: () => ReactNode
  readonly name: Bilingual
  /** Its entry among the other actions. */
  readonly entry?: Bilingual
}

/**
 * The order here is that of the menu and of the mounted sections. The record type demands an entry
 * for each `TenderSection`. Documents has no `entry` because the task panel gives it a button of
 * its own.
 */
const sections: Readonly<Record<TenderSection, Section>> = {
  overview: {
    Content: OverviewSection,
    name: ['Overview', 'Incamake'],
    entry: ['Summary / result', 'Incamake / ibyavuye mu isoko'],
  },
  lines: { Content: LinesSection, name: ['Requirements', 'Ibikenewe'], entry: ['Requirements', 'Ibikenewe'] },
  sourcing: {
    Content: SourcingSection,
    name: ['Sourcing', 'Gushaka ibikenewe'],
    entry: ['Sourcing', 'Gushaka ibikenewe'],
  },
  delivery: {
    Content: DeliverySection,
    name: ['Delivery', 'Gutanga'],
    entry: ['Deliveries & returns', 'Itangwa n’ibyasubijwe'],
  },
  money: {
    Content: MoneySection,
    name: ['Invoices and collection', 'Fagitire n’ubwishyu'],
    entry: ['Invoices & payments', 'Fagitire & ubwishyu'],
  },
  documents: { Content: DocumentsSection, name: ['Documents', 'Inyandiko'] },
  tax: { Content: TaxSection, name: ['Tax settings', 'Imisoro'], entry: ['Tax settings', 'Igenamiterere ry’imisoro'] },
}

/**
 * The menu and the mounted sections both use this list, so nobody but the owner is offered the tax
 * section or has it mounted.
 */
const sectionsFor = (isOwner: boolean) =>
  (Object.entries(sections) as [TenderSection, Section][]).filter(([id]) => isOwner || id !== 'tax')

interface Props
  extends Pick<Workspace, 'tender' | 'access' | 'choices' | 'products' | 'reloadChoices' | 'reloadProducts'> {
  /** Behind the register it stays, so that its forms keep what they hold until another tender is opened. */
  readonly shown: boolean
  /** The one that the person chose; none in the guided view. */
  readonly section: TenderSection | undefined
  /** Stands under the error line. */
  readonly retry: ReactNode
  readonly onChanged: (tender: ProjectedTender) => void
  /**
   * Undefined goes back to the guided view.
   */
  readonly onSection: (section: TenderSection | undefined) => void
  readonly onTab: (tab: TenderTab) => void
  readonly onBack: () => void
}

/** Says what was done to a tender, and what is to do now. */
export function useAnnouncement(access: TenderAccess) {
  const { l, user } = useSession()
  return (done: string, tender: ProjectedTender) => {
    // Works from the tender that was passed in, since the one on the screen may still be in its
    // earlier state and would name the step just finished.
    const next = tenderNextStep(tender, access, user.role)
    toast.step(next ? `${done} · ${l('Next: ', 'Igikurikiraho: ')}${l(...next.label)}` : done)
  }
}

export function TenderWorkspace({ shown, section, retry, onChanged, onSection, onTab, onBack, ...given }: Props) {
  const { tender, access } = given
  const api = useApi()
  const { user } = useSession()
  const { say } = useTenderText()
  const { clearError } = usePageError()
  const [run, running] = useTenderAction()
  const translated = useTranslated()
  /** How many entries are on their way. */
  const [entering, setEntering] = useState(0)
  // Entries are counted because several can overlap: with two on their way, the first answer
  // brings the count to 1 and the page stays busy until the second.
  const busy = running || entering > 0
  const announce = useAnnouncement(access)
  const [format, setFormat] = useState<DocumentFormat>('pdf')
  // Undefined when nothing is left to do; the task panel then shows the completed record.
  const step = tenderNextStep(tender, access, user.role)

  // Clears the error first, as it belonged to what the person is leaving. The register's tab
  // changes only where one is given.
  const goTo = (to: TenderSection | undefined, tab?: TenderTab) => {
    clearError()
    onSection(to)
    if (tab) onTab(tab)
  }
  // Both ways of changing a tender end here, so the page gets the answer and the person gets the
  // message in either case.
  const changed = (done: string, answer: ProjectedTender) => {
    onChanged(answer)
    announce(done, answer)
  }
  const workspace: Workspace = {
    ...given,
    ...{ format, busy, run, goTo, changed },
    isOwner: user.role === 'owner',
    guided: section === undefined,
    // In a chosen section each task is offered; in the guided view just the one of the current
    // step.
    offers: (task) => section !== undefined || step?.task === task,
    baseMoney: (minor) => formatMinorExact(minor, tender.baseCurrency, tender.basePrecision),
    // `after` runs once the request has succeeded and before the new tender is handed on. A
    // request that fails skips both.
    change: (done, request, after) =>
      run(async () => {
        const answer = await request()
        after?.()
        changed(done, answer)
      }),
    // Goes past `run`, so further entries can start while one is under way. The count is changed
    // by a function because overlapping calls would otherwise start from the same old number.
    async enter(done, request) {
      clearError()
      setEntering((count) => count + 1)
      try {
        changed(done, await translated(request))
      } finally {
        // In `finally`, or a failed entry would leave the page busy for good. The error still
        // reaches the caller.
        setEntering((count) => count - 1)
      }
    },
    // PDF has a call of its own; the other formats share one that is told the format. A cancelled
    // save says nothing, and a finished one leaves the tender as it was, so it is announced
    // without `changed`.
    exportPaper: (documentType, recordId) =>
      run(async () => {
        const paper = { tenderId: tender.id, documentType, recordId }
        const saved = await (format === 'pdf'
          ? api.tenders.exportPdf(paper)
          : api.tenders.exportDocument({ ...paper, format }))
        if (!saved.canceled) announce(`${say('Document saved')} · ${saved.path}`, tender)
      }),
  }

  // `Activity` hides the page but keeps its state, while effects inside are cleaned up until it is
  // shown again. The section falls back from the chosen one to the step's and then to the summary,
  // so a finished tender in the guided view opens there. The task is left out while a section is
  // chosen.
  return (
    <WorkspaceContext value={workspace}>
      <Activity mode={shown ? 'visible' : 'hidden'}>
        <Page
          eyebrow={tender.tenderNumber}
          title={tender.title}
          subtitle={dotted(tender.procuringEntity, tender.reference)}
          actions={
            <>
              <DocumentFormatSelect value={format} onChange={setFormat} disabled={busy} />
              <TenderPrintMenu />
            </>
          }
        >
          {retry}
          {tender.isTooLongToShare && <NotSharedNotice />}
          <CurrentTask step={step} onGuide={(tab) => goTo(undefined, tab)} onBack={onBack} />
          <Sections
            active={section ?? step?.section ?? 'overview'}
            task={section ? undefined : step?.task}
            onStay={onSection}
          />
        </Page>
      </Activity>
    </WorkspaceContext>
  )
}

/**
 * Takes all it needs as props and not from the workspace, so it also works where no tender is
 * open.
 */
export function BackButton({ onBack, disabled }: { readonly onBack: () => void; readonly disabled?: boolean }) {
  const { l } = useText()
  return (
    <Button look="text" icon="back" disabled={disabled} onClick={onBack}>
      {l('Back to tenders', 'Subira ku masoko')}
    </Button>
  )
}

/**
 * The disabled fieldset blocks all its buttons at once while something is running, which keeps a
 * second export from starting.
 */
function TenderPrintMenu() {
  const { l } = useText()
  const { tender, access, busy, exportPaper } = useWorkspace()
  const title = l('Print / Download', 'Sohora')
  return (
    <Menu label={title} text={title}>
      <fieldset
        className="bare tender-papers"
        aria-label={l('Available documents', 'Inyandiko zihari')}
        disabled={busy}
      >
        {availableTenderDocuments(tender, access).map(({ kind, label, recordId }) => (
          <Button key={label[0]} look="text" onClick={() => exportPaper(kind, recordId)}>
            {l(...label)}
          </Button>
        ))}
      </fieldset>
    </Menu>
  )
}

interface TaskProps {
  readonly step: TenderNextStep | undefined
  /**
   * With a tab, the register behind follows to the one that fits the step; without, it stays where
   * it was.
   */
  readonly onGuide: (tab?: TenderTab) => void
  readonly onBack: () => void
}

const completed: Pick<TenderNextStep, 'label' | 'sentence'> = {
  label: ['Completed record', 'Isoko ryarangiye'],
  sentence: ['Review the completed record and documents', 'Reba inyandiko n’ibikorwa byarangiye'],
}

/**
 * The way back to the current task appears where there is a step and the person has left the
 * guided view. The buttons are disabled while busy, so nobody moves off before the answer is in.
 */
function CurrentTask({ step, onGuide, onBack }: TaskProps) {
  const { l } = useText()
  const { tender, isOwner, guided, busy, goTo } = useWorkspace()
  const { label, sentence } = step ?? completed
  const current = l('Current task', 'Igikorwa gikurikira')
  const others = l('Other actions', 'Ibindi bikorwa')
  return (
    <section className="panel record-head tender-task" aria-label={current}>
      <header>
        <div>
          <h2>{l(...label)}</h2>
          <p>{l(...sentence)}</p>
        </div>
        {step && !guided && (
          <Button look="text" iconAfter="forward" disabled={busy} onClick={() => onGuide(tabOfSection[step.section])}>
            {l('Return to current task', 'Subira ku gikorwa gikurikira')}
          </Button>
        )}
        <StateBadge state={tender.status} />
      </header>
      <footer>
        <BackButton onBack={onBack} disabled={busy} />
        <Button className="end" aria-current={guided ? 'step' : undefined} disabled={busy} onClick={() => onGuide()}>
          {current}
        </Button>
        <Button disabled={busy} onClick={() => goTo('documents')}>
          {l('Documents & history', 'Inyandiko n’amateka')}
        </Button>
        <Menu label={others} text={others}>
          {sectionsFor(isOwner).map(
            ([id, { entry }]) =>
              entry && (
                <Button key={id} look="text" disabled={busy} onClick={() => goTo(id)}>
                  {l(...entry)}
                </Button>
              ),
          )}
        </Menu>
      </footer>
    </section>
  )
}

/** In the open list of a select, one of its choices has the focus. */
const fieldAround = (focused: EventTarget | null) =>
  focused instanceof Element ? focused.closest('input, select, textarea') : null

interface SectionsProps {
  readonly active: TenderSection
  /**
   * Kept beside `active` because two steps in a row can share a section: the task then changes
   * alone and still brings the view to its top.
   */
  readonly task: string | undefined
  readonly onStay: (section: TenderSection) => void
}

/** All of them stay mounted: a look into another section costs nothing that was typed. */
function Sections({ active, task, onStay }: SectionsProps) {
  const { l } = useText()
  const { isOwner, busy } = useWorkspace()
  const region = useRef<HTMLElement>(null)
  // Each new section or task starts at its top, unless somebody is typing there.
  useLayoutEffect(() => {
    // A field in the section just left still has the focus but is hidden by now, so
    // `checkVisibility` is false and the focus moves on. A visible field keeps both focus and
    // scroll position.
    if (fieldAround(document.activeElement)?.checkVisibility()) return
    region.current?.scrollTo({ top: 0 })
    // The section can take the focus because of its `tabIndex` of -1. `preventScroll` keeps the
    // browser from moving the page around it.
    region.current?.focus({ preventScroll: true })
  }, [active, task])
  // The answer would lead the guided view on, and whoever types the next entry would submit the tender with it.
  const stay = ({ target }: SyntheticEvent) => {
    // Choosing the section that is already open ends the guided view, so the next step can't
    // replace it under the person's hands. Buttons don't count as fields and leave the guided view
    // on.
    if (busy && fieldAround(target)) onStay(active)
  }
  // React's focus and change events bubble, so one pair of handlers here covers the fields of all
  // sections. Inactive ones are hidden and not removed.
  return (
    <section
      ref={region}
      className="tender-sections"
      tabIndex={-1}
      aria-label={l('Tender step: ', 'Igice cy’isoko: ') + l(...sections[active].name)}
      aria-busy={busy || undefined}
      onFocus={stay}
      onChange={stay}
    >
      {sectionsFor(isOwner).map(([id, { Content }]) => (
        <div key={id} hidden={id !== active}>
          <Content />
        </div>
      ))}
    </section>
  )
}
