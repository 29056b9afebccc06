/*
 * Ties each quotation operation to the roles and setting checks that it needs, and gives changes a
 * common frame. Creating, editing and moving a quotation each pass their change as a function to
 * publishQuotation, which runs it in one transaction with the attached file and the sync event.
 * Only after that transaction is the sync prompted. Reading and exporting go straight to the
 * functions that do the work.
 */
import { newQuotations, quotationsOn } from '../business/settings/guards.ts'
import { tx } from '../db/sql.ts'
import { type Access, operation, type Request, type Untrusted } from '../gateway/operation.ts'
import { ensureQuotationSnapshotSyncedV24 } from '../journal/quotationEvents.ts'
import { syncSoon } from '../journal/syncSoon.ts'
import { type QuotationStatus, salespersonStatuses } from '../shared/quotations.ts'
import { createQuotationCustomerV24 } from './customers.ts'
import { exportDocument, exportPdf } from './document.ts'
import { createQuotationV24, transitionQuotationV24, updateQuotationDraftV24 } from './lifecycle.ts'
import { attachQuotationOriginalV24, exportOriginal, type QuotationView, withQuoteOriginals } from './originals.ts'
import type { QuotationDraftInput } from './payload.ts'
import { listQuotationsV24 } from './register.ts'
import { getQuotationV24, type Quotation } from './store.ts'

interface Named {
  readonly quotationId: number
}

/** The change, the customer's file that came with it and the event for other devices stand or fall together. */
function publishQuotation({ db, session }: Request, change: () => Quotation, sourceDocument?: unknown): QuotationView {
  // The change comes as a function so that it starts inside this transaction. Called beforehand,
  // its writes would remain even if the attachment were refused.
  const view = tx(db, () => {
    const changed = change()
    // Attaching writes a further revision, so everything after this must use last. If the change
    // returns revision 1 and a new file comes along, revision 2 is the one that is queued and
    // shown.
    const last = sourceDocument ? attachQuotationOriginalV24(db, changed, sourceDocument, session.userId) : changed
    ensureQuotationSnapshotSyncedV24(db, last.id, last.revision, session.userId)
    return withQuoteOriginals(db, last)
  })
  // Stands after the transaction, so that a change that failed prompts nothing.
  syncSoon()
  return view
}

function create(request: Request, input: Untrusted<QuotationDraftInput>): QuotationView {
  return publishQuotation(request, () => createQuotationV24(request.db, input, request.session), input.sourceDocument)
}

function updateDraft(request: Request, input: Untrusted<QuotationDraftInput & Named>): QuotationView {
  const update = () => updateQuotationDraftV24(request.db, input.quotationId, input, request.session)
  return publishQuotation(request, update, input.sourceDocument)
}

function transition(request: Request, input: Untrusted<Named & { status: QuotationStatus }>): QuotationView {
  const { db, session } = request
  // The status is still untrusted, so it is compared with the known list. A salesperson is refused
  // for anything outside it, before a transaction is opened.
  if (session.role !== 'owner' && !salespersonStatuses.some((status) => status === input.status))
    throw new Error('Owner approval is required to accept or convert a quotation')
  return publishQuotation(request, () => transitionQuotationV24(db, input.quotationId, input.status, session.userId))
}

const roles = ['owner', 'salesperson'] as const
/** A business that has given up quoting can still see its quotations to their end. */
const existing: Access = { roles, checks: [quotationsOn] }
/**
 * Guards only what starts something new: a quotation or a customer for one. Editing and moving use
 * the looser rule above, so that drafts already begun can be finished.
 */
const fresh: Access = { roles, checks: [newQuotations] }

export const quotations = {
  list: operation(existing, listQuotationsV24),
  get: operation(existing, ({ db }: Request, input: Untrusted<Named>) =>
    withQuoteOriginals(db, getQuotationV24(db, input.quotationId)),
  ),
  createCustomer: operation(fresh, createQuotationCustomerV24),
  create: operation(fresh, create),
  updateDraft: operation(existing, updateDraft),
  transition: operation(existing, transition),
  exportPdf: operation(existing, exportPdf),
  exportDocument: operation(existing, exportDocument),
  exportOriginal: operation(existing, exportOriginal),
}
