/*
 * Leads an owner through three form steps and sends everything in one createOwner call from the
 * last. The field values live in the outer component and pass down to each step, so moving back
 * and forth keeps what was typed. Their language value also feeds the text provider, so a change
 * of language on the form reaches the texts around it. When the call succeeds, the values that
 * were sent replace the form with a summary, whose button calls onDone.
 */
import './setup.css'
import { type FormEvent, type KeyboardEvent, useState } from 'react'
import { dotted } from '../../shared/format/joined.ts'
import { quillMart } from '../bridge.ts'
import { goToNext } from '../kit/hands/nextField.ts'
import {
  BrandPreview,
  Button,
  Facts,
  Icon,
  type Language,
  Notice,
  Select,
  TextProvider,
  useAction,
  useFields,
  usePageError,
  useText,
} from '../kit/index.ts'
import { translateProfile } from './businessCategories.ts'
import { Brand, EntryCard } from './EntryCard.tsx'
import { emptySetup, type Setup, type SetupForm } from './setupForm.ts'
import { AppearanceStep, BusinessStep, OwnerStep, useSetupTexts } from './setupSteps.tsx'

interface OwnerSetupWizardProps {
  readonly language: Language
  /**
   * Called by the button of the summary, not by the creation itself, so the owner sees what was
   * stored first.
   */
  readonly onDone: () => void
}

/** Creates a business on this computer in three steps. Nothing is stored before the last button. */
export function OwnerSetupWizard({ language, onDone }: OwnerSetupWizardProps) {
  // The given language comes after the empty values and so wins over theirs. The form is held here
  // because the text provider above the steps needs its language too.
  const form = useFields<Setup>({ ...emptySetup, language })
  // Undefined until the creation has succeeded. It is also the switch between the steps and the
  // summary.
  const [created, setCreated] = useState<Setup>()
  return (
    <TextProvider lang={form.values.language}>
      {created ? <SetupDone setup={created} onDone={onDone} /> : <SetupSteps form={form} onCreated={setCreated} />}
    </TextProvider>
  )
}

/**
 * Steps count from 1, so this is both their number and the last of them. The step names and
 * stepHelp hold one entry for each and must grow with it.
 */
const LAST = 3
/** What Enter leaves. It opens lists and colours, and presses other buttons. */
const answers = 'input:not([type="color"]), [aria-pressed="true"]'

/** Enter goes on to the next field, and at last to “Continue”. The business is created by its button alone. */
function goOn(event: KeyboardEvent): void {
  const { key, target } = event
  if (key !== 'Enter' || !(target instanceof Element && target.matches(answers))) return
  // Otherwise the browser could submit the form on Enter, which on the last step would create the
  // business.
  event.preventDefault()
  // Both footer buttons carry the class last. Leaving out the submit button lets the focus reach
  // “Continue” but never the button that creates.
  goToNext(target, `${answers}, .last:not([type="submit"])`)
}

const stepHelp = ['chooseBusinessMode', 'ownerAccountHelp', 'appearanceHelp'] as const

