/** The one thing to do next with a tender. The guided view shows what it needs and nothing else. */
import { QUANTITY_TOLERANCE } from '../../../shared/quantities.ts'
import type { UserRole } from '../../../shared/roles.ts'
import type { TenderAccess } from '../../../shared/tenders/access.ts'
import type { TenderDetail } from '../../../shared/tenders/records.ts'
import { isWithBuyer, needsPrice, type TenderReadiness } from '../../../shared/tenders/vocabulary.ts'
import type { Bilingual } from '../../text/texts.ts'
import { lacksInvoice, outstandingOf, rejectedGross } from './amounts.ts'
import type { TenderSection } from './tabs.ts'

/**
 * Where the workspace must open for each task. `satisfies` checks that each value is a real
 * section and still keeps the keys as literals, from which `TenderTask` is made.
 */
const sectionOfTask = {
  requirements: 'lines',
  documents: 'documents',
  submission: 'overview',
  result: 'overview',
  dispatch: 'delivery',
  acceptance: 'delivery',
  sourcing: 'sourcing',
  payment_progress: 'money',
  refund: 'money',
  collection: 'money',
  invoice: 'money',
  close: 'overview',
} as const satisfies Record<string, TenderSection>

/**
 * Taken from the keys above, so a task cannot be added without saying which section it opens.
 */
export type TenderTask = keyof typeof sectionOfTask

export interface TenderNextStep {
  readonly task: TenderTask
  readonly section: TenderSection
  readonly label: Bilingual
  readonly sentence: Bilingual
}

/**
 * The section is left out because `tenderNextStep` looks it up by the task; a step cannot name a
 * section that contradicts the table.
 */
interface Step extends Omit<TenderNextStep, 'section'> {
  /** Who lacks this right can only look, and the label says so. */
  readonly without?: readonly [right: keyof TenderAccess, label: Bilingual]
}

/**
 * The steps whose wording is fixed. Two of them share the task `sourcing` and differ only in what
 * they tell the reader. A step without `without` shows the same label to everyone who is given it,
 * so the choice of that step must already have taken the user's rights into account.
 */
