/*
 * Lets the owner choose the base currency and the currencies in use. Both controls read the one
 * list held by the form and report back through setBase and setEnabled, so a change in either
 * shows in the other at the next render. The base has its chip fixed, since it must stay enabled.
 */
import { SelectField, ToggleChips, useText } from '../../../kit/index.ts'
import { baseOf, type SettingsForm } from '../useSettingsForm.ts'
import { SubHeading } from './SubHeading.tsx'

export function CurrencySettingsSection({
  form: { values, currencies, setBase, setEnabled },
}: {
  readonly form: SettingsForm
}) {
  const { l } = useText()
  // Serves twice: as the source of the choices for the base, and as the chips that are on. An
  // enabled currency with a decimalPrecision of 2 that is not the base has its chip on, yet is
  // missing from the choices for the base.
  const enabled = currencies.filter(({ isEnabled }) => isEnabled)
  // The books count whole units. A currency with decimals may stay the base of an older business, but not become one.
  const bases = enabled.filter(
    ({ code, isBase, decimalPrecision }) => decimalPrecision === 0 || isBase || code === values.currency,
  )
  const title = l('Business currencies', 'Amafaranga akoreshwa mu bucuruzi')
  // If the list holds no base, the select gets an empty code.
  return (
    <>
      <SubHeading
        title={title}
        help={l(
          'RWF is the launch base currency. Enable USD or CNY when you buy in those currencies; historical transactions keep the rate used at the time.',
          'RWF ni ryo faranga ry’ibanze ry’ubucuruzi. Fungura USD cyangwa CNY igihe ugura muri ayo mafaranga; transaction ya kera igumana rate yakoreshejwe.',
        )}
      />
      <div className="fields">
        <SelectField
          label={l('Base / reporting currency', 'Ifaranga ry’ibanze / raporo')}
          options={bases.map(({ code, name }) => [code, `${code} · ${name}`])}
          value={baseOf(currencies)?.code ?? ''}
          onChange={setBase}
        />
        <p className="level muted small">
          {l(
            'Management reporting consolidates into the base currency while every transaction preserves its original currency.',
            'Raporo z’ubuyobozi zihuzwa mu ifaranga ry’ibanze; buri transaction igumana currency yayo.',
          )}
        </p>
      </div>
      <ToggleChips
        label={title}
        options={currencies.map(({ code, name, isBase }) => [code, `${code} · ${name}${isBase ? ' · Base' : ''}`])}
        values={enabled.map(({ code }) => code)}
        fixed={currencies.filter(({ isBase }) => isBase).map(({ code }) => code)}
        fixedHint={l('The base currency cannot be disabled', 'Ifaranga ry’ibanze ntirishobora kuzimwa')}
        onChange={setEnabled}
      />
    </>
  )
}
