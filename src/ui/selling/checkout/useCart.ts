import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { dropPress, useFailureText, usePageError, useSession } from '../../kit/index.ts'
import { findByCode } from '../../kit/productSearch.ts'
import {
  adding,
  type CartChange,
  type CartLine,
  decimalsOf,
  hasChangedPrice,
  quantityStep,
  type SellableProduct,
  settingQuantity,
  settingUnit,
  typedQuantity,
  withNews,
  withPrice,
  withProduct,
  withQuantity,
  withStock,
} from './cart.ts'
import { isNameOfGoods } from './catalogue.ts'
import { noApproval, type OwnerApproval } from './form.ts'
import {
  inTheirTurn,
  type LeftOut,
  ofNextCustomer,
  withLeftOut,
  withoutAll,
  withoutNames,
  withoutOne,
  withoutRefused,
} from './leftOut.ts'
import type { Products, useCatalogue } from './useCatalogue.ts'
import { useTurns } from './useTurns.ts'

interface Till {
  readonly catalogue: ReturnType<typeof useCatalogue>
  /** The lines of a service order that is paid here. Nothing changes them. */
  readonly orderLines: readonly CartLine[] | undefined
  /** The cart is being booked or sent. */
  readonly isBusy: boolean
  /** It is paid, and the receipt in sight. */
  readonly isSold: boolean
  /** The cart is empty again. */
  readonly onNextCustomer: () => void
}

/** Does in the given cart what was scanned, pressed or typed. */
type Wish = (cart: {
  readonly scan: (code: string) => unknown
  readonly attempt: (product: SellableProduct, change: CartChange, byHand: boolean) => unknown
}) => unknown

/** What must be there again when a cart is taken up later. */
export interface KeptCart {
  readonly lines: readonly CartLine[]
  readonly leftOut: readonly LeftOut[]
  readonly approval: OwnerApproval
  readonly wishes: readonly Wish[]
}

/** What the next customer has of the cart, where the last one's lines are removed: all that has come since `before`. */
function cameSince(before: readonly CartLine[], now: readonly CartLine[]): readonly CartLine[] {
  return now.reduce<readonly CartLine[]>((cart, { product, quantity }) => {
    const more = quantity - (before.find((line) => line.product.id === product.id)?.quantity ?? 0)
    return more > 0 ? withQuantity(withProduct(cart, product), product.id, more) : cart
  }, [])
}

/**
 * What is being sold, and what was to be and isn't. `scan` finds the product of a code, and `attempt` tries to do what was
 * scanned, pressed or typed. It ends in the lines or, with the reason, among what was left out.
 */
