import { type PaymentMethodChoice, useSession } from '../../../kit/index.ts'

/**
 * For the owner, whose payments in cash count in the own till only, or in none. Mostly it is cash: said only once the
 * methods have arrived, it would move the fields below.
 */
export function useOwnTillAdvice(method: PaymentMethodChoice): string | undefined {
  const { l, user } = useSession()
  if (user.role !== 'owner' || (method.value && method.value !== 'cash')) return undefined
  return l(
    'If a cashier’s till takes the cash, let its cashier record this payment.',
    'Niba cash yakiriwe na till ya cashier, reka abe ari we wandika ubu bwishyu.',
  )
}
