import type { Texts } from './texts.ts'

export const sales = {
  salespersonName: ['Sales person', 'Sales person'],
  saleDetails: ['Sale details', 'Sale details'],
  noSalesYet: ['No sales yet', 'No sales yet'],
  noSalesYetHelp: ['Completed transactions will appear here.', 'Completed transactions will appear here.'],
  searchSales: ['Search sale number, salesperson or payment…', 'Search sale number, salesperson or payment…'],
  reprintReceipt: ['Reprint receipt', 'Reprint receipt'],
  receiptReprintRecorded: ['Receipt reprint recorded', 'Receipt reprint recorded'],
} as const satisfies Texts
