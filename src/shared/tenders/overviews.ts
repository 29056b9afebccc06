/** What is read across all tenders: the register, the dashboard, what is still to buy, and what was paid. */
import type { ExpectedMargin, FullTenderHead, RequirementStatus, TenderReceivables } from './records.ts'
import type { TenderStatus } from './vocabulary.ts'

type Named = Pick<FullTenderHead, 'id' | 'tenderNumber' | 'title'>

/**
 * The three expected cost and margin figures can be absent, so a reader has to cope without them.
 * `quotedGrossMinor` is in the tender's own currency, whose precision the row doesn't carry; to
 * compare or add up tenders, use the base amounts.
 */
export interface TenderListRow
  extends Named,
    Pick<FullTenderHead, 'procuringEntity' | 'reference' | 'projectName' | 'deadline' | 'status' | 'currencyCode'>,
    Pick<FullTenderHead, 'quotedGrossMinor' | 'quotedGrossBase' | 'revision' | 'updatedAt'>,
    Partial<ExpectedMargin>,
    TenderReceivables {
  readonly lineCount: number
  readonly readyLines: number
}

/** Each list but the pipeline holds at most eight tenders. */
export interface TenderDashboard {
  /**
   * The value is in the base currency, because the tenders under one status can each be in
   * another.
   */
  readonly pipeline: readonly { readonly status: TenderStatus; readonly count: number; readonly valueBase: number }[]
  /**
   * Here the deadline can't be null, as it can on the tender itself: a tender without one has no
   * place in this list.
   */
  readonly dueSoon: readonly (Named & Pick<FullTenderHead, 'procuringEntity' | 'status'> & { deadline: string })[]
  readonly deliveries: readonly (Named & { readonly readyLines: number; readonly openLines: number })[]
  readonly receivables: readonly (Named & { readonly outstandingBase: number })[]
  readonly updatedAt: string
  /** The owner's. */
  readonly profitability?: readonly (Named & { expectedMarginBase: number; actualMarginBase: number })[]
}

export interface TenderPurchaseRequirementRow {
  readonly requirementId: number
  readonly tenderId: number
  readonly tenderNumber: string
  readonly title: string
  readonly lineId: number
  readonly lineNo: number
  /**
   * Null where the line names no product; `unit` and `title` are there all the same.
   */
  readonly productId: number | null
  readonly productName: string | null
  readonly unit: string
  readonly requiredQuantity: number
  readonly receivedQuantity: number
  readonly remainingQuantity: number
  readonly status: RequirementStatus
  /**
   * The type lets this be null beside a name, so a missing id alone doesn't prove that no supplier
   * was chosen.
   */
  readonly selectedSupplierId: number | null
  readonly selectedSupplierName: string | null
  readonly quoteCurrency: string | null
  readonly quotePrecision: number | null
  /**
   * To be read with the currency and precision above: 12500 at a precision of 2 is 125.00.
   */
  readonly quoteOriginalTotalMinor: number | null
  /** The owner's. */
  readonly quoteBaseCost?: number | null
  readonly quoteLogisticsBase: number | null
  readonly quoteLeadTimeDays: number | null
  readonly quoteValidityDate: string | null
}

/** One base currency. What is outstanding and due back is today's, whatever the period. */
export interface TenderPaymentBalance {
  readonly currencyCode: string
  readonly precision: number
  readonly receivedBase: number
  readonly collectionCount: number
  readonly refundedBase: number
  readonly netReceivedBase: number
  readonly outstandingBase: number
  readonly refundDueBase: number
}

/**
 * Two amounts, each with a currency and precision of its own: `originalAmountMinor` goes with
 * `currencyCode`, `baseAmount` with `baseCurrency`.
 */
export interface RecentTenderCollection {
  readonly id: number
  readonly tenderId: number
  readonly tenderNumber: string
  readonly customerName: string
  readonly invoiceNumber: string
  readonly currencyCode: string
  readonly currencyPrecision: number
  readonly originalAmountMinor: number
  readonly baseCurrency: string
  readonly basePrecision: number
  readonly baseAmount: number
  readonly paymentMethod: string
  readonly reference: string | null
  readonly createdAt: string
}

export interface TenderPaymentSummary {
  readonly from: string
  readonly to: string
  readonly asOf: string
  readonly source: 'local_workstation'
  /**
   * One entry for each base currency; amounts of different entries must not be added up.
   */
  readonly balances: readonly TenderPaymentBalance[]
  readonly recentCollections: readonly RecentTenderCollection[]
}
