/**
 * A tender as it is read. "Minor" amounts are in the record's own currency, "base" amounts in the base currency, both in
 * minor units. A type named Full… is the owner's; in the one without that word, what staff don't get is optional.
 */
import type { TaxPriceMode } from '../tax/policy.ts'
import type { TenderFulfilmentMode, TenderReadiness, TenderStatus } from './vocabulary.ts'

/**
 * Finds the owner's figures by name alone: a key with "cost" or "margin" anywhere in it, such as
 * `base_cost` or `expectedMarginBps`. A new amount under another name isn't caught and has to be
 * listed as `AlsoHidden`.
 */
type OwnersKey = `${string}${'cost' | 'Cost' | 'margin' | 'Margin'}${string}`

/**
 * Keys that aren't hidden stay required through the first half, while the second brings the hidden
 * ones back as optional. A full record fits this type too, so whoever builds one for staff has to
 * leave the values out; the type removes nothing.
 */
type ForAnyone<Full, AlsoHidden extends keyof Full = never> = Omit<Full, OwnersKey | AlsoHidden> & Partial<Full>

export interface QuotedAmounts {
  readonly quotedNetMinor: number
  readonly quotedTaxMinor: number
  readonly quotedGrossMinor: number
  readonly quotedNetBase: number
  readonly quotedTaxBase: number
  readonly quotedGrossBase: number
}

export interface ExpectedMargin {
  readonly expectedCostBase: number
  readonly expectedMarginBase: number
  readonly expectedMarginBps: number
}

export interface FullTenderHead extends QuotedAmounts, ExpectedMargin {
  readonly id: number
  readonly tenderNumber: string
  readonly title: string
  readonly procuringEntity: string
  readonly customerId: number | null
  readonly reference: string | null
  readonly projectName: string | null
  readonly deadline: string | null
  readonly eligibilityNotes: string | null
  readonly status: TenderStatus
  readonly currencyCode: string
  readonly currencyPrecision: number
  readonly baseCurrency: string
  readonly basePrecision: number
  /**
   * The rate is in two parts: this figure counts only together with `exchangeRateScale`.
   */
  readonly exchangeRateScaled: number
  readonly exchangeRateScale: number
  readonly rateSource: string
  readonly rateEffectiveAt: string
  /**
   * The tender carries the rate and price mode itself, so they are there even where this is null.
   */
  readonly taxProfileId: number | null
  readonly taxName: string | null
  /**
   * 1,600 is 16 %, as 10,000 basis points are the whole.
   */
  readonly taxRateBps: number
  readonly taxPriceMode: TaxPriceMode
  readonly contractReference: string | null
  readonly awardDate: string | null
  readonly notes: string | null
  readonly revision: number
  /**
   * Each status but draft has a time of its own here. Go by `status` and not by these: a revision
   * takes a bid that is out back to draft.
   */
  readonly submittedAt: string | null
  readonly evaluatedAt: string | null
  readonly wonAt: string | null
  readonly lostAt: string | null
  readonly cancelledAt: string | null
  readonly closedAt: string | null
  readonly createdAt: string
  readonly updatedAt: string
}

export interface LineCosts {
  readonly expectedStockCostBase: number
  readonly expectedPurchaseCostBase: number
  readonly expectedServiceCostBase: number
  readonly expectedLogisticsCostBase: number
  readonly expectedOtherCostBase: number
}

