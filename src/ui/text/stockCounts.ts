import type { Texts } from './texts.ts'

export const stockCounts = {
  stockCounts: ['Stock counts', 'Stock counts'],
  stockCountHelp: [
    'Count physical stock against ORVANTA without deleting or rewriting historical movements.',
    'Count physical stock against ORVANTA without deleting or rewriting historical movements.',
  ],
  startStockCount: ['Start stock count', 'Start stock count'],
  stockCountStarted: ['Stock count started', 'Stock count started'],
  started: ['Started', 'Started'],
  progress: ['Progress', 'Progress'],
  varianceValue: ['Variance value', 'Variance value'],
  noStockCounts: ['No stock counts yet', 'No stock counts yet'],
  stockCountSubmitted: ['Stock count submitted for approval', 'Ibarura rya stock ryoherejwe'],
  stockCountReconciled: ['Stock count reconciled', 'Ibarura rya stock ryemejwe'],
  openActiveStockCount: ['Open active count', 'Open active count'],
  stockCountCancelled: ['Stock count cancelled', 'Stock count cancelled'],
  stockCountRestarted: [
    'Fresh stock count started from current inventory',
    'Fresh stock count started from current inventory',
  ],
  restartFromCurrentInventory: ['Restart from current inventory', 'Restart from current inventory'],
  cancelStockCount: ['Cancel stock count', 'Cancel stock count'],
  stockCountRestartHelp: [
    'If stock changed after this count began, restart it from the current inventory instead of forcing an outdated snapshot.',
    'If stock changed after this count began, restart it from the current inventory instead of forcing an outdated snapshot.',
  ],
  restartStockCountTitle: ['Restart stock count', 'Restart stock count'],
  cancelStockCountTitle: ['Cancel stock count', 'Cancel stock count'],
  restartStockCountExplanation: [
    'The existing count remains in the audit history as superseded. ORVANTA takes a fresh inventory snapshot and opens a new count.',
    'The existing count remains in the audit history as superseded. ORVANTA takes a fresh inventory snapshot and opens a new count.',
  ],
  cancelStockCountExplanation: [
    'The count remains in the audit history as cancelled and no stock quantities are changed.',
    'The count remains in the audit history as cancelled and no stock quantities are changed.',
  ],
  stockCountReasonPlaceholder: ['Reason (required)', 'Reason (required)'],
  expectedStock: ['Expected stock', 'Expected stock'],
  physicalCount: ['Physical count', 'Physical count'],
  variance: ['Variance', 'Variance'],
  costValue: ['Cost value', 'Cost value'],
  submitCount: ['Submit count', 'Submit count'],
  approveReconcile: ['Approve & reconcile', 'Approve & reconcile'],
} as const satisfies Texts
