/** What was offered, frozen. Its text is hashed and stored, so the members and their order here are a format. */
import type { IntakeEvidence, TenderOriginalEntry } from '../intake/evidence.ts'
import type { FullTenderHead, FullTenderLine, TenderDetail } from './records.ts'

/**
 * Spread into both lists below, so a change of order here changes the text of the tender and of
 * each of its lines.
 */
const quotedAmountKeys = [
  'quotedNetMinor',
  'quotedTaxMinor',
  'quotedGrossMinor',
  'quotedNetBase',
  'quotedTaxBase',
  'quotedGrossBase',
] as const

/**
 * `as const` keeps the names as literals, from which the snapshot's types are picked. Expected
 * costs and margins are not in the list and so don't enter the offer.
 */
export const offeredHeadKeys = [
  'id',
  'tenderNumber',
  'title',
  'procuringEntity',
  'customerId',
  'reference',
  'projectName',
  'deadline',
  'eligibilityNotes',
  'status',
  'currencyCode',
  'currencyPrecision',
  'baseCurrency',
  'basePrecision',
  'exchangeRateScaled',
  'exchangeRateScale',
  'rateSource',
  'rateEffectiveAt',
  'taxProfileId',
  'taxName',
  'taxRateBps',
  'taxPriceMode',
  ...quotedAmountKeys,
  'contractReference',
  'awardDate',
  'notes',
  'revision',
] as const

/**
 * What can change after the offer, such as readiness, delivered quantity or stock, isn't among
 * them; nor is the product's name, only its id.
 */
export const offeredLineKeys = [
  'id',
  'lineNo',
  'productId',
  'lineKind',
  'description',
  'specification',
  'fulfilmentMode',
  'quantity',
  'unit',
  'quotedUnitPriceMinor',
  ...quotedAmountKeys,
  'zeroPriceReason',
  'priceReviewedBy',
  'priceReviewedAt',
  'notes',
] as const

export interface TenderSubmissionSnapshot {
  /**
   * Fixed at 1 by the type: a payload of another shape needs another number, so that a reader can
   * tell them apart.
   */
  readonly schemaVersion: 1
  readonly businessId: string
  readonly branchId: string
  readonly tender: Pick<FullTenderHead, (typeof offeredHeadKeys)[number]>
  readonly lines: readonly Pick<FullTenderLine, (typeof offeredLineKeys)[number]>[]
  readonly documents: readonly {
    readonly id: number
    readonly documentType: string
    readonly label: string
    readonly uri: string | null
    readonly isRequired: boolean
    readonly isComplete: boolean
    readonly notes: string | null
  }[]
}

export interface TenderSubmissionRecord {
  readonly id: string
  readonly submissionNumber: number
  readonly tenderRevision: number
  /** An amendment holds the terms as they stood before it. */
  readonly recordType: 'submission' | 'legacy_submission' | 'awarded_amendment'
  /**
   * The order of the keys counts: the same payload written out in another order gives another
   * digest.
   */
  readonly digest: string
  readonly reason: string | null
  /**
   * Null where nobody is recorded, which the type allows for each kind of record.
   */
  readonly submittedBy: number | null
  readonly submittedAt: string
  readonly legacy: boolean
  readonly payload: TenderSubmissionSnapshot
}

/** What `tenders.get` and every change answer. */
export interface ProjectedTender extends TenderDetail {
  readonly originalDocuments: readonly TenderOriginalEntry[]
  readonly intakeEvidence: readonly IntakeEvidence[]
  readonly submissions: readonly TenderSubmissionRecord[]
  /** For its length, other devices don't get this revision. */
  readonly isTooLongToShare: boolean
}
