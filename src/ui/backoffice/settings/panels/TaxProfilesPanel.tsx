/*
 * Lists the tax profiles and holds the editor that adds or changes one. The profiles and the tax
 * group assignments are loaded together; the assignments decide which warning appears above the
 * table. Choosing a row sets the edited id, from which the stored form is built, and the editor
 * keeps what is typed apart from it. Saving fetches the profiles afresh, puts the edits over them,
 * sends the result, reloads the list and returns to an empty editor.
 */
import { useRef, useState } from 'react'
import { lacksDefaultTax } from '../../../../shared/tax/flat.ts'
import { formatDay, utcTodayIsoDate } from '../../../kit/format/dates.ts'
import {
  Badge,
  Button,
  type Column,
  DataTable,
  Notice,
  useAction,
  useApi,
  useEdits,
  useLoad,
  usePageError,
  useText,
  useUnsaved,
} from '../../../kit/index.ts'
import { TaxProfileFields } from './TaxProfileFields.tsx'
import { isDefaultProfile, type Profile, taxProfileForm, withTicks } from './taxProfileForm.ts'

/** The single rates that sales, quotations and tenders use where no tax group applies. */
export function TaxProfilesPanel() {
  const api = useApi()
  const { l } = useText()
  const { error } = usePageError()
  // Promise.all fails as a whole, so profiles never appear without the assignments that tell how
  // they are used.
  const { data, loading, reload } = useLoad(
    () => Promise.all([api.tenders.taxProfiles(), api.taxPolicy.assignments()]),
    [api],
  )
  // While loading, the profiles are undefined, which the table can tell from a list that is empty.
  // Without data after that, both lists are empty.
  const [profiles = loading ? undefined : [], assignments = []] = data ?? []
  const hasTaxGroups = assignments.length > 0
  /** None for a new one. */
  const [editedId, setEditedId] = useState<number>()
  // Takes the list as an argument because it serves two: the loaded profiles for the screen, and
  // those that save() has just fetched.
  const formOf = (known: readonly Profile[]) => taxProfileForm(known, editedId)
  const stored = formOf(profiles ?? [])
  // The difference between these values and the stored form is what counts as unsaved, so opening
  // a profile without typing holds nothing up.
  const editor = useEdits(stored)
  // The page's own "Save" waits for it, too.
  useUnsaved(JSON.stringify(editor.values) !== JSON.stringify(stored))
  const form = useRef<HTMLFormElement>(null)
  const [saved, setSaved] = useState(false)
  const [run, busy] = useAction()

  // The edits are dropped along with the change of id; otherwise what was typed for one profile
  // would lie over the next. Called without an id, it gives the form for a new profile.
  const open = (id?: number) => {
    editor.forget()
    setEditedId(id)
  }
  const edit = ({ id }: Profile) => {
    open(id)
    // Not awaited: the editor opens at once with the profile as the list has it.
    reload()
    setSaved(false)
    // Focus also scrolls the form into view, as it stands below the table.
    form.current?.querySelector('input')?.focus()
  }
  const save = () =>
    run(async () => {
      setSaved(false)
      // The base is a fresh list and not the one on the screen, which may have aged while the
      // owner was typing.
      const typed = editor.typedOver(formOf(await api.tenders.taxProfiles()))
      // withTicks settles the two ticks before they are sent. isHeld is taken out here because it
      // serves the form and is no part of the profile to be stored; id, rate and effectiveTo are
      // taken out to be converted below.
      const { id, rate, effectiveTo, isHeld: _, ...profile } = withTicks(typed)
      // This must come before the conversion: Number('') is 0, so a rate left blank would be
      // stored as a zero rate.
      if (!rate.trim()) throw new Error(l('Enter the applicable tax rate.', 'Shyiramo igipimo cy’umusoro gikwiye.'))
      // A new profile has no id above zero, and the spread of false then adds no id. "18" becomes
      // 18, and an empty end date becomes null.
      const rest = { ...(id > 0 && { id }), ratePercent: Number(rate), effectiveTo: effectiveTo || null }
      await api.tenders.saveTaxProfile({ ...profile, ...rest })
      await reload()
      // Reached only after the save has gone through. If it fails, the editor keeps its profile
      // and the typed values.
      open()
      setSaved(true)
    })

  // With tax groups in use a missing default does not matter to sales, so lacksDefault is not even
  // worked out. While the profiles load, hasNoTax counts as true, which keeps the hint to add that
  // profile from showing too early.
  return (
    <>
      <Explanation
        hasTaxGroups={hasTaxGroups}
        lacksDefault={!hasTaxGroups && lacksDefaultTax(profiles ?? [], utcTodayIsoDate())}
      />
      <ProfileTable profiles={profiles} edited={editor.values.id} onEdit={edit} />
      <form
        ref={form}
        className="settings-fields"
        onSubmit={(event) => {
          // Keeps the browser from sending the form itself, which would load the page anew.
          event.preventDefault()
          save()
        }}
      >
        <h3>
          {editor.values.id
            ? l('Edit tax profile', 'Hindura uburyo bw’umusoro')
            : l('Add tax profile', 'Ongeramo uburyo bw’umusoro')}
        </h3>
        <TaxProfileFields editor={editor} hasNoTax={profiles?.some(({ name }) => name === 'No tax') ?? true} />
        <Notice message={error} />
        {saved && (
          <Notice
            type="success"
            message={l('Tax profile saved for new work.', 'Uburyo bw’umusoro bwabitswe ku bikorwa bishya.')}
          />
        )}
        <div className="row end">
          <Button type="submit" look="primary" className="last" busy={busy}>
            {l('Save tax profile', 'Bika uburyo bw’umusoro')}
          </Button>
          <Button disabled={busy} onClick={() => open()}>
            {l('Clear editor', 'Siba ibyo wandikaga')}
          </Button>
        </div>
      </form>
    </>
  )
}

