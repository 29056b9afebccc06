import { Checkbox, DateField, Field, NumberField, SelectField, type useEdits, useText } from '../../../kit/index.ts'
import type { emptyTaxProfile } from './taxProfileForm.ts'

type Editor = ReturnType<typeof useEdits<ReturnType<typeof emptyTaxProfile>>>

/** The one treatment whose rate the law sets and the owner must look up. */
const STANDARD = 'Standard-rated VAT'

export function TaxProfileFields({ editor: { values, field, set } }: { readonly editor: Editor }) {
  const { l } = useText()
  return (
    <div className="fields">
      <SelectField
        label={l('Treatment naming shortcut', 'Hitamo izina ry’uburyo')}
        options={[
          ['', l('Choose or enter your own name', 'Hitamo cyangwa wandike izina')],
          [STANDARD, l('Standard-rated VAT — enter applicable rate', 'TVA isanzwe — andika igipimo')],
          ['Zero-rated', l('Zero-rated', 'Igipimo cya zero')],
          ['Exempt', l('Exempt', 'Gusonerwa')],
          ['No tax', l('No tax / non-taxable', 'Nta musoro')],
        ]}
        value=""
        onChange={(name) => set({ name, rate: name === STANDARD ? '' : '0' })}
      />
      <Field label={l('Tax name', 'Izina ry’umusoro')} required maxLength={100} {...field('name')} />
      <NumberField label={l('Rate (%)', 'Igipimo (%)')} required min={0} max={100} step={0.01} {...field('rate')} />
      <SelectField
        label={l('Price mode', 'Uko igiciro kibarwa')}
        options={[
          ['exclusive', l('Tax added to price', 'Umusoro wiyongera ku giciro')],
          ['inclusive', l('Tax included in price', 'Umusoro uri mu giciro')],
        ]}
        {...field('priceMode')}
      />
      <DateField label={l('Effective from', 'Itangira')} required {...field('effectiveFrom')} />
      <DateField
        label={l('Effective to (optional)', 'Irangira (si ngombwa)')}
        min={values.effectiveFrom}
        {...field('effectiveTo')}
      />
      <Checkbox label={l('Active for new work', 'Ikoreshwe ku bikorwa bishya')} {...field('isActive')} />
      <Checkbox label={l('Default for new work', 'Ibanze ku bikorwa bishya')} {...field('isDefault')} />
    </div>
  )
}
