import type { TenderDelivery, TenderInvoiceBalance } from '../../../shared/tenders/records.ts'
import type { TenderFulfilmentMode, TenderReadiness, TenderStatus } from '../../../shared/tenders/vocabulary.ts'
import { Badge, useText } from '../../kit/index.ts'
import type { Bilingual } from '../../text/texts.ts'
import { type TenderText, tenderText } from './texts.ts'

/** `say` takes the workspace's own texts by their English. */
export function useTenderText() {
  const text = useText()
  return { ...text, say: (english: TenderText) => tenderText(english, text.lang === 'rw') }
}

export const tenderStatusLabels: Readonly<Record<TenderStatus, Bilingual>> = {
  draft: ['Preparing', 'Gutegura'],
  submitted: ['Submitted', 'Byatanzwe'],
  evaluation: ['Evaluation', 'Birimo gusuzumwa'],
  won: ['Won / To supply', 'Byatsindiwe / Gutanga'],
  lost: ['Lost', 'Ntibyatsinzwe'],
  cancelled: ['Cancelled', 'Byahagaritswe'],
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

const tenderProgressLabels: Readonly<Record<Progress, Bilingual>> = {
  ready_for_delivery: ['Ready for delivery', 'Biteguye gutangwa'],
  fully_available: ['Stock available', 'Birahari mu bubiko'],
  partially_available: ['Partly available', 'Bimwe birahari'],
  awaiting_supplier: ['Awaiting supply', 'Bitegereje kuboneka'],
  fulfilled: ['Delivered', 'Byatanzwe'],
  dispatched: ['Dispatched', 'Byoherejwe'],
  accepted: ['Accepted', 'Byakiriwe'],
  rejected: ['Rejected', 'Byanzwe'],
  unpaid: ['Unpaid', 'Ntibirishyurwa'],
  part_paid: ['Partly paid', 'Byishyuwe igice'],
  paid: ['Paid', 'Byishyuwe'],
  cancelled: ['Cancelled', 'Byahagaritswe'],
}

const tones: { readonly [code in TenderStatus | Progress]?: 'good' | 'warn' | 'danger' | 'info' } = {
  submitted: 'info',
  evaluation: 'info',
  won: 'good',
  lost: 'danger',
  cancelled: 'danger',
  ready_for_delivery: 'good',
  fully_available: 'info',
  partially_available: 'warn',
  awaiting_supplier: 'warn',
  fulfilled: 'good',
  dispatched: 'info',
  accepted: 'good',
  rejected: 'danger',
  unpaid: 'warn',
  part_paid: 'warn',
  paid: 'good',
}

const stateLabels = { ...tenderStatusLabels, ...tenderProgressLabels }

/** Where a tender, a line, a delivery or an invoice stands. */
export function StateBadge({ state }: { readonly state: TenderStatus | Progress }) {
  const { l } = useText()
  const label: Bilingual | undefined = stateLabels[state]
  return <Badge tone={tones[state]}>{label ? l(...label) : state.replaceAll('_', ' ')}</Badge>
}
