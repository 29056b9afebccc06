/*
 * Loads the active suppliers and the currencies for purchase forms, and adds the base currency and
 * the right to pay from a till, which depend on the session. Both requests run side by side and
 * arrive as one result; until then the lists are empty.
 */
import type { Answer } from '../../bridge.ts'
import { useApi, useLoad, useSession } from '../../kit/index.ts'

export type Supplier = Answer<'suppliers', 'allActive'>[number]
export type Currency = Pick<Answer<'trading', 'currencies'>[number], 'code' | 'name' | 'decimalPrecision'>

/** What the forms that buy or pay offer to choose from. */
export interface PurchaseChoices {
  readonly suppliers: readonly Supplier[]
  /** Those that the business works with. */
  readonly currencies: readonly Currency[]
  readonly base: Currency
  /** Only the owner may. */
  readonly mayPayFromTill: boolean
}

export function usePurchaseChoices(): { readonly choices: PurchaseChoices; readonly reload: () => Promise<void> } {
  const api = useApi()
  const { user, settings } = useSession()
  const { data, reload } = useLoad(() => Promise.all([api.suppliers.allActive(), api.trading.currencies()]), [api])
  const [suppliers = [], known = []] = data ?? []
  const currencies = known.filter(({ isEnabled }) => isEnabled)
  // Looked for among the enabled currencies only. If none is marked as base, or nothing has loaded
  // yet, the settings supply the code, with no name and no decimals.
  const base = currencies.find(({ isBase }) => isBase) ?? { code: settings.currency, name: '', decimalPrecision: 0 }
  return { choices: { suppliers, currencies, base, mayPayFromTill: user.role === 'owner' }, reload }
}
