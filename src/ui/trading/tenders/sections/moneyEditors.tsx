/*
 * Draws the three forms for money on a tender: a bill, a payment received, and a credit note or
 * refund. Each reads the tender from the shared workspace, shows nothing where its action isn't
 * offered, and hands `change` a message, an async request and a step that empties the form. The
 * first two hold drafts that are filled in again with each new reading of the tender; the third
 * starts blank and derives its kind from the chosen invoice. Amounts stay text until sent, then
 * are parsed with their currency's precision.
 */
import { smallestAmount } from '../../../kit/format/numbers.ts'
import {
  DateField,
  Field,
  NumberField,
  type Option,
  SelectField,
  useApi,
  useFields,
  useRequestId,
} from '../../../kit/index.ts'
import { useCashHelp } from '../../words.tsx'
import { parseTenderAmountMinor } from '../amounts.ts'
import { suggestCollection, suggestInvoice, unpaidInvoices, withId } from '../suggestions.ts'
import { useSuggestedDraft } from '../useSuggestedDraft.ts'
import { currencyTerms } from '../useTenderChoices.ts'
import { useTenderText } from '../words.tsx'
import { useWorkspace } from '../workspace.ts'
import { CurrencyFields, decimalsOf, Editor, knownRate } from './parts.tsx'

export function InvoiceEditor() {
  const api = useApi()
  const { l, say } = useTenderText()
  const workspace = useWorkspace()
  const { tender, choices, offers, change } = workspace
  const { values, field, set, sent } = useSuggestedDraft(tender, suggestInvoice)
  // Asked without the draft, so the answer is about the tender and not about the currency picked
  // in the form. With 1000 agreed and 400 invoiced, 600 is left and this is false; invoicing those
  // 600 makes it true. If an invoice is in another currency the suggestion is empty and parses to
  // NaN, so the tender counts as not fully billed.
  const isBilled = Number.parseFloat(suggestInvoice(tender).values.gross) === 0
  // A tender may be closed once the first part of its bill is paid.
  const canBill = tender.status === 'won' || (tender.status === 'closed' && !isBilled)
  // Stands below the hooks because React needs them to run in the same order on each render.
  if (!canBill || !offers('invoice')) return null

  const precision = decimalsOf(workspace, values.currencyCode)
  const create = async () => {
    const grossMinor = parseTenderAmountMinor(values.gross, precision)
    // An invoice can't be taken back, and one of nothing would let the tender be closed unbilled.
    if (grossMinor === 0) throw new Error('Enter a valid amount')
    // `expectedInvoices` is the count in the reading this form was drawn from, so an invoice added
    // meanwhile can be noticed. An empty due date goes as null.
    return api.tenders.invoice({
      tenderId: tender.id,
      grossMinor,
      ...currencyTerms(choices, values),
      dueDate: values.dueDate || null,
      expectedInvoices: tender.invoices.length,
    })
  }
  // `sent` empties gross but marks it as edited, so new readings leave it blank until something is
  // left to bill and nothing is owed. A change of currency empties it too, and `knownRate` gives 1
  // for the base currency, the tender's rate for its own, and otherwise a blank to be typed.
  return (
    <Editor
      title={say('Create invoice')}
      description={l(
        'The remaining agreed amount is suggested in the tender currency. Adjust it for partial billing before saving.',
        'Hasabwe amafaranga asigaye mu masezerano mu ifaranga ry’isoko. Yahindure niba ukora fagitire y’igice.',
      )}
      submitLabel={say('Create invoice')}
      aside={isBilled}
      onSubmit={() => change(say('Tender invoice created'), create, () => sent('gross'))}
    >
      <div className="fields three">
        <NumberField label={say('Gross amount')} step={smallestAmount(precision)} {...field('gross')} />
        <CurrencyFields
          values={values}
          set={set}
          onCurrency={(currencyCode) => set({ currencyCode, gross: '', fxRate: knownRate(workspace, currencyCode) })}
        />
        <DateField label={say('Due date')} {...field('dueDate')} />
      </div>
    </Editor>
  )
}

