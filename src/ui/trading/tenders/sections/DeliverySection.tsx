/*
 * Lists a tender's deliveries and lets a user with source access record how each one ended. A
 * row's buttons send a status for that delivery through the workspace's change(), together with
 * the message to show and, for a return, a follow-up step. Below the table come the forms for
 * transit losses and for a new dispatch. That order fits the advice for a partly kept delivery:
 * take everything back, then deliver the kept part anew.
 */
import { useState } from 'react'
import type { TenderDelivery } from '../../../../shared/tenders/records.ts'
import type { DeliveryOutcome } from '../../../../tenders/supply/outcomes.ts'
import { formatDateTime } from '../../../kit/format/dates.ts'
import { Checkbox, type Column, PagedTable, Panel, useApi } from '../../../kit/index.ts'
import { useFinalQuestion } from '../../useFinalQuestion.ts'
import { StateBadge, useTenderText } from '../words.tsx'
import { useWorkspace } from '../workspace.ts'
import { DispatchEditor } from './DispatchEditor.tsx'
import { Command, ExportButton, useUnsavedQuestion } from './parts.tsx'
import { TransitLosses } from './TransitLosses.tsx'

export function DeliverySection() {
  const { l, lang, say } = useTenderText()
  const { tender, access, guided } = useWorkspace()
  // The guided view keeps only deliveries that still wait for an outcome. Accepted and rejected
  // ones leave its table, so the text for an empty table is worded differently there.
  const rows = tender.deliveries.filter(({ status }) => !guided || status === 'dispatched')
  const columns: Column<TenderDelivery>[] = [
    { title: say('Delivery'), cell: (delivery) => <b className="strong whole">{delivery.delivery_number}</b> },
    { title: say('Status'), cell: (delivery) => <StateBadge state={delivery.status} /> },
    { title: say('Recipient'), cell: (delivery) => delivery.recipient_name || '—' },
    { title: say('Dispatched'), cell: (delivery) => formatDateTime(delivery.dispatched_at, lang) },
    { title: say('Action'), hidden: !access.canSource, cell: (delivery) => <Outcomes delivery={delivery} /> },
  ]
  const title = l('Delivery', 'Gutanga')
  const none = guided
    ? l('No delivery awaits acceptance.', 'Nta tangwa ritegereje kwakirwa.')
    : l('No deliveries yet.', 'Nta tangwa rirandikwa.')
  // The advice is only for someone who can act on it, and only while a delivery is dispatched.
  // Otherwise partHelp is false and the panel has no description.
  const isAwaited = access.canSource && rows.some(({ status }) => status === 'dispatched')
  const partHelp =
    isAwaited &&
    l(
      'If the buyer keeps only a part, record the return of everything, then a new delivery of that part.',
      'Niba umukiriya agumanye igice gusa, andika ko byose byasubijwe, maze wandike itangwa rishya ry’icyo gice.',
    )
  return (
    <>
      <Panel flush title={title} description={rows.length === 0 ? none : partHelp}>
        <PagedTable label={title} columns={columns} rows={rows} empty={null} />
      </Panel>
      {access.canSource && (
        <>
          <TransitLosses />
          <DispatchEditor />
        </>
      )}
    </>
  )
}

/**
 * The status decides which ways out are offered. Accepting and rejecting without restocking need a
 * dispatched delivery, while the usable return is offered for any status but accepted, so also
 * after a rejection.
 */
function Outcomes({ delivery: { id, status, delivery_number } }: { readonly delivery: TenderDelivery }) {
  const api = useApi()
  const { l, say } = useTenderText()
  const { tender, guided, busy, change, reloadProducts } = useWorkspace()
  // Unlocks the return button of this one delivery. Each row has its own tick, so confirming one
  // return says nothing about another.
  const [inspected, setInspected] = useState(false)
  const askFinal = useFinalQuestion()
  const askUnsaved = useUnsavedQuestion()
  const rejection = l('Reject without restocking', 'Byange udasubije muri stock')

  // Adds the delivery's id, so that the callers below state only the outcome.
  const mark = (done: string, outcome: Omit<DeliveryOutcome, 'deliveryId'>, after?: () => void) =>
    change(done, () => api.tenders.deliveryStatus({ deliveryId: id, ...outcome }), after)
  // One line that moved stock is enough. Without any, the question speaks of work to be done
  // again, since there are no goods to take back or replace.
  const leftStock = tender.deliveryLines.some((line) => line.delivery_id === id && line.stock_mutated)
  const otherWays = leftStock
    ? l(
        'If the goods come back, use “Record usable return” instead. If you will replace them, use “Report loss in transit”',
        'Niba ibicuruzwa bigarutse, koresha “Bika ibyasubijwe bizima”. Niba uzabisimbuza ibindi, koresha “Andika ibyangiritse mu gutwara”',
      )
    : l(
        'If the work will be done again, use “Record usable return” instead',
        'Niba akazi kazongera gukorwa, koresha “Bika ibyasubijwe bizima”',
      )
  // A refusal of the question about unsaved entries ends here, before anything is sent.
  const accept = async () => {
    if (await askUnsaved(say('Accept'))) await mark(say('Delivery accepted'), { status: 'accepted' })
  }
  // This way puts nothing back into stock, so the question names the delivery and the alternatives
  // first. The note is sent in English whatever the language of the screen.
  const reject = async () => {
    if (!(await askFinal(rejection, `${delivery_number}. ${otherWays}`))) return
    await mark(l('Delivery rejected; no stock receipt', 'Ibyatanzwe byanzwe; nta byakiriwe muri stock'), {
      status: 'rejected',
      note: 'Rejected by recipient',
      returnToStock: false,
    })
  }
  // Sends the same status as reject(); what sets it apart is returnToStock with the two
  // confirmations. Those are fixed to true because the button stays disabled until the checkbox is
  // ticked, so the tick is what they rest on.
  const takeBack = () =>
    mark(
      l('Usable return received', 'Ibyasubijwe bizima byakiriwe'),
      {
        status: 'rejected',
        note: 'Returned goods physically received and inspected usable',
        returnToStock: true,
        actualReceiptConfirmed: true,
        inspectionPassed: true,
      },
      () => {
        // The tick has served its return and must not stand for a later one.
        setInspected(false)
        // Returned goods change the stock figures that the product list carries.
        reloadProducts()
      },
    )
  return (
    <div className="stack tender-outcomes">
      <div className="row wrap">
        {status === 'dispatched' && (
          <>
            <Command size="small" look={guided ? 'primary' : 'plain'} onClick={accept}>
              {say('Accept')}
            </Command>
            <Command look="text danger" onClick={reject}>
              {rejection}
            </Command>
          </>
        )}
        <ExportButton kind="delivery_note" recordId={id} />
      </div>
      {status !== 'accepted' && (
        <div className="row wrap">
          <Checkbox
            label={l(
              'All that isn’t recorded as lost is back and inspected usable',
              'Byose, uretse ibyanditswe ko byangiritse, byagarutse kandi byasuzumwe ko ari bizima',
            )}
            disabled={busy}
            value={inspected}
            onChange={setInspected}
          />
          <Command size="small" disabled={!inspected} onClick={takeBack}>
            {l('Record usable return', 'Bika ibyasubijwe bizima')}
          </Command>
        </div>
      )}
    </div>
  )
}
