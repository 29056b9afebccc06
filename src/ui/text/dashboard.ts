import type { Texts } from './texts.ts'

export const dashboard = {
  stockValue: ['Stock value', 'Stock value'],
  lowStock: ['Low stock', 'Low stock'],
  damagedToday: ['Damaged today', 'Damaged today'],
  recentActivity: ['Recent activity', 'Recent activity'],
  cashierPerformance: ['Sales performance', 'Sales performance'],
  name: ['Name', 'Name'],
  localDatabase: ['Business data protected on this device', 'Business data protected on this device'],
  salesTrend: ['Sales trend', 'Sales trend'],
  noSalesTrend: ['No sales to chart for this period', 'No sales to chart for this period'],
  grossProfitHelp: [
    'Sales revenue minus product cost. Operating expenses are not included.',
    'Sales revenue minus product cost. Operating expenses are not included.',
  ],
  recordExpense: ['Record expense', 'Record expense'],
  dashboardSubtitle: [
    'A clear view of today’s business performance and operational health.',
    'A clear view of today’s business performance and operational health.',
  ],
  revenueHelp: ['Actual completed sales revenue for today.', 'Actual completed sales revenue for today.'],
  operatingExpensesHelp: [
    'Posted business expenses recorded for today.',
    'Posted business expenses recorded for today.',
  ],
  netOperatingProfitHelp: [
    'Gross profit minus operating expenses. This is an operating view, not statutory accounting.',
    'Gross profit minus operating expenses. This is an operating view, not statutory accounting.',
  ],
  transactionsHelp: ['Number of completed sales transactions today.', 'Number of completed sales transactions today.'],
  priceVarianceHelp: [
    'Difference between standard-price value and actual selling value.',
    'Difference between standard-price value and actual selling value.',
  ],
  inventoryHealth: ['Inventory health', 'Inventory health'],
  businessHealth: ['Business health', 'Business health'],
} as const satisfies Texts
