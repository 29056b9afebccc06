/*
 * Draws the sections of a delivery form: supplier, currency and rate, acquisition costs and
 * settlement, plus the advice shown before sending. What is typed stays as text in the form's
 * terms, and each section writes its changes back there. The preview, worked out from those terms,
 * decides which fields appear. A choice that others depend on resets them in the same update: a
 * new currency empties the rate, and a new way of paying clears what was typed for the former one.
 */
import { useState } from 'react'
import type { AcquisitionCostType } from '../../../business/money/purchases.ts'
import { joined } from '../../../shared/format/joined.ts'
import { namesSamePaper } from '../../../shared/reference.ts'
import type { Answer } from '../../bridge.ts'
import { todayIsoDate } from '../../kit/format/dates.ts'
import { DateField, Disclosure, Field, NumberField, type Option, SelectField, useSession } from '../../kit/index.ts'
import { arrangement, type DeliveryPreview, type DeliveryTerms } from './delivery.ts'
import { currencyOptions, RateFields, TillFields, useTillAdvice } from './paymentFields.tsx'
import type { DeliveryForm } from './useDeliveryForm.ts'

interface Props {
  readonly form: DeliveryForm
  readonly preview: DeliveryPreview
}

interface SupplierProps {
  readonly form: DeliveryForm
  readonly help?: string | undefined
  /** By which the same invoice may have been entered already. */
  readonly deliveries: Answer<'control', 'listReceipts'> | undefined
  /** What else changes when no supplier is chosen. */
  readonly withoutSupplier?: Partial<DeliveryTerms>
}

/** A supplier brings the currency that it usually invoices in. */
export function SupplierFields({ form, help, deliveries, withoutSupplier }: SupplierProps) {
  const { terms, field, set, choices } = form
  const { t, l } = useSession()
  const chosen = choices.suppliers.find(({ id }) => String(id) === terms.supplierId)
  // Both the supplier's name and the reference have to match an earlier receipt. The number found
  // only feeds the hint under the reference field and blocks nothing.
  const entered = deliveries?.find(
    ({ supplier, supplierReference }) =>
      supplier === chosen?.name && namesSamePaper(terms.supplierReference, supplierReference),
  )?.receiptNumber
  const choose = (supplierId: string) => {
    const supplier = choices.suppliers.find(({ id }) => String(id) === supplierId)
    // The supplier's usual currency is taken only if it is among the currencies on offer.
    // Otherwise, and when no supplier is chosen, the empty string stands for the base currency.
    const currency = choices.currencies.find(({ code }) => code === supplier?.preferredCurrency)?.code ?? ''
    // The rate belonged to the former currency, so it is emptied. The caller's extra changes are
    // spread first, so they can't override the three values set here.
    set({ ...(!supplier && withoutSupplier), supplierId, currency, exchangeRate: '' })
  }
  const options = choices.suppliers.map(
    ({ id, name, preferredCurrency }): Option => [
      String(id),
      preferredCurrency ? `${name} · ${preferredCurrency}` : name,
    ],
  )
  return (
    <>
      <SelectField
        label={t('supplier')}
        help={help}
        options={[['', t('noSupplier')], ...options]}
        value={terms.supplierId}
        onChange={choose}
      />
      <Field
        label={t('supplierReference')}
        placeholder="INV-001"
        maxLength={120}
        // No more than that: the rest of a delivery may come later.
        help={entered && <span className="between">{l(`Entered already: ${entered}`, `Yaranditswe: ${entered}`)}</span>}
        {...field('supplierReference')}
      />
    </>
  )
}

/**
 * The empty currency term is shown as the base currency's code. A currency that has since been
 * switched off stays as the field's value, although the preview already counts in the base
 * currency and reports the currency as lacking.
 */
export function CurrencyFields({ form: { terms, set, choices }, preview, rateHelp }: Props & { rateHelp: string }) {
  const { l } = useSession()
  // The rate is the price of one unit of the purchase currency in the base currency, and the
  // preview multiplies by it. With two decimals, an invoice of 10.00 is 1,000 minor units, and a
  // rate of 1,300 makes it 1,000 × 1,300 / 100 = 13,000.
  const { code } = preview.currency
  return (
    <>
      <SelectField
        label={l('Purchase currency', 'Ifaranga ry’igurwa')}
        options={currencyOptions(choices.currencies)}
        value={terms.currency || code}
        onChange={(currency) => set({ currency, exchangeRate: '' })}
      />
      {preview.isForeign && (
        <RateFields
          label={`${l('Exchange rate', 'Ivunjisha')}: 1 ${code} = ? ${choices.base.code}`}
          help={rateHelp}
          terms={terms}
          set={set}
        />
      )}
    </>
  )
}

/**
 * The order here is the order of the fields. After the type, each entry has its English and
 * Kinyarwanda names in the order that l takes them.
 */
const costNames: readonly (readonly [AcquisitionCostType, english: string, kinyarwanda: string])[] = [
  ['FREIGHT', 'Freight', 'Freight'],
  ['TRANSPORT', 'Transport', 'Transport'],
  ['HANDLING', 'Handling', 'Handling'],
  ['BANK_FEE', 'Bank fees', 'Amafaranga ya banki'],
  ['FX_FEE', 'FX fees', 'Amafaranga y’ivunjisha'],
  ['OTHER', 'Other acquisition cost', 'Ibindi byakoreshejwe'],
]

