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
    /** It is stored as the default, and stays so until another profile takes its place. */
    isHeld: false,
  }
}

export type TaxProfileForm = ReturnType<typeof emptyTaxProfile>
export type Profile = Answer<'tenders', 'taxProfiles'>[number]

/** A default that isn't active, as another desktop may have sent it, is none: "No tax" has taken its place. */
export const isDefaultProfile = ({ isDefault, isActive }: Profile) => isDefault === 1 && isActive === 1

/** The profile of that id, else a new one. While the default has no rate, no sale has a tax: the new one is to bring it. */
export function taxProfileForm(profiles: readonly Profile[], editedId?: number): TaxProfileForm {
  const profile = profiles.find(({ id }) => id === editedId)
  if (!profile) {
    const isUntaxed = profiles.some((known) => isDefaultProfile(known) && known.rateBps === 0)
    return { ...emptyTaxProfile(), isDefault: isUntaxed }
  }
  const { id, name, rateBps, priceMode, effectiveFrom, effectiveTo, isDefault, isActive } = profile
  const terms = { priceMode, effectiveFrom, effectiveTo: effectiveTo ?? '' }
  const ticks = { isDefault: isDefault === 1, isActive: isActive === 1, isHeld: isDefaultProfile(profile) }
  return { id, name, rate: String(rateBps / 100), ...terms, ...ticks }
}

/**
 * The form with the ticks that it can be saved with. The default keeps both until another profile takes its place: given
 * up, it would leave all sales without tax. And only an active one can take it: one that was retired as the default takes
 * it back as soon as it is active again.
 */
export function withTicks(form: TaxProfileForm): TaxProfileForm {
  const isActive = form.isHeld || form.isActive
  return { ...form, isActive, isDefault: form.isHeld || (isActive && form.isDefault) }
}
