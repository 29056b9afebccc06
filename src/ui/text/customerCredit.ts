/*
 * Holds the wording for goods sold on credit and the payments that follow, in pairs with English
 * first and Kinyarwanda second.
 */
import type { Texts } from './texts.ts'

/**
 * Some labels look alike but name different things: `creditCollected` is for what was paid,
 * `creditAdjusted` for what returns took off the debt, and `originalCredit` for the debt as it
 * began. The entries are fixed strings without places to fill in, so a number or a name has to be
 * shown beside them. Both halves of a pair should change together.
 */
export const customerCredit = {
  receivedBy: ['Received by', 'Byakiriwe na'],
  accountsReceivable: ['Accounts receivable', 'Amadeni y’abakiriya'],
  customerCreditControlHelp: [
    'Track customers who took goods now and will pay later. Record every later payment without changing the original sale.',
    'Kurikirana abakiriya batwaye ibicuruzwa bazishyura nyuma. Andika buri bwishyu butarinze guhindura igurisha ry’umwimerere.',
  ],
  overdue: ['Overdue', 'Yarengeje igihe'],
  searchCustomerCredit: [
    'Search customer, phone, sale number or salesperson…',
    'Shaka umukiriya, telefoni, nimero y’igurisha cyangwa umugurisha…',
  ],
  saleNumber: ['Sale #', 'Nimero y’igurisha'],
  noCustomerCredit: ['No customer-credit records found', 'Nta madeni y’abakiriya abonetse'],
  noPhone: ['No phone recorded', 'Nta telefoni yanditswe'],
  soldBy: ['Sold by', 'Byagurishijwe na'],
  originalCredit: ['Original credit', 'Ideni rya mbere'],
  creditCollected: ['Collected', 'Byishyuwe'],
  creditAdjusted: ['Adjusted by returns', 'Byagabanyijwe n’ibyagaruwe'],
  recordPayment: ['Record payment', 'Andika ubwishyu'],
  creditPaymentRecorded: ['Customer credit payment recorded', 'Ubwishyu bw’ideni ry’umukiriya bwanditswe'],
  creditPaymentNote: ['Optional payment reference or note', 'Reference cyangwa ibisobanuro by’ubwishyu (si ngombwa)'],
  paymentHistory: ['Payment history', 'Amateka y’ubwishyu'],
  noCreditPayments: ['No payments recorded yet', 'Nta bwishyu burandikwa'],
  paymentReference: ['Payment reference', 'Reference y’ubwishyu'],
} as const satisfies Texts