export function AcquisitionCosts({ form: { terms, set, choices }, preview }: Props) {
  const { t, l } = useSession()
  // The preview counts only for the first render: the section starts open if costs were already
  // entered, and afterwards only the user opens or closes it.
  const [open, setOpen] = useState(preview.acquisitionCosts > 0)
  // These costs are in the base currency even for a foreign invoice, and the exchange rate is not
  // applied to them.
  const { code } = choices.base
  const purpose = l(
    'Freight, transport, handling and related costs are recorded in the base currency so Orvanta can calculate true landed stock cost.',
    `Freight, transport, handling n’andi mafaranga bibarwa mu ${code} kugira ngo Orvanta ibone landed cost nyayo.`,
  )
  const once = l(
    `Don’t enter them as expenses, too. If a till pays them, its cashier records “${t('cashOut')}” there.`,
    `Ntuyandike no muri dépenses. Niba yishyuwe na till, cashier wayo yandika “${t('cashOut')}” muri yo.`,
  )
  // The warning against entering the costs twice is shown only while the section is open. Each
  // edit copies the whole costs record with one amount replaced, so the other types keep theirs.
  return (
    <Disclosure
      title={l('Acquisition costs', 'Amafaranga yiyongera ku giciro cyo kugura')}
      description={open ? `${purpose} ${once}` : purpose}
      open={open}
      onToggle={setOpen}
    >
      <div className="fields three">
        {costNames.map(([type, ...name]) => (
          <NumberField
            key={type}
            label={`${l(...name)} (${code})`}
            min={0}
            step={1}
            value={terms.costs[type]}
            onChange={(amount) => set({ costs: { ...terms.costs, [type]: amount } })}
          />
        ))}
      </div>
    </Disclosure>
  )
}

/** What is to be known before the delivery is booked as settled in this way. */
export function useSettlementAdvice({ method }: DeliveryForm, { isDebt, paidNow }: DeliveryPreview): string {
  const { l, settings } = useSession()
  // A hook has to run on every render, so the advice is fetched even when no cash is involved.
  const tillAdvice = useTillAdvice()
  // A debt with nothing paid now gives just the first sentence; 5,000 paid on it in cash adds the
  // till advice. Where debts are switched off, a cash purchase gives the till advice alone.
  return joined(
    ' ',
    isDebt
      ? l(
          'Goods already received without a supplier: take them back once in Inventory (“Returned to supplier”), and leave the debt.',
          'Ibyari byaranditswe nta supplier: bikure rimwe mu Bubiko (“Ibyasubijwe uwabizanye”), ideni urireke.',
        )
      : settings.debtsEnabled &&
          l('Paid now: this can’t become a debt later.', 'Byishyuwe ubu: nyuma ntibihinduka ideni.'),
    paidNow > 0 && method.value === 'cash' && tillAdvice,
  )
}

export function SettlementFields({ form: { terms, field, set, choices, method }, preview }: Props) {
  const { t, settings } = useSession()
  // When settled at once, paidNow is the whole purchase value; for a debt it is the amount typed.
  const { isDebt, paidNow } = preview
  // A debt asks for a payment method and reference only once something is paid now: 0 hides both,
  // 5,000 brings them in. Switching the arrangement also resets the amount, due date, reference
  // and till, so hidden fields don't carry old entries into the request. The due date shows today
  // while its term is still empty, without writing it to the terms.
  return (
    <div className="fields three">
      {settings.debtsEnabled && (
        <SelectField
          label={t('paymentArrangement')}
          help={isDebt && t('supplierPayLaterHelp')}
          options={[
            ['paid', t('paidNow')],
            ['debt', t('paySupplierLater')],
          ]}
          value={terms.mode}
          onChange={(mode) => set(arrangement(mode))}
        />
      )}
      {isDebt && (
        <>
          <DateField
            label={t('dueDate')}
            value={terms.dueDate || todayIsoDate()}
            onChange={(dueDate) => set({ dueDate })}
          />
          <NumberField
            label={`${t('amountPaidNow')} (${choices.base.code})`}
            help={t('amountPaidNowHelp')}
            min={0}
            step={1}
            {...field('amountPaidNow')}
          />
        </>
      )}
      {(!isDebt || paidNow > 0) && (
        <SelectField
          label={t('paymentMethod')}
          help={method.value === 'other' && !settings.debtsEnabled && t('otherIsPaid')}
          {...method}
        />
      )}
      {preview.offersTill && <TillFields terms={terms} set={set} />}
      {isDebt && (
        <div className="fields wide">
          {paidNow > 0 && (
            <Field
              label={t('supplierPaymentReference')}
              placeholder={t('supplierPaymentReferenceHelp')}
              maxLength={120}
              {...field('paymentReference')}
            />
          )}
          <Field
            label={t('note')}
            placeholder={t('supplierDebtNotePlaceholder')}
            maxLength={500}
            {...field('debtNote')}
          />
        </div>
      )}
    </div>
  )
}
