import type { Texts } from './texts.ts'

export const customerCredit = {
  receivedBy: ['Received by', 'Received by'],
  accountsReceivable: ['Accounts receivable', 'Accounts receivable'],
  customerCreditControlHelp: [
    'Track customers who took goods now and will pay later. Record every later payment without changing the original sale.',
    'Track customers who took goods now and will pay later. Record every later payment without changing the original sale.',
  ],
  overdue: ['Overdue', 'Overdue'],
  searchCustomerCredit: [
    'Search customer, phone, sale number or salesperson…',
    'Search customer, phone, sale number or salesperson…',
  ],
  saleNumber: ['Sale #', 'Sale #'],
  noCustomerCredit: ['No customer-credit records found', 'No customer-credit records found'],
  noPhone: ['No phone', 'No phone'],
  soldBy: ['Sold by', 'Sold by'],
  originalCredit: ['Original credit', 'Original credit'],
  creditCollected: ['Collected', 'Collected'],
  creditAdjusted: ['Adjusted by returns', 'Adjusted by returns'],
  recordPayment: ['Record payment', 'Record payment'],
  creditPaymentRecorded: ['Customer credit payment recorded', 'Customer credit payment recorded'],
  creditPaymentNote: ['Optional payment reference or note', 'Optional payment reference or note'],
  paymentHistory: ['Payment history', 'Payment history'],
  noCreditPayments: ['No payments recorded yet', 'No payments recorded yet'],
  paymentReference: ['Payment reference', 'Payment reference'],
} as const satisfies Texts
