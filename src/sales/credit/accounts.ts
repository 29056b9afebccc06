/** An account is never stored: it is all credit sales on which one customer's name and phone were written. */
import { hash } from 'node:crypto'
import { baseCurrency } from '../../business/money/currencies.ts'
import { localDateIso, now } from '../../db/clock.ts'
import { oneDay, onLocalDays } from '../../db/localDay.ts'
import { all, type Db, get } from '../../db/sql.ts'
import { asText, hasControlCharacter } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { asTyped } from '../../shared/asTyped.ts'
import { type Page, readPage } from '../../shared/paging.ts'
import { isNumberSought, phoneKey } from '../../shared/phoneKey.ts'
import { sumOf } from '../../shared/sumOf.ts'
import { fitFor } from '../../shared/textSearch.ts'
import { withoutAccents } from '../../shared/withoutAccents.ts'
import { adjustedSql, isCreditSale, outstandingSql, PAID_AT_SALE, paidSql, type SaleStatus } from '../balance.ts'
import {
  type CreditPayment,
  type DebtListInput,
  getCreditSale,
  type OpenedCreditSale,
  paymentColumns,
} from './payments.ts'

interface Debtor {
  readonly customerName: string
  readonly customerPhone: string | null
}

export interface AccountBalance extends Debtor {
  readonly accountId: string
  readonly outstanding: number
  readonly overdue: number
  readonly openDebts: number
}

export interface CustomerCreditDebt extends Debtor {
  readonly saleId: number
  readonly saleNumber: string
  readonly total: number
  readonly dueDate: string | null
  readonly createdAt: string
  readonly status: SaleStatus
  readonly creditNote: string | null
  readonly salesperson: string
  readonly paid: number
  readonly adjusted: number
  readonly outstanding: number
  readonly accountId: string
}

export interface CustomerCreditAccount extends AccountBalance {
  /** Settled and voided ones too, the earliest due first. */
  readonly debts: CustomerCreditDebt[]
}

export interface CustomerCreditPaymentLine extends CreditPayment {
  readonly saleId: number
  readonly saleNumber: string
  /** None for a payment at the till, on one sale, or from another device. */
  readonly collectionId: number | null
}

/** Whose figures they are, and of when: what another device took may not have arrived yet. */
interface Reading {
  readonly currency: string
  readonly source: 'local_workstation'
  readonly asOf: string
}

export type OpenedAccount = CustomerCreditAccount & Reading & { readonly payments: CustomerCreditPaymentLine[] }

function reading(db: Db): Reading {
  return { currency: baseCurrency(db).code, source: 'local_workstation', asOf: now().toISOString() }
}

/** The same whatever the letter case, spacing and accents of the name: one cashier types them, another doesn't. */
function customerAccountKeyV24({ customerName, customerPhone }: Debtor): string {
  const name = withoutAccents(customerName.normalize('NFKC')).trim().replace(/\s+/g, ' ').toLowerCase()
  return hash('sha256', `${name}|${phoneKey(customerPhone)}`).slice(0, 32)
}

/** The texts of account requests are refused rather than cut. */
export function accountText(value: unknown, max: number): string {
  const text = asText(value).trim()
  if (text.length > max || hasControlCharacter(text)) throw new Error('Invalid text')
  return text
}

function requireWhole(...figures: number[]): void {
  if (!figures.every(Number.isSafeInteger)) throw new Error('Customer balance precision invalid')
}

const debtor = 's.credit_customer_name AS customerName, s.credit_customer_phone AS customerPhone'
const namedSales = `sales s WHERE ${isCreditSale('s')} AND TRIM(s.credit_customer_name) <> ''`

interface Spelling extends Omit<AccountBalance, 'accountId'> {
  readonly firstSale: number
  readonly hasSale: 0 | 1
}

/**
 * Every account, in the order of their first sales. SQL sums each spelling of a name and phone; only those sums are
 * merged here. `hasSale` tells whether one of its sales has the text in its number.
 */
