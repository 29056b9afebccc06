import { todayIsoDate } from './dates.ts'

export interface Debt {
  readonly outstanding: number
  readonly dueDate: string | null
}

/** Also the key of its text. A debt that is due today is not yet overdue. */
export function debtState({ outstanding, dueDate }: Debt): 'paid' | 'overdue' | 'outstanding' {
  if (outstanding <= 0) return 'paid'
  return dueDate && dueDate < todayIsoDate() ? 'overdue' : 'outstanding'
}

export const debtTones = { paid: 'good', overdue: 'danger', outstanding: 'warn' } as const
