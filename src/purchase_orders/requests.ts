/** The group `customerOrders`: who may ask what, and the one frame around every change. */
import { tendersOn } from '../business/settings/guards.ts'
import { assertTenderCapabilityV24, type TenderCapability, tenderAccess } from '../business/tenderPolicy.ts'
import { tx } from '../db/sql.ts'
import { asNumber } from '../gateway/input.ts'
import { type Access, operation, type Request, type Untrusted } from '../gateway/operation.ts'
import type { UserRole } from '../shared/roles.ts'
import type { Actor } from '../tenders/rows.ts'
import { amendCustomerOrderV24 } from './amendments.ts'
import { customerOrderBillingSummaryV24 } from './billing/balances.ts'
import { issueCustomerOrderInvoiceV24, readCustomerOrderBillingV24 } from './billing/invoices.ts'
import {
  collectCustomerOrderInvoiceV24,
  creditCustomerOrderInvoiceV24,
  refundCustomerOrderInvoiceV24,
} from './billing/payments.ts'
import { cancelCustomerOrderV24 } from './cancellation.ts'
import { type CustomerOrderCaptureRequest, createCustomerOrderV24 } from './capture/capture.ts'
import { type CustomerOrderOriginal, listCustomerOrderOriginalsV24 } from './capture/originals.ts'
import { customerOrderSources } from './capture/sources.ts'
import type { AtOrder, OrderRequest } from './commands.ts'
import { exportDocument, exportOriginal, exportPdf, readFormat } from './exports.ts'
import { dispatchCustomerOrderWarehouseV24, recordCustomerOrderAcceptanceV24 } from './fulfilment/deliveries.ts'
import { readCustomerOrderLinksV24 } from './fulfilment/links.ts'
import { eligibleCustomerOrderSalesV24, linkPostedSale } from './fulfilment/postedSales.ts'
import { fulfilmentOf } from './fulfilment/progress.ts'
import {
  readCustomerOrderReturnsV24,
  recordCustomerOrderReturnActionV24,
  recordCustomerOrderReturnV24,
} from './fulfilment/returns.ts'
import { allocateCustomerOrderDeliveryV24, linkCustomerOrderInvoiceV24 } from './fulfilment/tenderLinks.ts'
import { readId } from './input.ts'
import {
  type CustomerOrder,
  type CustomerOrderSummary,
  getCustomerOrderV24,
  listCustomerOrderSummaries,
  listCustomerOrdersV24,
} from './orders.ts'
import { REMOTE, type RemoteCustomerOrder, remoteCustomerOrder, remoteCustomerOrdersV11 } from './peers/copies.ts'
import { publishSoon } from './peers/publication.ts'
import {
  assignCustomerOrderSourcingV24,
  readCustomerOrderSourcingV24,
  updateCustomerOrderSourcingV24,
} from './sourcing/assignments.ts'
import { linkCustomerOrderReceiptV24 } from './sourcing/receipts.ts'

/**
 * A right is asked in two places: `access` goes to `operation`, and `only` is tested in `actorOf`
 * once the request runs.
 */
interface Right {
  readonly access: Access
  /** A session keeps the role that it began with, so these are asked of the user as stored today. */
  readonly only?: { readonly roles: readonly UserRole[]; readonly refusal: string }
  /** Where an order's id is read in other words than the other ids of the request. */
  readonly readOrderId?: (value: unknown) => unknown
}

/**
 * Besides the capability, the business must have passed the `tendersOn` check.
 */
const may = (capability: TenderCapability): Right => ({ access: tenderAccess(capability, [tendersOn]) })

/**
 * The owner's role is demanded twice, through `access` and again through `only`; the refusal is
 * the message of the second.
 */
const owner = (refusal: string): Right => ({
  access: { roles: ['owner'], checks: [tendersOn] },
  only: { roles: ['owner'], refusal },
})

/**
 * Both conditions have to hold: the capability to source, and one of the two roles. Someone who
 * may source in another role is still refused.
 */
const storekeeper = (refusal: string): Right => ({
  ...may('source'),
  only: { roles: ['owner', 'housekeeper'], refusal },
})

/**
 * The order's id goes to `getCustomerOrderV24` just as it was sent, without `readId`, so a bad id
 * is answered in the words of that function.
 */
const ownerOfTerms = (refusal: string): Right => ({ ...owner(refusal), readOrderId: (value) => value })

/**
 * Proves no more than the right to view and the roles in `only`. A finer capability, such as
 * 'financial', has to come through the `access` of the operation, so a right used here must be
 * given there as well.
 */
