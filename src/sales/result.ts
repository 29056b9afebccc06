/*
 * Turns a priced and written sale into the two records told about it: the receipt result and the
 * details for the activity log. checkoutResult joins what pricing settled, from PricedSale, with
 * what exists only once the sale is written, from PostedSale, such as its number and money
 * snapshots. auditDetails takes that result along with the sale, so checkoutResult has to run
 * first, and the totals in both records then agree. Nothing here touches the database or works out
 * tax again: apart from a few subtractions, values are copied under new names.
 */
import type { MoneySnapshot } from '../business/money/snapshots.ts'
import type { PaymentMethodCode } from '../business/paymentMethods.ts'
import type { ReceiptBusinessHeader } from '../business/tax/receiptHeader.ts'
import type { SaleLineTax } from '../business/tax/saleSnapshots.ts'
import type { TaxPriceMode } from '../shared/tax/policy.ts'
import type { CheckoutLine } from './lines.ts'
import type { PricedSale } from './pricing.ts'

/**
 * Three snapshots that belong to one amount. PostedSale uses it both for the whole sale and for
 * each single line.
 */
export interface MoneyParts {
  readonly net: MoneySnapshot
  readonly tax: MoneySnapshot
  readonly gross: MoneySnapshot
}

/** One amount as the customer was quoted it and as the business books it. */
type LineMoney = Pick<
  MoneySnapshot,
  | 'originalCurrency'
  | 'originalAmountMinor'
  | 'originalPrecision'
  | 'baseCurrency'
  | 'baseAmountMinor'
  | 'basePrecision'
>

/** A completed sale as its receipt shows it. */
export interface CheckoutResult {
  readonly saleId: number
  readonly saleNumber: string
  /** Without the logo, which may be megabytes: the page holds the same one. */
  readonly receiptBusinessHeader: Omit<ReceiptBusinessHeader, 'businessLogoDataUrl'>
  readonly serviceOrderNumber: string | null
  readonly sourceQuoteNumber: string | null
  /**
   * The same figure as taxGrossTotal, just as subtotal repeats taxNetTotal, so a change to one
   * must reach its twin.
   */
  readonly total: number
  readonly subtotal: number
  readonly standardTotal: number
  /**
   * Gross total less standard gross total, so a reduction is negative: 900 charged against a
   * standard 1000 gives -100.
   */
  readonly priceVarianceTotal: number
  readonly taxProfileId: number | null
  readonly taxName: string | null
  readonly taxRateBps: number
  readonly taxPriceMode: TaxPriceMode
  readonly taxNetTotal: number
  readonly taxAmount: number
  readonly taxGrossTotal: number
  /**
   * It is 'credit' whenever the settlement has a debtor, even if part was paid at once. What was
   * paid, and how, is then found in payments.
   */
  readonly paymentMethod: PaymentMethodCode | 'credit'
  readonly paymentMethodLabel: string
  readonly settlementStatus: 'paid' | 'credit' | 'part_paid'
  readonly creditCustomerName: string | null
  readonly creditCustomerPhone: string | null
  readonly creditDueDate: string | null
  readonly receiptCustomerName: string | null
  readonly initialPayment: number
  /**
   * Set only for exactly one payment. With none, or with two or more, no single method would be
   * true and it is null.
   */
  readonly initialPaymentMethod: PaymentMethodCode | null
  /**
   * Zero without a debtor. With one, it is the gross total less what was paid: 1000 less 300
   * leaves 700.
   */
  readonly outstanding: number
  readonly payments: readonly {
    readonly method: PaymentMethodCode
    readonly methodLabel: string
    readonly amount: number
    readonly reference: string | null
  }[]
  readonly salesperson: string
  readonly createdAt: string
  readonly customerMoney: MoneyParts & { readonly outstanding: MoneySnapshot | null }
  /**
   * Filled from the sale's base currency, not from the original currency that the audit details
   * call the customer's.
   */
  readonly settlementCurrency: string
  readonly items: readonly {
    readonly productName: string
    readonly quantity: number
    readonly unit: string
    readonly unitPrice: number
    readonly standardUnitPrice: number
    /**
     * For one unit, not multiplied by the quantity: three sold at 450 instead of 500 give -50
     * here, not -150.
     */
    readonly priceVariance: number
    readonly priceOverrideReason: string | null
    readonly lineTotal: number
    readonly taxNetTotal: number
    readonly taxAmount: number
    readonly taxGrossTotal: number
    readonly taxPolicySnapshot: SaleLineTax | null
    /**
     * Six members of each snapshot per line, while the sale's own customerMoney above passes its
     * snapshots whole.
     */
    readonly customerMoney: { readonly net: LineMoney; readonly tax: LineMoney; readonly gross: LineMoney }
  }[]
}

/** What came into being by writing the sale. */
interface PostedSale {
  readonly id: number
  readonly number: string
  readonly createdAt: string
  readonly salesperson: string
  readonly header: ReceiptBusinessHeader
  readonly money: CheckoutResult['customerMoney']
  /**
   * Each line travels with its own money, so an item cannot be paired with another line's amounts.
   * The receipt's items keep this order.
   */
  readonly lines: readonly { readonly line: CheckoutLine; readonly money: MoneyParts }[]
}

/**
 * Changes neither argument. A missing order, quotation or debtor is turned into null rather than
 * undefined, because JSON drops undefined members from an object.
 */
