/*
 * Holds the bilingual words for where a tender, line, delivery or invoice stands, and the hook
 * that gives the tender screens their texts. The state tables are typed by the shared vocabulary,
 * so a status without words fails to compile. They are merged into one lookup for the badge, while
 * the plain label reads the tender statuses alone.
 */
import type { TenderDelivery, TenderInvoiceBalance } from '../../../shared/tenders/records.ts'
import type { TenderFulfilmentMode, TenderReadiness, TenderStatus } from '../../../shared/tenders/vocabulary.ts'
import { useText } from '../../kit/index.ts'
import type { Bilingual } from '../../text/texts.ts'
import { BadgeAmong, invoiceStates, labelAmong, type States } from '../words.tsx'
import { type TenderText, tenderText } from './texts.ts'

/** `say` takes the workspace's own texts by their English. */
export function useTenderText() {
  const text = useText()
  return { ...text, say: (english: TenderText) => tenderText(english, text.lang === 'rw') }
}

/**
 * English, Kinyarwanda, then an optional tone for the badge; `draft` and `closed` have none.
 */
const tenderStatuses: States<TenderStatus> = {
  draft: ['Preparing', 'Gutegura'],
  submitted: ['Submitted', 'Byatanzwe', 'info'],
  evaluation: ['Evaluation', 'Birimo gusuzumwa', 'info'],
  won: ['Won / To supply', 'Byatsindiwe / Gutanga', 'good'],
  lost: ['Lost', 'Ntibyatsinzwe', 'danger'],
  cancelled: ['Cancelled', 'Byahagaritswe', 'danger'],
  closed: ['Closed', 'Byarangiye'],
}

export const tenderFulfilmentLabels: Readonly<Record<TenderFulfilmentMode, Bilingual>> = {
  from_stock: ['From stock', 'Bivuye muri stock'],
  buy_for_tender: ['Buy for tender', 'Kugurira isoko'],
  service_non_stock: ['Service / non-stock', 'Serivisi / bitari stock'],
  mixed: ['Mixed', 'Bivanze'],
}

export const NON_CATALOG: Bilingual = ['Non-catalog physical requirement', 'Igikoresho kitari muri kataloge']

type Progress = TenderReadiness | TenderDelivery['status'] | TenderInvoiceBalance['status']

/**
 * `cancelled` comes after the spread, so its words win over an entry of that name in
 * `invoiceStates`.
 */
const progressStates: States<Progress> = {
  ready_for_delivery: ['Ready for delivery', 'Biteguye gutangwa', 'good'],
  fully_available: ['Stock available', 'Birahari mu bubiko', 'info'],
  partially_available: ['Partly available', 'Bimwe birahari', 'warn'],
  awaiting_supplier: ['Awaiting supply', 'Bitegereje kuboneka', 'warn'],
  fulfilled: ['Delivered', 'Byatanzwe', 'good'],
  dispatched: ['Dispatched', 'Byoherejwe', 'info'],
  accepted: ['Accepted', 'Byakiriwe', 'good'],
  rejected: ['Rejected', 'Byanzwe', 'danger'],
  ...invoiceStates,
  cancelled: ['Cancelled', 'Byahagaritswe', 'danger'],
}

/**
 * On a shared key the progress entry wins. `cancelled` reads the same in both tables; were they to
 * differ, a tender's badge would no longer match `tenderStatusLabel`.
 */
const states = { ...tenderStatuses, ...progressStates }

export const tenderStatusLabel = (status: TenderStatus, language: string) =>
  labelAmong(tenderStatuses, status, language)

/** Where a tender, a line, a delivery or an invoice stands. */
export function StateBadge({ state }: { readonly state: TenderStatus | Progress }) {
  return <BadgeAmong states={states} state={state} />
}