const steps = {
  requirements: {
    task: 'requirements',
    sentence: ['Add the requirements requested by the customer.', 'Shyiramo ibikenewe umukiriya yasabye.'],
    label: ['Add requirements', 'Ongeraho ibikenewe'],
    without: ['canDraft', ['View requirements', 'Reba ibikenewe']],
  },
  submission: {
    task: 'submission',
    sentence: [
      'Mark the offer as submitted, then export it for the customer: a draft says “Draft”.',
      'Andika ko devis yatanzwe, maze uyisohorere umukiriya: mbere yaho yandikwaho “Draft”.',
    ],
    label: ['Review & submit', 'Suzuma devis n’itangwa ryayo'],
    without: ['canSubmit', ['Review offer', 'Suzuma devis n’itangwa ryayo']],
  },
  result: {
    task: 'result',
    sentence: [
      'Record the evaluation or award result when it is known.',
      'Andika ibyavuye mu isuzuma cyangwa isoko ryatsindiwe bimaze kumenyekana.',
    ],
    label: ['Record result', 'Andika ibyavuye mu isuzuma'],
    without: ['canEditContract', ['View result', 'Reba ibyavuye mu isuzuma']],
  },
  acceptance: {
    task: 'acceptance',
    sentence: [
      'Confirm the recipient’s acceptance or record the delivery outcome.',
      'Emeza ko umukiriya yakiriye cyangwa wandike uko itangwa ryagenze.',
    ],
    label: ['Confirm delivery', 'Emeza ibyatanzwe'],
    without: ['canSource', ['View deliveries', 'Reba ibyatanzwe']],
  },
  dispatch: {
    task: 'dispatch',
    sentence: [
      'Record the next actual delivery; partial deliveries are supported.',
      'Andika ibindi byatanzwe; ushobora gutanga igice.',
    ],
    label: ['Record delivery', 'Andika itangwa'],
    without: ['canSource', ['View deliveries', 'Reba itangwa']],
  },
  sourcing: {
    task: 'sourcing',
    sentence: [
      'Buy what is missing, and enter it for this tender under Control → Supplier deliveries. Deliver what is in stock under “Other actions” → “Deliveries & returns”.',
      'Gura ibibura, ubyandikire iri soko mu Igenzura → Ibyazanywe na suppliers. Ibiri muri stock bitangire muri “Ibindi bikorwa” → “Itangwa n’ibyasubijwe”.',
    ],
    label: ['Review sourcing', 'Reba ibikenewe'],
  },
  sourcingByOthers: {
    task: 'sourcing',
    sentence: [
      'Review stock and supplier sourcing for the remaining requirements.',
      'Reba stock n’ibigomba kugurwa ku bisigaye.',
    ],
    label: ['Review sourcing', 'Reba ibikenewe'],
    without: ['canSource', ['View sourcing', 'Reba ibikenewe']],
  },
  paymentProgress: {
    task: 'payment_progress',
    sentence: [
      'Review payment progress with an authorized financial user.',
      'Reba uko ubwishyu buhagaze hamwe n’umukozi ubifitiye uburenganzira.',
    ],
    label: ['View payment progress', 'Reba ubwishyu'],
  },
  refund: {
    task: 'refund',
    sentence: [
      'Record the actual refund still due to the customer.',
      'Andika amafaranga asubizwa umukiriya amaze gusubizwa.',
    ],
    label: ['Settle refund', 'Soza gusubiza amafaranga'],
  },
  collection: {
    task: 'collection',
    sentence: [
      'Record money received against the outstanding invoices.',
      'Andika amafaranga yakiriwe kuri fagitire zitarishyurwa.',
    ],
    label: ['Record payment', 'Andika ubwishyu'],
  },
  invoice: {
    task: 'invoice',
    sentence: ['Create the invoice for the agreed billing amount.', 'Kora fagitire y’amafaranga yumvikanyweho.'],
    label: ['Create invoice', 'Kora fagitire'],
  },
  close: {
    task: 'close',
    sentence: [
      'Review completed deliveries and settled balances before closing.',
      'Suzuma ibyatanzwe n’ubwishyu bwarangiye mbere yo gusoza.',
    ],
    label: ['Review & close', 'Suzuma maze usoze'],
    without: ['canEditContract', ['Review completion', 'Suzuma maze usoze']],
  },
} as const satisfies Record<string, Step>

/**
 * A function, because the sentence carries the count: 1 gives “1 requirement needs”, 3 gives “3
 * requirements need”. Call it only with a count above 0.
 */
const pricesStep = (count: number): Step => ({
  task: 'requirements',
  sentence: [
    `${count} ${count === 1 ? 'requirement needs' : 'requirements need'} a price or a reviewed free-line reason.`,
    `Imirongo ${count} ikeneye igiciro cyangwa impamvu yemejwe yo kudasaba amafaranga.`,
  ],
  label: ['Review prices', 'Suzuma ibiciro'],
  without: ['canDraft', ['View requirements', 'Suzuma ibiciro']],
})

/**
 * Only required documents are counted by the caller; optional ones never hold a draft back.
 */
const documentsStep = (count: number): Step => ({
  task: 'documents',
  sentence: [
    `${count} required ${count === 1 ? 'document is' : 'documents are'} incomplete.`,
    `Inyandiko ${count} zisabwa ntiziruzura.`,
  ],
  label: ['Complete documents', 'Uzuza inyandiko'],
  without: ['canDraft', ['View documents', 'Uzuza inyandiko']],
})

/**
 * The order matters. A draft without lines has no unpriced lines either, so without the first
 * check it would pass on to documents or submission. With 4 lines, 2 of them unpriced, and 1
 * incomplete document, the answer is the price step with a count of 2; the document has its turn
 * once the prices are settled.
 */
function whileDrafting({ lines, documents }: TenderDetail): Step {
  if (lines.length === 0) return steps.requirements
  const unpriced = lines.filter(needsPrice).length
  if (unpriced > 0) return pricesStep(unpriced)
  const incomplete = documents.filter((paper) => paper.is_required && !paper.is_complete).length
  return incomplete > 0 ? documentsStep(incomplete) : steps.submission
}

