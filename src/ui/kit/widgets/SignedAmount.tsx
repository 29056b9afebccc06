import { signedMoney } from '../format/numbers.ts'
import { useSession } from '../hooks/session.tsx'

/** A difference in the business's own currency, with its sign; the colour only repeats that. */
export function SignedAmount({ amount }: { readonly amount: number }) {
  const { money } = useSession()
  const whole = Math.round(amount)
  return <span className={whole < 0 ? 'danger' : whole > 0 ? 'good' : undefined}>{signedMoney(whole, money)}</span>
}
