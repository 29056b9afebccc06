/*
 * Takes in one product by joining two forms: one holds the product, unit, quantity and cost, the
 * other the supplier, currency and payment. Whether a supplier is chosen decides the path. With
 * one, a receipt is created from the terms and the preview; without one, a plain RECEIVE
 * adjustment is sent. The preview is reckoned anew at each render and feeds the sheet as well as
 * the receipt. After either path, the delivery data and the product are reloaded.
 */
import type { FormEvent } from 'react'
import { dotted } from '../../../../shared/format/joined.ts'
import { toNumber } from '../../../../shared/format/numbers.ts'
import { smallestAmount } from '../../../kit/format/numbers.ts'
import { NumberField, SelectField, toast, useApi, useLoad, useSession } from '../../../kit/index.ts'
import { DeliverySheet } from '../../purchases/DeliverySheet.tsx'
import { arrangement, deliveryRequest, emptyTerms, previewDelivery } from '../../purchases/delivery.ts'
import {
  AcquisitionCosts,
  CurrencyFields,
  SettlementFields,
  SupplierFields,
  useSettlementAdvice,
} from '../../purchases/deliveryFields.tsx'
import { formatBooked } from '../../purchases/invoice.tsx'
import { useCashOutAdvice } from '../../purchases/paymentFields.tsx'
import { TenderSourcingField } from '../../purchases/tenderFields.tsx'
import type { DeliveryForm } from '../../purchases/useDeliveryForm.ts'
import { costUnit, receivedUnitOptions, unitDoubt } from '../products.ts'
import { MovedProductField, MovedQuantityField, RemarkFields } from './movementFields.tsx'
import { type MovementForm, useMovementScans } from './useMovementForm.ts'

interface Props {
  readonly form: MovementForm
  readonly delivery: DeliveryForm
}

