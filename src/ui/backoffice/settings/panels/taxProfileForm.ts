import type { TaxPriceMode } from '../../../../shared/tax/policy.ts'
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
