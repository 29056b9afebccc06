import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { Products, useCatalogue } from './useCatalogue.ts'

/**
 * The till refuses nothing before it has asked the books, since another computer may have added or received it. By the
 * answer the cart is another one, so `steps` are always those of the latest drawing. Other products don't wait for it,
 * but the same one has its turns: a scan behind a typed quantity comes on top of that.
 */
export function useTurns<Steps>(
  steps: Steps,
  { refresh }: Pick<ReturnType<typeof useCatalogue>, 'refresh'>,
  onNews: (news: Products) => void,
  onFailure: (error: unknown, what: number | string) => void,
) {
  const [asking, setAsking] = useState(0)
  const latest = useRef(steps)
  latest.current = steps
  const turns = useRef(new Map<number | string, Promise<unknown>>())

  const ask = async (wanted: Parameters<typeof refresh>[0]): Promise<Products> => {
    setAsking((count) => count + 1)
    try {
      return await refresh(wanted)
    } finally {
      setAsking((count) => count - 1)
    }
  }
  /** `what` is a product's id or a code. */
  const inTurn = <Result>(what: number | string, work: () => Promise<Result>): Promise<Result | undefined> => {
    const before = turns.current.get(what) ?? Promise.resolve()
    const done = before.then(work).catch((error) => {
      onFailure(error, what)
      return undefined
    })
    turns.current.set(what, done)
    return done
  }
  /**
   * A step answers nothing, and changes nothing, where there is too little as far as the till knows. It then gets what the
   * books say.
   */
  const attempt = (productId: number, step: (now: Steps, news?: Products) => boolean | undefined) =>
    inTurn(productId, async () => {
      // At once: the next one must find the cart that this one has left.
      const done = flushSync(() => step(latest.current))
      if (done !== undefined) return done
      const news = await ask({ productIds: [productId] })
      flushSync(() => onNews(news))
      return flushSync(() => step(latest.current, news))
    })
  return { isAsking: asking > 0, ask, attempt, inTurn }
}
