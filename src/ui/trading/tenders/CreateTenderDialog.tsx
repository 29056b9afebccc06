/*
 * Holds the form for a new tender and shows it in a dialog. The page calls the hook and hands the
 * form to the dialog, which fills gaps from the loaded choices: an empty currency counts as the
 * base one, an empty tax profile as the default. On submit the values are turned into a request,
 * the fields that belong to one tender are emptied, and the created tender goes to the page. Where
 * the request fails, neither of the last two steps happens.
 */
import type { ExchangeRateSource } from '../../../business/money/snapshots.ts'
import type { ProjectedTender } from '../../../shared/tenders/submissions.ts'
import {
  DateField,
  Dialog,
  Field,
  type Option,
  RateField,
  SelectField,
  useApi,
  useFields,
  useUnsaved,
} from '../../kit/index.ts'
import { currencyOptions } from '../../selling/purchases/paymentFields.tsx'
import { taxProfileName, usePriceExample } from '../words.tsx'
import { withId } from './suggestions.ts'
import { currencyTerms, type TenderChoices } from './useTenderChoices.ts'
import { useTenderText } from './words.tsx'
import { useTenderAction } from './workspace.ts'

/** What belongs to one tender alone. A rate is among it: left at 1, the next tender's dollars would count as francs. */
const blank = {
  title: '',
  procuringEntity: '',
  reference: '',
  projectName: '',
  deadline: '',
  documents: '',
  fxRate: '',
  customerId: '',
}

/** The page holds it: currency and tax stay for the next tender, and are the usual ones while empty. */
export function useNewTenderForm() {
  // These three are outside `blank`, so emptying the form after a tender leaves them as they are,
  // apart from the tax profile in the case handled in `create`.
  const form = useFields({
    ...blank,
    currencyCode: '',
    rateSource: 'MANUAL' as ExchangeRateSource,
    taxProfileId: '',
  })
  // Asks the fields of `blank` alone. A currency or tax profile kept from the last tender is no
  // unsaved work, and would otherwise make an untouched form count as such.
  useUnsaved(Object.keys(blank).some((name) => form.values[name as keyof typeof blank]))
  return form
}

interface Props {
  readonly form: ReturnType<typeof useNewTenderForm>
  readonly choices: TenderChoices
  readonly onCreated: (tender: ProjectedTender) => void
  readonly onClose: () => void
}

/**
 * A new currency empties the rate and sets its source back to manual, because a rate typed for
 * dollars says nothing about euros. A newly typed rate resets the source too, so the source has to
 * be chosen after the figure.
 */
