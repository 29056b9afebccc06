import { emptySettlement, type SettlementForm } from './settlement.ts'

export interface OwnerApproval {
  readonly username: string
  readonly password: string
}

export const noApproval: OwnerApproval = { username: '', password: '' }

/** All that the cashier chooses for one sale beside its lines. */
export interface SaleForm extends SettlementForm {
  readonly receiptName: string
  /** None for the business's own currency. */
  readonly currency: string | undefined
  readonly rate: string
  readonly rateSource: 'MANUAL' | 'BANK' | 'REFERENCE'
  /** For a cart that is sent to preparation: the note of the whole order, and those of its products by their ids. */
  readonly orderNote: string
  readonly preparationNotes: Readonly<Record<number, string>>
}

export function emptySale(): SaleForm {
  return {
    ...emptySettlement(),
    receiptName: '',
    currency: undefined,
    rate: '',
    rateSource: 'MANUAL',
    orderNote: '',
    preparationNotes: {},
  }
}
