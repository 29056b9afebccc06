import type { Texts } from './texts.ts'

export const suppliers = {
  recordedBy: ['Recorded by', 'Recorded by'],
  accountsPayable: ['Accounts payable', 'Accounts payable'],
  supplierPayablesHelp: [
    'Create supplier debt while receiving stock in Inventory or under Supplier deliveries by choosing Pay supplier later. Then track unpaid or partly paid balances here and record every later payment against the original GRN.',
    'Create supplier debt while receiving stock in Inventory or under Supplier deliveries by choosing Pay supplier later. Then track unpaid or partly paid balances here and record every later payment against the original GRN.',
  ],
  searchSupplierDebt: ['Search supplier, GRN or reference…', 'Search supplier, GRN or reference…'],
  originalPayable: ['Original payable', 'Original payable'],
  supplierPaid: ['Paid to supplier', 'Paid to supplier'],
  partPaid: ['Part paid', 'Part paid'],
  noSupplierDebt: ['No supplier-payable records found', 'No supplier-payable records found'],
  noSupplierPayments: ['No supplier payments recorded yet', 'No supplier payments recorded yet'],
  recordSupplierPayment: ['Record supplier payment', 'Record supplier payment'],
  balanceReferenceHelp: [
    'Record the amount against this exact balance. Add a bank, MoMo, receipt or other reference whenever available.',
    'Record the amount against this exact balance. Add a bank, MoMo, receipt or other reference whenever available.',
  ],
  supplierPaymentNote: ['Payment note', 'Payment note'],
  supplierPaymentRecorded: ['Supplier payment recorded', 'Supplier payment recorded'],
  noReference: ['No reference', 'No reference'],
  recordSupplierDelivery: ['Record supplier delivery', 'Record supplier delivery'],
  supplierDeliveryHelp: [
    'Receive multiple inventory lines under one supplier delivery/reference and preserve purchase-cost history.',
    'Receive multiple inventory lines under one supplier delivery/reference and preserve purchase-cost history.',
  ],
  addLine: ['Add line', 'Add line'],
  receiveDelivery: ['Receive delivery', 'Receive delivery'],
  deliveryRecorded: ['Supplier delivery recorded', 'Supplier delivery recorded'],
  recentDeliveries: ['Recent supplier deliveries', 'Recent supplier deliveries'],
  noDeliveries: ['No supplier deliveries recorded yet', 'No supplier deliveries recorded yet'],
  supplierTillPaymentHelp: [
    'The supplier payment will also be recorded as Cash Out on the selected open cashier shift.',
    'The supplier payment will also be recorded as Cash Out on the selected open cashier shift.',
  ],
} as const satisfies Texts
