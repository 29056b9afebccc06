/*
 * Words the recording, correcting and voiding of business expenses in two languages, with the
 * headings and notices around them. `index.ts` spreads the object after `sales` and before
 * `reports`, so a key repeated in a later dictionary would replace the text here, in both
 * languages at once. The entries hold no logic; a screen gets them by key through the function
 * that `translator` returns.
 */
import type { Texts } from './texts.ts'

/**
 * `as const` keeps the literal key names that `TextKey` is built from, while `satisfies Texts`
 * checks that each entry is a pair of strings without widening the object to arbitrary keys.
 * `delete` and `void` are reserved words, which may name a property but not a variable, so
 * destructuring them needs a new name. Correcting and voiding are worded as separate acts: both
 * keep the history, but a voided expense leaves Profit & Loss. `expenseHelp` excludes stock
 * because gross profit, as the dashboard texts define it, already subtracts product cost.
 */
export const finance = {
  disable: ['Disable', 'Zimya'],
  enable: ['Enable', 'Fungura'],
  financeSubtitle: [
    'Revenue, expenses, profit and pricing accountability.',
    'Ibyinjiye, dépenses, inyungu n’uko ibiciro byubahirizwa.',
  ],
  expensesByCategory: ['Expenses by category', 'Dépenses kuri buri cyiciro'],
  noExpenses: ['No expenses recorded for this period', 'Nta dépenses zanditswe muri iki gihe'],
  expenseHelp: [
    'Capture business operating expenses so ORVANTA can calculate profit after expenses. Not for stock, its suppliers or VAT on sales: these would count twice.',
    'Andika dépenses z’ubucuruzi kugira ngo ORVANTA ibare inyungu nyuma yazo. Si iby’ibicuruzwa bijya muri stock, suppliers babyo cyangwa TVA y’ibyagurishijwe: byabarwa kabiri.',
  ],
  selectCategory: ['Select category…', 'Hitamo icyiciro…'],
  expenseRecorded: ['Expense recorded', 'Dépense yanditswe'],
  expenseCategoryHelp: [
    'Create a category when the built-in list does not fit the business.',
    'Shyiraho icyiciro iyo urutonde rusanzwe rudahuye n’ubucuruzi bwawe.',
  ],
  expenseCategoryCreated: ['Expense category created', 'Icyiciro cya dépenses cyashyizweho'],
  expenseHistory: ['Expense history', 'Amateka ya dépenses'],
  searchExpenses: [
    'Search category, reference, description or employee…',
    'Shaka icyiciro, reference, ibisobanuro cyangwa umukozi…',
  ],
  records: ['records', 'inyandiko'],
  delete: ['Delete', 'Siba'],
  expenseCategories: ['Expense categories', 'Ibyiciro bya dépenses'],
  posted: ['Posted', 'Yanditswe'],
  voided: ['Voided', 'Yateshejwe agaciro'],
  correct: ['Correct', 'Kosora'],
  void: ['Void', 'Tesha agaciro'],
  correctExpense: ['Correct expense', 'Kosora dépense'],
  correctionAuditHelp: [
    'Correct a mistaken expense without erasing its original financial history.',
    'Kosora dépense yanditswe nabi udasibye amateka yayo ya mbere.',
  ],
  correctionReason: ['Correction reason', 'Impamvu yo gukosora'],
  correctionHistory: ['Correction history', 'Amateka y’ikosora'],
  saveCorrection: ['Save correction', 'Bika ikosora'],
  expenseCorrected: ['Expense corrected', 'Dépense yakosowe'],
  voidExpense: ['Void expense', 'Tesha agaciro dépense'],
  voidExpenseHelp: [
    'Void this posted expense so it no longer affects Profit & Loss. The original record remains in history.',
    'Tesha agaciro iyi dépense kugira ngo itongera kubarwa mu nyungu n’igihombo. Inyandiko ya mbere iguma mu mateka.',
  ],
  expenseVoided: ['Expense voided', 'Dépense yateshejwe agaciro'],
  payFromTillHelp: [
    'For a cash expense, choose the open cashier till that paid it. ORVANTA records a matching Cash Out.',
    'Kuri dépense yishyuwe cash, hitamo till ifunguye yayishyuye. ORVANTA izandika Cash yasohotse ihwanye na yo.',
  ],
  untickIfRecorded: [
    'Untick this if the cashier has recorded it as Cash Out, or an advance paid it.',
    'Bivaneho niba cashier yabyanditse nka Cash yasohotse, cyangwa hishyuye amafaranga yo guhaha.',
  ],
  noOpenTill: ['No open cashier till', 'Nta till ifunguye'],
  paidFromTill: ['Paid from till', 'Yishyuwe muri till'],
} as const satisfies Texts
