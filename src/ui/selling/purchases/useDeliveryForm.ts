import { tenderAccessV24 } from '../../../shared/tenders/access.ts'
import { useApi, useFields, useLoad, usePaymentMethod, useSession } from '../../kit/index.ts'
import { emptyTerms } from './delivery.ts'
import { usePurchaseChoices } from './usePurchaseChoices.ts'

export type DeliveryForm = ReturnType<typeof useDeliveryForm>

/** Who delivers, in which currency and how it is paid: the same for one product and for many. */
export function useDeliveryForm() {
  const { choices, reload } = usePurchaseChoices()
  const { data: requirements = [], reload: reloadRequirements } = useTenderRequirements()
  const method = usePaymentMethod()
  const { values: terms, field, set } = useFields(emptyTerms)
  /** The method of payment stays for the next delivery; the tills and what tenders lack may have changed. */
  const startAnew = () => {
    set(emptyTerms())
    return Promise.all([reload(), reloadRequirements()])
  }
  return { terms, field, set, choices, requirements, method, startAnew }
}

/** What won tenders still have to buy. Who may not source for them would be refused, and must still receive goods. */
function useTenderRequirements() {
  const api = useApi()
  const { user, settings } = useSession()
  const mayAsk = settings.tendersEnabled && tenderAccessV24(settings, user.role).canSource
  return useLoad(async () => (mayAsk ? api.tenders.purchaseRequirements() : []), [api, mayAsk])
}