export interface FullTenderLine extends QuotedAmounts, LineCosts {
  readonly id: number
  readonly lineNo: number
  readonly productId: number | null
  readonly productName: string | null
  readonly lineKind: 'stock' | 'service'
  readonly description: string
  readonly specification: string | null
  readonly fulfilmentMode: TenderFulfilmentMode
  readonly quantity: number
  readonly unit: string
  /**
   * At 0 the line still needs a price until `zeroPriceReason`, `priceReviewedBy` and
   * `priceReviewedAt` are all filled in; `needsPrice` checks this, and takes a reason of mere
   * blanks for none.
   */
  readonly quotedUnitPriceMinor: number
  readonly expectedStockQty: number
  readonly expectedPurchaseQty: number
  readonly expectedCostBase: number
  readonly readiness: TenderReadiness
  /** Less what was lost on the way or came back. */
  readonly deliveredQuantity: number
  readonly actualCostBase: number
  /** The product's stock and cost as they are today. */
  readonly onHandQuantity: number | null
  readonly currentCostBase: number | null
  readonly zeroPriceReason: string | null
  readonly priceReviewedBy: number | null
  readonly priceReviewedAt: string | null
  readonly notes: string | null
}
export type TenderLine = ForAnyone<FullTenderLine>

/** The records under a tender keep the names of their columns. */
interface TenderChild {
  readonly id: number
  readonly tender_id: number
}

/**
 * A quote, an invoice and a collection each carry their own currency and rate, which need not be
 * the tender's. Amounts in minor units go with `currency_precision`, base amounts with
 * `base_precision`: the same 5000 is 50.00 at a precision of 2 and 5,000 at 0.
 */
interface Valued {
  readonly currency_code: string
  readonly currency_precision: number
  readonly base_currency: string
  readonly base_precision: number
  readonly exchange_rate_scaled: number
  readonly exchange_rate_scale: number
  readonly rate_source: string
  readonly rate_effective_at: string
}

export interface TenderReservation extends TenderChild {
  readonly tender_line_id: number
  readonly product_id: number
  readonly product_name: string
  readonly quantity_reserved: number
  readonly quantity_dispatched: number
  readonly quantity_released: number
  readonly status: 'active' | 'fulfilled' | 'released'
  readonly reserved_by: number
  readonly reserved_at: string
  readonly updated_at: string
}

export type RequirementStatus = 'needed' | 'sourcing' | 'ordered' | 'part_received' | 'received' | 'cancelled'

interface FullTenderRequirement extends TenderChild {
  readonly tender_line_id: number
  readonly product_id: number | null
  readonly product_name: string | null
  readonly required_quantity: number
  readonly ordered_quantity: number
  readonly received_quantity: number
  readonly status: RequirementStatus
  readonly notes: string | null
  readonly created_at: string
  readonly updated_at: string
  /** This and the rest are the selected quote's. */
  readonly selected_supplier_quote_id: number | null
  readonly supplier_name_snapshot: string | null
  readonly currency_code: string | null
  readonly original_total_minor: number | null
  readonly base_cost: number | null
  readonly logistics_base: number | null
}
/**
 * `base_cost` is caught by its name. These two carry no such word, yet would tell what the
 * purchase costs, and so are listed. The supplier's name and the currency stay visible.
 */
type TenderRequirement = ForAnyone<FullTenderRequirement, 'original_total_minor' | 'logistics_base'>

export interface FullTenderPurchaseReceipt extends TenderChild {
  readonly tender_line_id: number
  readonly purchase_requirement_id: number
  readonly stock_receipt_id: number
  readonly stock_receipt_item_id: number
  readonly product_id: number
  readonly quantity_received: number
  readonly created_at: string
  readonly receipt_number: string | null
  readonly unit_cost: number
  readonly line_total: number
  /** This and the rest are missing for a delivery from before currencies were kept. */
  readonly original_currency: string | null
  readonly original_amount_minor: number | null
  readonly original_precision: number | null
  readonly base_currency: string | null
  readonly base_amount_minor: number | null
  readonly rate_effective_at: string | null
  readonly rate_source: string | null
}
/**
 * A line total of 600 for 12 pieces would tell staff the unit cost of 50, so the totals are hidden
 * along with `unit_cost`, which its name already covers.
 */
type TenderPurchaseReceipt = ForAnyone<
  FullTenderPurchaseReceipt,
  'line_total' | 'original_amount_minor' | 'base_amount_minor'
>