function allAccounts(db: Db, saleNumber = ''): { balance: AccountBalance; hasSale: boolean }[] {
  const spellings = all<Spelling>(
    db,
    `WITH debt AS MATERIALIZED (
       SELECT ${debtor}, s.id, NULLIF(s.credit_due_date, '') < ? AS late, INSTR(LOWER(s.sale_number), ?) > 0 AS found,
         ${outstandingSql('s')} AS owed FROM ${namedSales})
     SELECT customerName, customerPhone, MIN(id) AS firstSale, MAX(found) AS hasSale, TOTAL(owed) AS outstanding,
       TOTAL(owed * late) AS overdue, SUM(owed > 0) AS openDebts
     FROM debt GROUP BY customerName, customerPhone ORDER BY firstSale`,
    localDateIso(),
    saleNumber,
  )
  return [...Map.groupBy(spellings, customerAccountKeyV24)].map(([accountId, own]) => {
    const { customerName, customerPhone } = own[0] as Spelling
    const sum = (figure: 'outstanding' | 'overdue' | 'openDebts') => sumOf(own, (spelling) => spelling[figure])
    const sums = { outstanding: sum('outstanding'), overdue: sum('overdue'), openDebts: sum('openDebts') }
    requireWhole(sums.outstanding)
    return { balance: { accountId, customerName, customerPhone, ...sums }, hasSale: own.some((one) => one.hasSale) }
  })
}

const scopes = new Map<string, (account: AccountBalance) => boolean>([
  ['outstanding', ({ outstanding }) => outstanding > 0],
  ['overdue', ({ overdue }) => overdue > 0],
  ['paid', ({ outstanding }) => outstanding === 0],
  ['all', () => true],
])
const byName = new Intl.Collator().compare
const byDebt = (a: AccountBalance, b: AccountBalance) =>
  b.overdue - a.overdue || b.outstanding - a.outstanding || byName(a.customerName, b.customerName)

export function customerAccountListV24(
  db: Db,
  input: Untrusted<DebtListInput>,
): Page<AccountBalance> & Reading & { readonly scope: string } {
  const search = asTyped(accountText(input.search, 120)).toLowerCase()
  const scope = asText(input.scope) || 'outstanding'
  const inScope = scopes.get(scope)
  if (!inScope) throw new Error('Invalid account filter')
  const { page, pageSize, offset } = readPage({ page: input.page, pageSize: input.pageSize })
  const fit = fitFor(search)
  const isNumbered = ({ customerPhone }: Debtor) =>
    customerPhone?.includes(search) || isNumberSought(search, customerPhone)
  const matching = allAccounts(db, search)
    .map(({ balance, hasSale }) => ({ balance, fit: hasSale || isNumbered(balance) ? 1 : fit(balance.customerName) }))
    .filter(({ balance, fit }) => inScope(balance) && fit)
    // The first row is soon opened for a payment: who bears the typed name comes before who only has its words.
    .sort((one, other) => one.fit - other.fit || byDebt(one.balance, other.balance))
    .map(({ balance }) => balance)
  const rows = matching.slice(offset, offset + pageSize)
  return { rows, total: matching.length, page, pageSize, scope, ...reading(db) }
}

/** A key is a hash, which no index finds: the few spellings are hashed, and only the matching ones' sales are read. */
function debtsOf(db: Db, accountId: string): CustomerCreditDebt[] {
  const spellings = all<Debtor>(db, `SELECT DISTINCT ${debtor} FROM ${namedSales}`)
  return spellings
    .filter((spelling) => customerAccountKeyV24(spelling) === accountId)
    .flatMap(({ customerName, customerPhone }) =>
      // As reals: the driver would refuse a whole number that is too large in words of its own.
      all<CustomerCreditDebt>(
        db,
        `SELECT s.id AS saleId, s.sale_number AS saleNumber, ${debtor}, s.total + 0.0 AS total,
           s.credit_due_date AS dueDate, s.created_at AS createdAt, s.status,
           s.credit_note AS creditNote, u.full_name AS salesperson,
           ${paidSql('s')} + 0.0 AS paid, ${adjustedSql('s')} + 0.0 AS adjusted,
           ${outstandingSql('s')} + 0.0 AS outstanding, ? AS accountId
         FROM sales s JOIN users u ON u.id = s.salesperson_id
         WHERE s.credit_customer_name = ? AND s.credit_customer_phone IS ?`,
        accountId,
        customerName,
        customerPhone,
      ),
    )
}

function byDue(a: CustomerCreditDebt, b: CustomerCreditDebt): number {
  const [one, other] = [a.dueDate || a.createdAt, b.dueDate || b.createdAt]
  return one === other ? a.saleId - b.saleId : one < other ? -1 : 1
}

