/** The group `tenders`: who may ask what, and the one frame around every change. */
import { newTenders, tendersOn } from '../business/settings/guards.ts'
import { assertTenderCapabilityV24, type TenderCapability, tenderAccess } from '../business/tenderPolicy.ts'
import { mapId } from '../db/globalIds.ts'
import { all, type Db, tx } from '../db/sql.ts'
import { type Access, type Check, operation, type Request, type Untrusted } from '../gateway/operation.ts'
import { getTenderIntakeEvidenceV24, listTenderOriginalsV24 } from '../intake/evidence.ts'
import { importTenderRequirementsV24, type RequirementImportRequest } from '../intake/imports.ts'
import { isTooLongToShare } from '../journal/outbox.ts'
import { syncSoon } from '../journal/syncSoon.ts'
import type { FullTenderDetail } from '../shared/tenders/records.ts'
import type { ProjectedTender } from '../shared/tenders/submissions.ts'
import { rightToEdit, saveTenderDocumentV24 } from './bid/checklist.ts'
import { createTenderV24 } from './bid/creation.ts'
import { listTenderSubmissionsV24 } from './bid/history.ts'
import { saveTenderLineV24 } from './bid/lines.ts'
import { saveTenderSupplierQuoteV24 } from './bid/quotes.ts'
import { beginTenderRevisionV24, setTenderStatusV24 } from './bid/status.ts'
import { recordTenderCollectionV24, recordTenderCostV24 } from './billing/collections.ts'
import { correctTenderInvoiceV24, createTenderInvoiceV24 } from './billing/invoices.ts'
import { listTendersV24, tenderDashboardV24 } from './overviews.ts'
import { exportOperations } from './papers/exports.ts'
import type { Actor } from './rows.ts'
import { ensureTenderSnapshotSyncedV24 } from './snapshot.ts'
import { dispatchTenderDeliveryV24 } from './supply/deliveries.ts'
import { markTenderDeliveryV24, recordTenderTransitLossV24 } from './supply/outcomes.ts'
import { listOpenTenderPurchaseRequirementsV24 } from './supply/requirements.ts'
import { releaseTenderReservationsV24, reserveTenderV24 } from './supply/reservations.ts'
import { getTenderV24, redactTenderStaffV24, staffView } from './views.ts'

/**
 * The usual access rule of this group: the capability and, beside it, the check `tendersOn`.
 */
const may = (capability: TenderCapability) => tenderAccess(capability, [tendersOn])

/**
 * Decides between the full and the staff reading. In a change the role comes from the capability
 * check; the reading operations pass their session.
 */
const isOwner = ({ role }: Actor) => role === 'owner'

/** The tender as this person gets it. The history holds no costs, so it is the same for all. */
function tenderWithIntake(db: Db, tender: FullTenderDetail, actor: Actor): ProjectedTender {
  // The base is spread first, so the four members below win over any of the same name in it.
  // Someone who is not the owner gets `staffView` as the base.
  return {
    ...(isOwner(actor) ? tender : staffView(tender)),
    originalDocuments: listTenderOriginalsV24(db, tender.id, actor.userId),
    intakeEvidence: getTenderIntakeEvidenceV24(db, tender.id, actor.userId),
    submissions: listTenderSubmissionsV24(db, tender.id),
    isTooLongToShare: isTooLongToShare(db, mapId(db, 'tender', tender.id) ?? '', 'tender.snapshot'),
  }
}

/** Ends a change: other devices and the page get the same reading of the tender. */
function publishTenderSnapshot(db: Db, tenderId: number, actor: Actor): ProjectedTender {
  // Read after the work, so it shows the result. This one full reading serves both the snapshot
  // and the answer; it is cut down for staff only in the last step, since other devices need the
  // owner's figures.
  const tender = getTenderV24(db, tenderId)
  // Comes before the answer is put together, because it makes sure that the tender has the global
  // id that `tenderWithIntake` looks up.
  ensureTenderSnapshotSyncedV24(db, tenderId, actor.userId, tender)
  syncSoon()
  return tenderWithIntake(db, tender, actor)
}

/**
 * The work answers the id of the tender that it changed. Work, event and answer are one transaction: a request that
 * fails has changed nothing, so it can be sent again.
 */
function change<Input>(access: Access, work: (db: Db, input: Untrusted<Input>, actor: Actor) => number) {
  // The access rule belongs to the operation; the transaction opens in its handler. The work gets
  // the actor found there, so its own role checks go by the same role as the answer.
  return operation(access, ({ db, session }: Request, input: Untrusted<Input>) =>
    tx(db, () => {
      // Any right includes this one. It tells the role of today also where the access rule went by the session's.
      const actor = assertTenderCapabilityV24(db, session.userId, 'view')
      // The work runs first, as an argument, and its id tells what to publish. If it throws, no
      // snapshot is queued and the transaction is undone.
      return publishTenderSnapshot(db, work(db, input, actor), actor)
    }),
  )
}

