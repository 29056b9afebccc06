/*
 * Takes down a customer's order as a draft and sends it as one create request. CaptureForm holds
 * the draft; Terms and CaptureLines edit it, and the intake panel delivers its lines and original
 * through takeImport. Saving validates the draft and sends it through useRetainedRequest. If the
 * result stays uncertain the fields are locked, and the user may retry the same request, drop it
 * to edit on, or cancel.
 */
import { useState } from 'react'
import type { OriginalSource } from '../../../shared/intake/files.ts'
import type { TenderImportLine } from '../../../shared/intake/rows.ts'
import { namesSamePaper } from '../../../shared/reference.ts'
import { formatDay } from '../../kit/format/dates.ts'
import {
  Button,
  DateField,
  Field,
  Notice,
  newRequestId,
  type Option,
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
import { RequirementIntakePanel } from '../intake/RequirementIntakePanel.tsx'
import { precisionOf } from '../precision.ts'
import { useLossQuestions } from '../useLossQuestions.ts'
import { useRetainedRequest } from '../useRetainedRequest.ts'
import { usePriceExample } from '../words.tsx'
import { CaptureLines } from './CaptureLines.tsx'
import {
  type CustomerOrderDraft,
  linesFromImport,
  newOrderDraft,
  taxProfileOf,
  validateCustomerOrderDraft,
  withCurrency,
  withCustomer,
  withOffer,
  withOrigin,
} from './draft.ts'
import { choices } from './parts.tsx'
import type { ListedOrder, OrderSources } from './records.ts'
import { useOrderText } from './words.tsx'

interface Props {
  readonly sources: OrderSources
  /**
   * Serves the hint about an order that was captured before. While it is undefined the hint is
   * missing, and nothing else waits for it.
   */
  readonly orders: readonly ListedOrder[] | undefined
  /**
   * Gets the id that the back end gave the order, after the request has succeeded.
   */
  readonly onCaptured: (orderId: number) => void
  readonly onCancel: () => void
}

/** Enter doesn't save: it is a habit at the end of a line. */
export function CaptureForm({ sources, orders, onCaptured, onCancel }: Props) {
  const api = useApi()
  const { settings } = useSession()
  const { l, say } = useOrderText()
  const { error, clearError } = usePageError()
  const [run, saving] = useAction()
  // The currency marked as base in the sources goes first; the one in the settings serves only
  // where none is marked.
  const baseCurrency = sources.currencies.find(({ isBase }) => isBase)?.code ?? settings.currency
  // Made once and kept, because it does two things: it carries the request id that a retry must
  // repeat, and it is what the draft is compared with to see whether anything was entered.
  const [blank] = useState(() => newOrderDraft(newRequestId(), baseCurrency))
  const form = useFields(blank)
  const request = useRetainedRequest(api.customerOrders.create)
  // The count of imports is the key of CaptureLines: going from 0 to 1 mounts the lines anew.
  // Opening or cancelling the panel leaves the count, and so the lines, alone.
  const [intake, setIntake] = useState({ open: false, imports: 0 })
  const { values: draft, set } = form
  // Until one is chosen, a look at the offers has changed nothing.
  const entered = { ...draft, ...(!draft.originId && withOrigin(draft, 'direct')) }
  // Compares by identity, field by field. A text that is typed and then put back to its first
  // value counts as untouched, while a rebuilt array counts as changed even if its contents are
  // equal.
  const isTyped = Object.entries(entered).some(([name, value]) => value !== blank[name as keyof CustomerOrderDraft])
  const holdsUnsaved = useUnsaved(isTyped)
  const { mayClose } = useLossQuestions()
  // The decimals of the order's own currency. The intake panel gets those of listCurrency, which
  // may be another one while an offer is looked at.
  const precision = precisionOf(sources, draft.currencyCode)
  const direct = draft.originKind === 'direct'
  // Blocks saving while a list is still under review, so that the order doesn't go out without it.
  // With an offer as the origin the panel is only hidden, and saving is free again.
  const importing = intake.open && direct
  // A request that is still on its way isn't uncertain yet. One that stays locked after the action
  // has ended brings up the warning, turns the save button into a retry and offers "Edit draft".
  const uncertain = request.locked && !saving

  const save = async () => {
    try {
      // Handed to send uncalled, as a retry repeats the earlier request and not a newly checked
      // draft.
      const checked = () => validateCustomerOrderDraft(draft, precision, baseCurrency, sources.products)
      onCaptured((await request.send(checked)).id)
    } catch (cause) {
      // The message text is the only mark by which this failure is told from others, so it has to
      // match the back end's wording. It is the case of a draft that was edited after its request
      // had in fact been saved: the id is the same, the contents are not. Other errors pass
      // unchanged.
      if (!(cause as Error).message.includes('Customer PO request replay')) throw cause
      const saved = l(
        'This order was already saved as it stood before your changes. Cancel the draft and open the order from the list.',
        'Iyi komande yamaze kubikwa uko yari imeze mbere y’impinduka zawe. Hagarika ibyandikwa maze uyifungure ku rutonde.',
      )
      // The user reads the new message, and the first error stays attached as its cause.
      throw new Error(saved, { cause })
    }
  }
  // An offer's currency would have its prices read anew.
  const listCurrency = (draft.setAside ?? draft).currencyCode
  // Spreads the old state to keep the count of imports; a change of it would mount the lines anew.
  const setImporting = (open: boolean) => setIntake({ ...intake, open })
  // Lines and original are each replaced only if they were handed over. An original alone leaves
  // the lines on the order as they are, and rows without a file leave an earlier original in
  // place.
  const takeImport = (rows: readonly TenderImportLine[], sourceDocument: OriginalSource | undefined) => {
    // The customer's file may come before or after the lines, and alone.
    set({
      ...(rows.length > 0 && { lines: linesFromImport(rows, precision, sources.products) }),
      ...(sourceDocument && { sourceDocument }),
    })
    // Comes after the lines are built: if that throws, the panel stays open with its rows and
    // shows the error. Closing unmounts the panel and ends its draft, and the same update gives
    // the lines their new key.
    setIntake({ open: false, imports: intake.imports + 1 })
    toast.success(
      l(
        'Lines and original staged. Review this PO and save to capture it locally.',
        'Imirongo n’umwimerere biri mu byandikwa. Suzuma komande maze uyibike kuri iki gikoresho.',
      ),
    )
  }
  // The locked fieldset keeps the fields as they were sent, while the footer stands outside it so
  // that retrying, editing and cancelling stay possible. As submitting is suppressed, the save
  // button has to call reportValidity itself before it runs the save.
  return (
    <form ref={focusFirstChoice} className="line-form" onSubmit={(event) => event.preventDefault()}>
      <Panel flush title={say('capture')}>
        <Notice message={error} />
        {uncertain && (
          <Notice
            type="warning"
            message={l(
              'The save result is uncertain or failed. Retry sends this same request unchanged. Cancel the draft to start a different request.',
              'Kubika ntikwemejwe cyangwa byanze. Ongera ugerageze wohereze ibyanditswe bimwe. Hagarika ibyandikwa kugira ngo utangire ubundi busabe.',
            )}
          />
        )}
        <fieldset className="bare" disabled={request.locked} onChange={clearError}>
          <Terms {...{ form, sources, orders, baseCurrency }} />
          <CaptureLines
            // Imported lines start on their first page. A list under review outlasts a look at the offers.
            key={intake.imports}
            form={form}
            products={sources.products}
            precision={precision}
            onImport={() => setImporting(true)}
          >
            {intake.open && (
              <div hidden={!direct}>
                <RequirementIntakePanel
                  currency={listCurrency}
                  currencyPrecision={precisionOf(sources, listCurrency)}
                  onImport={takeImport}
                  onCancel={() => setImporting(false)}
                />
              </div>
            )}
          </CaptureLines>
        </fieldset>
        <footer>
          <Button
            look="primary"
            className="last"
            busy={saving}
            busyLabel={l('Saving…', 'Birabikwa…')}
            disabled={importing}
            onClick={(event) => event.currentTarget.form?.reportValidity() && run(save)}
          >
            {uncertain ? say('retry') : l('Save customer PO locally', 'Bika komande kuri iki gikoresho')}
          </Button>
          <Button disabled={saving} onClick={async () => (!holdsUnsaved() || (await mayClose())) && onCancel()}>
            {l('Cancel draft', 'Hagarika ibyandikwa')}
          </Button>
          {/* Safe also where only the answer was lost: the draft keeps its request id, which is taken once. */}
          {uncertain && <Button onClick={request.drop}>{l('Edit draft', 'Hindura ibyandikwa')}</Button>}
        </footer>
      </Panel>
    </form>
  )
}

interface TermsProps extends Pick<Props, 'sources' | 'orders'> {
  /**
   * Taken from useFields for this very draft, so the names given to field are checked against its
   * keys.
   */
  readonly form: ReturnType<typeof useFields<CustomerOrderDraft>>
  /**
   * Compared with the draft's currency: an exchange rate is asked for only where the two differ.
   */
  readonly baseCurrency: string
}

/**
 * A choice that affects other fields goes through withOrigin, withOffer, withCustomer or
 * withCurrency, and set takes the result in one step. The remaining fields are bound by field
 * alone. For the customer, onChange has to stand after the spread of field, or the plain binding
 * would win and withCustomer would not run.
 */
function Terms({ form: { values: draft, field, set }, sources, orders, baseCurrency }: TermsProps) {
  const { settings } = useSession()
  const { l, say } = useOrderText()
  const direct = draft.originKind === 'direct'
  // Shown as help for the tax treatment only where products have no tax groups and some profile
  // has a rate above 0. Rates are in hundredths of a percent: 1800 reads as 18%.
  const example = usePriceExample(taxProfileOf(draft, sources.taxProfiles), draft.currencyCode)
  // Tenders and quotations share one field. Its labels tell them apart by whether the offer has a
  // tenderNumber.
  const offers = direct ? [] : draft.originKind === 'tender' ? sources.tenders : sources.quotations
  // Takes the text of the select as well as the draft's originId, hence the Number: "7" finds the
  // offer with id 7. An empty choice becomes 0, so it finds none as long as no offer has that id.
  // An offer that names a customer locks the customer field.
  const offerOf = (wanted: unknown) => offers.find(({ id }) => id === Number(wanted))
  // An offer's currency may have been switched off since: the field still shows what would be sent.
  const currencies = sources.currencies.filter((one) => one.isEnabled || one.isBase || one.code === draft.currencyCode)
  // The draft holds the id as the select's text, so the number is turned into text for the
  // comparison.
  const customer = sources.customers.find(({ id }) => String(id) === draft.customerId)
  // Only a hint, which doesn't block saving. Orders are matched by the customer's name together
  // with the reference, and the first match is shown. Cancelled ones are passed over, so a paper
  // can be captured again without it. While no customer is chosen, the name is undefined and
  // matches no named order.
  const captured = orders?.find(
    ({ status, customerName, customerReference }) =>
      status !== 'cancelled' &&
      customerName === customer?.name &&
      namesSamePaper(draft.customerReference, customerReference),
  )
  const entered = l('Customers are entered in a quotation.', 'Abakiriya bandikwa muri devis.')
  // Added only where the settings don't let quotations be created; otherwise the first sentence is
  // enough. Both are for a list without customers.
  const openQuotations = l(
    'For quotations, the owner chooses the business category “Trading & distribution” in the settings.',
    'Kuri devis, nyir’ubucuruzi ahitamo icyiciro cy’ubucuruzi “Ubucuruzi & ikwirakwiza” mu Igenamiterere.',
  )
  // Tax treatment and exchange rate are asked for on direct orders only, and the currency can't be
  // changed on others. The help under the rate reads "1 USD = … RWF" until a usable figure is
  // typed: an empty text gives 0 and an unreadable one NaN, and both fall back to the dots.
  return (
    <div className="form-part fields three">
      <SelectField
        label={say('origin')}
        options={[
          ['direct', say('direct')],
          ['tender', l('Tender award / schedule', 'Isoko ryatsindiwe')],
          ['quotation', l('Accepted quotation', 'Devis yemewe')],
        ]}
        help={
          direct &&
          sources.tenders.length + sources.quotations.length > 0 &&
          l('For your own quotation or tender, choose that.', 'Niba ikomoka kuri devis cyangwa isoko byawe, bihitemo.')
        }
        value={draft.originKind}
        onChange={(kind) => set(withOrigin(draft, kind))}
      />
      {!direct && (
        <SelectField
          label={l('Source offer', 'Devis ikomokaho')}
          options={choices<(typeof offers)[number]>(l('Choose source', 'Hitamo inkomoko'), offers, (offer) =>
            'tenderNumber' in offer ? `${offer.tenderNumber} ${offer.title}` : offer.quotationNumber,
          )}
          value={String(draft.originId ?? '')}
          onChange={(id) => set(withOffer(offerOf(id), sources))}
        />
      )}
      <SelectField
        label={say('customer')}
        options={choices(l('Choose customer', 'Hitamo umukiriya'), sources.customers, ({ name }) => name)}
        disabled={Boolean(offerOf(draft.originId)?.customerId)}
        help={
          sources.customers.length === 0 &&
          (settings.quotationsCreateEnabled ? entered : `${entered} ${openQuotations}`)
        }
        {...field('customerId')}
        onChange={(id) => set(withCustomer(draft, id))}
      />
      <Field
        label={l('Customer PO reference', 'Nimero ya komande y’umukiriya')}
        maxLength={180}
        help={
          captured && (
            <span className="between order-captured">
              {l('Captured already', 'Yamaze kwandikwa')}:{' '}
              <span title={captured.customerReference}>{captured.customerReference}</span>,{' '}
              {formatDay(captured.orderDate)}.
            </span>
          )
        }
        {...field('customerReference')}
      />
      <DateField label={say('orderDate')} {...field('orderDate')} />
      <DateField label={say('deadline')} min={draft.orderDate} {...field('deliveryDeadline')} />
      <Field label={say('destination')} maxLength={1000} {...field('destination')} />
      <SelectField
        label={l('Responsible staff', 'Umukozi ubishinzwe')}
        options={choices(l('Not assigned', 'Nta watoranyijwe'), sources.staff, ({ fullName }) => fullName)}
        {...field('responsibleUserId')}
      />
      {direct && (
        <SelectField
          label={l('Agreed tax treatment', 'Uburyo bw’umusoro bwumvikanyweho')}
          options={choices(
            l('Use configured default', 'Koresha uburyo bw’ibanze'),
            sources.taxProfiles,
            ({ name, rateBps }) => `${name} · ${rateBps / 100}%`,
          )}
          help={
            sources.hasTaxGroups
              ? l(
                  'Products keep their tax groups, which decide whether tax is added to the price.',
                  'Ibicuruzwa bigumana amatsinda yabyo y’umusoro, ari yo agena niba umusoro wiyongera ku giciro.',
                )
              : sources.taxProfiles.some(({ rateBps }) => rateBps > 0) && example
          }
          {...field('taxProfileId')}
        />
      )}
      <SelectField
        label={l('Currency', 'Ifaranga')}
        options={currencies.map(({ code }): Option => [code, code])}
        disabled={!direct}
        value={draft.currencyCode}
        onChange={(code) => set(withCurrency(draft, code))}
      />
      {direct && draft.currencyCode !== baseCurrency && (
        <RateField
          label={l('Exchange rate to base currency', 'Igipimo cy’ivunjisha ku ifaranga ry’ibanze')}
          help={`1 ${draft.currencyCode} = ${Number(draft.exchangeRate) || '…'} ${baseCurrency}`}
          {...field('exchangeRate')}
        />
      )}
      <TextAreaField label={say('notes')} wide rows={1} maxLength={4000} {...field('notes')} />
    </div>
  )
}
