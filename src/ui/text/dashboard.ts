/*
 * Supplies the English and Kinyarwanda wording for the figures, headings and help texts of a
 * business summary. Each entry is a pair, which `index.ts` merges with the other dictionaries and
 * splits into one table per language, and `translator` then reads a text by its key.
 */
import type { Texts } from './texts.ts'

/**
 * The help texts define a chain that has to stay consistent: revenue less product cost is gross
 * profit, and gross profit less operating expenses is net operating profit. Sales of 100,000 with
 * goods that cost 70,000 and expenses of 10,000 read as 30,000 gross and 20,000 net.
 */
export const dashboard = {
  stockValue: ['Stock value', 'Agaciro k’ububiko'],
  lowStock: ['Low stock', 'Ibiri hafi gushira'],
  damagedToday: ['Damaged today', 'Ibyangiritse uyu munsi'],
  recentActivity: ['Recent activity', 'Ibikorwa biheruka'],
  cashierPerformance: ['Sales performance', 'Uko abakozi bagurishije'],
  name: ['Name', 'Izina'],
  localDatabase: ['Business data protected on this device', 'Amakuru y’ubucuruzi arinzwe kuri iki gikoresho'],
  salesTrend: ['Sales trend', 'Uko kugurisha bigenda'],
  noSalesTrend: ['No sales to chart for this period', 'Nta gurisha ryo kwerekana muri iki gihe'],
  grossProfitHelp: [
    'Sales revenue minus product cost. Operating expenses are not included.',
    'Ibyagurishijwe ukuyemo igiciro cyo kurangura. Dépenses ntizirimo.',
  ],
  recordExpense: ['Record expense', 'Andika dépense'],
  dashboardSubtitle: [
    'A clear view of today’s business performance and operational health.',
    'Reba neza uko ubucuruzi bwawe bwifashe uyu munsi.',
  ],
  revenueHelp: ['Actual completed sales revenue for today.', 'Amafaranga nyayo y’ibyagurishijwe uyu munsi.'],
  operatingExpensesHelp: ['Posted business expenses recorded for today.', 'Dépenses z’ubucuruzi zanditswe uyu munsi.'],
  netOperatingProfitHelp: [
    'Gross profit minus operating expenses. This is an operating view, not statutory accounting.',
    'Inyungu mbumbe ukuyemo dépenses. Ni ishusho y’imikorere, si ibaruramari ryemewe n’amategeko.',
  ],
  transactionsHelp: ['Number of completed sales transactions today.', 'Umubare w’amagurisha yarangiye uyu munsi.'],
  priceVarianceHelp: [
    'Difference between standard-price value and actual selling value.',
    'Itandukaniro riri hagati y’igiciro gisanzwe n’icyagurishijweho.',
  ],
  inventoryHealth: ['Inventory health', 'Uko ububiko bwifashe'],
  businessHealth: ['Business health', 'Uko ubucuruzi bwifashe'],
} as const satisfies Texts
