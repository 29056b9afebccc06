/* The two tables of a day's closing, with their columns in the order that all of its files have. */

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
