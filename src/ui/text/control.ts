/*
 * Holds the wording for shifts, refunds, stocktaking, daily closing and losses, each entry as a
 * pair with English first and Kinyarwanda second.
 */
import type { Texts } from './texts.ts'

/**
 * The position in a pair decides the language, so the order must not be swapped. `satisfies`
 * checks the shape against `Texts` while the exact keys stay known to the type checker.
 */
export const control = {
  cashierShifts: ['Cashier shifts', 'Shifts z’abagurisha'],
  returnsRefunds: ['Returns & refunds', 'Ibyagaruwe n’ayasubijwe'],
  stocktaking: ['Stocktaking', 'Kubarura ububiko'],
  dailyClosing: ['Daily closing', 'Gusoza umunsi'],
  supplierDeliveries: ['Supplier deliveries', 'Ibyazanywe na suppliers'],
  lossControl: ['Loss control', 'Kugenzura igihombo'],
  operationalControl: ['Operational control', 'Igenzura ry’imikorere'],
  controlAndReconciliation: ['Control & Reconciliation', 'Igenzura no guhuza imibare'],
  controlSubtitle: [
    'Close the loop between sales, cash, stock and daily business results.',
    'Huza ibyagurishijwe, cash, stock n’ibyavuye mu kazi k’umunsi.',
  ],
  supplierPayables: ['Supplier payables', 'Amadeni ya suppliers'],
  inventoryLosses: ['Inventory losses', 'Igihombo cyo mu bubiko'],
  inventoryLossBreakdown: ['Inventory loss breakdown', 'Uko igihombo cyo mu bubiko kigabanyije'],
  events: ['Events', 'Inshuro'],
  noLosses: ['No loss events in this period', 'Nta gihombo cyanditswe muri iki gihe'],
} as const satisfies Texts