export function CollectionEditor() {
  const api = useApi()
  const { l, say } = useTenderText()
  const workspace = useWorkspace()
  const { tender, choices, offers, baseMoney, change } = workspace
  // The unpaid balance is kept in base currency, so it is proposed as the amount only while the
  // form is in that currency.
  const { values, field, set, choose, sent } = useSuggestedDraft(tender, suggestCollection)
  const cashHelp = useCashHelp()
  if (tender.invoices.length === 0 || !offers('collection')) return null

  const precision = decimalsOf(workspace, values.currencyCode)
  const record = async () => {
    // The select holds ids as text, and the lookup gives back the row with its numeric id. The
    // blank choice matches no row, so nothing is requested.
    const invoice = withId(tender.invoices, values.invoiceId)
    if (!invoice) throw new Error('Choose an invoice')
    return api.tenders.collection({
      invoiceId: invoice.id,
      amountMinor: parseTenderAmountMinor(values.amount, precision),
      ...currencyTerms(choices, values),
      paymentMethod: values.paymentMethod,
      reference: values.reference,
    })
  }
  const invoices = unpaidInvoices(tender).map(
    ({ id, invoice_number, outstanding_base }): Option => [
      String(id),
      `${invoice_number} ${say('· outstanding')} ${baseMoney(outstanding_base)}`,
    ],
  )
  // With several unpaid invoices, `sent` also clears the invoice, so the next payment needs a
  // fresh choice; a single one stays chosen. Choosing an invoice proposes its balance unless an
  // amount was typed. A change of currency empties amount and rate, then proposes only the rate: 1
  // for base, the invoice's own rate for its currency, otherwise blank.
  return (
    <Editor
      title={say('Record collection')}
      description={l(
        'The unpaid balance is suggested in the business currency. Enter the amount actually received.',
        'Hasabwe umwenda usigaye mu ifaranga ry’ubucuruzi. Andika amafaranga yakiriwe koko.',
      )}
      submitLabel={say('Record payment')}
      onSubmit={() => change(say('Collection recorded'), record, () => sent('amount', 'fxRate', 'reference'))}
    >
      <div className="fields three">
        <SelectField
          label={say('Invoice')}
          wide
          options={[['', say('Choose invoice')], ...invoices]}
          value={values.invoiceId}
          onChange={(invoiceId) => choose({ invoiceId }, 'amount')}
        />
        <NumberField label={say('Amount')} required step={smallestAmount(precision)} {...field('amount')} />
        <CurrencyFields
          values={values}
          set={set}
          onCurrency={(currencyCode) => choose({ currencyCode, amount: '', fxRate: '' }, 'fxRate')}
        />
        <SelectField
          label={say('Payment method')}
          options={[
            ['bank', say('Bank')],
            ['cash', say('Cash')],
            ['momo', say('Mobile money')],
            ['other', say('Other')],
          ]}
          help={values.paymentMethod === 'cash' && cashHelp}
          {...field('paymentMethod')}
        />
        <Field label={say('Reference')} {...field('reference')} />
      </div>
    </Editor>
  )
}

/**
 * Leaves out `invoiceId`, so that a reset can keep the invoice. An empty `kind` means nobody has
 * chosen one and it is derived from the invoice.
 */
const blankCorrection = { kind: '' as '' | 'credit' | 'refund', amount: '', reason: '', reference: '' }

export function CorrectionEditor() {
  const api = useApi()
  const { l, say } = useTenderText()
  const { tender, guided, offers, change } = useWorkspace()
  const { values, field, set } = useFields({ ...blankCorrection, invoiceId: '' })
  const requestId = useRequestId(values)
  if (tender.invoices.length === 0 || !offers('refund')) return null

  const { reason, reference } = values
  const invoice = withId(tender.invoices, values.invoiceId)
  // Money that was paid back is no second credit note: that would make more of it due.
  const kind = values.kind || (invoice?.refund_due_base ? 'refund' : 'credit')
  // A credit is in the invoice's currency and a refund in the base currency. With precisions 2 and
  // 0, a credit takes cents while a refund takes whole units. It is 0 until an invoice is chosen.
  const precision = (kind === 'credit' ? invoice?.currency_precision : invoice?.base_precision) ?? 0
  const record = async () => {
    if (!invoice) throw new Error('Choose an invoice')
    const amountMinor = parseTenderAmountMinor(values.amount, precision)
    return api.tenders.correctInvoice({ invoiceId: invoice.id, kind, amountMinor, reason, reference, requestId })
  }
  // As after a payment, the next one may be for another invoice.
  const recorded = () => set({ ...blankCorrection, ...(tender.invoices.length > 1 && { invoiceId: '' }) })
  // `value={kind}` must follow the spread of `field('kind')`, or the select would get the empty
  // stored kind instead of the derived one. Only in guided mode is the submit button filled.
  return (
    <Editor
      title={l('Credit note or refund', 'Inyandiko igabanya umwenda cyangwa gusubiza amafaranga')}
      description={say('Issued invoice values stay frozen. A refund records money already returned to the customer.')}
      submitLabel={say('Record correction')}
      ready={Boolean(invoice && reason.trim() && reference.trim())}
      aside={!guided}
      onSubmit={() => change(say('Correction recorded'), record, recorded)}
    >
      <div className="fields">
        <SelectField
          label={say('Invoice')}
          options={[
            ['', say('Choose invoice')],
            ...tender.invoices.map(({ id, invoice_number }): Option => [String(id), invoice_number]),
          ]}
          {...field('invoiceId')}
        />
        <SelectField
          label={say('Action')}
          options={[
            ['credit', say('Credit in invoice currency')],
            ['refund', say('Actual refund in historical base currency')],
          ]}
          help={
            kind === 'credit' &&
            tender.status === 'won' &&
            Boolean(invoice?.paid_base) &&
            say(
              'If too much was entered as paid: credit the whole invoice, refund all that is paid, then create a new one.',
            )
          }
          {...field('kind')}
          value={kind}
        />
      </div>
      <div className="fields three">
        <NumberField
          label={say('Amount')}
          help={kind === 'credit' ? invoice?.currency_code : invoice?.base_currency}
          step={smallestAmount(precision)}
          {...field('amount')}
        />
        <Field label={say('Reason')} {...field('reason')} />
        <Field label={say('Credit note / bank refund reference')} {...field('reference')} />
      </div>
    </Editor>
  )
}
