/*
 * Creates a tender from an untrusted draft. Texts, conversion, tax profile and customer are all
 * read before the first insert, so a draft that is refused there leaves no row behind. Then the
 * tender is written, its number is derived from the new id, the starting checklist is added under
 * that id, and the audit entry closes the work.
 */
import { listTenderTaxProfilesV24 } from '../../business/tax/taxProfiles.ts'
import { localDateIso, sqlTime } from '../../db/clock.ts'
import { type Db, insert, update, value } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { asText, dateOrNone, idOf, optionalText, reqText } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import type { CommercialTaxProfile } from '../../shared/tax/flat.ts'
import { isInForce } from '../../shared/tax/policy.ts'
import { type Actor, numberOf } from '../rows.ts'
import { type CurrencyTerms, currencyColumns, readConversion } from '../values.ts'

/**
 * Only the title and the procuring entity are demanded as texts; the tax profile and the checklist
 * have fallbacks when they are left out.
 */
interface TenderDraft extends CurrencyTerms {
  readonly title: string
  readonly procuringEntity: string
  readonly customerId?: number | null
  readonly taxProfileId?: number | null
  readonly reference?: string
  readonly projectName?: string
  readonly deadline?: string | null
  readonly eligibilityNotes?: string
  readonly notes?: string
  /** The labels that the checklist starts with. */
  readonly mandatoryDocuments?: readonly string[]
}

/** The one that is named while it is active, whatever its period; else today's default. */
function taxProfile(db: Db, id: unknown): CommercialTaxProfile {
  // The whole list is loaded once, as both searches below run over it.
  const profiles = listTenderTaxProfilesV24(db)
  // An id that is unknown or belongs to an inactive profile raises no error but falls through to
  // the default. The default must also be in force on the local date, a test that the named
  // profile is spared.
  const profile =
    profiles.find((one) => one.id === idOf(id) && one.isActive === 1) ??
    profiles.find((one) => one.isDefault === 1 && isInForce(one, localDateIso()))
  if (!profile) throw new Error('Configure a tax profile first')
  return profile
}

/**
 * No id means a tender without a customer record, which is allowed. An id that is given must
 * belong to an active customer; it is refused rather than dropped, so the tender cannot lose its
 * customer unnoticed.
 */
function readCustomer(db: Db, id: unknown): number | null {
  if (!id) return null
  const found = value<number>(db, 'SELECT id FROM customers WHERE id = ? AND is_active = 1', idOf(id))
  if (!found) throw new Error('Customer not found')
  return found
}

/**
 * Anything but an array gives an empty checklist. Blank labels go before the cut to 100, so 120
 * entries of which 30 are blank keep all 90 others. Duplicates stay, and no length is enforced.
 */
function readLabels(labels: unknown): string[] {
  const texts = Array.isArray(labels) ? labels.map((label) => asText(label).trim()) : []
  return texts.filter(Boolean).slice(0, 100)
}

/** The currency, its rate and the tax are frozen here: no later change of the settings reaches the tender. */
export function createTenderV24(db: Db, input: Untrusted<TenderDraft>, { userId }: Actor): number {
  const title = reqText(input.title, 'Tender title', 180)
  const procuringEntity = reqText(input.procuringEntity, 'Procuring entity', 180)
  const conversion = readConversion(db, input)
  const tax = taxProfile(db, input.taxProfileId)
  // Shared by the tender and its checklist rows, so that they carry the same user and times.
  const written = { updated_by: userId, created_at: sqlTime(), updated_at: sqlTime() }
  // The tax name, rate and price mode are copied beside the profile's id, because the profile
  // itself may be edited later.
  const tender = {
    title,
    procuring_entity: procuringEntity,
    customer_id: readCustomer(db, input.customerId),
    reference: optionalText(input.reference, 120),
    project_name: optionalText(input.projectName, 180),
    deadline: dateOrNone(input.deadline),
    eligibility_notes: optionalText(input.eligibilityNotes, 2000),
    ...currencyColumns(conversion, input.rateSource, input.rateEffectiveAt),
    tax_profile_id: tax.id,
    tax_name_snapshot: tax.name,
    tax_rate_bps_snapshot: tax.rateBps,
    tax_price_mode_snapshot: tax.priceMode,
    notes: optionalText(input.notes, 2000),
  }
  // The number needs the id, which exists only once the row is inserted; hence a second write sets
  // it.
  const id = insert(db, 'tenders', { ...tender, created_by: userId, ...written })
  const tenderNumber = numberOf('TND', id, 4)
  update(db, 'tenders', id, { tender_number: tenderNumber })
  for (const label of readLabels(input.mandatoryDocuments))
    insert(db, 'tender_documents', { tender_id: id, label, ...written })
  // The audit takes the currency from the conversion that was read, not from the raw input.
  const { currencyCode } = conversion
  const details = { tenderNumber, title, procuringEntity, currencyCode, deadline: tender.deadline }
  audit(db, { user: userId, action: 'TENDER_CREATED', type: 'tender', id, details })
  return id
}
