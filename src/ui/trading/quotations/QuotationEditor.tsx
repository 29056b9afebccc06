/*
 * Edits one quotation draft, new or saved, and sends it to the back end as a whole. One form
 * object holds the values and is shared by the customer fields, the terms and the lines; an import
 * is merged into it too and stored only with the next save. A save checks the customer, asks
 * before it replaces somebody else's version, stores, and lets the caller take in the result. Then
 * the editor closes, unless something was typed while the save was running: it stays open on the
 * stored draft.
 */
import { useRef, useState } from 'react'
import type { QuotationPayload } from '../../../quotations/content.ts'
import type { QuotationView } from '../../../quotations/originals.ts'
import type { OriginalSource } from '../../../shared/intake/files.ts'
import { isInForce } from '../../../shared/tax/policy.ts'
import { formatDay, todayIsoDate } from '../../kit/format/dates.ts'
import {
  askConfirm,
  Button,
  DateField,
  Panel,
  RateField,
  SelectField,
  TextAreaField,
  toast,
  useAction,
  useApi,
  useFields,
  usePageError,
  useSession,
  useUnsaved,
} from '../../kit/index.ts'
import { focusFirstChoice } from '../focusFirstChoice.ts'
import { useLossQuestions } from '../useLossQuestions.ts'
import { taxProfileName, usePriceExample } from '../words.tsx'
import { CustomerFields } from './CustomerFields.tsx'
import { DraftLines } from './DraftLines.tsx'
import {
  type DraftChoices,
  type DraftFields,
  draftInput,
  newDraftForm,
  type QuotationDraftLine,
  savedDraftForm,
  withLinesImported,
} from './draft.ts'
import { QuotationItemMatcher } from './QuotationItemMatcher.tsx'
import { formatOriginalAmount } from './words.tsx'

interface Props {
  /** None for a new quotation. */
  readonly draft: QuotationView | undefined
  readonly choices: DraftChoices
  /**
   * Awaited after the draft is stored and before the editor decides whether to close.
   */
  readonly onSaved: (saved: { readonly entityId: string }) => Promise<void>
  readonly onClose: () => void
}

/**
 * A save replaces the whole draft. Where another window has saved it since it was opened here, the user decides. One
 * laid over the other would be neither's: a rate belongs to its currency.
 */
function useReplaceQuestion() {
  const api = useApi()
  const { t, l, money } = useSession()
  // Puts a payload into short texts, so that two versions can be compared and shown in the same
  // words. A quantity changed from 2 to 3 makes two different texts: the one with 2 is listed as
  // gone, the one with 3 as new. Empty entries, such as missing notes, are dropped later in
  // onlyIn.
  const inWords = ({ lines, customer_name, valid_until, notes, gross_money_snapshot: gross }: QuotationPayload) => [
    ...lines.map(
      ({ product_name, quantity, unit, unit_price_money_snapshot: price }) =>
        `${product_name} (${quantity} ${unit}, ${money(price.base_amount_minor)})`,
    ),
    customer_name,
    valid_until && `${l('Valid until', 'Ifite agaciro kugeza')} ${formatDay(valid_until)}`,
    notes,
    // It tells of another currency, rate or tax, too.
    `${t('total')}: ${formatOriginalAmount(gross)}`,
  ]
  return async ({ id: quotationId, quoteNumber, revision, payload }: QuotationView): Promise<boolean> => {
    // Read afresh right before the save, as the revision held here is the one from opening or from
    // this editor's last save. An equal revision needs no question.
    const stored = await api.quotations.get({ quotationId })
    // The back end refuses one that is no longer a draft.
    if (stored.revision === revision || !stored.editable) return true
    const [before, now] = [inWords(payload), inWords(stored.payload)]
    // Compares by content and not by position, so a line that only moved isn't listed. If nothing
    // is left, the heading is left out as well. The question is asked even when both lists are
    // empty, since the revision has changed all the same.
    const onlyIn = (words: typeof now, others: typeof now, heading: string) => {
      const own = words.filter((word) => word && !others.includes(word))
      return own.length > 0 ? ['', heading, ...own] : []
    }
    const message = [
      l(
        'It was saved in another window after you opened it here. Your version would take its place.',
        'Yabitswe mu rindi dirishya nyuma y’uko uyifungura hano. Ibyo wanditse byasimbura ibyo.',
      ),
      ...onlyIn(now, before, l('New there:', 'Ibishya birimo:')),
      ...onlyIn(before, now, l('No longer there:', 'Ibitakirimo:')),
    ]
    return askConfirm({
      title: `${quoteNumber} ${l('has changed', 'yahindutse')}`,
      message: message.join('\n'),
      confirmLabel: l('Replace it', 'Yisimbure'),
      cancelLabel: t('back'),
      danger: true,
    })
  }
}