/**
 * The states in which at least part of a line can be delivered. One open line in such a state is
 * enough to suggest a delivery, even if others still have to be sourced.
 */
const canLeave: readonly TenderReadiness[] = ['ready_for_delivery', 'fully_available', 'partially_available']

/**
 * Goes through the contract in order: deliveries on their way, quantities still open, then refund,
 * payment, invoice and closing. The first that applies wins, so moving a check changes what users
 * are told to do.
 */
function afterWinning(tender: TenderDetail, access: TenderAccess, role: UserRole): Step {
  // A single dispatched delivery comes before everything else, even if other lines could be
  // delivered now: its outcome is not yet recorded.
  if (tender.deliveries.some(({ status }) => status === 'dispatched')) return steps.acceptance
  // The tolerance keeps a tiny remainder from decimal arithmetic from counting as an open quantity
  // and holding the tender at delivery for ever.
  const open = tender.lines.filter((line) => line.quantity - line.deliveredQuantity > QUANTITY_TOLERANCE)
  // A service without an expected cost awaits its supplier for ever, but there is none to be found.
  const canDeliver =
    open.some(({ readiness }) => canLeave.includes(readiness)) || open.every(({ lineKind }) => lineKind === 'service')
  // Salespeople have no supplier deliveries, whatever they may do for a tender.
  const sourcing = access.canSource && role !== 'salesperson' ? steps.sourcing : steps.sourcingByOthers
  // `every` is true for an empty list, so `canDeliver` means something only after this check on
  // the length. If only services are open, the step is delivery; a service beside goods that are
  // not ready leads to sourcing.
  if (open.length > 0) return canDeliver ? steps.dispatch : sourcing
  // From here on it is about money. Whoever lacks the financial right gets a step for looking
  // only, whatever the balances are.
  if (!access.canFinancial) return steps.paymentProgress
  // Only the owner gets this figure, and only the owner can refund.
  if (tender.financials?.refundDueBase) return steps.refund
  // Reached when no refund is known to be due; an absent figure and 0 both pass the line above.
  // Money owed on existing invoices comes before any further invoice.
  if (outstandingOf(tender) > 0) return steps.collection
  // A free tender, or one that was rejected for its whole value, has nothing to bill and must not
  // wait for an invoice. With a quote of 100000, rejections of 100000 make it false, while
  // rejections of 40000 leave it true.
  const isBillable = tender.quotedGrossBase > 0 && rejectedGross(tender) < tender.quotedGrossMinor
  // Also true when there are no invoices at all, as `every` holds for an empty list. Cancelled
  // invoices count as none.
  const isUnbilled = isBillable && tender.invoices.every(({ status }) => status === 'cancelled')
  // The second test finds partial billing: if goods worth 1000 were delivered and the one invoice,
  // in the tender's currency, is for 600, another invoice is due. Closing is suggested only when
  // neither test holds.
  return isUnbilled || lacksInvoice(tender) ? steps.invoice : steps.close
}

/**
 * Any status besides a draft, one with the buyer and a won tender gives undefined, which means
 * that nothing is left to do.
 */
function stepOf(tender: TenderDetail, access: TenderAccess, role: UserRole): Step | undefined {
  if (tender.status === 'draft') return whileDrafting(tender)
  if (isWithBuyer(tender.status)) return steps.result
  return tender.status === 'won' ? afterWinning(tender, access, role) : undefined
}

/** None for a tender that has ended. */
export function tenderNextStep(tender: TenderDetail, access: TenderAccess, role: UserRole): TenderNextStep | undefined {
  const step = stepOf(tender, access, role)
  if (!step) return undefined
  const { task, sentence, label, without } = step
  // A missing right changes the label and nothing else: on a draft without lines, a user without
  // `canDraft` reads “View requirements”, but the task, the sentence and the section `lines` are
  // the same as for others.
  return { task, section: sectionOfTask[task], sentence, label: without && !access[without[0]] ? without[1] : label }
}
