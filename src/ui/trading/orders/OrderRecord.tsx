/*
 * Loads one order by its id and shows it as a document, with its progress underneath. A peer's
 * copy gets evidence to read; an own order gets panels to work in, as long as it is confirmed.
 * When an amendment or cancellation succeeds, its answer is merged into the loaded order and
 * shown, and then the caller is told.
 */
import { Fragment } from 'react'
import { dotted } from '../../../shared/format/joined.ts'
import type { TenderAccess } from '../../../shared/tenders/access.ts'
import { Button, Notice, PageErrorProvider, Panel, useApi, useLoad, useSession } from '../../kit/index.ts'
import { CustomerOrderDocumentView } from './DocumentView.tsx'
import { FulfilmentEvidenceTable } from './EvidenceTable.tsx'
import { CustomerOrderAmendmentPanel, CustomerOrderCancelPanel } from './ownerPanels.tsx'
import { Entries } from './parts.tsx'
import { CustomerOrderProgressPanel } from './progress/ProgressPanel.tsx'
import type { OpenTender } from './progress/progress.ts'
import { isPeers, type ListedOrder, type OwnOrder, type PeerOrder } from './records.ts'
import { measured, useOrderText } from './words.tsx'

interface Props {
  readonly orderId: ListedOrder['id']
  readonly access: TenderAccess
  readonly onOpenTender: OpenTender
  /** It was amended or cancelled. */
  readonly onChanged: () => void
  readonly onBack: () => void
}

/** One order, and under it its work in the order in which it is done. */
export function OrderRecord({ orderId, onChanged, onBack, ...progress }: Props) {
  const api = useApi()
  const { l, user } = useSession()
  const { data: order, loading, show } = useLoad(() => api.customerOrders.get({ orderId }), [api, orderId])
  // Called only for an own order whose status is confirmed. Once an answer brings another status,
  // the progress and owner panels all disappear and the document remains.
  const work = (own: OwnOrder) => {
    // A change answers without the originals.
    const changed = (answer: Omit<OwnOrder, 'originalDocuments'>) => {
      // The order of the spreads matters: own supplies the originals that the answer lacks, and
      // the answer then overrides the rest. If the revision goes from 2 to 3, the key below
      // changes with it and both owner panels start afresh from the new terms.
      show({ ...own, ...answer })
      onChanged()
    }
    return (
      <>
        <PageErrorProvider>
          <CustomerOrderProgressPanel order={own} {...progress} />
        </PageErrorProvider>
        {user.role === 'owner' && (
          // Its old terms must not come back.
          <Fragment key={own.revision}>
            <CustomerOrderAmendmentPanel order={own} onChanged={changed} />
            <CustomerOrderCancelPanel order={own} onChanged={changed} />
          </Fragment>
        )}
      </>
    )
  }
  // Until the order has arrived only the back button and the loading text are shown. A peer's copy
  // shows its progress whatever its status, unlike an own order.
  return (
    <div className="order-record">
      <div className="row">
        <Button look="text" icon="back" autoFocus onClick={onBack}>
          {l('All customer POs', 'Komande zose z’abakiriya')}
        </Button>
        <span role="status" className="muted small">
          {loading && l('Loading selected order…', 'Komande yahiswemo irimo gufungurwa…')}
        </span>
      </div>
      {order && <CustomerOrderDocumentView order={order} />}
      {order && (isPeers(order) ? <PeerProgress order={order} /> : order.status === 'confirmed' && work(order))}
    </div>
  )
}

function PeerProgress({ order }: { readonly order: PeerOrder }) {
  const { l, say } = useOrderText()
  // The evidence carries no unit here, so measured gets the quantity alone. The detail puts the
  // assigned quantity first and the reviewed one, labelled as received, after it.
  const sourcing = order.sourcingEvidence.map((entry) => ({
    title: dotted(l('Sourcing', 'Gushaka ibikenewe'), entry.assigned_user_name),
    detail: dotted(measured(entry.assigned_quantity), `${say('received')}: ${measured(entry.reviewed_quantity)}`),
    state: entry.status,
  }))
  // For five returned, three replaced and two quarantined, the detail lists 5, 3 and 2 in that
  // order, the last two with their labels. Unlike the sourcing entries, these have no state.
  const returns = order.returnEvidence.map((entry) => ({
    title: dotted(l('Inspected return', 'Ibyasubijwe byasuzumwe'), entry.reference),
    detail: dotted(
      measured(entry.quantity),
      `${say('replaced')}: ${measured(entry.replaced_quantity)}`,
      `${l('Quarantined', 'Biri ukwabyo')}: ${measured(entry.quarantined_quantity)}`,
    ),
  }))
  // Sourcing and returns share one list below the tables, with all sourcing entries ahead of the
  // returns.
  return (
    <>
      <Notice
        type="info"
        message={l(
          'Read-only source-device projection. Inventory and financial journals synchronize separately; perform changes on the source device.',
          'Amakuru asomwa gusa akomoka ku kindi gikoresho. Stock n’amafaranga bihuzwa ukwabyo; impinduka zikorerwa ku gikoresho yakomotseho.',
        )}
      />
      <Panel flush title={say('progress')}>
        <FulfilmentEvidenceTable links={order.remoteProgress} />
        <Entries label={say('progress')} entries={[...sourcing, ...returns]} />
      </Panel>
    </>
  )
}