/** Enter doesn't save: it is a habit at the end of a line. */
export function QuotationEditor({ choices, onSaved, onClose, ...props }: Props) {
  const api = useApi()
  const { l } = useSession()
  const { mayClose } = useLossQuestions()
  const { clearError } = usePageError()
  const [run, busy] = useAction()
  // Starts from the prop but is replaced after a save that leaves the editor open, so that the
  // next save knows the id and revision just stored.
  const [draft, setDraft] = useState(props.draft)
  // Built once and kept for as long as the editor is mounted. The test for unsaved input compares
  // by identity, so an object rebuilt on each render would make an untouched form look edited.
  const [opened] = useState(() => (draft ? savedDraftForm(draft, choices) : newDraftForm(choices)))
  const form = useFields(opened)
  const holdsUnsaved = useUnsaved(form.values !== opened)
  const [importing, setImporting] = useState(false)
  const mayReplace = useReplaceQuestion()
  const { values, set } = form
  // Holds the values of the newest render, whereas save keeps those of the render in which it was
  // pressed. Comparing the two tells whether something changed during the requests.
  const latest = useRef(values)
  latest.current = values

  const save = async () => {
    // Both customer checks come before the first request, so a draft that fails them sends
    // nothing. In the mode 'new' the customer has yet to be created.
    if (values.customerMode === 'new')
      throw new Error(
        l(
          'Create the customer or select No customer yet before saving',
          'Banza wandike umukiriya cyangwa uhitemo Umukiriya ntaratangwa',
        ),
      )
    if (values.customerMode === 'existing' && !values.customerId)
      throw new Error(l('Select a customer first', 'Banza uhitemo umukiriya'))
    // Declining ends the save with nothing sent and the editor still open. A new quotation has
    // nothing to replace and skips the question.
    if (draft && !(await mayReplace(draft))) return
    const input = draftInput(values)
    const saved = await (draft
      ? api.quotations.updateDraft({ ...input, quotationId: draft.id })
      : api.quotations.create(input))
    await onSaved(saved)
    // If notes are changed from A to B while A is being saved, A is stored, this test finds newer
    // values, and the editor stays open with B for the next save.
    if (latest.current !== values) {
      // For a new quotation this turns the next save into an update of the one just created, where
      // it would otherwise create a second.
      setDraft(saved)
      // It was stored with this save, and would be a second time.
      form.refill({ original: undefined })
      return toast.info(
        l(
          'Saved as it was when you pressed. Save again for what you have typed since.',
          'Yabitswe uko yari imeze ukanda. Ongera ubike ibyo wanditse nyuma yaho.',
        ),
      )
    }
    onClose()
    // This is still the draft from before the save, so a new quotation is reported as created.
    toast.success(
      draft ? l('Draft quotation updated', 'Devis y’agateganyo yavuguruwe') : l('Quotation created', 'Devis yakozwe'),
    )
  }
  const close = async () => {
    // Declining keeps the editor open and, as the error is cleared only further down, leaves its
    // message standing too.
    if (holdsUnsaved() && !(await mayClose())) return
    clearError()
    onClose()
  }
  const applyImportedLines = (lines: readonly QuotationDraftLine[], original: OriginalSource | undefined) => {
    // Lines and original go into one call. An import without a file keeps the original staged
    // earlier, and a new file takes its place. The lines may be empty when only a file is to be
    // retained.
    set({ lines: withLinesImported(values.lines, lines), original: original ?? values.original })
    setImporting(false)
    toast.success(
      original
        ? l('Original staged. Save the draft to retain it.', 'Inyandiko yateguwe. Bika devis kugira ngo igumeho.')
        : l('Imported lines staged. Review prices and save.', 'Imirongo yinjijwe. Genzura ibiciro ubike.'),
    )
  }
  // Undefined when the draft's currency is no longer offered; the import then works with a
  // precision of 0.
  const currency = choices.currencies.find(({ code }) => code === values.customerCurrency)
  // Submitting the form does nothing, so saving goes through the button alone. It runs the
  // browser's checks first, which enforce the required fields. It is disabled during an import,
  // whose lines must be applied or cancelled first.
  return (
    <form ref={focusFirstChoice} className="line-form" onSubmit={(event) => event.preventDefault()}>
      <Panel
        flush
        eyebrow={l('Ordinary B2B sale', 'Igurisha risanzwe rya B2B')}
        title={draft?.quoteNumber ?? l('Create quotation', 'Kora devis')}
      >
        <CustomerFields form={form} customers={choices.customers} run={run} busy={busy} />
        <Terms form={form} choices={choices} />
        <DraftLines form={form} choices={choices} busy={busy} onImport={() => setImporting(true)}>
          {importing && (
            <QuotationItemMatcher
              products={choices.products}
              currency={{
                isBase: values.customerCurrency === choices.baseCurrency,
                precision: currency?.decimalPrecision ?? 0,
              }}
              busy={busy}
              onApply={applyImportedLines}
              onCancel={() => setImporting(false)}
            />
          )}
        </DraftLines>
        <footer>
          <Button
            look="primary"
            className="last"
            busy={busy}
            disabled={importing}
            onClick={(event) => event.currentTarget.form?.reportValidity() && run(save)}
          >
            {draft ? l('Save draft', 'Bika agateganyo') : l('Create draft', 'Kora agateganyo')}
          </Button>
          <Button disabled={busy} onClick={close}>
            {l('Close', 'Funga')}
          </Button>
        </footer>
      </Panel>
    </form>
  )
}

