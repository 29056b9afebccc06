import { useFields, usePaymentMethod } from '../../kit/index.ts'
import { emptyTerms } from './delivery.ts'
import { usePurchaseChoices } from './usePurchaseChoices.ts'

export type DeliveryForm = ReturnType<typeof useDeliveryForm>

/** Who delivers, in which currency and how it is paid: the same for one product and for many. */
export function useDeliveryForm() {
  const { choices, reload } = usePurchaseChoices()
  const method = usePaymentMethod()
  const { values: terms, field, set } = useFields(emptyTerms)
  /** The method of payment stays for the next delivery; the tills may have changed. */
  const startAnew = () => {
    set(emptyTerms())
    return reload()
  }
  return { terms, field, set, choices, method, startAnew }
}
