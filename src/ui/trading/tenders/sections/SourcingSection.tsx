/*
 * Lists what suppliers offered for the lines of a tender and, with canSource, records another
 * offer. The form starts from a suggested draft, and picking a line or supplier changes other
 * fields with it: the quantity, or the currency and its rate. Prices are typed in the quote's
 * currency and logistics in the tender's base currency, so two precisions are in play when the
 * text becomes minor units. The sums in the list are for the owner only.
 */
import { useState } from 'react'
import { dotted } from '../../../../shared/format/joined.ts'
import type { TenderSupplierQuote } from '../../../../shared/tenders/records.ts'
import { formatMinorAmount, smallestAmount } from '../../../kit/format/numbers.ts'
import {
  Badge,
  Checkbox,
  type Column,
  DateField,
  Field,
  NumberField,
  type Option,
  PagedTable,
  Panel,
  SelectField,
  useApi,
} from '../../../kit/index.ts'
import { parseTenderAmountMinor } from '../amounts.ts'
import { goodsLines, suggestQuote, withId } from '../suggestions.ts'
import { useSuggestedDraft } from '../useSuggestedDraft.ts'
import { currencyTerms } from '../useTenderChoices.ts'
import { useTenderText } from '../words.tsx'
import { useWorkspace } from '../workspace.ts'
import { CurrencyFields, decimalsOf, Editor, knownRate, lineName } from './parts.tsx'

export function SourcingSection() {
  const { l, say } = useTenderText()
  const { tender, access, isOwner, baseMoney } = useWorkspace()
  const columns: Column<TenderSupplierQuote>[] = [
    {
      title: say('Requirement'),
      // If no line of the tender has this id, the id itself is shown, so the quote stays in the
      // list and can be told apart.
      cell: ({ tender_line_id: lineId }) => tender.lines.find(({ id }) => id === lineId)?.description ?? lineId,
    },
    { title: say('Supplier'), cell: (quote) => quote.supplier_name ?? quote.supplier_name_snapshot },
    {
      title: say('Original quote'),
      number: true,
      hidden: !isOwner,
      // The total is in the quote's currency and needs the quote's own precision, not the
      // tender's.
      cell: (quote) =>
        formatMinorAmount(quote.original_total_minor ?? 0, quote.currency_precision ?? 0, quote.currency_code ?? ''),
    },
    {
      title: say('Base cost'),
      number: true,
      hidden: !isOwner,
      // Both parts are already in the base currency and can be added: 90000 for the goods and 5000
      // for logistics give 95000. A missing part counts as zero.
      cell: (quote) => baseMoney((quote.base_cost ?? 0) + (quote.logistics_base ?? 0)),
    },
    { title: say('Lead time'), cell: ({ lead_time_days: days }) => (days === null ? '—' : `${days} ${say('days')}`) },
    {
      title: say('Selected'),
      cell: (quote) => (quote.is_selected ? <Badge tone="good">{say('Yes')}</Badge> : say('No')),
    },
  ]
  const title = l('Sourcing', 'Gushaka ibikenewe')
  const none = l('No supplier options yet.', 'Nta biciro by’abatanga ibicuruzwa birandikwa.')
  return (
    <>
      <Panel flush title={title} description={tender.supplierQuotes.length === 0 && none}>
        <PagedTable label={title} columns={columns} rows={tender.supplierQuotes} empty={null} />
      </Panel>
      {access.canSource && <QuoteEditor />}
    </>
  )
}

