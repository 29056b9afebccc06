import type { Texts } from './texts.ts'

export const control = {
  cashierShifts: ['Cashier shifts', 'Cashier shifts'],
  returnsRefunds: ['Returns & refunds', 'Returns & refunds'],
  stocktaking: ['Stocktaking', 'Stocktaking'],
  dailyClosing: ['Daily closing', 'Daily closing'],
  supplierDeliveries: ['Supplier deliveries', 'Supplier deliveries'],
  lossControl: ['Loss control', 'Loss control'],
  operationalControl: ['Operational control', 'Operational control'],
  controlAndReconciliation: ['Control & Reconciliation', 'Control & Reconciliation'],
  controlSubtitle: [
    'Close the loop between sales, cash, stock and daily business results.',
    'Close the loop between sales, cash, stock and daily business results.',
  ],
  supplierPayables: ['Supplier payables', 'Supplier payables'],
  inventoryLosses: ['Inventory losses', 'Inventory losses'],
  inventoryLossBreakdown: ['Inventory loss breakdown', 'Inventory loss breakdown'],
  events: ['Events', 'Events'],
  noLosses: ['No loss events in this period', 'No loss events in this period'],
} as const satisfies Texts
