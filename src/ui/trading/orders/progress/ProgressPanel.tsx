/*
 * Gathers what is known about the fulfilment of one order and lays out the panels that fit the
 * user's role, access and the order's origin. The links load is the base: until it has data, only
 * the evidence panel with its notices is drawn. The other loads feed single panels and resolve to
 * an empty result when the user lacks the right to them. One `refresh` is handed to the child
 * panels, so an action in one of them renews the data of all.
 */
import { dotted } from '../../../../shared/format/joined.ts'
import type { TenderAccess } from '../../../../shared/tenders/access.ts'
import { formatDay } from '../../../kit/format/dates.ts'
import { Button, Notice, Panel, useApi, useLoad, usePageError, useSession } from '../../../kit/index.ts'
import { FulfilmentEvidenceTable } from '../EvidenceTable.tsx'
import { Entries, useChosen } from '../parts.tsx'
import type { OrderLinks, OwnOrder } from '../records.ts'
import { measured, useOrderText } from '../words.tsx'
import { AcceptanceForm } from './AcceptanceForm.tsx'
import { CustomerOrderBillingPanel } from './BillingPanel.tsx'
import { AllocationForm, InvoiceLinkForm, SaleLinkForm } from './linkForms.tsx'
import type { OpenTender } from './progress.ts'
import { CustomerOrderReturnsPanel } from './ReturnsPanel.tsx'
import { CustomerOrderSourcingPanel } from './SourcingPanel.tsx'

interface Props {
  readonly order: OwnOrder
  readonly access: TenderAccess
  readonly onOpenTender: OpenTender
}

/**
 * Tender orders get the allocation and invoice link forms, and other orders get billing and, for
 * an owner, the sale link; each still depends on the rights checked below.
 */
