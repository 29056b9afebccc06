import { sumOf } from '../../../shared/sumOf.ts'
import { type CommercialTaxProfile, taxPartsV24 } from '../../../shared/tax/flat.ts'
import { isInForce, type TaxParts } from '../../../shared/tax/policy.ts'
import type { Answer } from '../../bridge.ts'
import { todayIsoDate } from '../../kit/format/dates.ts'
import type { TextKey, Translate } from '../../text/index.ts'
import { type CartLine, lineAmount } from './cart.ts'

export type PaymentMethod = Answer<'payments', 'list'>[number]
export type PaymentMethodCode = PaymentMethod['code']

/** One of several payments of a sale, as it is typed. */
export interface SplitRow {
  readonly method: PaymentMethodCode
  readonly amount: string
  readonly reference: string
  /** What the till has filled in. None once an amount is typed. */
  readonly preset?: string | undefined
  /** Whether somebody has asked for it. The first one comes with the switch. */
  readonly isAdded?: boolean
}

/** Everything that the cashier chooses or types before a sale is recorded. */
export interface SettlementForm {
  readonly method: PaymentMethodCode
  readonly split: boolean
  readonly rows: readonly SplitRow[]
  readonly credit: boolean
  readonly customerName: string
  readonly customerPhone: string
  /** Empty for today: the till may stay open over midnight. */
  readonly dueDate: string
  readonly note: string
  readonly initialAmount: string
  readonly initialMethod: PaymentMethodCode
  readonly initialReference: string
}

export function emptySettlement(): SettlementForm {
  return {
    method: 'cash',
    split: false,
    rows: [],
    credit: false,
    customerName: '',
    customerPhone: '',
    dueDate: '',
    note: '',
    initialAmount: '0',
    initialMethod: 'cash',
    initialReference: '',
  }
}

/** A typed amount as whole money; what is no amount counts as nothing. */
function typedAmount(text: string): number {
  const amount = Math.trunc(Number(text))
  return Number.isFinite(amount) ? Math.max(0, amount) : 0
}

const splitSum = (rows: readonly SplitRow[]) => sumOf(rows, (row) => typedAmount(row.amount))

/** Whether somebody has typed the payment's amount, or its reference. */
const isTaken = ({ preset, reference }: SplitRow) => preset === undefined || reference.trim() !== ''

/** Whether it came unasked, and has given way to the credit. Nobody has paid it; one that was added may be in the till. */
const hasGivenWay = (row: SplitRow) => row.amount === '' && !row.isAdded && !isTaken(row)

export interface SettlementCheck {
  readonly paidNow: number
  readonly remaining: number
  /** Why the sale can't be recorded like this. */
  readonly problem: TextKey | undefined
}

export function settlementCheck(form: SettlementForm, total: number): SettlementCheck {
  const { split, rows, credit } = form
  let paidNow = total
  if (split) paidNow = splitSum(rows)
  else if (credit) paidNow = typedAmount(form.initialAmount)
  const remaining = Math.max(0, total - paidNow)
  const used = new Set(rows.map((row) => row.method))
  // On credit, all payments may be removed: the whole total is owed.
  const lacksPayment = rows.length === 0 && !credit
  const invalid = split && (lacksPayment || rows.some((row) => !isPayment(row.amount) && !hasGivenWay(row)))
  let problem: TextKey | undefined
  if (paidNow > total) problem = 'paymentExceedsTotal'
  else if (used.size < rows.length) problem = 'paymentMethodDuplicate'
  // Asked for an amount, a cashier would type one that never arrived, and the debt would be booked as paid.
  else if (invalid) problem = credit ? 'unpaidIsOwed' : 'paymentAmountInvalid'
  else if (!credit && paidNow !== total) problem = 'paymentMustMatchTotal'
  return { paidNow, remaining, problem }
}

function isPayment(text: string): boolean {
  const amount = Number(text)
  return Number.isSafeInteger(amount) && amount > 0
}

