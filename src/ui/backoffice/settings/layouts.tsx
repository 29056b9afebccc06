/*
 * Draws the settings page in two arrangements. GroupedLayout gives the sections that the search
 * finds as rows that fold, with the open state held in the view; ClassicLayout shows them one
 * below the other and takes no view at all. Both put the core sections inside one Form with a
 * shared "Save" and the panels after it, each panel under an error provider of its own. What a
 * section shows comes from its content function, which is called with the same tools throughout.
 * jumpToSettingsSection finds its target by the ids that ClassicLayout sets.
 */
import { type ReactNode, useState } from 'react'
import { Button, Disclosure, Kept, PageErrorProvider, Panel, usePageError, useText } from '../../kit/index.ts'
import { coreSettingsSections, type SettingsSection } from './sections.ts'
import { type Section, type SectionTools, useSections } from './sectionTable.tsx'
import type { SettingsForm } from './useSettingsForm.ts'
import type { SettingsView } from './useSettingsView.ts'

/** The panels save on their own and stand outside the form, so that Enter in one of them never saves the settings. */
const panelOrder = {
  grouped: ['tenders', 'expenses', 'taxes', 'mobile', 'connected', 'sync', 'backup'],
  classic: ['mobile', 'connected', 'tenders', 'expenses', 'taxes', 'sync', 'backup'],
} as const

/** The line goes with what the panel shows. Once that is closed, the page's own says what fails. */
function withOwnErrors(section: Section): Section {
  return { ...section, content: (tools) => <PageErrorProvider>{section.content(tools)}</PageErrorProvider> }
}

/**
 * One row for each section that the search finds. A closed one is not drawn, and so asks the back end nothing. A tax that
 * is typed there stays, and holds up "Save".
 */
export function GroupedLayout({ tools, view }: { readonly tools: SectionTools; readonly view: SettingsView }) {
  const sectionsOf = useSections()
  // The filter runs over the keys passed in, so rows keep the order of that list and not the order
  // of the matches.
  const found = (keys: readonly SettingsSection[]) => sectionsOf(keys.filter((key) => view.matching.includes(key)))
  const row = (section: Section) => (
    <div key={section.key} data-section={section.key}>
      <Folded
        section={section}
        tools={tools}
        open={view.isOpen(section.key)}
        onToggle={() => view.toggle(section.key)}
      />
    </div>
  )
  // When the search finds no core section, the whole form goes, and its "Save" with it. The panels
  // are treated differently: each keeps its place in the tree, and its Kept is told by an
  // undefined key that the search has left it out.
  const fields = found(coreSettingsSections)
  return (
    <>
      {fields.length > 0 && <Form form={tools.form}>{fields.map(row)}</Form>}
      {sectionsOf(panelOrder.grouped)
        .map(withOwnErrors)
        .map((section) => (
          <Kept key={section.key} shown={view.matching.includes(section.key) ? section.key : undefined}>
            {row(section)}
          </Kept>
        ))}
    </>
  )
}

/** Everything at once, whatever the search. */
export function ClassicLayout({ tools }: { readonly tools: SectionTools }) {
  const { t } = useText()
  const sectionsOf = useSections()
  const [tendersOpen, setTendersOpen] = useState(false)
  // The id and the tabIndex of -1 belong together: the jump looks the block up by id and then
  // focuses it, and a plain div takes focus from a script only with a tabIndex.
  const block = (section: Section) => (
    <div key={section.key} id={anchorOf(section.key)} tabIndex={-1} data-section={section.key}>
      {section.key === 'tenders' ? (
        <Folded section={section} tools={tools} open={tendersOpen} onToggle={() => setTendersOpen(!tendersOpen)} />
      ) : (
        <Panel title={section.title} description={section.description}>
          <div className="settings-fields">{section.content(tools)}</div>
        </Panel>
      )}
    </div>
  )
  // The split goes by position. The first two core sections stand above the "operational controls"
  // heading and the rest below it, so reordering coreSettingsSections moves sections across that
  // heading and can give the appearance title to another one.
  const [business, currency, ...controls] = sectionsOf(coreSettingsSections)
  return (
    <>
      <Form form={tools.form}>
        {business && block({ ...business, title: t('appearance'), description: t('productTagline') })}
        {currency && block(currency)}
        <header className="settings-heading">
          <h2>{t('operationalControls')}</h2>
          <p className="muted">{t('operationalControlsHelp')}</p>
        </header>
        {controls.map(block)}
      </Form>
      {sectionsOf(panelOrder.classic).map(withOwnErrors).map(block)}
    </>
  )
}