/** Takes in one product: from a supplier as a delivery of one line, else as a plain movement in the base currency. */
export function ReceiveTab({ form, delivery }: Props) {
  const api = useApi()
  const { t, l, money } = useSession()
  const { values, product } = form
  const { productId, quantity, purchaseUnitCost, reason, reference, note } = values
  // A cost alone holds back scans as well, because choosing another product would clear it.
  const fields = useMovementScans(form, quantity !== '' || purchaseUnitCost !== '')
  const { choices, method } = delivery
  const hasSupplier = delivery.terms.supplierId !== ''
  // The delivery form may still hold terms from a supplier that was taken out again. Blank ones
  // stand in for them, so that they don't reach the preview.
  const terms = hasSupplier ? delivery.terms : emptyTerms()
  const { data: deliveries } = useLoad(() => api.control.listReceipts(), [api], { again: hasSupplier, silent: true })
  const unitOptions = product?.unitOptions ?? []
  const unitOf = (id: string) => unitOptions.find(({ unitId }) => String(unitId ?? '') === id)
  // Empty text finds the unit whose unitId is null. An id that this product doesn't have falls
  // back to its first unit, and without a product there is no unit at all.
  const unit = unitOf(values.unitId) ?? unitOptions[0]

  // It holds the last delivery's transport, too: proposed for an invoice, it would make each debt greater than the last.
  const usualCost = hasSupplier ? '' : String(unit?.purchaseCost || '')
  // A typed "0" is text that isn't empty, so it wins over the usual cost, while a usual cost of 0
  // was turned into empty text above. Empty here therefore means that no cost is known.
  const unitCost = purchaseUnitCost || usualCost
  // Sold without one, goods are profit in full. The unit's can't tell: at 400 a kilogram, that of a gram rounds to 0.
  const needsCost = hasSupplier || product?.costPrice === 0 || product?.lacksCost
  const preview = previewDelivery(terms, [{ quantity, unitCost }], choices, method.value)
  // Both paths send these same goods. A null unitId stands for the product's own unit.
  const goods = { productId: Number(productId), unitId: unit?.unitId ?? null, quantity }
  // Empty text becomes 0 and then null, which means no tender.
  const tenderRequirementId = Number(values.tenderRequirementId) || null

  const fromSupplier = async () => {
    // The reason and the reference get their labels because they end up in one line of notes. An
    // empty one gives empty text instead of a bare label.
    const remarks = [reason && `${t('reason')}: ${reason}`, reference && `${t('reference')}: ${reference}`, note]
    // The two fields after the spread win over any of the same name in it. If only the general
    // reference holds "A7", that becomes the supplier's reference and is also in the notes.
    const receipt = await api.control.createReceipt({
      ...deliveryRequest(terms, preview, method.value, [{ ...goods, unitCost, tenderRequirementId }]),
      supplierReference: terms.supplierReference || reference,
      notes: dotted(...remarks, preview.isDebt && terms.debtNote),
    })
    // These figures come from the answer, not from the preview, so the message tells what was
    // really booked.
    const outcome = preview.isDebt
      ? `${t('outstanding')}: ${money(receipt.outstanding)}`
      : `${receipt.receiptNumber} · ${formatBooked(receipt.originalTotal, receipt.originalCurrency)}`
    return `${t('stockReceived')} · ${outcome}`
  }
  // The error rejects the promise before any request is made, so nothing is booked.
  const withoutSupplier = async () => {
    // A plain movement can't be tied to a tender, which would go on waiting for its goods.
    if (tenderRequirementId)
      throw new Error(l('Choose the supplier of this tender purchase.', 'Hitamo supplier w’iri gurwa rigenewe isoko.'))
    // Read from delivery.terms on purpose: the local terms are blank on this path and would lose a
    // reference that was typed.
    const remarks = { reason, reference, note, supplierReference: delivery.terms.supplierReference }
    // Sends the cost as it was typed, empty if it was left out. The usual cost serves the preview
    // and the placeholder but isn't sent as if someone had entered it.
    await api.inventory.adjust({ type: 'RECEIVE', ...goods, purchaseUnitCost, ...remarks })
    return t('stockReceived')
  }
  const submit = (event: FormEvent<HTMLFormElement>) =>
    form.send(event, {
      values,
      name: [product?.name ?? '', `${quantity} ${unit?.displayUnit}`],
      record: hasSupplier ? fromSupplier : withoutSupplier,
      // Either path resolves to the text that is shown here.
      recorded(outcome) {
        toast.success(outcome)
        return Promise.all([delivery.reload(), form.recorded()])
      },
    })

  const severalGoods = `${t('control')} → ${t('supplierDeliveries')}`
  const settlementAdvice = useSettlementAdvice(delivery, preview)
  const cashOutAdvice = useCashOutAdvice()
  const unpaid = l('Without a supplier, no payment is recorded.', 'Iyo nta supplier, ubwishyu ntibwandikwa.')
  const count = toNumber(quantity)
  // Spreads the extra costs over the goods: 10,000 for the goods and 500 for transport over 50
  // crates make 210 a crate. An empty or zero quantity gives no figure, which also avoids a
  // division by zero.
  const perUnit = unit && count > 0 && (preview.baseValue + preview.acquisitionCosts) / count
  // The sheet is told of missing goods before a missing cost, and a usual cost is enough to fill
  // the latter. Changing the unit clears the typed cost, since the price of a crate would be wrong
  // for a bottle, but keeps the quantity and notes the new unit for it.
  return (
    <DeliverySheet
      title={t('receiveStock')}
      description={t('receivingSupplierHelp')}
      preview={preview}
      perUnit={perUnit && unitCost ? `${money(perUnit)} / ${unit.displayUnit}` : undefined}
      unvalued={!unitCost}
      linesLack={!(product && quantity) ? 'goods' : needsCost && !unitCost ? 'cost' : undefined}
      advice={hasSupplier ? settlementAdvice : `${unpaid} ${cashOutAdvice}`}
      submitLabel={preview.isDebt ? `${t('receiveStock')} · ${t('supplierDebt')}` : t('receiveStock')}
      onSubmit={submit}
    >
      <div ref={fields} className="fields three">
        <MovedProductField form={form} />
        {product && product.unitOptions.length > 1 && (
          <SelectField
            label={t('unit')}
            options={receivedUnitOptions(product)}
            value={String(unit?.unitId ?? '')}
            onChange={(unitId) =>
              form.set({ unitId, typedFor: unitOf(unitId)?.displayUnit ?? '', purchaseUnitCost: '' })
            }
          />
        )}
        <MovedQuantityField form={form} name="quantity" unit={unit?.displayUnit} />
        <TenderSourcingField form={delivery} productId={productId} {...form.field('tenderRequirementId')} />
      </div>
      <div className="fields three">
        <SupplierFields
          form={delivery}
          // Many enter an invoice here product by product.
          deliveries={deliveries?.filter(({ lineCount }) => lineCount > 1)}
          help={
            hasSupplier
              ? undefined
              : l(
                  `Several products on one invoice: ${severalGoods}.`,
                  `Ibicuruzwa byinshi kuri fagitire imwe: ${severalGoods}.`,
                )
          }
          withoutSupplier={arrangement('paid')}
        />
        <NumberField
          label={`${t('purchaseUnitCost')} (${costUnit(preview.currency.code, unit)})`}
          placeholder={usualCost}
          min={0}
          step={smallestAmount(preview.currency.decimalPrecision)}
          help={!preview.isForeign && unitDoubt({ l, money }, product, unit, unitCost)}
          {...form.field('purchaseUnitCost')}
        />
        {hasSupplier && (
          <CurrencyFields
            form={delivery}
            preview={preview}
            rateHelp={l(
              'This confirmed rate is frozen on this purchase and is never replaced by a later market rate.',
              'Iri gipimo kibikwa kuri iri gurwa, ntigihindurwa nyuma.',
            )}
          />
        )}
      </div>
      <RemarkFields form={form} />
      {hasSupplier && (
        <>
          <AcquisitionCosts form={delivery} preview={preview} />
          <SettlementFields form={delivery} preview={preview} />
        </>
      )}
    </DeliverySheet>
  )
}
