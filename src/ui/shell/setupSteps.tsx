/*
 * Draws the steps of the setup wizard: the business, its owner, and the look and starting
 * workspace. The steps keep no values of their own. Each receives the same kind of form and binds
 * its inputs by spreading `field(key)`, so whatever is typed lives in the form that the caller
 * holds. Between them they bind each key of the setup except `language`. Wording used only here
 * comes from `useSetupTexts` or inline pairs, and shared wording comes from the dictionary through
 * `t`.
 */
import { BackgroundField, ChoiceCards, Field, Icon, PasswordField, SelectField, Switch, useText } from '../kit/index.ts'
import { activitiesOf, businessCategories } from './businessCategories.ts'
import type { BusinessModel, Preset, SetupForm } from './setupForm.ts'

/** The wizard's own words; those that other screens share are in the dictionary. */
export function useSetupTexts() {
  // A hook, because it calls `useText`, so it must be called at the top level of a component or
  // another hook, never inside a condition or a callback.
  const { t, l } = useText()
  // The two `satisfies Record` checks tie the words to the setup's unions: a new business model or
  // preset does not compile until it has its text here. The key order of `presets` matters too, as
  // `AppearanceStep` lists its options in that order.
  return {
    category: l('Business category', 'Icyiciro cy’ubucuruzi'),
    categories: businessCategories.map(({ name }) => l(...name)),
    preset: l('Starting workspace', 'Uburyo bwo gutangira'),
    models: {
      retail: {
        title: t('businessRetail'),
        help: l(
          'Buy, stock, quote, tender and sell goods — suitable for general trading, wholesale, distribution, shops and supermarkets.',
          'Gura, bika, kora devis n’amasoko, ugurishe kandi ukurikirane stock — bikwiriye general trading, wholesale, distribution n’amaduka.',
        ),
      },
      cafe: {
        title: t('businessCafe'),
        help: l(
          'Buy raw materials, prepare menu items through recipes, and sell prepared products. No bottled drinks or packaged goods.',
          'Gura raw materials, utegure menu ukoresheje recipes, hanyuma ugurishe ibyateguwe. Nta binyobwa byo mu macupa n’ibipfunyitse.',
        ),
      },
      hybrid: {
        title: t('businessHybrid'),
        help: l(
          'Combine normal stocked goods with prepared menu items in one business: bar, restaurant.',
          'Huza ibicuruzwa bisanzwe bya stock n’ibitegurwa kuri menu ahantu hamwe: bar, restaurant.',
        ),
      },
    } satisfies Record<BusinessModel, { title: string; help: string }>,
    presets: {
      standard: l('Standard operations', 'Bisanzwe'),
      fast_cashier: l('Fast cashier', 'Kwihutisha kugurisha'),
      inventory_focus: l('Inventory focused', 'Kwibanda ku bubiko'),
      service_focus: l('Service / café', 'Serivisi / café'),
    } satisfies Record<Preset, string>,
  }
}

/**
 * Both category fields take free text, and their lists are only suggestions. Those for the
 * subcategory are worked out on each render from the category currently in the form, so they
 * follow it as it changes. They pass through a `Set` because two activities may read the same in
 * the chosen language, and the list should offer that wording once. The business model is a
 * separate choice from the category and is the one that navigation.ts checks: `retail` leaves out
 * the menu and orders pages, while `cafe` and `hybrid` keep them.
 */
