/*
 * Lists the tax profiles and lets the user add one. The profiles belong to the workspace's choices
 * and not to the tender, so after a save the choices are loaded again and the table follows from
 * them. The form keeps its own values and sends the rate as a percentage, while the table formats
 * basis points.
 */
import { formatTaxRate } from '../../../../shared/format/numbers.ts'
import { emptyTaxProfile } from '../../../backoffice/settings/panels/taxProfileForm.ts'
import { formatDay, utcTodayIsoDate } from '../../../kit/format/dates.ts'
import {
  Checkbox,
  type Column,
  Field,
  Notice,
  NumberField,
  PagedTable,
  Panel,
  SelectField,
  toast,
  useApi,
  useFields,
} from '../../../kit/index.ts'
import type { TenderChoices } from '../useTenderChoices.ts'
import { useTenderText } from '../words.tsx'
import { useWorkspace } from '../workspace.ts'
import { Editor } from './parts.tsx'

export function TaxSection() {
  const { l, say } = useTenderText()
  const { choices } = useWorkspace()
  const columns: Column<TenderChoices['taxProfiles'][number]>[] = [
    { title: l('Profile', 'Uburyo'), cell: ({ name }) => <b className="strong">{name}</b> },
    { title: l('Rate', 'Igipimo'), number: true, cell: ({ rateBps }) => formatTaxRate(rateBps) },
    {
      title: l('Price mode', 'Uko igiciro kibarwa'),
      // Whatever isn't "inclusive" is shown as added to the price.
      cell: ({ priceMode }) =>
        priceMode === 'inclusive'
          ? l('Included in price', 'Uri mu giciro')
          : l('Added to price', 'Wiyongera ku giciro'),
    },
    { title: l('Default', 'Ibanza'), cell: ({ isDefault }) => say(isDefault ? 'Yes' : 'No') },
    { title: l('Effective from', 'Gitangira'), cell: ({ effectiveFrom }) => formatDay(effectiveFrom) },
  ]
  const title = l('Tax settings', 'Imisoro')
  return (
    <>
      <Notice
        type="info"
        message={l(
          'Tax profiles calculate commercial tax and preserve the rate used on each transaction. ORVANTA is not yet connected to RRA EBM/EIS.',
          'Uburyo bw’umusoro bubara umusoro w’ubucuruzi kandi bukabika igipimo cyakoreshejwe kuri buri gikorwa. ORVANTA ntirahuzwa na RRA EBM/EIS.',
        )}
      />
      <Panel flush title={title}>
        <PagedTable label={title} columns={columns} rows={choices.taxProfiles} empty={null} />
      </Panel>
      <ProfileEditor />
    </>
  )
}

/** Every save makes a new profile; the settings page changes the old ones. */
function ProfileEditor() {
  const api = useApi()
  const { l } = useTenderText()
  // "run" is used here instead of the "change" of the tender forms; the reload and the message are
  // therefore up to "save" itself.
  const { run, reloadChoices } = useWorkspace()
  const { values, field, set } = useFields(emptyTaxProfile)
  // The order matters: a failed request throws before the default mark is cleared, so the form
  // still holds what was typed for another try. The message comes last, once the choices have been
  // reloaded.
  const save = async () => {
    const { name, rate, priceMode, isDefault } = values
    // The rate is still text here, so only an empty field is refused. A typed "0" is non-empty and
    // goes through as a rate of zero.
    if (!rate) throw new Error(l('Enter the applicable tax rate.', 'Shyiramo igipimo cy’umusoro gikwiye.'))
    // Sent as a percentage: "18" becomes 18, which the table would hold as 1800 basis points. The
    // field's step of 0.01 is one basis point.
    const profile = { name, priceMode, isDefault, ratePercent: Number(rate) }
    // The profile is active at once and takes effect on the current UTC day, which around midnight
    // can differ from the local date.
    await api.tenders.saveTaxProfile({ ...profile, effectiveFrom: utcTodayIsoDate(), isActive: true })
    // The next one is often for a single bid, and would become the tax of the whole shop.
    set({ isDefault: false })
    // Without this the new profile would be missing from the table above, which reads the choices
    // already loaded.
    await reloadChoices()
    toast.step(l('Tax profile saved', 'Uburyo bw’umusoro bwabitswe'))
  }
  // The help under the checkbox appears only while it is ticked, and follows the other fields.
  // Exclusive at 18 says that customers pay it on top; exclusive with 0 or an empty rate, and
  // inclusive at whatever rate, give the other sentence.
  return (
    <Editor
      title={l('Tax profile', 'Uburyo bw’umusoro')}
      submitLabel={l('Save tax profile', 'Bika uburyo bw’umusoro')}
      onSubmit={() => run(save)}
    >
      <div className="fields three">
        <Field label={l('Name', 'Izina')} {...field('name')} />
        <NumberField label={l('Rate (%)', 'Igipimo (%)')} step={0.01} {...field('rate')} />
        <SelectField
          label={l('Price mode', 'Uko igiciro kibarwa')}
          options={[
            ['exclusive', l('Tax added to price', 'Umusoro wiyongera ku giciro')],
            ['inclusive', l('Tax included in price', 'Umusoro uri mu giciro')],
          ]}
          {...field('priceMode')}
        />
      </div>
      <Checkbox
        label={l('Use as default for new tenders', 'Bikoreshe nk’ibanze ku masoko mashya')}
        help={
          values.isDefault &&
          (values.priceMode === 'exclusive' && Number(values.rate) > 0
            ? l('Customers at the till then pay it on top, too.', 'Abakiriya bo kuri till na bo bazawongera ku giciro.')
            : l('Sales at the till then have it, too.', 'Ibigurishirizwa kuri till na byo bizawugira.'))
        }
        {...field('isDefault')}
      />
    </Editor>
  )
}
