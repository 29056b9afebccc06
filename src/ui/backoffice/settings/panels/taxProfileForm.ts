import type { TaxPriceMode } from '../../../../shared/tax/policy.ts'
import type { Answer } from '../../../bridge.ts'
import { utcTodayIsoDate } from '../../../kit/format/dates.ts'

/** A blank tax profile; the id 0 marks one that isn't saved yet. */
export function emptyTaxProfile() {
  return {
    id: 0,
    name: '',
    rate: '',
    priceMode: 'exclusive' as TaxPriceMode,
    effectiveFrom: utcTodayIsoDate(),
    effectiveTo: '',
    isDefault: false,
    isActive: true,
  }
}

type Profile = Answer<'tenders', 'taxProfiles'>[number]

export function taxProfileForm(profile: Profile | undefined): ReturnType<typeof emptyTaxProfile> {
  if (!profile) return emptyTaxProfile()
  const { id, name, rateBps, priceMode, effectiveFrom, effectiveTo, isDefault, isActive } = profile
  const terms = { priceMode, effectiveFrom, effectiveTo: effectiveTo ?? '' }
  return { id, name, rate: String(rateBps / 100), ...terms, isDefault: isDefault === 1, isActive: isActive === 1 }
}
