/*
 * Records a delivery and shows the recent ones beneath. Terms, lines and notes are held here, and
 * one preview computed from terms and lines feeds the sheet, its fields and the request, so what
 * is sent matches what is shown. After the receipt is created the form is emptied of what was
 * sent, and then the choices and the recent deliveries are read again. The recent list also serves
 * the supplier fields.
 */
import { useState } from 'react'
import { dotted } from '../../../../shared/format/joined.ts'
import { Field, toast, useAction, useApi, useFields, useLoad, useSession, useUnsaved } from '../../../kit/index.ts'
import { withoutSent } from '../../inventory/goodsLines.ts'
import { DeliverySheet } from '../../purchases/DeliverySheet.tsx'
import { deliveryRequest, emptyTerms, previewDelivery } from '../../purchases/delivery.ts'
import {
  AcquisitionCosts,
  CurrencyFields,
  SettlementFields,
  SupplierFields,
  useSettlementAdvice,
} from '../../purchases/deliveryFields.tsx'
import { formatBooked } from '../../purchases/invoice.tsx'
import { useDeliveryForm } from '../../purchases/useDeliveryForm.ts'
import { type DeliveryLine, DeliveryLines } from './DeliveryLines.tsx'
import { RecentDeliveries } from './RecentDeliveries.tsx'

/** Takes in a supplier's delivery of many products under one number. */
export function SupplierDeliveriesTab() {
  const api = useApi()
  const { t, l, money } = useSession()
  const [run, busy] = useAction()
  const terms = useFields(emptyTerms)
  const form = useDeliveryForm(terms)
  const [lines, setLines] = useState<readonly DeliveryLine[]>([])
  const [notes, setNotes] = useState('')
  useUnsaved(lines.length > 0)
  const { supplierId } = form.terms
  // The supplier and the number of lines are joined to one text, such as “7,2”, and a change in
  // either reads the list again. Typing within a line does not.
  const recent = useLoad(() => api.control.listReceipts(), [api], {
    // Somebody else may enter the same invoice meanwhile.
    again: [supplierId, lines.length].join(),
    // The error line would push the form down under the hand.
    silent: supplierId !== '' || lines.length > 0,
  })
  const preview = previewDelivery(form.terms, lines, form.choices, form.method.value)

  const submit = () =>
    run(async () => {
      // The fields hold text, and here the ids become numbers. An empty tender requirement gives 0
      // and so null, and a unit without an id is null too. Quantity and cost go as typed.
      const items = lines.map(({ productId, unit, quantity, unitCost, tenderRequirementId }) => ({
        productId: Number(productId),
        unitId: unit?.unitId ?? null,
        quantity,
        unitCost,
        tenderRequirementId: Number(tenderRequirementId) || null,
      }))
      const request = deliveryRequest(form.terms, preview, form.method.value, items)
      // If this fails, nothing below runs, and the lines, the notes and the terms stay as they
      // were for another try.
      const receipt = await api.control.createReceipt({ ...request, notes })
      const invoiced = preview.isForeign && formatBooked(receipt.originalTotal, receipt.originalCurrency)
      toast.success(dotted(t('deliveryRecorded'), receipt.receiptNumber, invoiced, money(receipt.total)))
      // The next one may have been begun meanwhile.
      setLines((now) => withoutSent(now, lines))
      // Only the note that was sent is cleared. One changed while the request was under way
      // differs from it and stays.
      setNotes((now) => (now === notes ? '' : now))
      terms.refill(emptyTerms())
      await Promise.all([form.reload(), recent.reload()])
    })

  return (
    <>
      <DeliverySheet
        title={t('recordSupplierDelivery')}
        description={t('supplierDeliveryHelp')}
        preview={preview}
        linesLack={linesLack(lines)}
        advice={useSettlementAdvice(form, preview)}
        submitLabel={t('receiveDelivery')}
        busy={busy}
        onSubmit={submit}
      >
        <div className="fields three">
          <SupplierFields form={form} deliveries={recent.data} />
          <Field label={t('note')} maxLength={500} value={notes} onChange={setNotes} />
          <CurrencyFields
            form={form}
            preview={preview}
            rateHelp={l(
              'This confirmed rate is frozen on this delivery and is not recomputed later.',
              'Iri gipimo kibikwa kuri iri gurwa, ntigihindurwa nyuma.',
            )}
          />
        </div>
        <DeliveryLines form={form} lines={lines} onChange={setLines} currency={preview.currency} />
        <AcquisitionCosts form={form} preview={preview} />
        <SettlementFields form={form} preview={preview} />
      </DeliverySheet>
      <RecentDeliveries deliveries={recent.data} />
    </>
  )
}

function linesLack(lines: readonly DeliveryLine[]) {
  // Missing goods are named before missing costs. A line with a product and quantity “5” but no
  // cost gives “cost”; without the quantity it gives “goods”. The test is for empty text, so a
  // cost of “0” counts as entered.
  if (lines.length === 0 || lines.some(({ productId, quantity }) => !productId || !quantity)) return 'goods'
  return lines.some(({ unitCost }) => !unitCost) ? 'cost' : undefined
}
