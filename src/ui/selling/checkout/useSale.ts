import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import type { Answer } from '../../bridge.ts'
import { todayIsoDate } from '../../kit/format/dates.ts'
import { dropPress, toast, useAction, useApi, useLoad, usePageError, useSession } from '../../kit/index.ts'
import { useOrderAtTill } from '../restaurant/useOrderAtTill.ts'
import {
  type CartLine,
  hasChangedPrice,
  quantityIn,
  quantityStep,
  type SellableProduct,
  sellableLimit,
  typedQuantity,
  withNews,
  withPrice,
  withProduct,
  withQuantity,
  withStock,
  withUnit,
} from './cart.ts'
import { scanned } from './catalogue.ts'
import { emptySale, noApproval, type SaleForm } from './form.ts'
import { type MissedItem, missedText, stillMissing } from './missed.ts'
import { flatTaxTotals, paymentsOf, profilesInForce, settlementCheck, taxingProfiles } from './settlement.ts'
import { type Products, useCatalogue } from './useCatalogue.ts'
import { useTaxPreview } from './useTaxPreview.ts'
import { useTurns } from './useTurns.ts'

function asItem({ product, quantity, unitId, actualUnitPrice, priceOverrideReason }: CartLine) {
  return { productId: product.id, quantity, unitId, actualUnitPrice, priceOverrideReason }
}

/** What the cashier can choose from, loaded when the till opens. */
function useChoices() {
  const api = useApi()
  const { settings } = useSession()
  const methods = useLoad(() => api.payments.list(false), [api])
  const profiles = useLoad(() => api.tenders.taxProfiles(), [api])
  const known = useLoad(() => api.trading.currencies(), [api])
  const currencies = known.data?.filter((currency) => currency.isEnabled) ?? []
  return {
    methods: methods.data ?? [],
    /** None until they are loaded. */
    profiles: profiles.data && profilesInForce(profiles.data),
    currencies,
    baseCurrency: currencies.find((currency) => currency.isBase)?.code ?? settings.currency,
    reload: () => Promise.all([methods.reload(), profiles.reload(), known.reload()]),
  }
}

/** A service order that is to be paid at the till. */
export interface HandedOver {
  readonly checkoutOrderId: number | undefined
  /** It is paid, or left for later. */
  readonly onCheckoutOrderHandled: () => void
}

