/*
 * Freezes the business details for a sale's receipt and reads them back later. Recording copies
 * the settings row into JSON, with the logo swapped for its hash; reading swaps the hash for the
 * logo again. Both tables are guarded as immutable, so later changes to the settings do not reach
 * receipts already recorded.
 */
import { sqlTime } from '../../db/clock.ts'
import { keepLogo, keptLogo } from '../../db/logos.ts'
import { immutable } from '../../db/schema.ts'
import { type Db, get, insert, value } from '../../db/sql.ts'

/** The business as its receipts name it. */
export interface ReceiptBusinessHeader {
  readonly shopName: string
  readonly tin: string | null
  readonly address: string | null
  readonly contactPhone: string | null
  readonly contactEmail: string | null
  readonly receiptLogoEnabled: boolean
  /**
   * Null in the stored JSON when a hash stands in for it; callers of the exported functions get
   * the image itself.
   */
  readonly businessLogoDataUrl: string | null
  readonly language: 'rw' | 'en'
}

/** A header names its logo by the hash under which db/logos.ts keeps it. */
export function createReceiptHeaderTables(db: Db): void {
  // The length check refuses an empty object, since '{}' has exactly 2 characters. RESTRICT keeps
  // a sale from being deleted while its header exists.
  db.exec(`
    CREATE TABLE IF NOT EXISTS v24_sale_business_headers (
      sale_id INTEGER PRIMARY KEY REFERENCES sales(id) ON DELETE RESTRICT,
      header_json TEXT NOT NULL CHECK (LENGTH(header_json) > 2),
      captured_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE TABLE IF NOT EXISTS receipt_logos (
      sha256 TEXT PRIMARY KEY,
      data_url TEXT NOT NULL
    );`)
  immutable(db, 'v24_sale_business_headers', 'Historical receipt header is immutable')
  immutable(db, 'receipt_logos', 'Historical receipt logo is immutable')
}

interface SettingsRow {
  readonly shop_name: string | null
  readonly tin: string | null
  readonly address: string | null
  readonly contact_phone: string | null
  readonly contact_email: string | null
  readonly receipt_logo_enabled: number
  readonly business_logo_data_url: string | null
  readonly language: string
}

/**
 * Works once per sale, because sale_id is the primary key. It returns the full header with the
 * logo, not the stored form.
 */
export function recordSaleReceiptHeaderV24(db: Db, saleId: number): ReceiptBusinessHeader {
  const settings = get<SettingsRow>(
    db,
    `SELECT shop_name, tin, address, contact_phone, contact_email, receipt_logo_enabled, business_logo_data_url, language
     FROM business_settings WHERE id = 1`,
  )
  if (!settings) throw new Error('Business identity unavailable for receipt snapshot')
  const header: ReceiptBusinessHeader = {
    shopName: settings.shop_name ?? '',
    tin: settings.tin,
    address: settings.address,
    contactPhone: settings.contact_phone,
    contactEmail: settings.contact_email,
    receiptLogoEnabled: settings.receipt_logo_enabled !== 0,
    businessLogoDataUrl: settings.business_logo_data_url,
    language: settings.language === 'rw' ? 'rw' : 'en',
  }
  // A null shop name became empty text above, so both cases stop here before anything is written.
  if (!header.shopName) throw new Error('Business name required for frozen receipt')
  // withoutLogo runs while the row is being built, so the logo is kept before the header that
  // names its hash.
  insert(db, 'v24_sale_business_headers', {
    sale_id: saleId,
    header_json: JSON.stringify(withoutLogo(db, header)),
    captured_at: sqlTime(),
  })
  return header
}

/** A stored header; older ones hold the logo itself. */
interface StoredHeader extends ReceiptBusinessHeader {
  /**
   * Absent when there was no logo or when the header holds the image itself.
   */
  readonly logoSha256?: string
}

function withoutLogo(db: Db, header: ReceiptBusinessHeader): StoredHeader {
  const logo = header.businessLogoDataUrl
  // The logo is kept even when receiptLogoEnabled is false.
  return logo ? { ...header, businessLogoDataUrl: null, logoSha256: keepLogo(db, logo) } : header
}

/** None for a sale posted before headers were frozen: it prints the business as it is today. */
export function saleReceiptHeaderV24(db: Db, saleId: number): ReceiptBusinessHeader | undefined {
  const text = value<string>(db, 'SELECT header_json FROM v24_sale_business_headers WHERE sale_id = ?', saleId)
  if (text === undefined) return undefined
  const { logoSha256, ...header }: StoredHeader = JSON.parse(text)
  // A hash with no kept logo gives null, so the receipt can still be read.
  return logoSha256 ? { ...header, businessLogoDataUrl: keptLogo(db, logoSha256) ?? null } : header
}
