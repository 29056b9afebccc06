/*
 * Keeps the tax rates a business can apply, each with a price mode and a period, and picks the one
 * that counts on a given day. Reads go through listTenderTaxProfilesV24, which first makes sure
 * that an active default exists, so even a read may write a row. Resolving filters that list by
 * date, then takes the named profile or the default. Saving checks the owner's draft, writes it
 * with an audit entry in one transaction and reads the result back through the same list; the
 * operation syncs the profiles afterwards.
 */
import { activeRoleOf } from '../../auth/activeRole.ts'
import { localDateIso, now, readSqlTime, sqlTime, utcDateIso } from '../../db/clock.ts'
import { isDateText } from '../../db/localDay.ts'
import { all, type Db, get, insert, run, tx, update, value } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { asNumber, asText, dateOrNone, idOf } from '../../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { ensureAllTaxProfilesSyncedV24 } from '../../journal/taxProfileEvents.ts'
import type { CommercialTaxProfile } from '../../shared/tax/flat.ts'
import { isInForce, type TaxPriceMode } from '../../shared/tax/policy.ts'

export function migrateTaxProfiles(db: Db): void {
  // Rates are whole basis points, hundredths of a percent: 17.5 % is stored as 1750. That a new
  // default replaces the old one is left to the save, not to a constraint here.
  db.exec(`
    CREATE TABLE IF NOT EXISTS tender_tax_profiles (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL,
      rate_bps INTEGER NOT NULL DEFAULT 0 CHECK (rate_bps BETWEEN 0 AND 10000),
      price_mode TEXT NOT NULL DEFAULT 'exclusive' CHECK (price_mode IN ('exclusive', 'inclusive')),
      effective_from TEXT NOT NULL,
      effective_to TEXT,
      is_default INTEGER NOT NULL DEFAULT 0 CHECK (is_default IN (0, 1)),
      is_active INTEGER NOT NULL DEFAULT 1 CHECK (is_active IN (0, 1)),
      created_by INTEGER REFERENCES users(id),
      updated_by INTEGER REFERENCES users(id),
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_tender_tax_effective ON tender_tax_profiles (is_active, effective_from, effective_to);`)
  keepDefaultProfile(db)
}

/** There is always an active default: an owner's edit and a profile from another device may both take the last away. */
function keepDefaultProfile(db: Db): void {
  // A default that is switched off does not count, so a "No tax" row is then added beside it.
  if (get(db, 'SELECT 1 FROM tender_tax_profiles WHERE is_default = 1 AND is_active = 1')) return
  const time = sqlTime()
  insert(db, 'tender_tax_profiles', {
    name: 'No tax',
    rate_bps: 0,
    price_mode: 'exclusive',
    effective_from: localDateIso(),
    is_default: 1,
    is_active: 1,
    created_at: time,
    updated_at: time,
  })
}

interface StoredTaxProfile extends CommercialTaxProfile {
  readonly createdAt: string
  readonly updatedAt: string
}

/** All of them; where several would do, the first in this order is taken. */
export function listTenderTaxProfilesV24(db: Db): StoredTaxProfile[] {
  keepDefaultProfile(db)
  // The aliases must match the field names of StoredTaxProfile, since the type argument checks
  // nothing at run time. Flags arrive as 0 or 1, hence the comparison with 1 when a default is
  // sought.
  return all<StoredTaxProfile>(
    db,
    `SELECT id, name, rate_bps AS rateBps, price_mode AS priceMode, effective_from AS effectiveFrom,
       effective_to AS effectiveTo, is_default AS isDefault, is_active AS isActive, created_at AS createdAt, updated_at AS updatedAt
     FROM tender_tax_profiles ORDER BY is_active DESC, is_default DESC, effective_from DESC, id DESC`,
  )
}

interface TaxProfileChoice {
  /** 0 sells without tax; absent leaves it to the default profile. */
  readonly taxProfileId?: unknown
  /** Today in UTC when absent or no date. */
  readonly atDate?: unknown
  readonly useDefaultWhenMissing?: unknown
}

/** The profile to apply on a date; none means no tax. */
export function resolveCommercialTaxProfileV24(db: Db, choice: TaxProfileChoice): CommercialTaxProfile | undefined {
  const day = isDateText(choice.atDate) ? choice.atDate : utcDateIso()
  // Filtering keeps the order of the list, so among several defaults in force the one with the
  // latest start is found first.
  const eligible = listTenderTaxProfilesV24(db).filter((profile) => isInForce(profile, day))
  const chosen = asText(choice.taxProfileId).trim()
  // A blank choice takes the default, or no tax when useDefaultWhenMissing is exactly false. The
  // text "0" is not blank, so it passes this test and ends as no tax below.
  if (!chosen) {
    if (choice.useDefaultWhenMissing === false) return undefined
    return eligible.find((profile) => profile.isDefault === 1)
  }
  const id = Number(chosen)
  // Number turns a text such as "12a" into NaN, which isSafeInteger refuses just as it does 1.5.
  if (!Number.isSafeInteger(id) || id < 0) throw new Error('Invalid tax profile')
  if (id === 0) return undefined
  const profile = eligible.find((candidate) => candidate.id === id)
  // A named profile that does not apply is an error and does not fall back to the default, which
  // could carry another rate.
  if (!profile) throw new Error('Selected tax profile is inactive or outside its effective period')
  return profile
}