interface ExplanationProps {
  readonly hasTaxGroups: boolean
  readonly lacksDefault: boolean
}

/**
 * The two warnings exclude each other, as the caller passes lacksDefault only where there are no
 * tax groups.
 */
function Explanation({ hasTaxGroups, lacksDefault }: ExplanationProps) {
  const { l } = useText()
  return (
    <>
      <div>
        <p>
          {l(
            'Configure taxes for ordinary POS sales, quotations and tenders. Posted transactions retain their original tax snapshots.',
            'Shyiraho imisoro ku igurisha risanzwe, devis n’amasoko. Igurisha ryabitswe rigumana imisoro yakoreshejwe.',
          )}
        </p>
        <p className="muted small">
          {l(
            'Standard-rated, zero-rated, exempt and no-tax are distinct treatments. Choose a clear profile name and the applicable rate. A zero rate alone does not establish a legal exemption. ORVANTA does not issue an authorized RRA EBM fiscal invoice.',
            'Umusoro usanzwe, igipimo cya zero, gusonerwa no kutagira umusoro biratandukanye. Hitamo izina risobanutse n’igipimo gikwiye. Igipimo cya zero cyonyine nticyemeza gusonerwa mu mategeko. ORVANTA ntitanga fagitire yemewe ya RRA EBM.',
          )}
        </p>
      </div>
      {hasTaxGroups && (
        <Notice
          type="warning"
          message={l(
            'This counts for tenders. Sales take their taxes from Inventory → Product taxes.',
            'Ibi bikoreshwa ku masoko. Imisoro y’ibigurishwa iva mu Bubiko → Imisoro.',
          )}
        />
      )}
      {lacksDefault && (
        <Notice
          type="warning"
          message={l(
            'No default profile is effective today: sales are made without tax until you set one.',
            'Nta buryo bw’umusoro bw’ibanze bukora uyu munsi: kugurisha bikorwa nta musoro kugeza ubushyizeho.',
          )}
        />
      )}
    </>
  )
}

interface TableProps {
  readonly profiles: readonly Profile[] | undefined
  /**
   * The id in the editor, passed to the table as its current key.
   */
  readonly edited: number
  readonly onEdit: (profile: Profile) => void
}

function ProfileTable({ profiles, edited, onEdit }: TableProps) {
  const { t, l } = useText()
  // Built at each render, because the titles and cells follow the language. Rates are stored in
  // hundredths of a percent, so 1825 is shown as 18.25%.
  const columns: Column<Profile>[] = [
    { title: l('Name', 'Izina'), cell: ({ name }) => <span className="strong">{name}</span> },
    { title: l('Rate', 'Igipimo'), number: true, cell: ({ rateBps }) => `${rateBps / 100}%` },
    {
      title: l('Price mode', 'Uko igiciro kibarwa'),
      cell: ({ priceMode }) =>
        priceMode === 'inclusive'
          ? l('Included in price', 'Uri mu giciro')
          : l('Added to price', 'Wiyongera ku giciro'),
    },
    {
      title: l('Status', 'Uko bihagaze'),
      cell: ({ isActive }) =>
        isActive ? <Badge tone="good">{l('Active', 'Irakora')}</Badge> : <Badge>{l('Inactive', 'Ntikora')}</Badge>,
    },
    {
      title: l('Default', 'Ibanza'),
      // Asks the shared rule instead of reading a field, so that the column and the form logic can
      // agree on what a default is.
      cell: (profile) => (isDefaultProfile(profile) ? l('Yes', 'Yego') : l('No', 'Oya')),
    },
    {
      title: l('Effective dates', 'Igihe ikora'),
      // A profile without an end date shows a dash after the arrow.
      cell: ({ effectiveFrom, effectiveTo }) =>
        `${formatDay(effectiveFrom)} → ${effectiveTo ? formatDay(effectiveTo) : '—'}`,
    },
    {
      title: l('Manage', 'Cunga'),
      actions: true,
      cell: (profile) => (
        <Button look="text" onClick={() => onEdit(profile)}>
          {t('edit')}
        </Button>
      ),
    },
  ]
  return (
    <DataTable
      label={l('Tax profiles', 'Uburyo bw’imisoro')}
      columns={columns}
      rows={profiles}
      rowKey={({ id }) => id}
      currentKey={edited}
      empty={null}
    />
  )
}