function QuoteEditor() {
  const api = useApi()
  const { say } = useTenderText()
  const workspace = useWorkspace()
  const { tender, choices, change } = workspace
  const { values, field, set, choose, sent } = useSuggestedDraft(tender, suggestQuote)

  /** The currency came with the supplier. It goes with him, or the next one’s francs would count as yuan. */
  const [isBrought, setIsBrought] = useState(false)
  // Code and rate are set together, or the rate of the former currency would be applied to the new
  // one. Called with the code alone, it marks the currency as picked by hand, and a later supplier
  // without a preference leaves it in place.
  const chooseCurrency = (currencyCode: string, bySupplier = false) => {
    set({ currencyCode, fxRate: knownRate(workspace, currencyCode) })
    setIsBrought(bySupplier)
  }
  // Settles the currency in three steps: the supplier's usual one, else the tender's if the
  // present one came with the last supplier, else the one that stands there. With a tender in RWF,
  // a supplier preferring CNY sets CNY; the next one without a preference brings back RWF. Had the
  // user picked USD by hand, that second supplier would leave USD alone.
  const chooseSupplier = (supplierId: string) => {
    const preferred = withId(choices.suppliers, supplierId)?.preferredCurrency
    // A preference counts only if it is among the currencies on offer; otherwise it is treated as
    // none.
    const usual = choices.currencies.find(({ code }) => code === preferred)?.code
    const currencyCode = usual ?? (isBrought ? tender.currencyCode : values.currencyCode)
    set({ supplierId })
    // An unchanged currency is left alone, as setting it again would overwrite a rate the user
    // typed. The mark stays too, so a currency picked by hand still counts as such.
    if (currencyCode !== values.currencyCode) chooseCurrency(currencyCode, Boolean(usual))
  }
  // Follows the currency chosen now. The step of the price field and the conversion in "record"
  // both use it, so they agree on the decimals.
  const precision = decimalsOf(workspace, values.currencyCode)
  const line = withId(tender.lines, values.lineId)
  // Turns the typed text into the request. A chosen supplier rules out the typed name, which may
  // still be in the draft after its field was hidden; without a choice, Number('') gives 0 and
  // becomes null. An empty lead time is null, but a typed "0" is non-empty text and is sent as 0
  // days.
  const record = async () => {
    if (!line) throw new Error('Choose a tender requirement')
    return api.tenders.supplierQuote({
      lineId: line.id,
      supplierId: Number(values.supplierId) || null,
      supplierName: (!values.supplierId && values.supplierName) || null,
      quantity: Number(values.quantity),
      unitCostMinor: parseTenderAmountMinor(values.unitCost, precision),
      ...currencyTerms(choices, values),
      logisticsBase: parseTenderAmountMinor(values.logistics, tender.basePrecision),
      leadTimeDays: values.leadTimeDays ? Number(values.leadTimeDays) : null,
      validityDate: values.validityDate || null,
      isSelected: values.selected,
    })
  }
  // Ids become text because the select compares them with form values, where the empty string
  // stands for a supplier entered by hand.
  const suppliers = choices.suppliers.map(
    ({ id, name, preferredCurrency }): Option => [String(id), dotted(name, preferredCurrency)],
  )
  return (
    <Editor
      title={say('Supplier option')}
      submitLabel={say('Record supplier option')}
      onSubmit={() => change(say('Supplier option recorded'), record, () => sent('unitCost', 'logistics'))}
    >
      <div className="fields three">
        <SelectField
          label={say('Requirement')}
          options={[
            ['', say('Choose line')],
            ...goodsLines(tender).map((line): Option => [String(line.id), lineName(line)]),
          ]}
          value={values.lineId}
          onChange={(lineId) => choose({ lineId }, 'quantity')}
        />
        <SelectField
          label={say('Supplier')}
          options={[['', say('Other / manual')], ...suppliers]}
          value={values.supplierId}
          onChange={chooseSupplier}
        />
        {!values.supplierId && <Field label={say('Supplier / provider name')} {...field('supplierName')} />}
      </div>
      <div className="fields three">
        <NumberField label={say('Quantity')} help={line?.unit ?? '\u00a0'} {...field('quantity')} />
        {/* One of 0 would count as the tender's cost, so it has to be typed. */}
        <NumberField label={say('Unit cost')} required step={smallestAmount(precision)} {...field('unitCost')} />
        <CurrencyFields values={values} set={set} onCurrency={chooseCurrency} />
        <NumberField
          label={`${say('Logistics (')}${tender.baseCurrency})`}
          step={smallestAmount(tender.basePrecision)}
          {...field('logistics')}
        />
        <NumberField label={say('Lead time (days)')} step={1} {...field('leadTimeDays')} />
        <DateField label={say('Valid until')} {...field('validityDate')} />
      </div>
      <Checkbox label={say('Use this option for expected tender cost')} {...field('selected')} />
    </Editor>
  )
}
