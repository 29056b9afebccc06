/** All that a quotation says, as one document. Other devices, printed papers and orders read it by these names. */
import type { ExchangeRateSource } from '../business/money/snapshots.ts'
import type { SaleLineTax } from '../business/tax/saleSnapshots.ts'
import type { SyncedMoneyPayload } from '../journal/valuations.ts'
import type { QuotationLineKind, QuotationStatus } from '../shared/quotations.ts'
import type { TaxPriceMode } from '../shared/tax/policy.ts'

/** Priced in the base currency; the customer's amount follows from the rate. */
export interface QuotationMoneySnapshot extends SyncedMoneyPayload {
  readonly rate_source: ExchangeRateSource
}

export interface QuotationAmounts {
  readonly net_money_snapshot: QuotationMoneySnapshot
  readonly tax_money_snapshot: QuotationMoneySnapshot
  readonly gross_money_snapshot: QuotationMoneySnapshot
}

export interface QuotationLine extends QuotationAmounts {
  /** New at every save of the draft. */
  readonly line_id: string
  /** The global id; none outside the catalogue. */
  readonly product_id: string | null
  readonly product_name: string
  readonly unit: string
  readonly kind: QuotationLineKind
  readonly specification: string | null
  readonly quantity: number
  readonly unit_price_money_snapshot: QuotationMoneySnapshot
  readonly standard_unit_price_base_minor: number
  readonly quoted_unit_price_base_minor: number
  readonly price_override_reason: string | null
  /** None under a flat profile. */
  readonly tax_policy_snapshot: SaleLineTax | null
}

/** Describes a customer's file; the bytes never leave this device. */
export interface QuotationOriginalRecord {
  readonly id: number
  readonly name: string
  readonly mimeType: string
  readonly size: number
  readonly sha256: string
  readonly createdAt: string
  readonly availability: 'local_only'
}

export interface QuotationPayload extends QuotationAmounts {
  readonly quotation_id: string
  readonly quote_number: string
  /** The global id. */
  readonly customer_id: string | null
  readonly customer_name: string | null
  readonly customer_phone: string | null
  readonly customer_email: string | null
  readonly customer_address: string | null
  readonly status: QuotationStatus
  readonly valid_until: string | null
  readonly revision: number
  readonly conversion_authority_device_id: string
  readonly tax_name: string | null
  readonly tax_rate_bps: number
  readonly tax_price_mode: TaxPriceMode
  /** The sale's global id. */
  readonly converted_sale_id: string | null
  readonly notes: string | null
  readonly created_at: string
  readonly updated_at: string
  readonly lines: readonly QuotationLine[]
  readonly original_documents?: readonly QuotationOriginalRecord[]
}