/**
 * The part of a quote that is there for everyone. A field added here is promised to staff; one
 * added to the full quote is optional for them.
 */
export interface QuoteWithoutPrice extends TenderChild {
  readonly tender_line_id: number
  /** The supplier's name today. The owner gets none for a provider outside the register: see the snapshot. */
  readonly supplier_name: string | null
  readonly validity_date: string | null
  readonly lead_time_days: number | null
  readonly is_selected: 0 | 1
  readonly notes: string | null
}

interface FullTenderSupplierQuote extends QuoteWithoutPrice, Valued {
  readonly supplier_id: number | null
  /**
   * The name kept with the quote; `supplier_name` is today's and can differ after a renaming. A
   * provider outside the register has only this.
   */
  readonly supplier_name_snapshot: string | null
  readonly quoted_quantity: number
  readonly unit_cost_minor: number
  readonly original_total_minor: number
  readonly base_cost: number
  readonly logistics_base: number
  readonly tax_treatment: string | null
  readonly created_at: string
}
/**
 * The reverse of `ForAnyone`: everything is optional save what `QuoteWithoutPrice` names, so a new
 * field of the full quote is hidden whatever it is called.
 */
export type TenderSupplierQuote = QuoteWithoutPrice & Partial<FullTenderSupplierQuote>

/** A line of the checklist. */
export interface TenderDocument extends TenderChild {
  readonly document_type: string
  readonly label: string
  readonly uri: string | null
  /**
   * 0 or 1 here but a boolean in a submission's snapshot, which is hashed as text: copied
   * unconverted, it would give another digest.
   */
  readonly is_required: 0 | 1
  readonly is_complete: 0 | 1
  readonly notes: string | null
  readonly created_at: string
  readonly updated_at: string
}

export interface TenderDelivery extends TenderChild {
  readonly delivery_number: string
  readonly status: 'dispatched' | 'accepted' | 'rejected'
  readonly recipient_name: string | null
  readonly acceptance_note: string | null
  readonly dispatched_at: string
  readonly accepted_at: string | null
  readonly rejected_at: string | null
  readonly notes: string | null
  readonly line_count: number
}

export interface FullTenderDeliveryLine {
  readonly id: number
  readonly delivery_id: number
  readonly delivery_number: string
  readonly delivery_status: TenderDelivery['status']
  readonly tender_line_id: number
  readonly product_id: number | null
  /**
   * 12 dispatched with 2 lost leave a `quantity` of 10.
   */
  readonly dispatched_quantity: number
  readonly lost_quantity: number
  /** What is left: dispatched less lost. */
  readonly quantity: number
  readonly unit: string
  readonly actual_unit_cost_base: number
  readonly actual_cost_base: number
  readonly stock_mutated: 0 | 1
}
export type TenderDeliveryLine = ForAnyone<FullTenderDeliveryLine>

interface TenderTransitLoss {
  readonly id: number
  /**
   * A loss belongs to a line of a delivery, not directly to a line of the tender; the delivery
   * line has the `tender_line_id`.
   */
  readonly delivery_line_id: number
  readonly quantity: number
  readonly reason: string
  readonly reference: string
  readonly created_at: string
}

/** An invoice as it was issued, and what its credits, refunds and collections have made of it. */
export interface TenderInvoiceBalance extends TenderChild, Valued {
  readonly invoice_number: string
  readonly net_minor: number
  readonly tax_minor: number
  readonly gross_minor: number
  readonly net_base: number
  readonly tax_base: number
  readonly gross_base: number
  readonly due_date: string | null
  readonly notes: string | null
  readonly created_at: string
  /**
   * An example in base units: a gross of 1,000 with 200 credited leaves a `net_gross_base` of 800;
   * 500 collected and 100 refunded make a `paid_base` of 400. Credits thus change what is owed,
   * refunds what was paid.
   */
  readonly credited_minor: number
  readonly credited_base: number
  /**
   * Without a twin in minor units, since refunds are made in the base currency.
   */
  readonly refunded_base: number
  /** These four are what credits have left. */
  readonly net_gross_minor: number
  readonly net_gross_base: number
  /**
   * The first "net" means after credits, the second before tax.
   */
  readonly net_net_base: number
  readonly net_tax_base: number
  /** Collected less refunded. */
  readonly paid_base: number
  readonly outstanding_base: number
  readonly refund_due_base: number
  readonly status: 'unpaid' | 'part_paid' | 'paid' | 'cancelled'
}

