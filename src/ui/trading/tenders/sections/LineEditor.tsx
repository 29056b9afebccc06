/*
 * Adds or changes one requirement of a tender, with its price, supply plan and expected costs. The
 * values live in a form handed in by the parent, which can therefore load a stored line into it.
 * Changes to fulfilment, product or quantity go through planAnew(), which also empties the two
 * planned quantities; the other fields are written directly. On submit a new line takes
 * form.send() and a stored one change(), and both end in the same save().
 */
import { type FormEvent, type Ref, useState } from 'react'
import { joined } from '../../../../shared/format/joined.ts'
import { formatQuantity } from '../../../../shared/format/numbers.ts'
import { longestTexts } from '../../../../shared/intake/rows.ts'
import { TENDER_FULFILMENT_MODES, type TenderFulfilmentMode } from '../../../../shared/tenders/vocabulary.ts'
import { orderUnitProblem } from '../../../../shared/units.ts'
import { smallestAmount } from '../../../kit/format/numbers.ts'
import {
  Disclosure,
  type EntryForm,
  endField,
  Field,
  NumberField,
  type Option,
  ProductField,
  SelectField,
  TextAreaField,
  useApi,
} from '../../../kit/index.ts'
import { usePriceExample } from '../../words.tsx'
import { withId } from '../suggestions.ts'
import { NON_CATALOG, tenderFulfilmentLabels, useTenderText } from '../words.tsx'
import { useWorkspace } from '../workspace.ts'
import { anotherLine, blankLine, isNewLine, type LineValues, lineRequest, withProduct } from './lineForm.ts'
import { Command, Editor } from './parts.tsx'

/**
 * Both components here work on this one form, so what is typed in the supply plan is saved
 * together with the line.
 */
interface Props {
  readonly form: EntryForm<LineValues>
}

/**
 * The ref is passed on to the Editor so that the parent can scroll to the form and focus its first
 * select.
 */
export function LineEditor({ form, ref }: Props & { readonly ref: Ref<HTMLFormElement> }) {
  const api = useApi()
  const { l, say } = useTenderText()
  const { tender, access, isOwner, products, change, enter } = useWorkspace()
  const { values, field, set, refusals } = form
  // Saving in a won tender amends the contract, so this both shows the reason field and makes
  // save() insist on it.
  const isWon = tender.status === 'won'
  const isNew = isNewLine(values, tender)
  // Serves the hint on the unit, and is given to withProduct() as the previous choice when another
  // product is picked.
  const product = withId(products, values.productId)
  const priceExample = usePriceExample(
    { rateBps: tender.taxRateBps, priceMode: tender.taxPriceMode },
    tender.currencyCode,
  )
  /** The old plan would buy 3 chairs of 30. Where it is empty, the back end makes a new one. */
  const planAnew = (changes: Partial<LineValues>) => set({ ...changes, expectedStockQty: '', expectedPurchaseQty: '' })

  // The reason is trimmed, so spaces alone don't count. Because the function is async, this error
  // reaches the caller as a rejected promise, the same way as a refusal by saveLine(), and nothing
  // has been sent by then.
  const save = async () => {
    if (isWon && !values.amendmentReason.trim())
      throw new Error(
        l(
          'Explain the awarded contract amendment before saving',
          'Sobanura impinduka ku masezerano yatsindiwe mbere yo kubika',
        ),
      )
    return api.tenders.saveLine(lineRequest(values, tender, isOwner))
  }
  const done = say('Tender requirement saved')
  // A new line is named by its description, or by the product name if that is empty, with quantity
  // and unit beside it, such as "Chair" and "30 pcs". A stored line needs no such name; its
  // follow-up step blanks the form.
  const submit = (event: FormEvent<HTMLFormElement>) =>
    isNew
      ? form.send(event, {
          values,
          name: [values.description || values.productName, joined(' ', values.quantity, values.unit)],
          record: () => enter(done, save),
        })
      : change(done, save, () => set(blankLine))
  // JSON text also reflects the order of keys, so an untouched form counts as not ready only while
  // its values keep the keys in blankLine's order. Switching to a service clears the product, as
  // its field is then disabled and couldn't be emptied by hand. Number('') is 0, so the part for
  // free items appears for an empty price as well as a typed 0; the reason tells a free line from
  // an unpriced one.
  return (
    <Editor
      ref={ref}
      title={say(values.lineId ? 'Edit requirement' : 'Add requirement')}
      submitLabel={say('Save requirement')}
      onSubmit={submit}
      open={isNew}
      ready={JSON.stringify(values) !== JSON.stringify(blankLine)}
      refusals={refusals}
      actions={values.lineId && <Command onClick={() => set(anotherLine)}>{say('New line')}</Command>}
    >
      <div className="fields three">
        <SelectField
          label={say('Fulfilment')}
          options={TENDER_FULFILMENT_MODES.map(
            (mode): Option<TenderFulfilmentMode> => [mode, l(...tenderFulfilmentLabels[mode])],
          )}
          value={values.fulfilmentMode}
          onChange={(mode) =>
            planAnew({ fulfilmentMode: mode, ...(mode === 'service_non_stock' && { productId: '' }) })
          }
        />
        <ProductField
          label={say('Product')}
          products={products}
          disabled={values.fulfilmentMode === 'service_non_stock'}
          emptyChoice={
            values.fulfilmentMode === 'buy_for_tender' ? l(...NON_CATALOG) : l('Choose product', 'Hitamo igicuruzwa')
          }
          words={({ name, stockQuantity }) =>
            stockQuantity === null ? name : `${name} ${say('· stock')} ${formatQuantity(stockQuantity)}`
          }
          value={values.productId}
          onChange={(_, chosen) => planAnew(withProduct(values, product, chosen))}
        />
        <NumberField
          label={say('Quantity')}
          value={values.quantity}
          onChange={(quantity) => planAnew({ quantity })}
          onKeyDown={endField}
        />
        <Field label={say('Unit')} help={product && orderUnitProblem(product, values.unit)?.hint} {...field('unit')} />
        <NumberField
          label={`${say('Quoted unit price (')}${tender.currencyCode})`}
          step={smallestAmount(tender.currencyPrecision)}
          disabled={!access.canPrice}
          help={priceExample}
          {...field('quotedUnitPrice')}
        />
        <TextAreaField
          label={say('Description')}
          rows={1}
          maxLength={longestTexts.description}
          {...field('description')}
        />
        <TextAreaField
          label={say('Specification')}
          wide
          rows={2}
          maxLength={longestTexts.specification}
          {...field('specification')}
        />
        {isWon && (
          <Field
            label={l('Reason for awarded contract amendment', 'Impamvu yo guhindura amasezerano yatsindiwe')}
            wide
            aria-required
            maxLength={1200}
            {...field('amendmentReason')}
          />
        )}
      </div>
      <SupplyPlan form={form} />
      {access.canPrice && Number(values.quotedUnitPrice) === 0 && (
        <Disclosure
          title={l('Free item or service', 'Igicuruzwa cyangwa serivisi bitishyuzwa')}
          open={Boolean(withId(tender.lines, values.lineId)?.zeroPriceReason)}
        >
          <Field
            label={l(
              'Reason for an explicitly free offer line (leave blank if unpriced)',
              'Impamvu umurongo utishyuzwa (usige ubusa niba nta giciro kirashyirwaho)',
            )}
            maxLength={1200}
            {...field('zeroPriceReason')}
          />
        </Disclosure>
      )}
    </Editor>
  )
}