/** The sale at hand, from its first item to its receipt. */
export function useSale({ checkoutOrderId, onCheckoutOrderHandled }: HandedOver) {
  const { t, l, money } = useSession()
  const api = useApi()
  const { error, setError, setLoadError, clearError, forgetError } = usePageError()
  const [run, busy] = useAction()
  const catalogue = useCatalogue()
  const { methods, profiles, currencies, baseCurrency, reload } = useChoices()

  const order = useOrderAtTill(checkoutOrderId)
  const [ownCart, setCart] = useState<readonly CartLine[]>([])
  const cart = order?.cart ?? ownCart
  const [typed, setTyped] = useState(emptySale)
  const [approval, setApproval] = useState(noApproval)
  const [chosenProfileId, setChosenProfileId] = useState<number>()
  /** What the cashier chose before, where no default taxes: it is how the business sells until one does. */
  const [usualProfileId, setUsualProfileId] = useState<number>()
  const [settling, setSettling] = useState(false)
  const [receipt, setReceipt] = useState<Answer<'sales', 'complete'>>()
  const [missed, setMissed] = useState<readonly MissedItem[]>([])

  // A method or a currency that the owner has switched off meanwhile gives way to one that works.
  const usableMethod = (code: SaleForm['method']) =>
    methods.length === 0 || methods.some((method) => method.code === code) ? code : (methods[0]?.code ?? code)
  const form: SaleForm = {
    ...typed,
    method: usableMethod(typed.method),
    initialMethod: usableMethod(typed.initialMethod),
    currency: currencies.some(({ code }) => code === typed.currency) ? typed.currency : undefined,
  }
  const taxProfiles = taxingProfiles(profiles ?? [])
  const defaultProfile = taxProfiles.find(({ isDefault }) => isDefault === 1)
  const profileId = chosenProfileId ?? defaultProfile?.id ?? usualProfileId
  const profile = taxProfiles.find(({ id }) => id === profileId) ?? (profileId === 0 ? undefined : defaultProfile)

  const taxPreview = useTaxPreview(cart)
  const totals = taxPreview.taxes ?? flatTaxTotals(cart, profile)
  const total = totals.gross
  const check = settlementCheck(form, total)
  const lacksDebtor = form.credit && check.remaining > 0 && !form.customerName.trim()
  const lacksRate = form.currency !== undefined && !(Number(form.rate) > 0)
  const isReady =
    cart.length > 0 && !taxPreview.loading && !taxPreview.error && !check.problem && !lacksDebtor && !lacksRate

  const change = (changes: Partial<SaleForm>) => setTyped({ ...form, ...changes })

  /** What the cashier chose was for one customer, and what lay there for the next one has its turn. */
  const beginAnew = () => {
    setMissed((items) => items.map((item) => ({ ...item, isNext: false })))
    setSettling(false)
    setTyped(emptySale())
    setUsualProfileId(defaultProfile ? undefined : profileId)
    setChosenProfileId(undefined)
  }

  /** While a sale is being recorded, and until its receipt is closed, what was added would vanish or go unseen. */
  const isClosed = busy || order !== undefined || receipt !== undefined

  const fillCart = (next: readonly CartLine[]): void => {
    setCart(next)
    setMissed((items) => stillMissing(items, cart, next))
  }

  /**
   * Stays in sight until the cashier changes the cart: the next item may be scanned in the same breath. What was said of
   * a product that she added goes once there is more of it.
   */
  const refused = useRef<{ readonly reason?: unknown; readonly what?: number | string }>({})
  const refuse = (reason: unknown, what?: number | string) => {
    refused.current = { reason, what }
    setError(reason)
    dropPress()
  }

  const forgetOldError = () => {
    if (error !== refused.current.reason) clearError()
  }

  const changeCart = (next: readonly CartLine[]): void => {
    if (isClosed) return
    refused.current = {}
    fillCart(next)
    // The owner has approved changed prices. Once none is left, the next one needs her again.
    if (!hasChangedPrice(next)) setApproval(noApproval)
    if (next.length === 0) beginAnew()
  }

  const tellLimit = (limit: number, addedId?: number) =>
    refuse(
      l(
        `Quantity cannot exceed the available limit (${formatQuantity(limit)}).`,
        `Ingano ntishobora kurenga ${formatQuantity(limit)}.`,
      ),
      addedId,
    )

  /**
   * Like the next two, a step of `useTurns`. Answers whether the cart took it, and be it less than the quantity. Without
   * one it is the product's step.
   */
  const put = (known: SellableProduct, quantity: number | undefined, news?: Products): boolean | undefined => {
    const { id, name } = known
    if (isClosed) {
      setMissed((items) => [...items, { id, name, isNext: !receipt }])
      return false
    }
    const product = news ? news.find((one) => one.id === id) : known
    const next = product?.available ? withProduct(cart, product, quantity) : cart
    const added = Math.round((quantityIn(next, id) - quantityIn(cart, id)) * 1000) / 1000
    const isShort = added < (quantity ?? 0.001)
    if (isShort && !news) return undefined
    if (!product?.available) {
      refuse(`${name}: ${t('outOfStock')}`, id)
      return false
    }
    // Without `changeCart`, which would take the owner's name away that is being typed for another price.
    fillCart(next)
    // Without a word the cashier would hand out more than is paid.
    if (isShort) tellLimit(quantityIn(next, id), id)
    else if (refused.current.what === id) forgetError(refused.current.reason)
    return true
  }

  const putQuantity = (typed: CartLine, text: string, news?: Products): boolean | undefined => {
    const line = cart.find(({ product, unitId }) => product.id === typed.product.id && unitId === typed.unitId)
    if (!line) return false
    const quantity = typedQuantity(text, line)
    const limit = sellableLimit(line.product, line)
    if (typeof quantity !== 'number') refuse(l(...quantity))
    else if (quantity <= limit) {
      clearError()
      changeCart(withQuantity(cart, line.product.id, quantity))
    } else if (news) tellLimit(limit)
    else {
      // By the answer, the press that has left the field would have gone on with the old figure.
      dropPress()
      return undefined
    }
    return true
  }

  const putUnit = (productId: number, unitId: number | null, news?: Products): boolean | undefined => {
    const next = withUnit(cart, productId, unitId)
    const isTaken = next.some((line) => line.product.id === productId && line.unitId === unitId)
    if (isTaken) changeCart(next)
    else if (news) tellLimit(0)
    else return undefined
    return isTaken
  }

  const { isAsking, ask, attempt, inTurn } = useTurns(
    { put, putQuantity, putUnit },
    catalogue,
    (news) => setCart((cart) => withStock(cart, news)),
    refuse,
  )
  const add = (product: SellableProduct, quantity?: number) =>
    attempt(product.id, (now, news) => now.put(product, quantity, news))

  const productIds = cart.map((line) => line.product.id)

  /**
   * A refusal may come from what has changed since the till opened: stock, prices, taxes, methods. The next try sees all
   * of it as it is now; the cart being a new one, its taxes are asked for again too. An order keeps its own
   * prices, so it is read again. What a refusal says of a price that nobody changed here helps no cashier. Answers what
   * to tell her.
   */
  const catchUp = async (refusal: unknown): Promise<unknown> => {
    const [news] = await Promise.all([catalogue.refresh({ productIds }).catch(() => undefined), reload()])
    if (order) {
      await order.reload()
      return refusal
    }
    const next = withNews(cart, news ?? [])
    setCart(next)
    const prices = next
      .filter((line, index) => line.actualUnitPrice !== cart[index]?.actualUnitPrice)
      .map((line) => `${line.product.name} ${money(line.actualUnitPrice)}`)
      .join(', ')
    if (prices)
      return new Error(
        l(
          `New price: ${prices}. Check the total and press again.`,
          `Igiciro gishya: ${prices}. Reba igiteranyo wongere ukande.`,
        ),
      )
    const gone = cart.filter(({ product }) => news && !news.some(({ id }) => id === product.id))
    if (gone.length === 0) return refusal
    const names = gone.map(({ product }) => product.name).join(', ')
    return new Error(
      l(`No longer sellable: ${names}. Remove from this sale.`, `Ntibikigurishwa: ${names}. Bikure kuri iri gurisha.`),
    )
  }
  const refuseSale = async (refusal: unknown): Promise<never> => {
    const reason = await catchUp(refusal)
    refused.current = { reason }
    throw reason
  }

  /** The till is free for the next customer. */
  const clear = () => {
    setCart([])
    setMissed((items) => items.filter(({ isNext }) => isNext))
    setApproval(noApproval)
    beginAnew()
    // Nobody waits for it now.
    catalogue.renew()
    if (order) onCheckoutOrderHandled()
  }

  /** Answers whether the cart went to the preparation stations. */
  const sendOrder = () =>
    run(async () => {
      // An order knows only a product's own unit: two crates would arrive as two bottles at the price of a crate.
      const packed = cart.find(({ unitId }) => unitId !== null)?.product.name
      if (packed)
        throw new Error(
          l(
            `${packed}: choose the base unit to send it to preparation`,
            `${packed}: hitamo igipimo fatizo kugira ngo cyoherezwe aho gitegurirwa`,
          ),
        )
      const { orderNumber } = await api.orders
        .create({
          note: form.orderNote,
          items: cart.map((line) => ({ ...asItem(line), note: form.preparationNotes[line.product.id] ?? '' })),
        })
        .catch(refuseSale)
      toast.success(`${t('commandeSent')} · ${orderNumber}`)
      clear()
    })

  /** Answers whether the sale is recorded. */
  const complete = () =>
    run(async () => {
      if (!profiles) {
        // Awaited, so that a second failure doesn't take the place of what to do about it.
        await reload()
        throw new Error(
          l(
            'Tax configuration did not load. Retry before posting a sale.',
            'Igenamiterere ry’umusoro ntiryabonetse. Ongera ugerageze mbere yo kwandika igurisha.',
          ),
        )
      }
      const sale = await api.sales
        .complete({
          items: cart.map(asItem),
          paymentMethod: form.credit ? 'credit' : form.method,
          customerCredit: form.credit,
          payments: paymentsOf(form, total),
          creditCustomerName: form.customerName,
          creditCustomerPhone: form.customerPhone,
          creditDueDate: form.dueDate || todayIsoDate(),
          creditNote: form.note,
          receiptCustomerName: form.receiptName.trim(),
          taxProfileId: profile?.id ?? 0,
          structuredTaxDigest: taxPreview.taxes?.digest,
          customerCurrency: form.currency ?? baseCurrency,
          exchangeRate: form.currency ? form.rate : '1',
          rateSource: form.rateSource,
          rateEffectiveAt: new Date().toISOString(),
          ownerApproval: approval,
          ...(order && { serviceOrderId: order.id }),
        })
        .catch(refuseSale)
      // At once: whatever is scanned from here on must find the next customer's turn begun.
      flushSync(() => {
        setReceipt(sale)
        clear()
      })
      toast.success(`${t('saleCompleted')} · ${sale.saleNumber} · ${money(sale.total)}`)
      // The sale stands, whatever comes of this.
      catalogue.refresh({ productIds }).catch(setLoadError)
    })

  return {
    missed: missedText(missed, isClosed, { t, l }),
    products: catalogue.products,
    firstProducts: catalogue.first,
    renewProducts: catalogue.renew,
    methods,
    /** No default holds today, not even the one without tax, and the cashier has not chosen: no tax is charged. */
    isTaxUndecided:
      profiles !== undefined && !profile && profileId !== 0 && !profiles.some(({ isDefault }) => isDefault),
    taxProfiles,
    profile,
    chooseProfile: setChosenProfileId,
    currencies,
    baseCurrency,
    cart,
    form,
    change,
    taxPreview,
    totals,
    check,
    lacksRate,
    /** Something may still come into the cart. */
    isAsking,
    isReady: isReady && !isAsking,
    busy,
    settling: settling && cart.length > 0,
    settle(on: boolean) {
      setSettling(on)
      // The owner may have changed the taxes since the till opened: the next customer pays them as they are now.
      if (on) reload()
      // A cart that is a new one has its taxes asked for again.
      if (!taxPreview.error) return
      if (order) order.reload()
      else setCart([...cart])
    },
    receipt,
    approval,
    setApproval,
    /** Answers whether the cart took it. */
    add(product: SellableProduct, quantity?: number) {
      forgetOldError()
      return add(product, quantity)
    },
    /** Answers the product of the code, if the cart took it. */
    scan(code: string) {
      forgetOldError()
      return inTurn(code, async () => {
        const product = scanned(catalogue.products ?? [], code) ?? scanned(await ask({ code }), code)
        if (!product) setError(t('barcodeNotFound'))
        return product && (await add(product, 1)) ? product : undefined
      })
    },
    typeQuantity: (line: CartLine, text: string) =>
      attempt(line.product.id, (now, news) => now.putQuantity(line, text, news)),
    setUnit: (productId: number, unitId: number | null) =>
      attempt(productId, (now, news) => now.putUnit(productId, unitId, news)),
    less: (line: CartLine) => changeCart(withQuantity(cart, line.product.id, line.quantity - quantityStep(line))),
    setPrice: (productId: number, price: number, reason: string) =>
      changeCart(withPrice(cart, productId, price, reason)),
    complete,
    sendOrder,
    order,
    /** The order stays open, to be taken up again from its page. */
    leaveOrder() {
      clearError()
      clear()
    },
    startNew: () => setReceipt(undefined),
  }
}

export type Sale = ReturnType<typeof useSale>
