import type { Texts } from './texts.ts'

export const returns = {
  soldQuantity: ['Sold quantity', 'Sold quantity'],
  findTransaction: ['Find transaction', 'Find transaction'],
  returnHelp: ['Return help', 'Return help'],
  find: ['Find', 'Find'],
  returnable: ['Returnable', 'Returnable'],
  returnQuantity: ['Return quantity', 'Return quantity'],
  condition: ['Condition', 'Condition'],
  returnToStock: ['Return to stock', 'Return to stock'],
  returnedDamaged: ['Returned damaged', 'Returned damaged'],
  doNotRestock: ['Do not restock', 'Do not restock'],
  refundMethod: ['Refund method', 'Refund method'],
  ownerUsername: ['Owner username', 'Owner username'],
  processReturn: ['Process return', 'Process return'],
  returnRecorded: ['Return recorded', 'Return recorded'],
  reprintRecorded: ['Receipt reprint recorded', 'Receipt reprint recorded'],
  voidSale: ['Void sale', 'Void sale'],
  voidSaleHelp: [
    'Voiding reverses an erroneous completed sale while preserving its audit history.',
    'Voiding reverses an erroneous completed sale while preserving its audit history.',
  ],
  saleVoided: ['Sale voided', 'Igurisha ryateshejwe'],
  returnHistory: ['Return history', 'Return history'],
  noReturnsYet: ['No returns for this transaction', 'No returns for this transaction'],
} as const satisfies Texts
