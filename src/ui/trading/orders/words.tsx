/*
 * Supplies the order panels with their shared wording: bilingual labels, money, quantities and the
 * badges of states. The panels take words through a hook that adds a lookup to the general text
 * functions, while money and quantities are formatted by plain functions that need no session.
 * State labels and badges read one table, so a state has the same name wherever it is shown.
 */
import { formatMinorExact } from '../../../shared/format/numbers.ts'
import { useText } from '../../kit/index.ts'
import type { Bilingual } from '../../text/texts.ts'
import { BadgeAmong, invoiceStates, labelAmong, type States } from '../words.tsx'
import type { OrderInvoice, OwnOrder } from './records.ts'

/** The words that several of an order's panels use. */
const words = {
  capture: ['Capture customer PO', 'Andika komande y’umukiriya'],
  customer: ['Customer', 'Umukiriya'],
  origin: ['Origin', 'Inkomoko'],
  direct: ['Direct customer PO', 'Komande iturutse ku mukiriya'],
  orderDate: ['Order date', 'Itariki ya komande'],
  deadline: ['Delivery deadline', 'Itariki ntarengwa yo gutanga'],
  destination: ['Destination', 'Aho bigemurwa'],
  notes: ['Notes', 'Ibisobanuro'],
  lines: ['Order lines', 'Imirongo ya komande'],
  description: ['Description / specification', 'Ibisobanuro / ibisabwa'],
  orderedQuantity: ['Actual PO quantity', 'Ingano iri kuri komande'],
  unitPrice: ['Unit price', 'Igiciro'],
  progress: ['Delivery & payment progress', 'Itangwa n’ubwishyu'],
  requirement: ['PO requirement', 'Igikenewe kuri komande'],
  action: ['Action', 'Igikorwa'],
  quantity: ['Quantity', 'Ingano'],
  supplier: ['Supplier', 'Utanga ibicuruzwa'],
  evidence: ['Evidence reference', 'Nimero ya gihamya'],
  reason: ['Reason', 'Impamvu'],
  received: ['Received', 'Byakiriwe'],
  replaced: ['Replaced', 'Byasimbuwe'],
  invoice: ['Invoice', 'Fagitire'],
  chooseInvoice: ['Choose invoice', 'Hitamo fagitire'],
  outstanding: ['Outstanding', 'Asigaye'],
  status: ['Status', 'Uko bihagaze'],
  refresh: ['Refresh', 'Vugurura'],
  retry: ['Retry same request', 'Ongera wohereze busabe bumwe'],
  checkFirst: ['Check records before editing', 'Banza ugenzure ibyanditswe'],
} as const satisfies Readonly<Record<string, Bilingual>>

/**
 * Extends the usual text functions with a lookup by key. The key type comes from the table itself,
 * so a misspelt word fails to compile instead of showing nothing.
 */
export function useOrderText() {
  const text = useText()
  return { ...text, say: (word: keyof typeof words) => text.l(words[word][0], words[word][1]) }
}

/**
 * Typed by the origin kinds of an order, so a new kind doesn't compile until it has a label here.
 */
export const originLabels: Readonly<Record<OwnOrder['originKind'], Bilingual>> = {
  direct: ['Direct', 'Iturutse ku mukiriya'],
  tender: ['Tender', 'Isoko'],
  quotation: ['Quotation', 'Devis'],
}

/** Another device's order is shown as it arrived, so an amount may be missing. */
export function formatOrderMoney(minor: number | null | undefined, currency: string, precision: number): string {
  // Tests the type and not the truth of the value: 0 is a real amount and is formatted, while null
  // and undefined become a dash.
  return typeof minor === 'number' ? formatMinorExact(minor, currency, precision) : '—'
}

/**
 * Takes currency and precision from the invoice itself, so that callers pass just the amount in
 * minor units.
 */
export function invoiceMoney({ currencyCode, currencyPrecision }: OrderInvoice, minor: number): string {
  return formatOrderMoney(minor, currencyCode, currencyPrecision)
}

/**
 * Without this setting Intl.NumberFormat rounds to three decimals: 0.123456 would show as 0.123.
 * Whole numbers gain no zeros, so 2.5 with the unit kg reads "2.5 kg", and without a unit the trim
 * removes the space left at the end.
 */
const sixDecimals = new Intl.NumberFormat('en-RW', { maximumFractionDigits: 6 })

/** With every decimal that an order keeps: what remains must be typed as it is shown. */
export const measured = (quantity: number, unit = '') => `${sixDecimals.format(quantity)} ${unit}`.trim()

/**
 * The invoice states are spread first, so an entry below wins over one with the same key. The
 * third item is the badge's tone and may be left out, as it is for credited.
 */
const states: States = {
  ...invoiceStates,
  confirmed: ['Confirmed', 'Yemejwe', 'good'],
  cancelled: ['Cancelled', 'Yahagaritswe', 'danger'],
  credited: ['Credited', 'Yagabanyijwe'],
  refund_due: ['Refund due', 'Amafaranga yo gusubiza', 'danger'],
  completed: ['Completed', 'Ryarangiye', 'good'],
  voided: ['Voided', 'Ryateshejwe agaciro', 'danger'],
  needed: ['Needed', 'Birakenewe', 'warn'],
  contacted: ['Supplier contacted', 'Utanga ibicuruzwa yavugishijwe', 'info'],
  ordered: ['Order agreed', 'Ibyatumijwe byemejwe', 'info'],
  unavailable: ['Supplier cannot fulfil', 'Utanga ibicuruzwa ntashobora kubitanga', 'danger'],
  part_received: ['Partly received', 'Byakiriwe igice', 'warn'],
  received: ['Received', 'Byakiriwe', 'good'],
  usable: ['Usable', 'Bizima', 'good'],
  damaged: ['Quarantined', 'Byashyizwe ukwabyo', 'warn'],
}

/**
 * For places that need the plain text of a state, such as a sentence or an option, where a badge
 * doesn't fit.
 */
export const stateLabel = (state: string, language: string) => labelAmong(states, state, language)

/** Where an order, an invoice, a sale, an assignment or a return stands. */
export function OrderBadge({ state }: { readonly state: string }) {
  return <BadgeAmong states={states} state={state} />
}
