/*
 * Words the receiving of supplier deliveries and the paying of the debts that come from them, in
 * English and Kinyarwanda. The texts follow one path: goods are received with payment put off, the
 * balance is tracked, and later payments are recorded against the original GRN. `index.ts` spreads
 * the pairs between `dailyClosing` and `inventory`.
 */
import type { Texts } from './texts.ts'

/**
 * The label behind the key `suppliers` is not in this object but in `management`, so renaming that
 * heading is done there. `originalPayable`, `supplierPaid` and `partPaid` describe one debt: of
 * 50,000 owed with 20,000 paid, 30,000 remains and the debt is part paid.
 * `supplierTillPaymentHelp` tells the user that a payment from a till also appears as Cash Out on
 * the chosen shift, so that it isn't entered there a second time.
 */
export const suppliers = {
  recordedBy: ['Recorded by', 'Byanditswe na'],
  accountsPayable: ['Accounts payable', 'Amadeni ya suppliers'],
  supplierPayablesHelp: [
    'Create supplier debt while receiving stock in Inventory or under Supplier deliveries by choosing Pay supplier later. Then track unpaid or partly paid balances here and record every later payment against the original GRN.',
    'Andika ideni rya supplier igihe wakira stock mu Bubiko cyangwa mu Byazanywe na suppliers, uhitamo “Ishyura supplier nyuma”. Hanyuma ukurikirane hano amadeni atarishyurwa cyangwa yishyuwe igice, wandike buri bwishyu kuri GRN yayo.',
  ],
  searchSupplierDebt: ['Search supplier, GRN or reference…', 'Shaka supplier, GRN cyangwa reference…'],
  originalPayable: ['Original payable', 'Ideni rya mbere'],
  supplierPaid: ['Paid to supplier', 'Yishyuwe supplier'],
  partPaid: ['Part paid', 'Yishyuwe igice'],
  noSupplierDebt: ['No supplier-payable records found', 'Nta madeni ya suppliers abonetse'],
  noSupplierPayments: ['No supplier payments recorded yet', 'Nta bwishyu bwa suppliers burandikwa'],
  recordSupplierPayment: ['Record supplier payment', 'Andika ubwishyu bwa supplier'],
  balanceReferenceHelp: [
    'Record the amount against this exact balance. Add a bank, MoMo, receipt or other reference whenever available.',
    'Andika amafaranga yishyuwe kuri iri deni. Ongeraho reference ya banki, MoMo, resi cyangwa indi igihe ihari.',
  ],
  supplierPaymentNote: ['Payment note', 'Ibisobanuro by’ubwishyu'],
  supplierPaymentRecorded: ['Supplier payment recorded', 'Ubwishyu bwa supplier bwanditswe'],
  noReference: ['No reference', 'Nta reference'],
  recordSupplierDelivery: ['Record supplier delivery', 'Andika ibyazanywe na supplier'],
  supplierDeliveryHelp: [
    'Receive multiple inventory lines under one supplier delivery/reference and preserve purchase-cost history.',
    'Akira ibicuruzwa byinshi kuri fagitire imwe ya supplier kandi ubike amateka y’ibiciro byo kurangura.',
  ],
  addLine: ['Add line', 'Ongeraho umurongo'],
  receiveDelivery: ['Receive delivery', 'Emeza ibyakiriwe'],
  deliveryRecorded: ['Supplier delivery recorded', 'Ibyazanywe na supplier byanditswe'],
  recentDeliveries: ['Recent supplier deliveries', 'Ibyazanywe na suppliers biheruka'],
  noDeliveries: ['No supplier deliveries recorded yet', 'Nta byazanywe na suppliers birandikwa'],
  supplierTillPaymentHelp: [
    'The supplier payment will also be recorded as Cash Out on the selected open cashier shift.',
    'Ubwishyu bwa supplier buzandikwa no muri Cash yasohotse kuri shift ifunguye wahisemo.',
  ],
} as const satisfies Texts