/**
 * Credits and refunds share one list, and the record names no currency. So add up `amount_minor`
 * only within one kind and one invoice; for a total across them take the base columns.
 */
interface TenderInvoiceCorrection {
  readonly id: number
  readonly invoice_id: number
  readonly kind: 'credit' | 'refund'
  /** A credit is in the invoice's currency, a refund in the base currency. */
  readonly amount_minor: number
  readonly net_base: number
  readonly tax_base: number
  readonly gross_base: number
  readonly reason: string
  readonly reference: string
  readonly created_at: string
}

export interface TenderCollection extends TenderChild, Valued {
  readonly invoice_id: number
  readonly original_amount_minor: number
  readonly base_amount: number
  readonly payment_method: string
  readonly reference: string | null
  readonly notes: string | null
  readonly created_at: string
}

interface TenderCost extends TenderChild {
  readonly tender_line_id: number | null
  readonly cost_type: string
  /**
   * The name holds neither "cost" nor "margin", so `ForAnyone` would let it through; for staff it
   * is the whole list of costs that is optional.
   */
  readonly amount_base: number
  readonly description: string | null
  readonly created_at: string
}

/** Of the invoices that aren't cancelled, after credits and refunds. */
export interface TenderReceivables {
  readonly invoicedGrossBase: number
  readonly collectedBase: number
  readonly outstandingReceivableBase: number
  readonly refundDueBase: number
}

export interface TenderFinancials extends ExpectedMargin, TenderReceivables {
  readonly expectedRevenueBase: number
  readonly invoicedNetBase: number
  readonly invoicedTaxBase: number
  readonly actualCostBase: number
  readonly actualMarginBase: number
  readonly actualMarginBps: number
}

/**
 * These lists have the same type for the owner and for staff. A cost added to one of their records
 * would be promised to everyone, so it belongs in a Full type with a `ForAnyone` twin.
 */
interface OpenLists {
  readonly reservations: readonly TenderReservation[]
  readonly documents: readonly TenderDocument[]
  /** Deliveries, invoices and collections come newest first. */
  readonly deliveries: readonly TenderDelivery[]
  readonly transitLosses: readonly TenderTransitLoss[]
  readonly invoices: readonly TenderInvoiceBalance[]
  readonly invoiceCorrections: readonly TenderInvoiceCorrection[]
  readonly collections: readonly TenderCollection[]
}

export interface FullTenderDetail extends FullTenderHead, OpenLists {
  readonly lines: readonly FullTenderLine[]
  readonly requirements: readonly FullTenderRequirement[]
  readonly purchaseReceipts: readonly FullTenderPurchaseReceipt[]
  readonly supplierQuotes: readonly FullTenderSupplierQuote[]
  readonly deliveryLines: readonly FullTenderDeliveryLine[]
  readonly costs: readonly TenderCost[]
  readonly financials: TenderFinancials
}

export interface TenderDetail extends ForAnyone<FullTenderHead>, OpenLists {
  readonly lines: readonly TenderLine[]
  readonly requirements: readonly TenderRequirement[]
  readonly purchaseReceipts: readonly TenderPurchaseReceipt[]
  readonly supplierQuotes: readonly TenderSupplierQuote[]
  readonly deliveryLines: readonly TenderDeliveryLine[]
  /**
   * Absent and empty differ: without the key the reader isn't shown the costs, while an empty list
   * says that there are none.
   */
  readonly costs?: readonly TenderCost[]
  readonly financials?: TenderFinancials
}
