import type { Texts } from './texts.ts'

export const finance = {
  disable: ['Disable', 'Disable'],
  enable: ['Enable', 'Enable'],
  financeSubtitle: [
    'Revenue, expenses, profit and pricing accountability.',
    'Revenue, expenses, profit and pricing accountability.',
  ],
  expensesByCategory: ['Expenses by category', 'Expenses by category'],
  noExpenses: ['No expenses recorded for this period', 'No expenses recorded for this period'],
  expenseHelp: [
    'Capture business operating expenses so ORVANTA can calculate profit after expenses.',
    'Capture business operating expenses so ORVANTA can calculate profit after expenses.',
  ],
  selectCategory: ['Select category…', 'Select category…'],
  expenseRecorded: ['Expense recorded', 'Amafaranga yakoreshejwe'],
  expenseCategoryHelp: [
    'Create a category when the built-in list does not fit the business.',
    'Create a category when the built-in list does not fit the business.',
  ],
  expenseCategoryCreated: ['Expense category created', 'Expense category created'],
  expenseHistory: ['Expense history', 'Expense history'],
  searchExpenses: [
    'Search category, reference, description or employee…',
    'Search category, reference, description or employee…',
  ],
  records: ['records', 'records'],
  delete: ['Delete', 'Delete'],
  expenseCategories: ['Expense categories', 'Expense categories'],
  posted: ['Posted', 'Posted'],
  voided: ['Voided', 'Voided'],
  correct: ['Correct', 'Correct'],
  void: ['Void', 'Void'],
  correctExpense: ['Correct expense', 'Correct expense'],
  correctionAuditHelp: [
    'Correct a mistaken expense without erasing its original financial history.',
    'Correct a mistaken expense without erasing its original financial history.',
  ],
  correctionReason: ['Correction reason', 'Correction reason'],
  correctionHistory: ['Correction history', 'Correction history'],
  saveCorrection: ['Save correction', 'Save correction'],
  expenseCorrected: ['Expense corrected', 'Amafaranga yakoreshejwe yakosowe'],
  voidExpense: ['Void expense', 'Void expense'],
  voidExpenseHelp: [
    'Void this posted expense so it no longer affects Profit & Loss. The original record remains in history.',
    'Void this posted expense so it no longer affects Profit & Loss. The original record remains in history.',
  ],
  expenseVoided: ['Expense voided', 'Amafaranga yakoreshejwe yateshejwe'],
  payFromTillHelp: [
    'For a cash expense, choose the open cashier till that paid it. ORVANTA records a matching Cash Out.',
    'For a cash expense, choose the open cashier till that paid it. ORVANTA records a matching Cash Out.',
  ],
  noOpenTill: ['No open cashier till', 'No open cashier till'],
  paidFromTill: ['Paid from till', 'Paid from till'],
} as const satisfies Texts