export function CustomerOrderProgressPanel({ order, access: { canSource, canFinancial }, onOpenTender }: Props) {
  const api = useApi()
  const { role } = useSession().user
  const { l, say } = useOrderText()
  const { error, clearError } = usePageError()
  const ofTender = order.originKind === 'tender'
  // A salesperson with `canSource` still gets the acceptance form and the sourcing panel, but no
  // returns panel and no delivery from stock.
  const keepsStock = canSource && role !== 'salesperson'
  // Also decides whether billing is requested at all, so the data and the panel follow the same
  // rule.
  const bills = canFinancial && !ofTender

  const orderId = order.id
  // The conditions sit inside the callbacks and not around `useLoad`, because hooks must be called
  // in the same order on every render. Each flag is also listed as a dependency, so a changed
  // right leads to a new load.
  const loads = {
    // An amendment changes what is left to deliver.
    links: useLoad(() => api.customerOrders.links({ orderId }), [api, orderId, order.revision]),
    suppliers: useLoad(async () => (canSource ? api.tenders.suppliers() : []), [api, canSource]),
    sourcing: useLoad(
      async () => (canSource ? api.customerOrders.sourcing({ orderId }) : undefined),
      [api, orderId, canSource],
    ),
    returns: useLoad(
      async () => (keepsStock ? api.customerOrders.returns({ orderId }) : undefined),
      [api, orderId, keepsStock],
    ),
    billing: useLoad(async () => (bills ? api.customerOrders.billing({ orderId }) : undefined), [api, orderId, bills]),
  }
  // True while at least one load runs, so the refresh button stays busy until the slowest has
  // finished.
  const loading = Object.values(loads).some((load) => load.loading)
  // Clears the old error first, so it does not stand beside newly loaded data. The promise
  // resolves only when the five reloads have, which lets a form await it before going on.
  const refresh = () => {
    clearError()
    return Promise.all(Object.values(loads).map((load) => load.reload()))
  }
  const links = loads.links.data
  // Fully delivered lines are left out: remaining quantities of 4, 0 and 7 give two choices. The
  // choice is held here because the allocation and acceptance forms share it, so a line picked in
  // one is picked in the other.
  const requirement = useChosen(links?.lines.filter(({ remainingQuantity }) => remainingQuantity > 0))
  // Stays undefined until the links are there, which is what holds back the panels below.
  const progress = links && { order, links, refresh }
  // A sale can be linked only by an owner, on an order that is not from a tender and has neither
  // commercial invoices nor warehouse deliveries. Acceptance from stock is likewise closed to
  // tender orders.
  return (
    <>
      <Panel
        flush
        title={say('progress')}
        description={l(
          'Accepted deliveries, services and linked invoices on this device. Supplier-direct acceptance bypasses warehouse stock; use warehouse dispatch for goods leaving inventory.',
          'Ibyatanzwe bikemerwa, serivisi na fagitire kuri iki gikoresho. Ibyoherezwa n’utanga ibicuruzwa ku mukiriya ntibikurwa muri stock; ibiva mu bubiko bikoresha itangwa ryo mu bubiko.',
        )}
        actions={
          <Button busy={loading} onClick={refresh}>
            {say('refresh')}
          </Button>
        }
      >
        <p role="status" className="unseen">
          {loading && l('Updating local evidence…', 'Amakuru aravugururwa…')}
        </p>
        <Notice message={error} />
        {links && <FulfilmentEvidenceTable links={links} />}
      </Panel>
      {progress && (
        <>
          {ofTender && canSource && <AllocationForm {...progress} {...{ requirement, onOpenTender }} />}
          {ofTender && canFinancial && <InvoiceLinkForm {...progress} onOpenTender={onOpenTender} />}
          {role === 'owner' && !ofTender && !links.hasCommercialInvoices && links.warehouseDeliveries.length === 0 && (
            <SaleLinkForm {...progress} />
          )}
          {canSource && (
            <>
              <AcceptanceForm
                {...progress}
                requirement={requirement}
                suppliers={loads.suppliers.data}
                fromStock={keepsStock && !ofTender}
              />
              <CustomerOrderSourcingPanel {...progress} sourcing={loads.sourcing.data} />
            </>
          )}
          {keepsStock && <CustomerOrderReturnsPanel {...progress} returns={loads.returns.data?.returns} />}
          {bills && <CustomerOrderBillingPanel {...progress} billing={loads.billing.data} loading={loading} />}
          <Deliveries links={links} />
        </>
      )}
    </>
  )
}

function Deliveries({ links }: { readonly links: OrderLinks }) {
  const { l } = useOrderText()
  const fromStock = l('Warehouse stock deducted', 'Byakuwe muri stock')
  // Brings both kinds of delivery to one shape by giving warehouse dispatches a translated note in
  // place of a supplier name. Direct deliveries come first, so the list is not in date order.
  const deliveries = [
    ...links.directDeliveries,
    ...links.warehouseDeliveries.map((dispatch) => ({ ...dispatch, supplierName: fromStock })),
  ]
  // No deliveries, no panel. The check follows the hook call so that the order of hooks does not
  // change.
  if (deliveries.length === 0) return null
  // Indexed by id because each delivery looks up its line twice, for the description and for the
  // unit. A line that is not found leaves both undefined and the delivery is still listed.
  const lines = new Map(links.lines.map((line) => [line.id, line]))
  const title = l('Recorded deliveries', 'Ibyatanzwe byanditswe')
  const entries = deliveries.map((one) => ({
    title: dotted(one.proofReference, `${l('Line', 'Umurongo')} ${one.proofLineNumber}`),
    detail: dotted(
      lines.get(one.orderLineId)?.description,
      one.recipientName,
      formatDay(one.acceptedDate),
      one.supplierName,
    ),
    figure: measured(one.quantity, lines.get(one.orderLineId)?.unit),
  }))
  return (
    <Panel flush title={title}>
      <Entries label={title} entries={entries} />
    </Panel>
  )
}
