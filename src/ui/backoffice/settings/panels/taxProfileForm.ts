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

/** The profile of that id, else a new one. While the default has no rate, no sale has a tax: the new one is to bring it. */
export function taxProfileForm(profiles: readonly Profile[], editedId?: number): ReturnType<typeof emptyTaxProfile> {
  const profile = profiles.find(({ id }) => id === editedId)
  if (!profile) {
    const isUntaxed = profiles.some(({ isDefault, rateBps }) => isDefault === 1 && rateBps === 0)
    return { ...emptyTaxProfile(), isDefault: isUntaxed }
  }
  const { id, name, rateBps, priceMode, effectiveFrom, effectiveTo, isDefault, isActive } = profile
  const terms = { priceMode, effectiveFrom, effectiveTo: effectiveTo ?? '' }
  return { id, name, rate: String(rateBps / 100), ...terms, isDefault: isDefault === 1, isActive: isActive === 1 }
}