/** It has a transaction of its own, since a failure must take its file away too. A repeat answers today's tender. */
function importRequirements({ db, session }: Request, input: Untrusted<RequirementImportRequest>) {
  // `input` goes to the import as it came. Not wrapped in `change`, this path queues no snapshot
  // here, and the tender is read only once the import has returned.
  const { importId, replayed } = importTenderRequirementsV24(db, input, session.userId)
  syncSoon()
  // The session stands in for the actor: its user and role decide which view comes back.
  const tender = tenderWithIntake(db, getTenderV24(db, input.tenderId), session)
  // The two extra members tell the page which import it was and whether this was a repeat.
  return { ...tender, intakeImportId: importId, intakeReplayed: replayed }
}

/**
 * The right needed depends on the type of document in the input, so `may` with its fixed
 * capability cannot express it. The assertion refuses by throwing; `void` drops the actor that it
 * returns.
 */
const mayEditDocument: Check = ({ db, session }, { documentType }) =>
  void assertTenderCapabilityV24(db, session.userId, rightToEdit(documentType))

/**
 * The literal type 1 of `isActive` holds because of the WHERE clause. Binary order compares bytes,
 * so "Zed" comes before "adam".
 */
function listCustomers({ db }: Request): { id: number; name: string; isActive: 1 }[] {
  return all(
    db,
    'SELECT id, name, is_active AS isActive FROM customers WHERE is_active = 1 ORDER BY name COLLATE BINARY',
  )
}

/**
 * The left join keeps a supplier without a preferred currency, with null in its place. NOCASE
 * ignores the case of ASCII letters, so here "adam" comes before "Zed".
 */
function listSuppliers({ db }: Request): { id: number; name: string; preferredCurrency: string | null }[] {
  return all(
    db,
    `SELECT s.id, s.name, p.currency_code AS preferredCurrency
     FROM suppliers s LEFT JOIN supplier_currency_preferences p ON p.supplier_id = s.id
     WHERE s.is_active = 1 ORDER BY s.name COLLATE NOCASE`,
  )
}

/**
 * The list is read whole and cut down afterwards for anyone but the owner. A field added to the
 * requirements therefore has to be considered in `redactTenderStaffV24` too.
 */
function listRequirements({ db, session }: Request) {
  const open = listOpenTenderPurchaseRequirementsV24(db)
  return isOwner(session) ? open : redactTenderStaffV24(open)
}

/**
 * Readings are plain operations; what alters a tender goes through `change`, except the import,
 * which publishes in its own way. Three entries depart from `may`: `create` checks `newTenders` in
 * place of `tendersOn`, `document` finds its right from the input, and `correctInvoice` asks for
 * the owner's role. New work passed to `change` must return the tender's id, not that of the line
 * or invoice it wrote.
 */
export const tenders = {
  customers: operation(may('draft'), listCustomers),
  suppliers: operation(may('source'), listSuppliers),
  purchaseRequirements: operation(may('source'), listRequirements),
  list: operation(may('view'), ({ db, session }) => listTendersV24(db, isOwner(session))),
  dashboard: operation(may('view'), ({ db, session }) => tenderDashboardV24(db, isOwner(session))),
  get: operation(may('view'), ({ db, session }: Request, input: Untrusted<{ tenderId: number }>) =>
    tenderWithIntake(db, getTenderV24(db, input.tenderId), session),
  ),

  create: change(tenderAccess('draft', [newTenders]), createTenderV24),
  saveLine: change(may('draft'), saveTenderLineV24),
  importRequirements: operation(may('draft'), importRequirements),
  supplierQuote: change(may('source'), saveTenderSupplierQuoteV24),
  document: change({ session: true, checks: [mayEditDocument, tendersOn] }, saveTenderDocumentV24),
  setStatus: change(may('draft'), setTenderStatusV24),
  beginRevision: change(may('draft'), beginTenderRevisionV24),

  reserve: change(may('source'), reserveTenderV24),
  releaseReservations: change(may('source'), releaseTenderReservationsV24),
  dispatch: change(may('source'), dispatchTenderDeliveryV24),
  deliveryStatus: change(may('source'), markTenderDeliveryV24),
  transitLoss: change(may('source'), recordTenderTransitLossV24),

  invoice: change(may('financial'), createTenderInvoiceV24),
  correctInvoice: change({ roles: ['owner'], checks: [tendersOn] }, correctTenderInvoiceV24),
  collection: change(may('financial'), recordTenderCollectionV24),
  cost: change(may('cost'), recordTenderCostV24),

  ...exportOperations,
}