/** Opens for a stored line: its costs don't follow a new quantity. It stays open, since "New line" keeps them. */
function SupplyPlan({ form: { values, field } }: Props) {
  const { l, say } = useTenderText()
  const { tender, isOwner } = useWorkspace()
  // Holds what onToggle last reported. When "New line" empties the line id, whether the panel
  // stays open rests on this state alone.
  const [open, setOpen] = useState(false)
  const isService = values.fulfilmentMode === 'service_non_stock'
  // Pairs each form field with the start of its label. The bracket is left open for the base
  // currency, so with RWF the second label becomes "Expected logistics (RWF)". The first cost
  // depends on the mode: service or purchase, not both. The const assertions keep the field names
  // literal, which lets field(name) be checked by type.
  const costs = [
    isService
      ? (['expectedServiceCost', 'Expected service cost ('] as const)
      : (['expectedPurchaseCost', 'Expected purchase cost in all ('] as const),
    ['expectedLogisticsCost', 'Expected logistics ('],
    ['expectedOtherCost', 'Other expected cost ('],
  ] as const
  // A service has no stock or purchase quantities, and the costs are for the owner, so anyone else
  // would open an empty panel. The return must stay below the hooks.
  if (isService && !isOwner) return null
  return (
    <Disclosure
      title={l('Supply plan & optional costs', 'Gahunda yo gutanga n’ikiguzi')}
      open={open || values.lineId !== ''}
      onToggle={setOpen}
    >
      {!isService && (
        <div className="fields three">
          <NumberField label={say('What we already have')} placeholder={say('Auto')} {...field('expectedStockQty')} />
          <NumberField label={say('What we need to buy')} placeholder={say('Auto')} {...field('expectedPurchaseQty')} />
        </div>
      )}
      {isOwner && (
        <div className="fields three">
          {costs.map(([name, label]) => (
            <NumberField
              key={name}
              label={`${say(label)}${tender.baseCurrency})`}
              step={smallestAmount(tender.basePrecision)}
              {...field(name)}
            />
          ))}
        </div>
      )}
    </Disclosure>
  )
}
