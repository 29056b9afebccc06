import { useEffectEvent, useLayoutEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import { lacksDefaultTax } from '../../../shared/tax/flat.ts'
import type { Answer } from '../../bridge.ts'
import { todayIsoDate } from '../../kit/format/dates.ts'
import { toast, useAction, useApi, useLoad, usePageError, useSession } from '../../kit/index.ts'
import { useOrderAtTill } from '../restaurant/useOrderAtTill.ts'
import type { CartLine } from './cart.ts'
import { emptySale, type SaleForm } from './form.ts'
import { flatTaxTotals, paymentsOf, profilesInForce, settlementCheck, taxingProfiles } from './settlement.ts'
import { type KeptCart, useCart } from './useCart.ts'
import { useCatalogue } from './useCatalogue.ts'
import { useTaxPreview } from './useTaxPreview.ts'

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
    lacksTax: lacksDefaultTax(profiles.data ?? [], todayIsoDate()),
    currencies,
    baseCurrency: currencies.find((currency) => currency.isBase)?.code ?? settings.currency,
    reload: () => Promise.all([methods.reload(), profiles.reload(), known.reload()]),
  }
}

/** A service order that is to be paid at the till. */
export interface HandedOver {
  readonly checkoutOrderId: number | undefined
  /** It is paid, or left for later. */
  readonly onCheckoutOrderHandled: (orderId: number) => void
}

/** A sale that waits while its cashier looks at another page, or takes the money for a service order. */
interface WaitingSale {
  readonly cart: KeptCart
  readonly typed: SaleForm
  readonly chosenProfileId: number | undefined
  readonly usualProfileId: number | undefined
}

/** By the session's own way to the back end, so that it goes with the session, and the owner's password with it. */
const waiting = new WeakMap<ReturnType<typeof useApi>, WaitingSale>()