/** Turning the split on starts with what was chosen before; turning it off leaves one payment of them. */
export function withSplit(
  form: SettlementForm,
  split: boolean,
  methods: readonly PaymentMethod[],
  total: number,
): SettlementForm {
  if (split) {
    const method = form.credit ? form.initialMethod : form.method
    const first = methods.find(({ code }) => code === method) ?? methods[0]
    const terms = form.credit
      ? { amount: String(typedAmount(form.initialAmount)), reference: form.initialReference }
      : { amount: String(total), preset: String(total), reference: '' }
    return { ...form, split, rows: first ? [{ method: first.code, ...terms }] : [] }
  }
  // One that has given way to the credit was never paid.
  const first = form.rows.find(({ amount }) => typedAmount(amount) > 0) ?? form.rows[0]
  const single = { ...form, split, rows: [], method: first?.method ?? form.method }
  if (!form.credit) return single
  return {
    ...single,
    initialAmount: String(Math.min(total, splitSum(form.rows))),
    initialMethod: first?.method ?? form.initialMethod,
    initialReference: first?.reference ?? '',
  }
}

/**
 * Amounts that the till has filled in may cover the total, and the sale would be booked as paid, without its customer. So
 * they give way, until credit is turned off again. Where a typed one leaves something open, each is what was taken.
 */
export function withCredit(form: SettlementForm, credit: boolean, total: number): SettlementForm {
  const { rows, method } = form
  if (!credit) return { ...form, credit, rows: rows.map((row) => ({ ...row, amount: row.preset ?? row.amount })) }
  // Nothing is taken yet where the cart has only grown since.
  const isOpen = splitSum(rows) < total && rows.some(isTaken)
  const owed = isOpen ? rows : rows.map((row) => (isTaken(row) ? row : { ...row, amount: '' }))
  return { ...form, credit, initialMethod: method, rows: owed }
}

/** Another payment for what is still open, by the first method that none uses yet. On credit, that may stay open. */
export function withNextPayment(
  form: SettlementForm,
  methods: readonly PaymentMethod[],
  total: number,
): SettlementForm {
  const next = methods.find(({ code }) => form.rows.every((row) => row.method !== code))
  if (!next) return form
  const open = form.credit ? 0 : total - splitSum(form.rows)
  const preset = open > 0 ? String(open) : ''
  return { ...form, rows: [...form.rows, { method: next.code, amount: preset, preset, reference: '', isAdded: true }] }
}

/** What is sent as taken now. A free sale takes nothing. */
export function paymentsOf(form: SettlementForm, total: number) {
  if (form.split)
    return form.rows.flatMap(({ method, amount, reference }) =>
      amount === '' ? [] : [{ method, amount: typedAmount(amount), reference: reference.trim() }],
    )
  const amount = form.credit ? typedAmount(form.initialAmount) : total
  if (amount === 0) return []
  return form.credit
    ? [{ method: form.initialMethod, amount, reference: form.initialReference.trim() }]
    : [{ method: form.method, amount, reference: '' }]
}

export function profilesInForce(profiles: readonly CommercialTaxProfile[]): CommercialTaxProfile[] {
  const today = todayIsoDate()
  return profiles.filter((profile) => isInForce(profile, today))
}

/** The ones that the cashier can choose; selling without tax is always a choice of its own. */
export function taxingProfiles(profiles: readonly CommercialTaxProfile[]): CommercialTaxProfile[] {
  return profiles.filter(({ rateBps, name }) => rateBps > 0 || name.trim().toLowerCase() !== 'no tax')
}

/** The cart at one rate, line by line as the back end books it. */
export function flatTaxTotals(cart: readonly CartLine[], profile: CommercialTaxProfile | undefined): TaxParts {
  const total = { net: 0, tax: 0, gross: 0 }
  for (const line of cart) {
    const parts = taxPartsV24(lineAmount(line), profile?.rateBps ?? 0, profile?.priceMode)
    total.net += parts.net
    total.tax += parts.tax
    total.gross += parts.gross
  }
  return total
}

/** 1800 basis points are "18", 1850 are "18.50". */
export function ratePercent(bps: number): string {
  return (bps / 100).toFixed(2).replace(/\.00$/, '')
}

/** "VAT (18%)" */
export function taxName(profile: CommercialTaxProfile | undefined, t: Translate): string {
  return profile ? `${profile.name} (${ratePercent(profile.rateBps)}%)` : t('tax')
}

/** What the customer pays in their own currency, as an estimate: the back end converts exactly. */
export function customerTotal(
  total: number,
  { currency, rate }: { readonly currency: string | undefined; readonly rate: string },
  currencies: readonly { readonly code: string; readonly decimalPrecision: number }[],
): string {
  const precision = currencies.find(({ code }) => code === currency)?.decimalPrecision ?? 2
  return Number(rate) > 0 ? `${currency} ${(total / Number(rate)).toFixed(precision)}` : '—'
}
