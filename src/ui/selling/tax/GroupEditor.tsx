/*
 * Creates tax groups and saves new revisions of existing ones. One form serves both: choosing a
 * group fills it from that group, the empty choice gives a blank one, and groupDraft turns the
 * values into what is saved. Notices tell what the chosen days and the active tick mean for sales.
 * The component rows show only for the STANDARD_RATED treatment and are edited by a controlled
 * child that hands back whole new arrays.
 */
import type { FormEvent } from 'react'
import { spaced } from '../../../shared/format/spaced.ts'
import { MOST_COMPONENTS, TAX_TREATMENTS_V24 } from '../../../shared/tax/policy.ts'
import { isDefaultProfile } from '../../backoffice/settings/panels/taxProfileForm.ts'
import { formatDay, todayIsoDate } from '../../kit/format/dates.ts'
import {
  AddLine,
  Button,
  Checkbox,
  DateField,
  Field,
  IconButton,
  Notice,
  NumberField,
  type Option,
  Panel,
  removal,
  SelectField,
  toast,
  useAction,
  useApi,
  useFields,
  useLoad,
  useText,
} from '../../kit/index.ts'
import { type ComponentRow, groupDraft, groupFormOf, withTreatment } from './groupForm.ts'
import { taxPolicyTexts as texts } from './policyTexts.ts'
import type { TaxPolicy } from './useTaxPolicy.ts'

/** Only a group's newest revision counts: until its day, even a tax that has long been charged stops its products. */
const notYet = (day: string) =>
  [
    `Products with this group can’t be sold before ${day}. For a tax that changes on that day, create a new group, and apply it only then.`,
    `Ibicuruzwa bifite iri tsinda ntibishobora kugurishwa mbere ya ${day}. Niba umusoro uzahinduka kuri uwo munsi, shyiraho itsinda rishya, urikoreshe uwo munsi ugeze.`,
  ] as const

/**
 * Shown as help under the end date once one is entered, while the notice for a start date shows
 * only for a day after today. ISO days sort as text in date order, so a plain comparison is enough
 * there.
 */
const notAfter = (day: string) =>
  [
    `After ${day}, products with this group can’t be sold.`,
    `Nyuma ya ${day}, ibicuruzwa bifite iri tsinda ntibizashobora kugurishwa.`,
  ] as const

/**
 * A group is never changed in place: each save is a new revision, for the sales that follow. What is saved leaves the form,
 * or the next group would be typed over it.
 */
export function GroupEditor({ policy: { groups, reload } }: { readonly policy: TaxPolicy }) {
  const api = useApi()
  const { l } = useText()
  const [run, busy] = useAction()
  // groupFormOf makes the starting values as well as those of a chosen group; called without a
  // group, it gives the form for a new one.
  const { values, field, set, refill } = useFields(groupFormOf)
  // Gives undefined for the empty id, which is how both filling the form and saving tell a new
  // group from an existing one.
  const groupOf = (wanted: string) => groups.find(({ id }) => id === wanted)
  // A name of spaces alone doesn't count, so it keeps the save button disabled.
  const isNamed = values.name.trim() !== ''
  const { data: profiles } = useLoad(() => api.tenders.taxProfiles(), [api])
  // The form's own value wins once it is set, also when it is false, since ?? passes over only
  // null and undefined. Otherwise the default tax profile's price mode decides. While the profiles
  // load, or if none is the default, the result is false.
  const inclusive = values.inclusive ?? profiles?.find(isDefaultProfile)?.priceMode === 'inclusive'

  const save = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    run(async () => {
      // The resolved inclusive replaces the form's value, which may still be undefined, so that
      // what is saved equals what the checkbox shows. The existing group goes along as the base of
      // a new revision.
      await api.taxPolicy.saveGroup(groupDraft({ ...values, inclusive }, groupOf(values.id)))
      // Runs only after a successful save, so a failed one leaves the typed values in place. It
      // comes before the reload, so the form is emptied even if that fails.
      refill(groupFormOf())
      await reload()
      toast.success(l('Tax policy saved', 'Amategeko y’umusoro yabitswe'))
    })
  }
  // Inactive groups stay in the list, so they can be chosen and made active again. Revision 3 of
  // an inactive group A reads "A · v3 · inactive".
  const known = groups.map(
    ({ id, name, revision, isActive }): Option => [id, `${name} · v${revision}${isActive ? '' : ' · inactive'}`],
  )
  return (
    <Panel title={l('Tax groups and components', 'Amatsinda y’imisoro n’amategeko yayo')}>
      <form className="stack" onSubmit={save}>
        <div className="fields">
          <SelectField
            label={l('Edit existing group or create new', 'Hitamo itsinda ririho cyangwa shyiraho rishya')}
            wide
            options={[['', '+ New tax group'], ...known]}
            value={values.id}
            onChange={(id) => set(groupFormOf(groupOf(id)))}
          />
          <Field label={l(...texts.name)} maxLength={120} {...field('name')} />
          <SelectField
            label={l(...texts.treatment)}
            options={TAX_TREATMENTS_V24.map((treatment) => [treatment, spaced(treatment)] as const)}
            value={values.treatment}
            onChange={(treatment) => set(withTreatment(treatment))}
          />
          <Field label={l('Description', 'Ibisobanuro')} wide maxLength={1000} {...field('description')} />
          <DateField label={l('Effective from', 'Guhera')} required {...field('effectiveFrom')} />
          <DateField
            label={l('Effective to (optional)', 'Kugeza (bidategetswe)')}
            help={values.effectiveTo && l(...notAfter(formatDay(values.effectiveTo)))}
            {...field('effectiveTo')}
          />
          {values.effectiveFrom > todayIsoDate() && (
            <div className="wide">
              <Notice type="warning" message={l(...notYet(formatDay(values.effectiveFrom)))} />
            </div>
          )}
          <Checkbox label={l(...texts.mode)} {...field('inclusive')} value={inclusive} />
          <Checkbox
            label={l('Active policy', 'Itsinda rikora')}
            help={
              !values.isActive &&
              l('Products with this group can’t be sold.', 'Ibicuruzwa bifite iri tsinda ntibishobora kugurishwa.')
            }
            {...field('isActive')}
          />
        </div>
        {values.treatment === 'STANDARD_RATED' && <Components {...field('components')} />}
        <div className="tax-foot">
          {!isNamed && (
            <small className="muted small">{l('Enter the tax group name', 'Andika izina ry’itsinda')}</small>
          )}
          <Button type="submit" look="primary" disabled={!isNamed} busy={busy}>
            {values.id ? l('Save new group revision', 'Vugurura itsinda') : l(...texts.create)}
          </Button>
        </div>
      </form>
    </Panel>
  )
}