const anchorOf = (key: SettingsSection) => `settings-classic-${key}`

export function jumpToSettingsSection(key: SettingsSection): void {
  // In the grouped layout no element has such an id, so the lookup gives null and the two calls
  // below do nothing.
  const anchor = document.getElementById(anchorOf(key))
  anchor?.scrollIntoView({ behavior: 'smooth', block: 'start' })
  // Without preventScroll the browser would jump to the focused block at once and spoil the smooth
  // scroll that has just begun.
  anchor?.focus({ preventScroll: true })
}

interface FoldedProps {
  readonly section: Section
  readonly tools: SectionTools
  readonly open: boolean
  readonly onToggle: () => void
}

function Folded({ section: { key, icon, title, description, content }, tools, open, onToggle }: FoldedProps) {
  // The browser also reports the changes that the page itself has made.
  const toggled = (isOpen: boolean) => isOpen !== open && onToggle()
  return (
    <Disclosure icon={icon} title={title} description={description} open={open} onToggle={toggled}>
      <Kept shown={open ? key : undefined}>
        <div className="settings-fields">{content(tools)}</div>
      </Kept>
    </Disclosure>
  )
}

function Form({ form, children }: { readonly form: SettingsForm | undefined; readonly children: ReactNode }) {
  const { t, l } = useText()
  const { error } = usePageError()
  const [waitsForTax, setWaitsForTax] = useState(false)
  // Until the form is there, its children are not drawn either: a placeholder stands in their
  // place, and nothing once the page has an error, so that it does not seem to load for ever.
  if (!form) return error === undefined && <span className="bone settings-waiting" />
  // The tax warning comes before the one on unsent changes, and undefined lets the usual hint
  // through.
  const warning = waitsForTax
    ? l(
        'The tax typed below isn’t saved yet. First press “Save tax profile” there, or “Clear editor”.',
        'Umusoro wanditse hasi nturabikwa. Banza ukande “Bika uburyo bw’umusoro” cyangwa “Siba ibyo wandikaga”.',
      )
    : form.hasUnsent
      ? l(
          'What you changed during the save is not saved yet. Press Save again.',
          'Ibyo wahinduye mu gihe cyo kubika ntibirabikwa. Ongera ukande Bika.',
        )
      : undefined
  return (
    <form
      className="stack"
      onSubmit={(event) => {
        event.preventDefault()
        // A false from save() means that a typed tax holds the save up; a later true clears the
        // warning. The answer must be a plain boolean, as a promise is truthy and would never
        // raise it.
        setWaitsForTax(!form.save())
      }}
      // Whoever goes on to the tax has read it, and may save it now.
      onBlur={() => setWaitsForTax(false)}
    >
      {children}
      <div className="settings-save">
        <span role="status" className={warning ? 'warn grow' : 'muted grow'}>
          {warning ?? t('settingsSaveHint')}{' '}
          {!warning &&
            l('What has a “Save” button of its own is saved there.', 'Ibifite buto yabyo yo kubika bibikirwa aho.')}
        </span>
        <Button type="submit" waitsWhenNew look="primary" icon="check" busy={form.saving}>
          {t('save')}
        </Button>
      </div>
    </form>
  )
}