export function checkoutResult(sale: PricedSale, posted: PostedSale): CheckoutResult {
  const { settlement, taxes, totals, currency } = sale
  const { debtor, payments } = settlement
  // Copies all of the header except the logo and leaves posted.header as it was. Passing the
  // header itself would still satisfy the declared type, yet carry the logo along.
  const { businessLogoDataUrl: _logo, ...receiptBusinessHeader } = posted.header
  return {
    saleId: posted.id,
    saleNumber: posted.number,
    receiptBusinessHeader,
    serviceOrderNumber: sale.order?.orderNumber ?? null,
    sourceQuoteNumber: sale.quote?.quoteNumber ?? null,
    total: totals.gross,
    subtotal: totals.net,
    standardTotal: totals.standardGross,
    priceVarianceTotal: totals.gross - totals.standardGross,
    taxProfileId: taxes.profileId,
    taxName: taxes.name,
    taxRateBps: taxes.rateBps,
    taxPriceMode: taxes.priceMode,
    taxNetTotal: totals.net,
    taxAmount: totals.tax,
    taxGrossTotal: totals.gross,
    paymentMethod: debtor ? 'credit' : settlement.method,
    paymentMethodLabel: settlement.methodLabel,
    settlementStatus: settlement.status,
    creditCustomerName: debtor?.name ?? null,
    creditCustomerPhone: debtor?.phone ?? null,
    creditDueDate: debtor?.dueDate ?? null,
    receiptCustomerName: settlement.receiptCustomerName,
    initialPayment: settlement.paid,
    initialPaymentMethod: payments.length === 1 ? (payments[0]?.method ?? null) : null,
    outstanding: debtor ? totals.gross - settlement.paid : 0,
    payments: payments.map(({ method, label, amount, reference }) => ({
      method,
      methodLabel: label,
      amount,
      reference,
    })),
    salesperson: posted.salesperson,
    createdAt: posted.createdAt,
    customerMoney: posted.money,
    settlementCurrency: currency.baseCurrency,
    items: posted.lines.map(({ line, money }) => ({
      productName: line.name,
      quantity: line.quantity,
      unit: line.unit,
      unitPrice: line.unitPrice,
      standardUnitPrice: line.standardPrice,
      priceVariance: line.unitPrice - line.standardPrice,
      priceOverrideReason: line.priceOverrideReason,
      lineTotal: line.lineTotal,
      taxNetTotal: line.tax.net,
      taxAmount: line.tax.tax,
      taxGrossTotal: line.tax.gross,
      taxPolicySnapshot: line.tax.frozen ?? null,
      customerMoney: { net: lineMoney(money.net), tax: lineMoney(money.tax), gross: lineMoney(money.gross) },
    })),
  }
}

function lineMoney(snapshot: MoneySnapshot): LineMoney {
  const { originalCurrency, originalAmountMinor, originalPrecision, baseCurrency, baseAmountMinor, basePrecision } =
    snapshot
  // The members are named one by one because Pick narrows only the type. Returning the snapshot
  // itself would compile too, but any further members would go out with it, three times for each
  // line.
  return { originalCurrency, originalAmountMinor, originalPrecision, baseCurrency, baseAmountMinor, basePrecision }
}

/** What the activity log keeps. Notices to the owner are written from it, so its members and their order stay. */
export function auditDetails(sale: PricedSale, result: CheckoutResult): Readonly<Record<string, unknown>> {
  // The receipt result has the base currency but not the customer's currency, its rate or where
  // the rate came from, so those are read from the sale.
  const { currency, settlement } = sale
  // The payments are the settlement's own objects, so a method's text is under label here and
  // under methodLabel in the receipt. The items come from sale.lines, since they need none of the
  // posted money snapshots.
  return {
    saleNumber: result.saleNumber,
    serviceOrderNumber: result.serviceOrderNumber,
    total: result.total,
    standardTotal: result.standardTotal,
    priceVarianceTotal: result.priceVarianceTotal,
    paymentMethod: result.paymentMethod,
    paymentMethodLabel: result.paymentMethodLabel,
    settlementStatus: result.settlementStatus,
    payments: settlement.payments,
    creditCustomerName: result.creditCustomerName,
    receiptCustomerName: result.receiptCustomerName,
    creditCustomerPhone: result.creditCustomerPhone,
    creditDueDate: result.creditDueDate,
    approvedByOwner: sale.approver?.fullName ?? null,
    taxProfileId: result.taxProfileId,
    taxName: result.taxName,
    taxRateBps: result.taxRateBps,
    taxPriceMode: result.taxPriceMode,
    taxNetTotal: result.taxNetTotal,
    taxAmount: result.taxAmount,
    taxGrossTotal: result.taxGrossTotal,
    customerCurrency: currency.originalCurrency,
    baseCurrency: currency.baseCurrency,
    customerExchangeRate: currency.exchangeRate,
    customerRateSource: currency.rateSource,
    customerRateEffectiveAt: currency.rateEffectiveAt,
    sourceQuote: result.sourceQuoteNumber,
    items: sale.lines.map((line) => ({
      id: line.productId,
      name: line.name,
      itemType: line.itemType,
      quantity: line.quantity,
      standardUnitPrice: line.standardPrice,
      actualUnitPrice: line.unitPrice,
      priceVariance: line.unitPrice - line.standardPrice,
      priceOverrideReason: line.priceOverrideReason,
      taxNetTotal: line.tax.net,
      taxAmount: line.tax.tax,
      taxGrossTotal: line.tax.gross,
    })),
  }
}