/**
 * The shape matches what field('components') passes in, so the rows work like any other field of
 * the form.
 */
interface ComponentsProps {
  readonly value: readonly ComponentRow[]
  readonly onChange: (rows: readonly ComponentRow[]) => void
}

/**
 * Holds no rows of its own. Removing is disabled at one row and adding at MOST_COMPONENTS, so
 * editing here stays between those bounds. The order of the rows carries meaning, as a compound
 * component builds on the ones before it.
 */
function Components({ value: rows, onChange }: ComponentsProps) {
  const { l } = useText()
  // Binds one property of one row to an input. Only the first row shows its labels, which then
  // serve as column heads; the labels of the others are hidden.
  const field = <Name extends keyof ComponentRow>(row: ComponentRow, name: Name) => ({
    value: row[name],
    // The row is found by object identity and replaced by a copy, while the other rows stay the
    // same objects. Changing a row in place would leave the form's state unaware of it.
    onChange: (value: ComponentRow[Name]) =>
      onChange(rows.map((other) => (other === row ? { ...row, [name]: value } : other))),
    labelHidden: row !== rows[0],
  })
  // The new key is one above the last row's, so it stays unique as long as keys rise down the
  // list. With keys 1, 2 and 3, removing the second leaves 1 and 3, and the next row gets 4;
  // counting the rows would give 3 twice.
  const add = () => onChange([...rows, { key: (rows.at(-1)?.key ?? 0) + 1, name: '', rate: '', base: 'NET' }])
  return (
    <section className="tax-components">
      <h3>
        {l('Tax components', 'Ibigize umusoro')} ({rows.length}/{MOST_COMPONENTS})
      </h3>
      {rows.map((row) => (
        <div key={row.key} className="tax-component">
          <Field label={l('Component name', 'Izina ry’umusoro')} maxLength={120} {...field(row, 'name')} />
          <NumberField label={l(...texts.rate)} {...field(row, 'rate')} />
          <SelectField
            label={l('Calculation base', 'Uko umusoro ubarwa')}
            options={[
              ['NET', 'Net amount'],
              ['NET_PLUS_PRIOR', 'Net + prior components (compound)'],
            ]}
            {...field(row, 'base')}
          />
          <IconButton
            icon="close"
            label={l('Remove', 'Kuraho')}
            disabled={rows.length === 1}
            {...removal(() => onChange(rows.filter((other) => other !== row)), row.name, row.rate)}
          />
        </div>
      ))}
      <div>
        <AddLine size="small" icon="add" disabled={rows.length >= MOST_COMPONENTS} onAdd={add}>
          {l('Add tax component', 'Ongeraho umusoro')}
        </AddLine>
      </div>
      <p className="muted small">
        {l(
          'Components are calculated in the order shown. Compound components are not supported with tax-inclusive prices.',
          'Imisoro ibarwa mu buryo bukurikirana hejuru. Imisoro yikubye ntishyigikiwe mu giciro kirimo umusoro.',
        )}
      </p>
    </section>
  )
}