function actorOf({ db, session }: Request, { only }: Right): Actor {
  // Any right includes this one, and the owner has all or none.
  const actor = assertTenderCapabilityV24(db, session.userId, 'view')
  if (only && !only.roles.includes(actor.role)) throw new Error(only.refusal)
  return actor
}

/**
 * The person is checked before the order is read: someone without the right gets the same refusal
 * whether or not the order exists.
 */
function atOrder(request: Request, right: Right, orderId: unknown): AtOrder {
  const { db } = request
  const actor = actorOf(request, right)
  return { db, actor, order: getCustomerOrderV24(db, (right.readOrderId ?? readId)(orderId)) }
}

/** Here the id may come as text. */
function reading<Answer>(right: Right, read: (at: AtOrder) => Answer) {
  // `asNumber` comes first and the id's own reader second. Changes skip the first step and hand on
  // the id as it came.
  return operation(right.access, (request: Request, input: Untrusted<OrderRequest>) =>
    read(atOrder(request, right, asNumber(input.orderId))),
  )
}

/** Work and answer are one transaction: a request that fails has changed nothing, so it can be sent again. */
function change<Input extends OrderRequest, Answer>(
  right: Right,
  work: (at: AtOrder, input: Untrusted<Input>) => Answer,
) {
  // The checks run inside the transaction too, so the role and the order that `work` relies on
  // belong to the same state of the database that it changes.
  return operation(right.access, (request: Request, input: Untrusted<Input>) =>
    tx(request.db, () => {
      // `at.order` is the order as it stood before the work. A work that changes the order has to
      // load it again to answer with the new state.
      const at = atOrder(request, right, input.orderId)
      // Called for each change before its work, so no single work needs to remember it, and a
      // repeated request that returns early passes here as well.
      publishSoon(at.db, at.order.id)
      return work(at, input)
    }),
  )
}

/** Changes whose answer is the same reading, made anew. */
const answering =
  <Answer>(read: (at: AtOrder) => Answer) =>
  <Input extends OrderRequest>(right: Right, work: (at: AtOrder, input: Untrusted<Input>) => void) =>
    change(right, (at, input: Untrusted<Input>) => {
      // What the work returns is dropped; the answer comes from `read` alone.
      work(at, input)
      // Still within the transaction and after the work, so the rows just written are in the
      // answer. The reading gets the same `at`, with the order as loaded before the work.
      return read(at)
    })

/**
 * Each of these fixes one reading, so the screen that sent the change gets the same shape of
 * answer as from the matching read operation.
 */
const changeLinks = answering(readCustomerOrderLinksV24)
const changeSourcing = answering(readCustomerOrderSourcingV24)
const changeReturns = answering(readCustomerOrderReturnsV24)

type OrderWithOriginals = CustomerOrder & { readonly originalDocuments: readonly CustomerOrderOriginal[] }

const withOriginals = (at: AtOrder): OrderWithOriginals => ({
  ...at.order,
  originalDocuments: listCustomerOrderOriginalsV24(at),
})

/**
 * `change` can't frame this, as it needs an order that exists. The transaction covers the capture
 * alone: the order is stored by the time it is published and its originals are listed. The session
 * itself stands in as the actor.
 */
function create({ db, session: actor }: Request, input: Untrusted<CustomerOrderCaptureRequest>): OrderWithOriginals {
  const order = tx(db, () => createCustomerOrderV24(db, input, actor))
  publishSoon(db, order.id)
  return withOriginals({ db, order, actor })
}

function get(
  { db, session: actor }: Request,
  { orderId }: Untrusted<{ orderId: number | string }>,
): OrderWithOriginals | RemoteCustomerOrder {
  // The prefix decides between the two kinds of order, so it has to be tested before `asNumber`,
  // which would lose it. The role goes along, for a copy is read on behalf of that role.
  if (typeof orderId === 'string' && orderId.startsWith(REMOTE)) return remoteCustomerOrder(db, actor.role, orderId)
  return withOriginals({ db, actor, order: getCustomerOrderV24(db, asNumber(orderId)) })
}

/**
 * The members that a summary takes off another device's copy. This type and the destructuring in
 * `list` have to name the same ones.
 */
type Detail = 'lines' | 'remoteProgress' | 'sourcingEvidence' | 'returnEvidence'

/**
 * One type for both forms of the answer: whoever reads it has to expect that the lines and the
 * other details are absent.
 */
type ListedOrder =
  | (CustomerOrderSummary & Partial<Pick<CustomerOrder, 'lines'>>)
  | (Omit<RemoteCustomerOrder, Detail> & Partial<Pick<RemoteCustomerOrder, Detail>>)

