import { useEffect, useState } from 'react'
import type { Answer } from '../../bridge.ts'
import { messageOf, useApi } from '../../kit/index.ts'
import { type CartLine, lineAmount } from './cart.ts'

type CartTaxes = Extract<Answer<'taxPolicy', 'previewCart'>, { enabled: true }>

interface TaxPreview {
  /** None where one profile taxes the whole sale. */
  readonly taxes: CartTaxes | undefined
  readonly loading: boolean
  readonly error: string | undefined
}

/** A refusal calls its product by a number that no screen shows. */
const withName = (refusal: string, cart: readonly CartLine[]) =>
  refusal.replace(
    /(?<=^Tax policy for )product (\d+)/,
    (number, id) => cart.find(({ product }) => product.id === Number(id))?.product.name ?? number,
  )

const nothing: TaxPreview = { taxes: undefined, loading: false, error: undefined }

/** The taxes that the back end would charge for exactly this cart; an answer for an earlier one is still loading. */
export function useTaxPreview(cart: readonly CartLine[]): TaxPreview {
  const api = useApi()
  const [answer, setAnswer] = useState({ cart, ...nothing })
  useEffect(() => {
    if (cart.length === 0) return
    let awaited = true
    const lines = cart.map((line) => ({ productId: line.product.id, amountMinor: lineAmount(line) }))
    api.taxPolicy.previewCart({ lines }).then(
      (preview) => awaited && setAnswer({ cart, ...nothing, taxes: preview.enabled ? preview : undefined }),
      (error) => awaited && setAnswer({ cart, ...nothing, error: withName(messageOf(error), cart) }),
    )
    return () => {
      awaited = false
    }
  }, [api, cart])
  if (cart.length === 0) return nothing
  return answer.cart === cart ? answer : { taxes: answer.taxes, loading: true, error: undefined }
}
