/*
 * Holds the empty state and the rules of a customer's payment, shared by the fields and the dialog
 * that sends it.
 */
import type { CustomerCreditAccount } from '../../../../sales/credit/accounts.ts'
import type { Allocation, AllocationMode } from '../../../../sales/credit/collections.ts'
import { sumOf } from '../../../../shared/sumOf.ts'

/** A customer's payment as it is typed. */
export interface CollectionForm {
  readonly amount: string
  readonly reference: string
  readonly note: string
  readonly allocationMode: AllocationMode
  /** By the sale's id. */
  readonly shares: Readonly<Record<number, string>>
}

export const emptyCollection: CollectionForm = {
  amount: '',
  reference: '',
  note: '',
  allocationMode: 'oldest_due',
  shares: {},
}

export function openDebtsOf({ debts }: CustomerCreditAccount) {
  return debts.filter(({ outstanding }) => outstanding > 0)
}

/**
 * Goes by the open debts, so a share left for a settled sale is ignored. A missing share becomes
 * NaN and an empty one 0, and the filter drops both.
 */
export function allocationsOf({ shares }: CollectionForm, account: CustomerCreditAccount): Allocation[] {
  return openDebtsOf(account)
    .map(({ saleId }) => ({ saleId, amount: Number(shares[saleId]) }))
    .filter(({ amount }) => amount > 0)
}

export function allocatedSum(form: CollectionForm, account: CustomerCreditAccount): number {
  return sumOf(allocationsOf(form, account), ({ amount }) => amount)
}

/**
 * An empty string becomes 0 and letters become NaN; both fail.
 */
export function isPayable(typed: string, outstanding: number): boolean {
  const amount = Number(typed)
  return Number.isSafeInteger(amount) && amount > 0 && amount <= outstanding
}

/**
 * In the selected mode, 5000 needs shares of exactly 5000; 3000 and 1500 are not enough.
 */
export function isComplete(form: CollectionForm, account: CustomerCreditAccount): boolean {
  const isPlaced = form.allocationMode === 'oldest_due' || allocatedSum(form, account) === Number(form.amount)
  return isPayable(form.amount, account.outstanding) && isPlaced
}