export function useCart({ catalogue, orderLines, isBusy, isSold, onNextCustomer }: Till) {
  const { t, l } = useSession()
  const { clearError } = usePageError()
  const failureText = useFailureText()
  const takeTurn = useTurns()
  /** Those that wait for their turn or for an answer of the books. */
  const wishes = useRef(new Set<Wish>())
  const [lines, setLines] = useState<readonly CartLine[]>([])
  const [leftOut, setLeftOut] = useState<readonly LeftOut[]>([])
  /** The owner's, for changed prices. */
  const [approval, setApproval] = useState(noApproval)
  /** How many. Each ends the search for a name, also where the books have yet to answer it. */
  const pressedCards = useRef(0)
  /** The quantity that was typed last for each product. Another one that is still being looked up gives way to it. */
  const lastTyped = useRef(new Map<number, string>())
  /** How many answers of the books are awaited. */
  const [asking, setAsking] = useState(0)

  /** What was added would vanish or go unseen. */
  const isClosed = isBusy || isSold || orderLines !== undefined
  /** For what has waited for its turn or for an answer: by then the cart is another one. */
  const latest = useRef({ lines, isClosed, isSold, products: catalogue.products })
  latest.current = { lines, isClosed, isSold, products: catalogue.products }

  const scan = async (code: string) => {
    const before = pressedCards.current
    const wish: Wish = (cart) => cart.scan(code)
    const sold = await inTurn(code, wish, async () => {
      const product = findByCode(catalogue.products ?? [], code) ?? findByCode(await ask({ code }), code)
      if (!product) {
        const isName = isNameOfGoods(latest.current.products ?? [], code)
        const pressIt = l('No code. Press the product:', 'Si kode. Kanda ku gicuruzwa:')
        leaveOut(code, isName ? pressIt : t('barcodeNotFound'))
      }
      // From here on, the product is asked for.
      wishes.current.delete(wish)
      return product && (await attempt(product, adding(product, 1))) ? product : undefined
    })
    if (pressedCards.current !== before) setLeftOut((list) => withoutNames(list, ''))
    return sold
  }

  /** The till refuses nothing before it has asked the books: another computer may have added or received it. */
  const attempt = (product: SellableProduct, change: CartChange, byHand = false) => {
    const tryWith = async (news?: Products): Promise<boolean> => {
      const { lines, isClosed } = latest.current
      if (isClosed) return leaveOut(product)
      const [next, reason] = change(lines, news)
      if (reason && !news) {
        // By the answer, the press that has left a quantity would have gone on with the old one.
        dropPress()
        return tryWith(await ask({ productIds: [product.id] }))
      }
      // The line has gone while this waited.
      if (next === lines && !reason) return false
      // At once: the next change must find the cart that this one has left.
      flushSync(() => {
        setLines(next)
        // While no price is changed yet, the owner may be typing her name for the first one.
        if (hasChangedPrice(lines)) forgetApproval(next)
        if (reason) leaveOut(product, l(...reason), byHand)
        else setLeftOut((list) => (byHand ? withoutAll(list, product) : withoutOne(list, product)))
      })
      return next !== lines
    }
    return inTurn(product, (cart) => cart.attempt(product, change, byHand), tryWith, byHand)
  }

  const leaveOut = (what: LeftOut['what'], reason?: string, byHand = false): false => {
    const { isClosed, isSold } = latest.current
    const entry = { what, byHand, isNext: isClosed && !isSold, ...(reason && { reason }) }
    setLeftOut((list) => withLeftOut(list, entry))
    if (reason) dropPress()
    return false
  }

  /** Whoever changes a line by hand has seen what was refused there, but not what the books refuse after that press. */
  const lookedAt = ({ product }: CartLine) => {
    setLeftOut((list) => withoutRefused(list, product))
    clearError()
  }

  /** The owner has approved changed prices. Once none is left, the next one needs her again. */
  const forgetApproval = (next: readonly CartLine[]) => {
    if (!hasChangedPrice(next)) setApproval(noApproval)
  }

  /** The next customer's turn. Or only a wrong item was taken off: what was refused stays named until a sale is over. */
  const beginAnew = (next: readonly CartLine[] = []) => {
    setLines(next)
    setLeftOut(inTheirTurn)
    setApproval(noApproval)
    onNextCustomer()
  }

  const lessen = ({ product }: CartLine, quantity: number) => {
    const next = withQuantity(lines, product.id, quantity)
    setLines(next)
    forgetApproval(next)
    if (next.length === 0) beginAnew()
  }

  const ask = async (wanted: Parameters<typeof catalogue.refresh>[0], update = withStock): Promise<Products> => {
    setAsking((count) => count + 1)
    try {
      const news = await catalogue.refresh(wanted)
      flushSync(() => setLines((lines) => update(lines, news)))
      return news
    } finally {
      setAsking((count) => count - 1)
    }
  }

  /** A scan behind a typed quantity comes on top of that. Other products don't wait for it. */
  const inTurn = <Result>(what: LeftOut['what'], wish: Wish, work: () => Promise<Result>, byHand?: boolean) => {
    wishes.current.add(wish)
    return takeTurn(typeof what === 'string' ? what : what.id, () =>
      work()
        .catch((error) => leaveOut(what, failureText(error), byHand))
        .finally(() => wishes.current.delete(wish)),
    )
  }

  return {
    lines: orderLines ?? lines,
    leftOut,
    isClosed,
    /** What may still come into the cart, and must before it is paid or sent. */
    waitsFor: asking > 0 ? l('Looking up an item…', 'Turashaka igicuruzwa…') : undefined,
    approval,
    setApproval,
    /** Answers the product of the code, if the cart took it. */
    scan,
    /** From its card, to which `search` may have led. Answers whether the cart took it. */
    add(product: SellableProduct, search: string) {
      pressedCards.current += 1
      setLeftOut((list) => withoutNames(list, search))
      return attempt(product, adding(product, 1))
    },
    more(line: CartLine) {
      lookedAt(line)
      return attempt(line.product, adding(line.product))
    },
    less(line: CartLine) {
      lookedAt(line)
      lessen(line, line.quantity - quantityStep(line))
    },
    typeQuantity(line: CartLine, text: string) {
      const { product } = line
      lookedAt(line)
      lastTyped.current.set(product.id, text)
      const quantity = typedQuantity(text, decimalsOf(line))
      if (typeof quantity !== 'number') return leaveOut(product, l(...quantity), true)
      if (quantity === 0) return lessen(line, 0)
      // Set anew, it would undo what was scanned and is still being looked up.
      if (quantity === line.quantity) return true
      const set = settingQuantity(line, quantity)
      return attempt(product, (cart) => (lastTyped.current.get(product.id) === text ? set(cart) : [cart]), true)
    },
    setUnit(line: CartLine, unitId: number | null) {
      lookedAt(line)
      return attempt(line.product, settingUnit(line.product.id, unitId), true)
    },
    setPrice(productId: number, price: number, reason: string) {
      const next = withPrice(lines, productId, price, reason)
      setLines(next)
      forgetApproval(next)
    },
    /** The cashier has seen to these. */
    strikeOff(entries: readonly LeftOut[]) {
      setLeftOut((list) => list.filter((entry) => !entries.includes(entry)))
    },
    /** Brings the products up to date, and has the taxes asked for again. Answers the new lines. */
    renew(news: Products) {
      const next = withNews(lines, news)
      setLines(next)
      return next
    },
    /** All that was drawn with this. What is scanned or refused while the cashier is asked stays. */
    removeAll() {
      const unseen = lines.reduce((list, { product }) => withoutRefused(list, product), leftOut)
      setLeftOut((list) => list.filter((entry) => unseen.includes(entry) || !leftOut.includes(entry)))
      clearError()
      beginAnew(cameSince(lines, latest.current.lines))
    },
    keep: (): KeptCart => ({ lines, leftOut, approval, wishes: [...wishes.current] }),
    /** What was still being looked up is looked up again, and the prices are those of now. */
    async takeUp(kept: KeptCart) {
      setLines(kept.lines)
      setLeftOut((list) => [...kept.leftOut, ...inTheirTurn(list)])
      setApproval(kept.approval)
      for (const wish of kept.wishes) wish({ scan, attempt })
      if (kept.lines.length === 0) return
      const productIds = kept.lines.map(({ product }) => product.id)
      await ask({ productIds }, withNews)
    },
    /** It is paid, sent or left for later. */
    empty() {
      setLeftOut(ofNextCustomer)
      beginAnew()
    },
  }
}

export type Cart = ReturnType<typeof useCart>
