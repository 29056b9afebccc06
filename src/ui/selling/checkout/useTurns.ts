import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { usePageError } from '../../kit/index.ts'
import type { Products, useCatalogue } from './useCatalogue.ts'

/**
 * Whatever is to come into the cart, one after the other: a scan behind a typed quantity comes on top of it. Nothing is
 * refused before the books were asked, since another computer may have added or received it. Then the cart is another
 * one, so `steps` are always those of the latest drawing.
 */
export function useTurns<Steps>(
  steps: Steps,
  { refresh }: Pick<ReturnType<typeof useCatalogue>, 'refresh'>,
  onNews: (news: Products) => void,
) {
  const { setError } = usePageError()
  const [asking, setAsking] = useState(false)
  const latest = useRef(steps)
  latest.current = steps
  const last = useRef<Promise<unknown>>(Promise.resolve())

  const ask = async (wanted: Parameters<typeof refresh>[0]): Promise<Products> => {
    setAsking(true)
    try {
      return await refresh(wanted)
    } finally {
      setAsking(false)
    }
  }
  /**
   * A step answers nothing, and changes nothing, where there is too little as far as the till knows. It then gets what the
   * books say.
   */
  const attempt = async (
    productId: number,
    step: (now: Steps, news?: Products) => boolean | undefined,
  ): Promise<boolean | undefined> => {
    // At once: the next one must find the cart that this one has left.
    const done = flushSync(() => step(latest.current))
    if (done !== undefined) return done
    const news = await ask({ productIds: [productId] })
    flushSync(() => onNews(news))
    return flushSync(() => step(latest.current, news))
  }
  const inTurn = <Result>(work: () => Promise<Result>): Promise<Result | undefined> => {
    const done = last.current.then(work).catch((error) => {
      setError(error)
      return undefined
    })
    last.current = done
    return done
  }
  return { asking, ask, attempt, inTurn }
}
