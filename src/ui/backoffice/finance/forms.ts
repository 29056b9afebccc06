import { todayIsoDate } from '../../kit/format/dates.ts'

export type ExpenseForm = ReturnType<typeof emptyExpenseForm>

export function emptyExpenseForm() {
  return {
    expenseDate: todayIsoDate(),
    categoryId: '',
    amount: '',
    paymentMethod: 'cash',
    reference: '',
    description: '',
    fromTill: false,
    shiftId: '',
  }
}

/** Money handed to an employee who goes buying. */
export function emptyAdvanceForm() {
  return { employeeId: '', amount: '', purpose: '', reference: '', method: '', shiftId: '' }
}

/** What shows where an advance went: a paid delivery, a supplier payment, an expense, or the money itself. */
export type EvidenceChoice = 'purchase' | 'payment' | 'expense' | 'return'

export function emptyAdvanceReconcileForm() {
  return {
    advanceId: '',
    kind: 'purchase' as EvidenceChoice,
    /** The chosen record of that kind. */
    evidenceId: '',
    amount: '',
    reference: '',
    method: '',
    shiftId: '',
  }
}

/** A typed amount as minor units, digit for digit. More decimals than the currency has are refused, not rounded. */
export function parseExactMinorAmount(text: string, precision: number): number {
  const [, whole, decimals = ''] = /^(\d+)(?:\.(\d+))?$/.exec(text.trim()) ?? []
  if (!whole || decimals.length > precision) throw new Error(`Enter an amount using at most ${precision} decimals`)
  const minor = Number(whole + decimals.padEnd(precision, '0'))
  if (minor === 0 || !Number.isSafeInteger(minor)) throw new Error('Enter a valid positive amount')
  return minor
}

/** The id that a choice holds; none while it is empty. */
export function chosenId(choice: string): number | undefined {
  return choice ? Number(choice) : undefined
}
