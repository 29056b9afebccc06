/*
 * Draws the inputs of the tax profile editor and explains what the chosen values lead to. It keeps
 * no state: the editor comes from the parent, and changes go back through its field and set. The
 * two ticks are not shown as typed but as withTicks works them out, and the hints below the
 * default tick build on the same result.
 */
import { joined } from '../../../../shared/format/joined.ts'
import { formatDay, todayIsoDate } from '../../../kit/format/dates.ts'
import { Checkbox, DateField, Field, NumberField, SelectField, type useEdits, useText } from '../../../kit/index.ts'
import { usePriceExample } from '../../../trading/words.tsx'
import { type TaxProfileForm, withTicks } from './taxProfileForm.ts'

/**
 * useEdits is imported as a type alone, to name the editor that it returns for this form.
 */
type Editor = ReturnType<typeof useEdits<TaxProfileForm>>

/** The one treatment whose rate the law sets and the owner must look up. */
const STANDARD = 'Standard-rated VAT'

interface Props {
  /**
   * Owned by the parent, which also saves from it.
   */
  readonly editor: Editor
  /**
   * Whether a profile named "No tax" exists already; if not, the hint says to add it first.
   */
  readonly hasNoTax: boolean
}

export function TaxProfileFields({ editor: { values, field, set }, hasNoTax }: Props) {
  const { l } = useText()
  // The rate goes from percent to whole hundredths of a percent: "18" gives 1800 and "18.25" gives
  // 1825. Rounding removes floating-point remains, as 0.07 * 100 is 7.000000000000001. An empty
  // rate counts as 0.
  const example = usePriceExample({ rateBps: Math.round(Number(values.rate) * 100), priceMode: values.priceMode })
  // The parent runs the same function before it saves, so the ticks on the screen are the ones
  // that are sent.
  const { isHeld, isActive, isDefault } = withTicks(values)
  // A held default with a rate above zero cannot just be unticked to stop charging tax, so the
  // hint names the way out.
  const chargesAll = isHeld && Number(values.rate) > 0
  const firstDay = formatDay(values.effectiveFrom)
  // The shortcut's own value stays empty, which makes it a menu that fills in name and rate: the
  // standard treatment clears the rate so that it must be typed, the others set "0". On both
  // ticks, value and disabled must follow the field spread, or the raw value would win over the
  // worked-out one.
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
        help={example}
        {...field('priceMode')}
      />
      <DateField label={l('Effective from', 'Itangira')} required {...field('effectiveFrom')} />
      <DateField
        label={l('Effective to (optional)', 'Irangira (si ngombwa)')}
        min={values.effectiveFrom}
        {...field('effectiveTo')}
      />
      <Checkbox
        label={l('Active for new work', 'Ikoreshwe ku bikorwa bishya')}
        {...field('isActive')}
        value={isActive}
        disabled={isHeld}
      />
      <Checkbox
        label={l('Default for new work', 'Ibanze ku bikorwa bishya')}
        help={joined(
          ' ',
          isDefault &&
            values.effectiveFrom > todayIsoDate() &&
            l(
              `This leaves sales without tax until ${firstDay}, unless tax groups are in use. If a rate changes on that day, save it only then.`,
              `Butuma kugurisha bikorwa nta musoro kugeza ku wa ${firstDay}, keretse hakoreshwa amatsinda y’imisoro. Niba igipimo kizahinduka kuri uwo munsi, ukibike uwo munsi ugeze.`,
            ),
          isHeld &&
            l(
              'Both stay ticked until “Default for new work” is ticked in another profile.',
              'Byombi bigumaho kugeza “Ibanze ku bikorwa bishya” ishyizwe ku bundi buryo.',
            ),
          chargesAll && l('To charge no tax, tick it in “No tax”.', 'Niba utaka umusoro, yishyire kuri “No tax”.'),
          chargesAll && !hasNoTax && l('First add that profile.', 'Banza ubwongeremo.'),
        )}
        {...field('isDefault')}
        value={isDefault}
        disabled={isHeld || !isActive}
      />
    </div>
  )
}
