import { todayIsoDate } from '../../kit/format/dates.ts'
import { newRequestId } from '../../kit/requestId.ts'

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
  return {
    employeeId: '',
    amount: '',
    purpose: '',
    reference: '',
    method: 'bank',
    shiftId: '',
    requestId: newRequestId(),
    confirmed: false,
  }
}

export function emptyAdvanceReconcileForm() {
  return {
    advanceId: '',
    kind: 'purchase',
    receiptId: '',
    paymentId: '',
    expenseId: '',
    amount: '',
    reference: '',
    method: 'bank',
    shiftId: '',
    requestId: newRequestId(),
    confirmed: false,
  }
}
