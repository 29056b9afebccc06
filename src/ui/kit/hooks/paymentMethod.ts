import { useState } from 'react'
import type { PaymentMethodCode } from '../../../business/paymentMethods.ts'
import type { Option } from '../widgets/fields.tsx'
import { useLoad } from './requests.ts'
import { useApi } from './session.tsx'
import { useText } from './text.tsx'

export interface PaymentMethodChoice {
  /** Empty until the methods have arrived. */
  readonly value: PaymentMethodCode | ''
  readonly onChange: (code: PaymentMethodCode | '') => void
  readonly options: readonly Option<PaymentMethodCode>[]
}

/**
 * One of the methods that are switched on, under the owner's names for them: `<SelectField label={…} {...method} />`.
 * Cash at first, or the first that there is. `held` is for a form that keeps the choice among its own values.
 */
export function usePaymentMethod(held?: Pick<PaymentMethodChoice, 'value' | 'onChange'>): PaymentMethodChoice {
  const api = useApi()
  const { data: methods = [] } = useLoad(() => api.payments.list(false), [api])
  const [own, setOwn] = useState<PaymentMethodChoice['value']>('cash')
  const { value: wanted, onChange } = held ?? { value: own, onChange: setOwn }
  const chosen = methods.find(({ code }) => code === wanted) ?? methods[0]
  return { value: chosen?.code ?? '', onChange, options: methods.map(({ code, label }) => [code, label]) }
}

/** The owner's name for the method that moves no till, for the texts that send somebody there. */
export function useOtherMethod(): string {
  const api = useApi()
  const { t } = useText()
  const { data: methods = [] } = useLoad(() => api.payments.list(true), [api], { silent: true })
  return methods.find(({ code }) => code === 'other')?.label ?? t('other')
}