/** This device's orders, then the others'. A register asks for the `summary`: the lines are nearly all of the answer. */
function list({ db, session }: Request, input: Untrusted<{ summary?: boolean }>): ListedOrder[] {
  const copies = remoteCustomerOrdersV11(db, session.role)
  // Only the value `true` asks for the short form; an absent member, 1 or the text 'true' gets the
  // full orders.
  if (input.summary !== true) return [...listCustomerOrdersV24(db), ...copies]
  // The four named members are taken out just to keep them from `head`. Whatever else a copy
  // carries, now or later, goes into the summary.
  const heads = copies.map(({ lines, remoteProgress, sourcingEvidence, returnEvidence, ...head }) => head)
  return [...listCustomerOrderSummaries(db), ...heads]
}

/**
 * Rights used by more than one entry, or both by an entry and its function, have a name, so that
 * the two checks can't drift apart.
 */
const viewing = may('view')
const sourcing = may('source')
const billing = may('financial')
const capturing = may('captureCustomerPo')
const allocatingSales = owner('Only the Owner can allocate posted POS sale evidence')
/**
 * Billing splits here: issuing and collecting need the 'financial' capability, whereas giving
 * money back is for the owner.
 */
const correcting = owner('Owner access is required for credit notes and refunds')
const summing = owner('Owner access required for Customer PO receivables')
const takingBack = storekeeper('Inventory or Owner authority is required')

/**
 * Written out instead of using `reading`, because the search text is needed beside the order. The
 * id isn't turned into a number first.
 */
function eligibleSales(request: Request, input: Untrusted<OrderRequest & { search?: string }>) {
  const at = atOrder(request, allocatingSales, input.orderId)
  return eligibleCustomerOrderSalesV24(at, fulfilmentOf(at.db, at.order), input.search)
}

function billingSummary(request: Request) {
  // Called for its refusal alone; the actor isn't needed afterwards, as the summary belongs to no
  // single order.
  actorOf(request, summing)
  return customerOrderBillingSummaryV24(request.db)
}

/**
 * Each entry pairs a right with its work. Changes to sourcing, links and returns answer with the
 * whole reading made anew; those made with `change` directly answer with what the work returns. A
 * new change to an order belongs in one of these frames, or it has neither transaction nor
 * publication.
 */
export const customerOrders = {
  list: operation(viewing.access, list),
  get: operation(viewing.access, get),
  sources: operation(capturing.access, ({ db }) => customerOrderSources(db)),
  create: operation(capturing.access, create),
  amend: change(ownerOfTerms('Owner access is required for PO amendments'), amendCustomerOrderV24),
  cancel: change(ownerOfTerms('Owner access is required to cancel a Customer PO'), cancelCustomerOrderV24),

  sourcing: reading(viewing, readCustomerOrderSourcingV24),
  assignSourcing: changeSourcing(owner('Owner assigns staff sourcing'), assignCustomerOrderSourcingV24),
  updateSourcing: changeSourcing(sourcing, updateCustomerOrderSourcingV24),
  linkReceipt: changeSourcing(
    storekeeper('Inventory authority is required for receipt allocation'),
    linkCustomerOrderReceiptV24,
  ),

  links: reading(viewing, readCustomerOrderLinksV24),
  dispatchWarehouse: changeLinks(
    storekeeper('Warehouse dispatch requires Inventory authority'),
    dispatchCustomerOrderWarehouseV24,
  ),
  recordAcceptance: changeLinks(sourcing, recordCustomerOrderAcceptanceV24),
  allocateDelivery: changeLinks(sourcing, allocateCustomerOrderDeliveryV24),
  linkInvoice: changeLinks(billing, linkCustomerOrderInvoiceV24),
  eligibleSales: operation(allocatingSales.access, eligibleSales),
  linkSale: changeLinks(allocatingSales, linkPostedSale),

  returns: reading(viewing, readCustomerOrderReturnsV24),
  recordReturn: changeReturns(takingBack, recordCustomerOrderReturnV24),
  returnAction: changeReturns(takingBack, recordCustomerOrderReturnActionV24),

  billing: reading(billing, readCustomerOrderBillingV24),
  billingSummary: operation(summing.access, billingSummary),
  issueInvoice: change(billing, issueCustomerOrderInvoiceV24),
  collectInvoice: change(billing, collectCustomerOrderInvoiceV24),
  creditInvoice: change(correcting, creditCustomerOrderInvoiceV24),
  refundInvoice: change(correcting, refundCustomerOrderInvoiceV24),

  exportPdf: operation(billing.access, exportPdf),
  exportDocument: operation({ ...billing.access, first: ({ format }) => readFormat(format) }, exportDocument),
  exportOriginal: operation(viewing.access, exportOriginal),
}
