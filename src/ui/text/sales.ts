/*
 * Gives a list of completed sales its English and Kinyarwanda wording, which `index.ts` merges
 * into the tables that `translator` reads.
 */
import type { Texts } from './texts.ts'

/**
 * Spread after `menu` and before `finance`, so `finance` would win over a repeated key.
 */
export const sales = {
  salespersonName: ['Sales person', 'Umugurisha'],
  saleDetails: ['Sale details', 'Ibisobanuro by’igurisha'],
  noSalesYet: ['No sales yet', 'Nta gurisha rirakorwa'],
  noSalesYetHelp: ['Completed transactions will appear here.', 'Amagurisha yarangiye azagaragara hano.'],
  searchSales: ['Search sale number, salesperson or payment…', 'Shaka nimero y’igurisha, umugurisha cyangwa ubwishyu…'],
  reprintReceipt: ['Reprint receipt', 'Ongera ucape inyemezabuguzi'],
  receiptReprintRecorded: ['Receipt reprint recorded', 'Kongera gucapa inyemezabuguzi byanditswe'],
} as const satisfies Texts
