import { tenderAccessV24 } from '../../../shared/tenders/access.ts'
import { useApi, type useFields, useLoad, usePaymentMethod, useSession } from '../../kit/index.ts'
import { type DeliveryTerms, noTill } from './delivery.ts'
import { usePurchaseChoices } from './usePurchaseChoices.ts'

type TermsFields = Pick<ReturnType<typeof useFields<DeliveryTerms>>, 'values' | 'field' | 'set'>

export type DeliveryForm = ReturnType<typeof useDeliveryForm>

/** Who delivers, in which currency and how it is paid: the same for one product and for many. */
export function useDeliveryForm({ values: terms, field, set }: TermsFields) {
  const { choices, reload: reloadChoices } = usePurchaseChoices()
  const { data: requirements = [], reload: reloadRequirements } = useTenderRequirements()
  const method = usePaymentMethod({
    value: terms.paymentMethod,
    onChange: (paymentMethod) => set({ paymentMethod, ...noTill }),
  })
  /** After a delivery: what tenders lack has changed, and a supplier may be new. */
  const reload = () => Promise.all([reloadChoices(), reloadRequirements()])
  return { terms, field, set, choices, requirements, method, reload }
}

/** What won tenders still have to buy. Who may not source for them would be refused, and must still receive goods. */
function useTenderRequirements() {
  const api = useApi()
  const { user, settings } = useSession()
  const mayAsk = settings.tendersEnabled && tenderAccessV24(settings, user.role).canSource
  return useLoad(async () => (mayAsk ? api.tenders.purchaseRequirements() : []), [api, mayAsk])
}