function SetupSteps({ form, onCreated }: { form: SetupForm; onCreated: (setup: Setup) => void }) {
  const { t, lang } = useText()
  const words = useSetupTexts()
  const { values, set } = form
  const [step, setStep] = useState(1)
  const { error, clearError } = usePageError()
  const [run, busy] = useAction()
  // A flag and not a text: the message is worked out at each render. After a refusal for a
  // password of 5 characters, it vanishes as soon as the eighth is typed.
  const [refused, setRefused] = useState(false)

  /** Asked for whenever it is shown, so that it speaks the language of now. */
  const objection = (): string | undefined => {
    // Spaces alone count as empty. The subcategory is not asked for.
    if (step === 1 && !(values.shopName.trim() && values.businessCategory.trim())) {
      return `${t('businessName')} / ${words.category} ${t('required')}`
    }
    if (step !== 2) return undefined
    if (!(values.fullName.trim() && values.username.trim())) return t('ownerAccountHelp')
    // Counted as typed, spaces included, because the password is also sent untrimmed. 7 characters
    // are refused, 8 pass.
    return values.password.length < 8 ? t('passwordMinimum') : undefined
  }
  const next = () => {
    const isRefused = objection() !== undefined
    setRefused(isRefused)
    if (!isRefused) setStep(Math.min(LAST, step + 1))
  }
  // Clears both sources of the notice, so that no message follows the owner to the earlier step.
  // It needs no lower limit, as its button is there only from step 2 on.
  const back = () => {
    clearError()
    setRefused(false)
    setStep(step - 1)
  }
  const submitOwnerSetup = (event: FormEvent) => {
    event.preventDefault()
    // A submit from an earlier step must not create a business from half the answers.
    if (step !== LAST) return
    const setup: Setup = {
      ...values,
      shopName: values.shopName.trim(),
      fullName: values.fullName.trim(),
      username: values.username.trim(),
      businessCategory: values.businessCategory.trim(),
      businessSubcategory: values.businessSubcategory.trim(),
    }
    // onCreated comes after the await: if the call fails, the steps stay with all that was typed.
    run(async () => {
      await quillMart.setup.createOwner(setup)
      onCreated(setup)
    })
  }
  const switchSetupLanguage = (language: Language) => {
    // Category and activity are stored as plain text, so a new language has to rewrite them. Texts
    // of the owner's own come back unchanged.
    const [businessCategory, businessSubcategory] = translateProfile(
      values.businessCategory,
      values.businessSubcategory,
      language,
    )
    set({ language, businessCategory, businessSubcategory })
  }

  // In the order of the steps. The entry at step - 1 is also the heading of the form, and the
  // names are the list keys, so they must differ.
  const steps = [t('stepBusiness'), t('stepOwner'), t('stepAppearance')]
  return (
    <div className="entry">
      <main className="setup-card">
        <aside className="setup-side">
          <Brand tagline="Business setup" />
          <div className="setup-intro">
            {/* In English the brand above says it already. */}
            {lang !== 'en' && <p>{t('businessSetup')}</p>}
            <h1>{t('setupTitle')}</h1>
            <small>{t('setupSubtitle')}</small>
          </div>
          <ol className="setup-progress">
            {steps.map((name, index) => (
              <li
                key={name}
                aria-current={index + 1 === step ? 'step' : undefined}
                data-done={index + 1 < step || undefined}
              >
                <i>{index + 1 < step ? <Icon name="check" size={14} weight={3} /> : index + 1}</i>
                {name}
              </li>
            ))}
          </ol>
          {step === LAST && <BrandPreview name={values.shopName.trim() || t('businessName')} look={values} />}
        </aside>
        <form className="setup-form" onSubmit={submitOwnerSetup} onKeyDown={goOn} noValidate>
          <div className="setup-head">
            <div>
              <h2>{steps[step - 1]}</h2>
              <p>{t(stepHelp[step - 1] ?? 'chooseBusinessMode')}</p>
            </div>
            <Select
              aria-label={t('language')}
              value={values.language}
              onChange={switchSetupLanguage}
              options={[
                ['en', 'English'],
                ['rw', 'Ikinyarwanda'],
              ]}
            />
          </div>
          <div className="setup-body" key={step}>
            <Notice message={refused ? objection() : error} />
            {step === 1 && <BusinessStep form={form} />}
            {step === 2 && <OwnerStep form={form} />}
            {step === LAST && <AppearanceStep form={form} />}
          </div>
          <footer className="setup-foot">
            {step < LAST ? (
              <Button
                key="next"
                look="primary"
                iconAfter="chevronRight"
                className="end last"
                waitsWhenNew
                onClick={next}
              >
                {t('continue')}
              </Button>
            ) : (
              <Button
                key="create"
                type="submit"
                look="primary"
                icon="check"
                className="end last"
                waitsWhenNew
                busy={busy}
                busyLabel={t('creating')}
              >
                {t('finishSetup')}
              </Button>
            )}
            {step > 1 && (
              <Button look="quiet" icon="back" onClick={back} disabled={busy}>
                {t('back')}
              </Button>
            )}
          </footer>
        </form>
      </main>
    </div>
  )
}

function SetupDone({ setup, onDone }: { setup: Setup; onDone: () => void }) {
  const { t } = useText()
  const words = useSetupTexts()
  // The subcategory may be empty, so it shares a row with the category.
  const category = dotted(setup.businessCategory, setup.businessSubcategory)
  return (
    <EntryCard
      brand={
        <Brand name="ORVANTA · Business setup">
          <span className="done-mark">
            <Icon name="check" size={22} weight={2.5} />
          </span>
        </Brand>
      }
      title={t('setupCompleteTitle')}
      subtitle={t('setupCompleteHelp')}
    >
      <Facts
        rows={[
          [t('businessName'), setup.shopName],
          [t('businessType'), words.models[setup.businessType].title],
          [words.category, category],
          [words.preset, words.presets[setup.workspacePreset]],
          [t('owner'), dotted(setup.fullName, setup.username)],
          [t('language'), setup.language === 'rw' ? 'Ikinyarwanda' : 'English'],
        ]}
      />
      <Button look="primary" size="large" full iconAfter="chevronRight" autoFocus onClick={onDone}>
        {t('continueToSignIn')}
      </Button>
    </EntryCard>
  )
}