/**
 * Value and label are the same word, so these are not translated.
 */
const rateSources = ['MANUAL', 'BANK', 'REFERENCE', 'SUPPLIER'] as const

function Terms({ form, choices }: { readonly form: DraftFields; readonly choices: DraftChoices }) {
  const { l } = useSession()
  // Choosing the base currency sets the rate to '1' and locks its field. Choosing another empties
  // the rate, and since the field is required, the draft can't be saved until a new one is
  // entered.
  const { values, field, set } = form
  const { currencies, baseCurrency, taxProfiles, hasTaxGroups } = choices
  // When false, the draft's own code is added as a last option without a name.
  const isOffered = currencies.some(({ code }) => code === values.customerCurrency)
  // The form holds the id as text. The empty choice, for no tax, matches no profile and leaves
  // this undefined, so there is no price example either.
  const tax = taxProfiles.find(({ id }) => String(id) === values.taxProfileId)
  // One that doesn't hold today is refused.
  const example = usePriceExample(tax && isInForce(tax, todayIsoDate()) ? tax : undefined)
  return (
    <div className="form-part fields three">
      <SelectField
        label={l('Customer currency', 'Ifaranga ry’umukiriya')}
        value={values.customerCurrency}
        // A rate belongs to the currency that it was given for.
        onChange={(code) => set({ customerCurrency: code, exchangeRate: code === baseCurrency ? '1' : '' })}
        options={[
          ...currencies.map(({ code, name }) => [code, `${code} · ${name}`] as const),
          // Switched off since the draft was saved: the field must not show another one than is sent.
          ...(isOffered ? [] : [[values.customerCurrency, values.customerCurrency, true] as const]),
        ]}
      />
      <RateField
        label={`1 ${values.customerCurrency} = ${baseCurrency}`}
        required
        disabled={values.customerCurrency === baseCurrency}
        {...field('exchangeRate')}
      />
      <SelectField
        label={l('FX source', 'Inkomoko y’ivunjisha')}
        options={rateSources.map((source) => [source, source] as const)}
        {...field('rateSource')}
      />
      {!hasTaxGroups && (
        <SelectField
          label={l('Tax profile', 'Uburyo bw’umusoro')}
          options={[
            ['', l('No tax', 'Nta musoro')],
            ...taxProfiles.map((profile) => [String(profile.id), taxProfileName(profile)] as const),
          ]}
          help={example}
          {...field('taxProfileId')}
        />
      )}
      <DateField label={l('Valid until', 'Ifite agaciro kugeza')} {...field('validUntil')} />
      <TextAreaField
        label={l('Notes', 'Ibyitonderwa')}
        help={l('The customer reads them.', 'Umukiriya arabisoma.')}
        rows={1}
        maxLength={1200}
        {...field('notes')}
      />
    </div>
  )
}