/** The sale at hand, from its first item to its receipt. `cart` takes what is sold, and `complete` records how it is paid. */
export function useSale({ checkoutOrderId, onCheckoutOrderHandled }: HandedOver) {
  const { t, l, money, settings } = useSession()
  const api = useApi()
  const { clearError } = usePageError()
  const [run, busy] = useAction()
  // Before the catalogue, whose many products take a moment: a cart that has waited shows no tax until then.
  const { methods, profiles, currencies, baseCurrency, lacksTax, reload } = useChoices()
  const catalogue = useCatalogue()

  const [typed, setTyped] = useState(emptySale)
  const [chosenProfileId, setChosenProfileId] = useState<number>()
  /** What the cashier chose before, where no default holds: it is how the business sells until one does. */
  const [usualProfileId, setUsualProfileId] = useState<number>()
  const [settling, setSettling] = useState(false)
  const [receipt, setReceipt] = useState<Answer<'sales', 'complete'>>()

  // A method or a currency that the owner has switched off meanwhile gives way to one that works. So does credit, whose
  // switch is gone then.
  const usableMethod = (code: SaleForm['method']) =>
    methods.length === 0 || methods.some((method) => method.code === code) ? code : (methods[0]?.code ?? code)
  const form: SaleForm = {
    ...typed,
    credit: typed.credit && settings.debtsEnabled,
    method: usableMethod(typed.method),
    initialMethod: usableMethod(typed.initialMethod),
    // A sale that has waited may be there before them.
    currency:
      currencies.length === 0 || currencies.some(({ code }) => code === typed.currency) ? typed.currency : undefined,
  }
  const change = (changes: Partial<SaleForm>) => setTyped({ ...form, ...changes })
  const taxProfiles = taxingProfiles(profiles ?? [])
  const defaultProfile = taxProfiles.find(({ isDefault }) => isDefault === 1)
  const profileId = chosenProfileId ?? defaultProfile?.id ?? (lacksTax ? usualProfileId : undefined)
  const profile = taxProfiles.find(({ id }) => id === profileId) ?? (profileId === 0 ? undefined : defaultProfile)

  const order = useOrderAtTill(checkoutOrderId)
  const cart = useCart({
    catalogue,
    orderLines: order?.cart,
    isBusy: busy,
    isSold: receipt !== undefined,
    onNextCustomer() {
      // What the cashier chose was for one customer.
      setSettling(false)
      setTyped(emptySale())
      setUsualProfileId(lacksTax ? profileId : undefined)
      setChosenProfileId(undefined)
      // Nobody waits for it now.
      catalogue.renew()
    },
  })
  /** The customer of a service order, or of the receipt in sight, comes first. */
  const isOthersTurn = order !== undefined || receipt !== undefined
  const takeUp = useEffectEvent(() => {
    const sale = waiting.get(api)
    // The order may have been answered late: the press that is meant for it would record this one, and at its terms.
    setSettling(false)
    setTyped(sale?.typed ?? emptySale())
    setChosenProfileId(sale?.chosenProfileId)
    setUsualProfileId((newer) => sale?.usualProfileId ?? newer)
    // Where the books don't answer, the old prices are refused when the sale is recorded.
    if (sale) cart.takeUp(sale.cart).catch(() => {})
  })
  const leave = useEffectEvent(() => {
    if (!busy) waiting.set(api, { cart: cart.keep(), typed, chosenProfileId, usualProfileId })
  })
  useLayoutEffect(() => {
    if (isOthersTurn) return
    takeUp()
    return leave
  }, [isOthersTurn])
  const { lines } = cart
  const productIds = lines.map(({ product }) => product.id)

  const taxPreview = useTaxPreview(lines)
  const totals = taxPreview.taxes ?? flatTaxTotals(lines, profile)
  const total = totals.gross
  /** Whether tax comes on top of the line's price, also where that is still 0. */
  const addsTax = (line: CartLine): boolean => {
    const { taxes, loading, error } = taxPreview
    if (loading || error) return false
    if (!taxes) return profile?.priceMode === 'exclusive' && profile.rateBps > 0
    const own = taxes.lines.find(({ productId }) => productId === line.product.id)
    return own?.priceMode === 'exclusive' && own.treatment === 'STANDARD_RATED'
  }
  const check = settlementCheck(form, total)
  const lacksDebtor = form.credit && check.remaining > 0 && !form.customerName.trim()
  const lacksRate = form.currency !== undefined && !(Number(form.rate) > 0)
  const isReady =
    lines.length > 0 &&
    !cart.waitsFor &&
    !taxPreview.loading &&
    !taxPreview.error &&
    !check.problem &&
    !lacksDebtor &&
    !lacksRate

  /** What is being recorded would be paid twice if it waited. Behind an order, the cart waits on. */
  const record = (work: () => Promise<void>) =>
    run(() => {
      if (!order) waiting.delete(api)
      return work()
    })

  /** Answers whether the sale is recorded. */
  const complete = () =>
    record(async () => {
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
          items: lines.map(asItem),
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
          ownerApproval: cart.approval,
          ...(order && { serviceOrderId: order.id }),
        })
        .catch(refuse)
      // At once: whatever is scanned from here on must find the next customer's turn begun.
      flushSync(() => {
        setReceipt(sale)
        clear()
      })
      toast.success(`${t('saleCompleted')} · ${sale.saleNumber} · ${money(sale.total)}`)
      // The sale stands, whatever comes of this.
      catalogue.refresh({ productIds }).catch(() => {})
    })

  /** Answers whether the cart went to the preparation stations. */
  const sendOrder = () =>
    record(async () => {
      // An order knows only a product's own unit: two crates would arrive as two bottles at the price of a crate.
      const packed = lines.find(({ unitId }) => unitId !== null)
      if (packed) {
        const { name, unit } = packed.product
        const quantity = Math.round(packed.quantity * packed.factorToBase * 1000) / 1000
        throw new Error(
          l(
            `${name}: to send it to preparation, choose “${unit}” and type ${quantity}`,
            `${name}: kugira ngo cyoherezwe aho gitegurirwa, hitamo “${unit}” wandike ${quantity}`,
          ),
        )
      }
      const { orderNumber } = await api.orders
        .create({
          note: form.orderNote,
          items: lines.map((line) => ({ ...asItem(line), note: form.preparationNotes[line.product.id] ?? '' })),
        })
        .catch(refuse)
      toast.success(`${t('commandeSent')} · ${orderNumber}`)
      clear()
    })

  /** The till is free for the next customer. */
  const clear = () => {
    cart.empty()
    if (order) onCheckoutOrderHandled(order.id)
  }

  /**
   * A refusal may come from what has changed since the till opened: stock, prices, taxes, methods. The next try sees all
   * of it as it is now; the cart being a new one, its taxes are asked for again too. An order keeps its own prices, so it
   * is read again. What the back end says of a price that nobody changed here helps no cashier: she is told the new one.
   */
  const refuse = async (refusal: unknown): Promise<never> => {
    const [news] = await Promise.all([catalogue.refresh({ productIds }).catch(() => undefined), reload()])
    if (order) {
      await order.reload()
      throw refusal
    }
    const prices = cart
      .renew(news ?? [])
      .filter((line, index) => line.actualUnitPrice !== lines[index]?.actualUnitPrice)
      .map((line) => `${line.product.name} ${money(line.actualUnitPrice)}`)
      .join(', ')
    if (prices)
      throw new Error(
        l(
          `New price: ${prices}. Check the total and press again.`,
          `Igiciro gishya: ${prices}. Reba igiteranyo wongere ukande.`,
        ),
      )
    const gone = lines.filter(({ product }) => news && !news.some(({ id }) => id === product.id))
    if (gone.length === 0) throw refusal
    const names = gone.map(({ product }) => product.name).join(', ')
    throw new Error(
      l(`No longer sellable: ${names}. Remove from this sale.`, `Ntibikigurishwa: ${names}. Bikure kuri iri gurisha.`),
    )
  }

  return {
    products: catalogue.products,
    firstProducts: catalogue.first,
    renewProducts: catalogue.renew,
    methods,
    /** No default holds today, not even the one without tax, and the cashier has not chosen: no tax is charged. */
    isTaxUndecided: lacksTax && !profile && profileId !== 0,
    taxProfiles,
    profile,
    chooseProfile: setChosenProfileId,
    currencies,
    baseCurrency,
    cart,
    form,
    change,
    taxPreview,
    addsTax,
    totals,
    check,
    lacksRate,
    isReady,
    busy,
    settling: settling && lines.length > 0,
    settle(on: boolean) {
      setSettling(on)
      // The owner may have changed the taxes since the till opened: the next customer pays them as they are now.
      if (on) reload()
      // A cart that is a new one has its taxes asked for again.
      if (!taxPreview.error) return
      if (order) order.reload()
      else cart.renew([])
    },
    receipt,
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
