/*
 * Edits who the business is and how it looks: name, logo, trade, contacts, language and colours.
 * It keeps no state of its own; inputs read from the shared form and write back to it through
 * field or set. Hints and the preview are worked out from the values in the form at each render,
 * so they follow the typing.
 */
import { joined } from '../../../../shared/format/joined.ts'
import type { BusinessSettings } from '../../../bridge.ts'
import { brandPalette } from '../../../kit/format/colors.ts'
import {
  BackgroundField,
  Badge,
  BrandPreview,
  Field,
  FieldFrame,
  Icon,
  SelectField,
  useText,
} from '../../../kit/index.ts'
import { useSetupTexts } from '../../../shell/setupSteps.tsx'
import type { SettingsForm } from '../useSettingsForm.ts'
import { LogoUploader } from './LogoUploader.tsx'

export function BusinessAppearanceSection({ form }: { readonly form: SettingsForm }) {
  const { t, l } = useText()
  // The labels and choices come from the setup steps, so both places offer the same words. The
  // help below the business type is looked up in models by the chosen type.
  const { category, categories, models, presets } = useSetupTexts()
  const { values, field } = form
  // These settings may be null, which a text input cannot show. The value stands after the spread
  // so that it replaces the null with an empty text; the other way round, the null would win.
  const optional = (name: 'businessSubcategory' | 'contactPhone' | 'contactEmail' | 'tin' | 'address') => ({
    ...field(name),
    value: values[name] ?? '',
  })
  // Told to the owner but not editable here. A missing profile and "none" both read as no examples
  // added.
  const starter = values.starterDataProfile
  return (
    <>
      <Field label={t('shopName')} required {...field('shopName')} />
      <LogoUploader form={form} />
      <div className="fields">
        <Field
          label={category}
          help={joined(
            ' ',
            l(
              'These choices remain editable as your business evolves.',
              'Ibi bishobora guhindurwa igihe cyose uko ubucuruzi bwawe bukura.',
            ),
            !values.quotationsCreateEnabled &&
              l('For quotations, choose “Trading & distribution”.', 'Kuri devis, hitamo “Ubucuruzi & ikwirakwiza”.'),
          )}
          required
          maxLength={80}
          suggestions={categories}
          {...field('businessCategory')}
        />
        <Field
          label={l('Business subcategory', 'Icyiciro cyihariye')}
          maxLength={100}
          {...optional('businessSubcategory')}
        />
        <SelectField
          label={l('Workspace preference', 'Uburyo bw’akazi')}
          options={Object.entries(presets) as [BusinessSettings['workspacePreset'], string][]}
          {...field('workspacePreset')}
        />
        <p className="level muted small">
          {starter && starter !== 'none'
            ? l('Starter examples created for: ', 'Urugero rwatangijwe: ') + starter
            : l('No starter examples were added.', 'Nta makuru y’icyitegererezo yashyizwemo.')}
        </p>
        <Field label={t('phone')} {...optional('contactPhone')} />
        <Field label={t('email')} type="email" {...optional('contactEmail')} />
        <Field
          label={t('tin')}
          help={
            !values.tin &&
            l('Receipts made without it never get it.', 'Inyemezabuguzi zakozwe itariho ntizishobora kuyihabwa nyuma.')
          }
          {...optional('tin')}
        />
        <Field label={t('address')} {...optional('address')} />
        <SelectField
          label={t('language')}
          options={[
            ['en', t('english')],
            ['rw', t('kinyarwanda')],
          ]}
          {...field('language')}
        />
        <SelectField
          label={t('businessType')}
          options={[
            ['retail', t('businessRetail')],
            ['cafe', t('businessCafe')],
            ['hybrid', t('businessHybrid')],
          ]}
          help={models[values.businessType].help}
          {...field('businessType')}
        />
      </div>
      <Colours form={form} />
    </>
  )
}

/**
 * The inputs here are plain elements that hand over an event, so the new colour is taken out of it
 * and written with set, not through the handlers of field.
 */
function Colours({ form: { values, field, set } }: { readonly form: SettingsForm }) {
  const { t, l } = useText()
  // Worked out anew at each render, so the badge on the primary colour changes while the owner
  // picks.
  const { primaryAdjusted } = brandPalette(values.primaryColor, values.secondaryColor)
  // Called as a function and not used as a component. A component declared inside this one would
  // be a new type at each render, and React would rebuild the input while it is in use. The code
  // beside the input is in capitals for display alone: "#1a2b3c" reads "#1A2B3C" and is stored as
  // picked.
  const picker = (name: 'primaryColor' | 'secondaryColor', adjusted: boolean) => (
    <FieldFrame label={t(name)}>
      {(ids) => (
        <span className="settings-colour">
          <input
            {...ids}
            type="color"
            className="input"
            value={values[name]}
            onChange={(event) => set({ [name]: event.target.value })}
          />
          <span className="num">{values[name].toUpperCase()}</span>
          <Badge tone={adjusted ? 'info' : 'good'}>
            {adjusted ? l('Auto-protected', 'Irarindwa') : l('Readable', 'Irasomeka')}
          </Badge>
        </span>
      )}
    </FieldFrame>
  )
  // Only the primary colour can show as adjusted; the secondary is passed false. The preview takes
  // the form's values as its look, and an empty shop name gives way to the sample text.
  return (
    <>
      <div className="fields">
        {picker('primaryColor', primaryAdjusted)}
        {picker('secondaryColor', false)}
      </div>
      <div className="settings-box">
        <Icon name="check" />
        <div>
          <h3>{l('Readability protection', 'Kurinda isomeka ry’amabara')}</h3>
          <p className="muted small">
            {l(
              'Choose the business brand colors freely. ORVANTA keeps the selected brand colors, automatically chooses readable foreground text, and safely strengthens a very light primary only where it is used as text on light surfaces.',
              'Hitamo amabara y’ikigo uko ushaka. ORVANTA iyagumana nk’amabara ya brand, ariko ihitamo ibara ry’inyuguti riboneka neza kandi igakomeza primary color mu buryo busomeka ku gice cyera.',
            )}
          </p>
        </div>
      </div>
      <div className="fields">
        <BackgroundField help={t('backgroundHelp')} {...field('backgroundTheme')} />
        <BrandPreview name={values.shopName || t('shopPreview')} look={values} />
      </div>
    </>
  )
}
