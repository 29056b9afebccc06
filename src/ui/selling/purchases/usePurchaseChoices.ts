import type { Answer } from '../../bridge.ts'
import { useApi, useLoad, useSession } from '../../kit/index.ts'

export type Supplier = Answer<'suppliers', 'allActive'>[number]
export type Currency = Pick<Answer<'trading', 'currencies'>[number], 'code' | 'name' | 'decimalPrecision'>
export type Till = Answer<'control', 'listShifts'>[number]

/** What the forms that buy or pay offer to choose from. */
export interface PurchaseChoices {
  readonly suppliers: readonly Supplier[]
  /** Those that the business works with. */
  readonly currencies: readonly Currency[]
  readonly base: Currency
  /** None for anybody but the owner, who alone may pay from a till. */
  readonly tills: readonly Till[] | undefined
}

export function usePurchaseChoices(): { readonly choices: PurchaseChoices; readonly reload: () => Promise<void> } {
  const api = useApi()
  const { user, settings } = useSession()
  const isOwner = user.role === 'owner'
  const { data, reload } = useLoad(
    () =>
      Promise.all([
        api.suppliers.allActive(),
        api.trading.currencies(),
        isOwner ? api.control.listShifts({ status: 'open' }) : undefined,
      ]),
    [api, isOwner],
  )
  const [suppliers = [], known = [], tills] = data ?? []
  const currencies = known.filter(({ isEnabled }) => isEnabled)
  const base = currencies.find(({ isBase }) => isBase) ?? { code: settings.currency, name: '', decimalPrecision: 0 }
  return { choices: { suppliers, currencies, base, tills }, reload }
}