/**
 * An update writes the whole row: a field left out gets the value a new profile would have, not
 * the one stored before.
 */
interface TaxProfileDraft {
  /** Absent or 0 for a new profile. */
  readonly id?: number
  readonly name: string
  readonly ratePercent: number
  readonly priceMode?: TaxPriceMode
  readonly effectiveFrom?: string
  readonly effectiveTo?: string | null
  readonly isDefault?: boolean
  readonly isActive?: boolean
}

/**
 * Other devices keep the latest change of a profile. One that was made while the clock stood ahead must not outlast
 * those that follow it.
 */
function timeOfChange(db: Db, id: number, takesDefault: boolean): string {
  // Taking the default also changes the profile that holds it now, so the new time has to follow
  // that one's last change too.
  const changed = 'SELECT MAX(updated_at) FROM tender_tax_profiles WHERE id = ? OR (? AND is_default = 1)'
  const last = readSqlTime(value(db, changed, id, takesDefault))
  // With a last change at 12:00:05 and a clock at 12:00:00, the new time is 12:00:06; otherwise it
  // is simply the current time.
  return last && last > now() ? sqlTime(new Date(last.getTime() + 1000)) : sqlTime()
}

function saveTenderTaxProfileV24(db: Db, input: Untrusted<TaxProfileDraft>, userId: number): StoredTaxProfile {
  const role = activeRoleOf(db, userId)
  if (!role) throw new Error('An active business user is required')
  if (role !== 'owner') throw new Error('Owner access required for tax profiles')
  const name = asText(input.name).trim()
  if (!name || name.length > 100) throw new Error('Tax profile name is required')
  const percent = asNumber(input.ratePercent)
  // Written as a negated range so that NaN, which fails both comparisons, is refused as well.
  if (!(percent >= 0 && percent <= 100)) throw new Error('Tax rate must be between 0 and 100')
  // 8.25 percent becomes 825; anything finer than a hundredth of a percent is rounded away.
  const rateBps = Math.round(percent * 100)
  const priceMode = asText(input.priceMode) || 'exclusive'
  if (priceMode !== 'exclusive' && priceMode !== 'inclusive') throw new Error('Invalid tax price mode')
  const effectiveFrom = dateOrNone(input.effectiveFrom) ?? utcDateIso()
  const effectiveTo = dateOrNone(input.effectiveTo)
  // Dates are compared as text, which follows the calendar for year-month-day. Equal dates pass
  // and make a profile of one day.
  if (effectiveTo && effectiveTo < effectiveFrom) throw new Error('Tax end date cannot be before start date')
  const makeDefault = Boolean(input.isDefault)
  const isActive = input.isActive !== false
  const creates = asNumber(input.id ?? 0) === 0

  const id = tx(db, () => {
    let savedId = idOf(input.id)
    // Has to come before the old default is cleared: afterwards its row no longer has is_default =
    // 1 and its time would be missed.
    const time = timeOfChange(db, savedId, makeDefault)
    if (makeDefault)
      run(
        db,
        'UPDATE tender_tax_profiles SET is_default = 0, updated_at = ?, updated_by = ? WHERE is_default = 1',
        time,
        userId,
      )
    const profile = {
      name,
      rate_bps: rateBps,
      price_mode: priceMode,
      effective_from: effectiveFrom,
      effective_to: effectiveTo,
      is_default: makeDefault,
      is_active: isActive,
      updated_by: userId,
      updated_at: time,
    }
    // Only a new row gets created_by and created_at; an update keeps the stored ones. An update
    // that meets no row throws inside the transaction, so the cleared default is not lost.
    if (creates) savedId = insert(db, 'tender_tax_profiles', { ...profile, created_by: userId, created_at: time })
    else if (!update(db, 'tender_tax_profiles', savedId, profile)) throw new Error('Tax profile not found')
    audit(db, {
      user: userId,
      action: creates ? 'TAX_PROFILE_CREATED' : 'TAX_PROFILE_UPDATED',
      type: 'tender_tax_profile',
      id: savedId,
      details: { name, rateBps, priceMode, effectiveFrom, effectiveTo, makeDefault },
    })
    return savedId
  })
  // Listing again also restores an active default if this save took the last one away, and it does
  // so before the operation syncs.
  const saved = listTenderTaxProfilesV24(db).find((profile) => profile.id === id)
  if (!saved) throw new Error('Tax profile not found')
  return saved
}

/** Part of the group `tenders`, but open to every business: the till's flat tax comes from here. */
export const taxProfileOperations = {
  taxProfiles: operation({ roles: ['owner', 'salesperson', 'housekeeper'] }, ({ db }) => listTenderTaxProfilesV24(db)),
  saveTaxProfile: operation({ roles: ['owner'] }, ({ db, session }: Request, profile: Untrusted<TaxProfileDraft>) =>
    tx(db, () => {
      // The save opens its own tx within this one, so the profile and its sync events belong to
      // one outer transaction.
      const saved = saveTenderTaxProfileV24(db, profile, session.userId)
      // All of them: the save may have taken the default from another.
      ensureAllTaxProfilesSyncedV24(db, session.userId)
      return saved
    }),
  ),
}
