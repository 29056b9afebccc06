/*
 * Words the course of a physical stock count in two languages: it is started, counted, submitted
 * for approval and reconciled, or else cancelled or restarted. The notices name the result of each
 * step and the explanations say what it leaves behind in the history. `index.ts` merges these
 * pairs after `customerCredit`, and `translator` reads them by key.
 */
import type { Texts } from './texts.ts'

/**
 * Restarting and cancelling are explained apart: a restart leaves the old count in the history as
 * superseded and opens a new one from a fresh snapshot, while a cancelled count changes no
 * quantities. `cancelStockCount` and `cancelStockCountTitle` are the same in English but not in
 * Kinyarwanda, so joining them would lose a wording. The key `stockCounts` has the name of the
 * object itself; after the spread it is simply the label "Stock counts".
 */
export const stockCounts = {
  stockCounts: ['Stock counts', 'Amabarura ya stock'],
  stockCountHelp: [
    'Count physical stock against ORVANTA without deleting or rewriting historical movements.',
    'Bara ibiri mu bubiko ubigereranye n’ibyo ORVANTA yanditse, udasibye cyangwa ngo uhindure amateka.',
  ],
  startStockCount: ['Start stock count', 'Tangira ibarura'],
  stockCountStarted: ['Stock count started', 'Ibarura rya stock ryatangiye'],
  started: ['Started', 'Ryatangiye'],
  progress: ['Progress', 'Aho rigeze'],
  varianceValue: ['Variance value', 'Agaciro k’itandukaniro'],
  noStockCounts: ['No stock counts yet', 'Nta barura rirakorwa'],
  stockCountSubmitted: ['Stock count submitted for approval', 'Ibarura rya stock ryoherejwe kwemezwa'],
  stockCountReconciled: ['Stock count reconciled', 'Ibarura rya stock ryemejwe kandi ryahujwe'],
  openActiveStockCount: ['Open active count', 'Fungura ibarura riri gukorwa'],
  stockCountCancelled: ['Stock count cancelled', 'Ibarura rya stock ryahagaritswe'],
  stockCountRestarted: [
    'Fresh stock count started from current inventory',
    'Ibarura rishya ryatangiye hakurikijwe ububiko bw’ubu',
  ],
  restartFromCurrentInventory: ['Restart from current inventory', 'Tangira ibarura rishya'],
  cancelStockCount: ['Cancel stock count', 'Hagarika ibarura'],
  stockCountRestartHelp: [
    'If stock changed after this count began, restart it from the current inventory instead of forcing an outdated snapshot.',
    'Niba ububiko bwarahindutse ibarura ryatangiye, tangira ibarura rishya aho gukoresha imibare ishaje.',
  ],
  restartStockCountTitle: ['Restart stock count', 'Ongera utangire ibarura'],
  cancelStockCountTitle: ['Cancel stock count', 'Hagarika ibarura rya stock'],
  restartStockCountExplanation: [
    'The existing count remains in the audit history as superseded. ORVANTA takes a fresh inventory snapshot and opens a new count.',
    'Ibarura ririho riguma mu mateka nk’iryasimbuwe. ORVANTA ifata imibare mishya y’ububiko igafungura ibarura rishya.',
  ],
  cancelStockCountExplanation: [
    'The count remains in the audit history as cancelled and no stock quantities are changed.',
    'Ibarura riguma mu mateka nk’iryahagaritswe kandi nta ngano y’ububiko ihinduka.',
  ],
  stockCountReasonPlaceholder: ['Reason (required)', 'Impamvu (irakenewe)'],
  expectedStock: ['Expected stock', 'Stock iteganyijwe'],
  physicalCount: ['Physical count', 'Ibyabaruwe'],
  variance: ['Variance', 'Itandukaniro'],
  costValue: ['Cost value', 'Agaciro k’ikiguzi'],
  submitCount: ['Submit count', 'Ohereza ibarura'],
  approveReconcile: ['Approve & reconcile', 'Emeza kandi uhuze'],
} as const satisfies Texts