export function BusinessStep({ form: { values, field } }: { form: SetupForm }) {
  const { t, l } = useText()
  const words = useSetupTexts()
  // Used twice, as the visible heading and as the label of the choice cards, so that the two
  // agree.
  const modelHeading = l('Business operating model', 'Uburyo ubucuruzi bukora')
  return (
    <>
      <div className="fields">
        <Field
          label={t('businessName')}
          wide
          {...field('shopName')}
          maxLength={120}
          placeholder="Corner Café"
          autoFocus
        />
        <Field
          label={words.category}
          {...field('businessCategory')}
          maxLength={80}
          placeholder={l('e.g. Trading & distribution', 'urugero: Ubucuruzi & ikwirakwiza')}
          suggestions={words.categories}
          help={l(
            'Choose a suggested category or type your own. ORVANTA is designed to grow across many kinds of businesses.',
            'Hitamo icyiciro kiri ku rutonde cyangwa wandike icyawe. ORVANTA ishobora kwaguka ku bwoko bwinshi bw’ubucuruzi.',
          )}
        />
        <Field
          label={l('Business subcategory (optional)', 'Icyiciro cyihariye (si ngombwa)')}
          {...field('businessSubcategory')}
          maxLength={100}
          placeholder={l('e.g. General trading & tenders', 'urugero: Ubucuruzi rusange & amasoko')}
          suggestions={[...new Set(activitiesOf(values.businessCategory).map((name) => l(...name)))]}
          help={l(
            'Choose a relevant example or type your own more specific activity.',
            'Hitamo urugero ruhuye n’ubucuruzi bwawe cyangwa wandike urwawe.',
          )}
        />
      </div>
      <div>
        <h3>{modelHeading}</h3>
        <p className="muted small">
          {l(
            'Category describes what you do; this model controls the ORVANTA workflows available at this location.',
            'Icyiciro gisobanura ibyo ukora; ubu buryo bugena workflows ORVANTA izakoresha.',
          )}
        </p>
      </div>
      <ChoiceCards
        label={modelHeading}
        {...field('businessType')}
        choices={[
          { value: 'retail', icon: 'inventory', ...words.models.retail },
          { value: 'cafe', icon: 'menu', ...words.models.cafe },
          { value: 'hybrid', icon: 'dashboard', ...words.models.hybrid },
        ]}
      />
      <Switch
        label={l('Do you operate from more than one location?', 'Mukorera ahantu harenze hamwe?')}
        help={
          values.multipleLocations
            ? l(
                'ORVANTA will start with one main location. Add the others later in Corvanet.',
                'ORVANTA izatangirana na location nyamukuru. Izindi uzazongeramo muri Corvanet.',
              )
            : l(
                'Not now — one default location will be created automatically.',
                'Si ubu — location imwe izashyirwaho mu buryo bwikora.',
              )
        }
        {...field('multipleLocations')}
      />
    </>
  )
}

/**
 * The username starts out as a proposal, `owner`. While `changes.username` is empty the input
 * carries `data-replaced`; once it holds something, the expression gives `undefined` and React
 * omits the attribute. A plain `false` would not do, since React writes it out as
 * `data-replaced="false"`, which a selector for the bare attribute still matches. Capitalisation
 * and spell checking are off because a username is not prose, and `new-password` tells the browser
 * that a password is being chosen, not recalled.
 */
export function OwnerStep({ form: { changes, field } }: { form: SetupForm }) {
  const { t } = useText()
  return (
    <>
      <Field label={t('ownerFullName')} {...field('fullName')} maxLength={120} autoFocus />
      <Field
        label={t('username')}
        {...field('username')}
        // What is proposed is replaced. What was typed is mended.
        data-replaced={!changes.username || undefined}
        maxLength={40}
        autoComplete="username"
        autoCapitalize="none"
        spellCheck={false}
      />
      <PasswordField
        label={t('password')}
        {...field('password')}
        maxLength={256}
        placeholder={t('passwordMinimum')}
        autoComplete="new-password"
      />
    </>
  )
}

/**
 * `Object.entries` types its keys as plain strings, so the cast restores `Preset` for the select.
 * It holds because `presets` is checked against exactly those keys. The closing notice is fixed
 * text: it appears whatever the fields contain and tests nothing.
 */
export function AppearanceStep({ form: { field } }: { form: SetupForm }) {
  const { t, l } = useText()
  const words = useSetupTexts()
  // The first field of each step has `autoFocus`, which React applies when the field is mounted,
  // so typing can begin without a click.
  return (
    <>
      <SelectField
        label={words.preset}
        {...field('workspacePreset')}
        autoFocus
        options={Object.entries(words.presets) as [Preset, string][]}
        help={l(
          'ORVANTA will also prepare relevant default units for your business.',
          'ORVANTA izashyiraho n’ibipimo bisanzwe bijyanye n’ubucuruzi bwawe.',
        )}
      />
      <Switch
        label={l('Add editable starter examples', 'Shyiramo amakuru y’icyitegererezo')}
        help={l(
          'Examples are inactive, cannot be sold accidentally, and can be edited or removed.',
          'Ibi ni iby’igerageza gusa, ntibikorwa mu kugurisha kandi ushobora kubihindura cyangwa kubikuraho.',
        )}
        {...field('seedStarterData')}
      />
      <div className="fields">
        <Field label={t('primaryColor')} type="color" {...field('primaryColor')} />
        <Field label={t('secondaryColor')} type="color" {...field('secondaryColor')} />
      </div>
      <BackgroundField {...field('backgroundTheme')} />
      <Switch label={t('showStockAtSetup')} help={t('showStockAtSetupHelp')} {...field('salespersonShowStock')} />
      <div className="notice success">
        <Icon name="check" />
        <div>
          <b>{t('readyToCreate')}</b>
          <br />
          {t('readyToCreateHelp')}
        </div>
      </div>
    </>
  )
}
