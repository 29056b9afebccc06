/*
 * Tells whether a quotation already has its customer order and whether this person may capture
 * one, and offers the panel that creates it. The hook only reads and the panel only writes; the
 * panel doesn't consult the hook itself. An order takes its lines and customer from the quotation
 * as loaded, so the reference is the one thing typed.
 */
import { useState } from 'react'
import { tenderAccessV24 } from '../../../shared/tenders/access.ts'
import { todayIsoDate } from '../../kit/format/dates.ts'
import { Button, Field, Panel, toast, useApi, useLoad, useRequestId, useSession } from '../../kit/index.ts'
import type { SectionProps } from './section.ts'

/**
 * Whether an order came from the quotation, and whether this person may capture one; nothing until both are known.
 * A refusal is no failure here: a business may keep quotations without tenders.
 */
export function useQuotationOrder(quotationId: number) {
  const api = useApi()
  const { user, settings } = useSession()
  return useLoad(async () => {
    // All four conditions must hold for the same order, so a read-only projection or an order that
    // isn't confirmed doesn't count.
    const ordered = async () =>
      (await api.customerOrders.list({ summary: true })).some(
        (order) =>
          !order.readOnlyProjection &&
          order.originKind === 'quotation' &&
          order.originId === quotationId &&
          order.status === 'confirmed',
      )
    const allowed = async () => {
      const { policy } = await api.tenderPolicy.get()
      // The policy just fetched is spread last and takes the place of one held in the settings.
      return tenderAccessV24({ ...settings, tenderPolicy: policy }, user.role).canCaptureCustomerPo
    }
    // Each request catches its own failure, so one refused leaves the other's answer standing:
    // without the policy, mayCapture is false and hasOrder is still told.
    const [hasOrder, mayCapture] = await Promise.all([ordered().catch(() => false), allowed().catch(() => false)])
    return { hasOrder, mayCapture }
  }, [api, quotationId, settings, user.role])
}

/** Orders the whole of an accepted quotation. Only the customer's own reference is asked. */
export function CustomerOrderPanel({ quotation, run, busy, onChanged }: SectionProps) {
  const api = useApi()
  const { l } = useSession()
  const [reference, setReference] = useState('')
  const requestId = useRequestId(reference)

  const create = async () => {
    // Lines go by id and quantity alone, without prices. The revision sent along is that of the
    // quotation on screen.
    const { orderNumber } = await api.customerOrders.create({
      requestId,
      originKind: 'quotation',
      originId: quotation.id,
      expectedOriginRevision: quotation.revision,
      customerId: Number(quotation.customerId),
      customerReference: reference.trim(),
      orderDate: todayIsoDate(),
      lines: quotation.payload.lines.map(({ line_id, quantity }) => ({ sourceLineId: line_id, quantity })),
    })
    // Reached only once the order exists: after a failed create the typed reference is still in
    // its field.
    setReference('')
    await onChanged()
    toast.success(l('Customer PO created: ', 'Customer PO yakozwe: ') + orderNumber)
  }
  return (
    <Panel
      title={l('Customer Purchase Order', 'Customer PO')}
      description={l(
        'Capture a Customer PO from this accepted quotation, including goods not stocked and services. This does not post inventory, invoices, sales or payments.',
        'Kora Customer PO kuri devis yemejwe, harimo ibitari muri kataloge na serivisi. Nta stock, fagitire cyangwa ubwishyu bihita byandikwa.',
      )}
    >
      <div className="quotation-command">
        <Field
          label={l('Customer PO reference', 'Nimero ya Customer PO')}
          placeholder={l('Customer order reference', 'Nimero y’ubusabe bw’umukiriya')}
          maxLength={180}
          value={reference}
          onChange={setReference}
        />
        <Button disabled={busy || !reference.trim()} onClick={() => run(create)}>
          {l('Create Customer PO', 'Kora Customer PO')}
        </Button>
      </div>
    </Panel>
  )
}