export function findAccount(db: Db, accountId: string): CustomerCreditAccount | undefined {
  const debts = debtsOf(db, accountId).sort(byDue)
  if (debts.length === 0) return undefined
  for (const { total, paid, adjusted, outstanding } of debts) requireWhole(total, paid, adjusted, outstanding)
  const { customerName, customerPhone } = debts.reduce((first, debt) => (debt.saleId < first.saleId ? debt : first))
  const today = localDateIso()
  const open = debts.filter(({ outstanding }) => outstanding > 0)
  return {
    accountId,
    customerName,
    customerPhone,
    outstanding: sumOf(open, ({ outstanding }) => outstanding),
    overdue: sumOf(open, ({ outstanding, dueDate }) => (dueDate && dueDate < today ? outstanding : 0)),
    openDebts: open.length,
    debts,
  }
}

export function customerAccountGetV24(db: Db, accountId: unknown): OpenedAccount {
  const account = findAccount(db, asText(accountId))
  if (!account) throw new Error('Customer credit account is not found')
  const payments = all<CustomerCreditPaymentLine>(
    db,
    `SELECT ${paymentColumns}, p.sale_id AS saleId, s.sale_number AS saleNumber, a.collection_id AS collectionId
     FROM customer_credit_payments p JOIN users u ON u.id = p.received_by JOIN sales s ON s.id = p.sale_id
     LEFT JOIN customer_account_allocations_v24 a ON a.credit_payment_id = p.id
     WHERE p.sale_id IN (SELECT value FROM json_each(?)) ORDER BY p.id DESC`,
    JSON.stringify(account.debts.map(({ saleId }) => saleId)),
  )
  return { ...account, payments, ...reading(db) }
}

export interface CustomerSale extends OpenedCreditSale {
  /** Of the payments for all sales of the customer. */
  readonly customerReferences: string[]
}

export function getCustomerSale(request: Request, saleId: unknown): CustomerSale {
  const { db } = request
  const sale = getCreditSale(request, saleId)
  const references = all<{ reference: string }>(
    db,
    `SELECT DISTINCT reference FROM customer_credit_payments
     WHERE sale_id IN (SELECT value FROM json_each(?)) AND reference IS NOT NULL`,
    JSON.stringify(debtsOf(db, customerAccountKeyV24(sale)).map(({ saleId }) => saleId)),
  )
  return { ...sale, customerReferences: references.map(({ reference }) => reference) }
}

interface TakenToday {
  readonly collectionsToday: number
  /** Taken at the till, with the sale itself. */
  readonly initialDepositsToday: number
}

interface CustomerAccountSummary extends TakenToday, Reading {
  readonly outstanding: number
  readonly overdue: number
  readonly accounts: number
  readonly overdueAccounts: number
  readonly topDebtors: AccountBalance[]
}

export function customerAccountSummaryV24(db: Db): CustomerAccountSummary {
  const owing = allAccounts(db)
    .map(({ balance }) => balance)
    .filter(({ outstanding }) => outstanding > 0)
  const taken = get<TakenToday>(
    db,
    `SELECT TOTAL(amount * (note IS NOT ?1)) AS collectionsToday, TOTAL(amount * (note IS ?1)) AS initialDepositsToday
     FROM customer_credit_payments WHERE ${onLocalDays('created_at', oneDay(localDateIso()))}`,
    PAID_AT_SALE,
  ) as TakenToday
  return {
    outstanding: sumOf(owing, ({ outstanding }) => outstanding),
    overdue: sumOf(owing, ({ overdue }) => overdue),
    accounts: owing.length,
    overdueAccounts: owing.filter(({ overdue }) => overdue > 0).length,
    ...taken,
    topDebtors: owing.toSorted((a, b) => b.outstanding - a.outstanding).slice(0, 5),
    ...reading(db),
  }
}

type Overcollection = Pick<
  CustomerCreditDebt,
  'saleId' | 'saleNumber' | 'customerName' | 'total' | 'paid' | 'adjusted'
> & { readonly excess: number }

/**
 * Sales for which more came in than was owed. Two devices that were apart may each have taken real money for the same
 * debt, so nothing is undone: the owner is shown the largest.
 */
export function customerAccountOvercollectionReviewV24(db: Db): { count: number; items: Overcollection[] } {
  const sales = all<Overcollection>(
    db,
    `WITH debt AS MATERIALIZED (
       SELECT s.id AS saleId, s.sale_number AS saleNumber, s.credit_customer_name AS customerName, s.total,
         ${paidSql('s')} AS paid, ${adjustedSql('s')} AS adjusted FROM ${namedSales} AND +s.status = 'completed')
     SELECT *, paid + adjusted - total AS excess FROM debt WHERE excess > 0 ORDER BY excess DESC, saleId`,
  )
  return { count: sales.length, items: sales.slice(0, 5) }
}
