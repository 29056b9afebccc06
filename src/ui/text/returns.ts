/*
 * Words the search for a sale, the return of its goods, the refund and the voiding of a whole
 * sale, in English and Kinyarwanda. It is data that `index.ts` merges into the tables read by
 * `translator`.
 */
import type { Texts } from './texts.ts'

/**
 * What happens to returned goods has three distinct wordings: `returnToStock`, `returnedDamaged`
 * and `doNotRestock`. `offDebt` and `paidBack` likewise keep apart the part of a refund that
 * lowers a debt and the part that goes back to the customer.
 */
export const returns = {
  soldQuantity: ['Sold quantity', 'Ingano yagurishijwe'],
  findTransaction: ['Find a sale', 'Shaka igurisha'],
  returnHelp: [
    'Find the sale by its number, then choose what the customer brings back.',
    'Shaka igurisha ukoresheje nimero yaryo, hanyuma uhitemo ibyo umukiriya agaruye.',
  ],
  find: ['Find', 'Shaka'],
  returnable: ['Returnable', 'Byagarurwa'],
  returnQuantity: ['Return quantity', 'Ingano igaruwe'],
  condition: ['Condition', 'Uko kimeze'],
  returnToStock: ['Return to stock', 'Subiza mu bubiko'],
  returnedDamaged: ['Returned damaged', 'Cyagarutse cyangiritse'],
  doNotRestock: ['Do not restock', 'Ntugisubize mu bubiko'],
  refundMethod: ['Refund method', 'Uburyo bwo gusubiza amafaranga'],
  ownerUsername: ['Owner username', 'Izina nyir’ubucuruzi yinjiriraho'],
  offDebt: ['Off the debt', 'Akurwa ku ideni'],
  paidBack: ['Paid back', 'Asubizwa umukiriya'],
  processReturn: ['Process return', 'Emeza ibigaruwe'],
  returnRecorded: ['Return recorded', 'Ibigaruwe byanditswe'],
  reprintRecorded: ['Receipt reprint recorded', 'Kongera gucapa inyemezabuguzi byanditswe'],
  voidSale: ['Void sale', 'Tesha agaciro igurisha'],
  voidSaleHelp: [
    'Voiding reverses an erroneous completed sale while preserving its audit history.',
    'Gutesha agaciro bisubiza inyuma igurisha ryakozwe nabi, amateka yaryo akagumaho.',
  ],
  saleVoided: ['Sale voided', 'Igurisha ryateshejwe agaciro'],
  returnHistory: ['Return history', 'Amateka y’ibyagaruwe'],
  noReturnsYet: ['No returns for this transaction', 'Nta byagaruwe kuri iri gurisha'],
} as const satisfies Texts
