import { sumOf } from './sumOf.ts'

/*
 * The two tables of a day's closing, with their columns in the order that all of its files have, and what its reader needs
 * to add up the figures and to know what they leave out.
 */

const cashFlowColumns = ['label', 'salesNet', 'supplierPayments', 'operatingExpensePayments', 'netMovement'] as const
const accountabilityColumns = [
  'employee',
  'transactions',
  'sales',
  'refunds',
  'priceVariance',
  'cashShortage',
  'cashOverage',
] as const

type Rows<Columns extends readonly string[]> = readonly Readonly<Record<Columns[number], string | number>>[]

export function cashFlowRows(day: { readonly cashFlowBreakdown: Rows<typeof cashFlowColumns> }) {
  return day.cashFlowBreakdown.map((row) => cashFlowColumns.map((column) => row[column]))
}

export function accountabilityRows(day: { readonly employeeAccountability: Rows<typeof accountabilityColumns> }) {
  return day.employeeAccountability.map((row) => accountabilityColumns.map((column) => row[column]))
}

interface Sold {
  readonly transactions: number
}

/** The owner's own sales are in the day's figures, but not among the employees'. */
export function hasOwnersSales(day: Sold & { readonly employeeAccountability: readonly Sold[] }): boolean {
  return sumOf(day.employeeAccountability, ({ transactions }) => transactions) < day.transactions
}

interface Tills {
  readonly cashExpected: number
  readonly shiftSummaries: readonly {
    readonly openingFloat: number
    readonly cashSales: number
    readonly cashRefunds: number
    readonly cashIn: number
    readonly cashOut: number
  }[]
}

/**
 * What the expected cash of a day's tills is the sum of. The day's payments in cash are another sum: they include what no
 * till took, and leave out what a till took after midnight.
 */
export function expectedCashParts({ cashExpected, shiftSummaries }: Tills) {
  const openingFloat = sumOf(shiftSummaries, (till) => till.openingFloat)
  const cashSales = sumOf(shiftSummaries, (till) => till.cashSales)
  const cashRefunds = -sumOf(shiftSummaries, (till) => till.cashRefunds)
  const cashIn = sumOf(shiftSummaries, (till) => till.cashIn)
  const cashOut = -sumOf(shiftSummaries, (till) => till.cashOut)
  // Days that older versions closed have no figure for these: they are what the others leave.
  const creditCollections = cashExpected - openingFloat - cashSales - cashRefunds - cashIn - cashOut
  const parts = { openingFloat, cashSales, creditCollections, cashRefunds, cashIn, cashOut }
  return (Object.keys(parts) as (keyof typeof parts)[])
    .filter((part) => parts[part] !== 0)
    .map((part) => [part, parts[part]] as const)
}

interface OtherTills {
  readonly openSinceEarlier: readonly string[]
  readonly tillsElsewhere: readonly { readonly employee: string; readonly amount: number }[]
}

/** Tills that the counted cash leaves out, so that a day may not call it balanced: in English and in Kinyarwanda. */
export function tillsLeftOut(
  { openSinceEarlier, tillsElsewhere }: OtherTills,
  money: (amount: number) => string,
): (readonly [english: string, kinyarwanda: string])[] {
  const sentences: (readonly [string, string])[] = []
  const cashiers = openSinceEarlier.join(', ')
  if (cashiers)
    sentences.push([
      `Still open since an earlier day, and not counted yet: ${cashiers}.`,
      `Shift iracyafunguye kuva ku munsi wabanje, itarabaruwe: ${cashiers}.`,
    ])
  const tills = tillsElsewhere.map(({ employee, amount }) => `${employee} ${money(amount)}`).join(', ')
  if (tills)
    sentences.push([
      `Other computers’ tills, which aren’t in these sums, differ: ${tills}.`,
      `Till zo ku zindi mudasobwa, zitabariwe hano, zifite ikinyuranyo: ${tills}.`,
    ])
  return sentences
}