export function CreateTenderDialog({ form: { values, field, set }, choices, onCreated, onClose }: Props) {
  const api = useApi()
  const { l, say } = useTenderText()
  const [run, busy] = useTenderAction()
  // The stored value may be empty, so whatever needs a currency below takes this one and not
  // `values.currencyCode`.
  const currencyCode = values.currencyCode || choices.baseCode
  // In the place of an inactive one the back end would freeze the default, without a word.
  const profiles = choices.taxProfiles.filter(({ isActive }) => isActive)
  // Looks among the active profiles alone, so a kept choice that was switched off since gives way
  // to the default, then to the first in the list. With no active profile it is undefined, and the
  // request carries null.
  const profile = withId(profiles, values.taxProfileId) ?? profiles.find(({ isDefault }) => isDefault) ?? profiles[0]
  // Whatever its period: the tender keeps the profile that it names.
  const example = usePriceExample(profile, currencyCode)

  // The entity's name follows the customer until somebody types another. With customer A chosen
  // and "A" in the field, choosing B writes "B"; had the field been changed to "A, Kigali office",
  // it would stay. Where no customer is found for the id, the text stays as well.
  const chooseCustomer = (customerId: string) => {
    const name = withId(choices.customers, customerId)?.name
    const typed = values.procuringEntity
    // Compares with the customer chosen before, so it must be worked out before `set` replaces
    // `customerId`.
    const follows = !typed.trim() || typed === withId(choices.customers, values.customerId)?.name
    set({ customerId, procuringEntity: name && follows ? name : typed })
  }
  // Empty fields become null: `Number('') || null` for the customer, and likewise the deadline.
  // The checklist is split at commas, trimmed and rid of gaps, so "Notice, , Prices" gives two
  // names.
  const create = () =>
    run(async () => {
      const { title, procuringEntity, reference, projectName } = values
      const tender = await api.tenders.create({
        ...{ title, procuringEntity, reference, projectName },
        ...currencyTerms(choices, { ...values, currencyCode }),
        customerId: Number(values.customerId) || null,
        deadline: values.deadline || null,
        taxProfileId: profile?.id ?? null,
        mandatoryDocuments: values.documents
          .split(',')
          .map((name) => name.trim())
          .filter(Boolean),
      })
      // Only this buyer may be exempt: the next one's bid would go out without its VAT.
      set({ ...blank, ...(profile?.rateBps === 0 && { taxProfileId: '' }) })
      // Comes last, once the form has been emptied for the next tender.
      onCreated(tender)
    })

  const title = l('Create tender', 'Kora isoko')
  // The tax field's `value` stands after the spread of `field('taxProfileId')`, so the select
  // shows the profile that will be sent even while the stored id is empty. Its help explains how
  // to get VAT when no active profile has a rate above 0, which includes having no profile;
  // otherwise it shows the price example.
  return (
    <Dialog
      eyebrow={l('New opportunity', 'Amahirwe mashya')}
      {...{ title, busy, onClose }}
      waits
      submitLabel={title}
      onSubmit={create}
    >
      <fieldset className="fields bare" disabled={busy}>
        <Field label={l('Title', 'Umutwe w’isoko')} wide required maxLength={180} {...field('title')} />
        <SelectField
          label={l('Customer / entity', 'Umukiriya / urwego')}
          options={[
            ['', l('Not linked', 'Nta ho bihujwe')],
            ...choices.customers.map(({ id, name }): Option => [String(id), name]),
          ]}
          value={values.customerId}
          onChange={chooseCustomer}
        />
        <Field
          label={l('Procuring entity', 'Urwego rutanga isoko')}
          required
          maxLength={180}
          {...field('procuringEntity')}
        />
        <Field label={say('Reference')} {...field('reference')} />
        <Field label={l('Project / contract name', 'Izina ry’umushinga / amasezerano')} {...field('projectName')} />
        <DateField label={l('Deadline', 'Itariki ntarengwa')} {...field('deadline')} />
        <SelectField
          label={l('Quotation currency', 'Ifaranga rya devis')}
          options={currencyOptions(choices.currencies)}
          value={currencyCode}
          onChange={(currencyCode) => set({ currencyCode, fxRate: '', rateSource: 'MANUAL' })}
        />
        {currencyCode !== choices.baseCode && (
          <>
            <RateField
              label={`${l('FX rate to', 'Igipimo cy’ivunjisha kuri')} ${choices.baseCode}`}
              value={values.fxRate}
              onChange={(fxRate) => set({ fxRate, rateSource: 'MANUAL' })}
            />
            <SelectField
              label={l('Rate source', 'Inkomoko y’igipimo')}
              options={[
                ['MANUAL', say('Manual entry')],
                ['BANK', say('Bank rate')],
                ['SUPPLIER', say('Supplier rate')],
                ['REFERENCE', say('Reference rate')],
              ]}
              {...field('rateSource')}
            />
          </>
        )}
        <SelectField
          label={l('Tax profile', 'Uburyo bw’umusoro')}
          wide
          options={profiles.map((profile): Option => [String(profile.id), taxProfileName(profile)])}
          help={
            profiles.every(({ rateBps }) => rateBps === 0)
              ? l(
                  'To bid with VAT, the Owner enters it in Settings → Taxes & VAT. Tax groups don’t count for tenders.',
                  'Kugira ngo isoko ribarweho TVA, nyir’ubucuruzi ayishyira muri Igenamiterere → Imisoro na TVA. Amatsinda y’imisoro ntakoreshwa ku masoko.',
                )
              : example
          }
          {...field('taxProfileId')}
          value={String(profile?.id ?? '')}
        />
        <Field
          label={l('Submission checklist', 'Urutonde rw’ibyangombwa')}
          help={l('Comma-separated document names', 'Tandukanya amazina y’inyandiko ukoresheje koma')}
          placeholder={l(
            'Tender notice, Price schedule, Company certificate',
            'Itangazo ry’isoko, Urutonde rw’ibiciro, Icyemezo cya sosiyete',
          )}
          wide
          {...field('documents')}
        />
      </fieldset>
    </Dialog>
  )
}
