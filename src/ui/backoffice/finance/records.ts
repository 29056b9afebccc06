/*
 * Derives the record types of the finance pages from the answers of the API calls, so a changed
 * answer shows up as a type error where it is used, and turns named records into select options.
 */
import type { Answer } from '../../bridge.ts'
import type { Option } from '../../kit/index.ts'

export type FinanceSummary = Answer<'finance', 'summary'>
export type Expense = Answer<'finance', 'listExpenses'>['rows'][number]
export type ExpenseCategory = Answer<'finance', 'allCategories'>[number]
export type PaymentMethod = Answer<'payments', 'list'>[number]

export type AdvancesView = Answer<'purchasingAdvances', 'list'>
export type Advance = AdvancesView['rows'][number]

export type StaffOptions = Answer<'staffOperating', 'options'>
export type StaffRequest = Answer<'staffOperating', 'history'>[number]

/**
 * Ids become strings because form fields hold strings; the order of the records is kept.
 */
export function byName(records: readonly { readonly id: number; readonly name: string }[]): Option[] {
  return records.map(({ id, name }) => [String(id), name])
}
