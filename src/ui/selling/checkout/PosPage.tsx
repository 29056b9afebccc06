import './till.css'
import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { addDays } from '../../../shared/format/dates.ts'
import { todayIsoDate } from '../../kit/format/dates.ts'
import { Badge, Page, useApi, useDebounced, useHotkey, useLoad, useScans, useSession } from '../../kit/index.ts'
import { SendOrderDialog } from '../restaurant/SendOrderDialog.tsx'
import { lineId } from './CartLines.tsx'
import { CartPanel } from './CartPanel.tsx'
import { Catalogue } from './Catalogue.tsx'
import type { SellableProduct } from './cart.ts'
import { noApproval } from './form.ts'
import { PriceDialog } from './PriceDialog.tsx'
import { ReceiptOverlay } from './ReceiptOverlay.tsx'
import { type HandedOver, useSale } from './useSale.ts'

/**
 * Without a shift no sale is recorded where the owner requires one, and elsewhere its cash is in no count. A waiter who only
 * sends orders needs none, and one that she opened would hold up the day's closing: there, the payment asks for it. Answers
 * whether somebody who has used shifts lately has none open.
 */
function useShiftReminder(settling: boolean): boolean {
  const api = useApi()
  const { user, settings } = useSession()
  const takesMoney = settings.businessType === 'retail' || settling
  const isNeeded = settings.requireShiftBeforeSale && takesMoney
  useLoad(async () => {
    // If the books don't answer, this is no news for the cashier: they are asked again when the sale is recorded.
    const shift = isNeeded ? await api.control.activeShift().catch(() => undefined) : undefined
    if (shift === null) throw new Error('Open a cashier shift before starting a sale')
  }, [api, isNeeded])
  const { data: isForgotten = false } = useLoad(
    async () => {
      if (!takesMoney) return false
      const shifts = await api.control.listShifts({ from: addDays(todayIsoDate(), -7) })
      // An owner gets those of all.
      const own = shifts.filter(({ userName }) => userName === user.fullName)
      return own.length > 0 && own.every(({ status }) => status === 'closed')
    },
    [api, takesMoney, user.fullName],
    { silent: true },
  )
  return isForgotten
}

/** The till. Whatever the cashier does, the next key goes to the search field, which is also the scanner's. */
export function PosPage(handedOver: HandedOver) {
  const { t, user } = useSession()
  const sale = useSale(handedOver)
  const lacksShift = useShiftReminder(sale.settling)
  const [search, setSearch] = useState('')
  const [pricing, setPricing] = useState<number>()
  const [sending, setSending] = useState(false)
  const searchField = useRef<HTMLInputElement>(null)
  /** At once, when the change that asks for it is drawn: by the next frame a scanner has sent three keys. */
  const focusSearch = () => {
    flushSync(() => {})
    searchField.current?.focus()
    searchField.current?.select()
  }
  const clearSearch = () => {
    setSearch('')
    focusSearch()
  }
  const settle = (on: boolean) => {
    sale.settle(on)
    focusSearch()
  }
  /** What was looked for by its code. */
  const lastScan = useRef('')
  const typed = useDebounced(search)
  const renewProducts = useEffectEvent(sale.renewProducts)
  useEffect(() => {
    // A name may be that of goods which have come since the till was opened.
    if (typed && typed !== lastScan.current) renewProducts()
  }, [typed])
  useHotkey('F2', focusSearch)
  useHotkey('Escape', () => (sale.settling ? settle(false) : setSearch('')))

  const showLine = (productId: number) => {
    const line = document.getElementById(lineId(productId))
    line?.scrollIntoView({ block: 'nearest' })
    line?.animate({ backgroundColor: ['var(--primary-soft)', 'transparent'] }, 900)
  }
  /** Whether the search holds this text as it was looked up. What was typed since is not selected. */
  const stillHolds = (text: string) => {
    const field = searchField.current
    return field?.value === text && field.selectionStart === 0 && field.selectionEnd === text.length
  }
  /** It has led to a product. */
  const endSearch = (text: string) => {
    if (stillHolds(text)) flushSync(() => setSearch(''))
  }
  const add = async (product: SellableProduct) => {
    focusSearch()
    if (!(await sale.cart.add(product, search.trim()))) return
    showLine(product.id)
    endSearch(search)
  }
  const sellCode = async (code: string) => {
    const product = await sale.cart.scan(code)
    if (product) showLine(product.id)
    return product !== undefined
  }
  /** What is scanned next takes its place, also where it led to nothing. */
  const lookUp = async (code: string) => {
    lastScan.current = search
    searchField.current?.select()
    if (await sellCode(code)) endSearch(search)
  }
  const pressEnter = () => {
    // Whoever had to end each scan by hand still does: by then it may be looked up already.
    const isLookedUp = (sale.cart.waitsFor || sale.cart.isClosed) && stillHolds(lastScan.current)
    if (search.trim() && !isLookedUp) lookUp(search.trim())
  }
  // The cards are drawn again only when they change.
  const latestAdd = useRef(add)
  latestAdd.current = add
  const addCard = useCallback((product: SellableProduct) => latestAdd.current(product), [])
  useScans(
    sale.products ?? [],
    (code, field) => {
      if (field === searchField.current) return void lookUp(code)
      // A quantity counts once it is left. In any other text the cashier goes on.
      if (field?.closest('.cart-lines')) focusSearch()
      sellCode(code)
    },
    searchField,
  )

  /** An Enter would press the same button again. Who came to it by keys wants that. */
  const leaveStepper = () => {
    if (!document.activeElement?.matches(':focus-visible')) focusSearch()
  }
  const priced = sale.cart.lines.find((line) => line.product.id === pricing)
  const closePricing = () => {
    setPricing(undefined)
    focusSearch()
  }
  const [key, hint] = t('focusScanner').split(' · ')
  return (
    <Page
      title={t('pos')}
      eyebrow={user.fullName}
      {...(sale.order && { subtitle: `${t('checkoutCommande')}: ${sale.order.title}` })}
      actions={
        <>
          {/* In its place: side by side, they would move the till down in a low window. */}
          {lacksShift ? (
            <Badge tone="warn" icon="alert">
              {t('noOpenShift')}
            </Badge>
          ) : (
            <Badge tone="good" icon="pos">
              {t('keyboardReady')}
            </Badge>
          )}
          <span className="muted small">
            <kbd>{key}</kbd> {hint}
          </span>
        </>
      }
    >
      <div className="till">
        {/* First in order though it stands at the right: from the search field Shift+Tab reaches the main button. */}
        <CartPanel
          sale={sale}
          settle={settle}
          focusSearch={focusSearch}
          sendOrder={() => setSending(true)}
          actions={{
            less(line) {
              sale.cart.less(line)
              leaveStepper()
            },
            more(line) {
              sale.cart.more(line)
              leaveStepper()
            },
            typeQuantity: sale.cart.typeQuantity,
            setUnit(line, unitId) {
              sale.cart.setUnit(line, unitId)
              focusSearch()
            },
            changePrice: (line) => setPricing(line.product.id),
            focusSearch,
          }}
        />
        <fieldset disabled={sale.order !== undefined}>
          <Catalogue
            products={sale.products}
            first={sale.firstProducts}
            search={search}
            onSearch={setSearch}
            onEnter={pressEnter}
            searchField={searchField}
            onAdd={addCard}
          />
        </fieldset>
      </div>
      {priced && (
        <PriceDialog
          line={priced}
          addsTax={sale.addsTax(priced)}
          approval={sale.cart.approval}
          onApproval={sale.cart.setApproval}
          onApply={(price, reason) => {
            sale.cart.setPrice(priced.product.id, price, reason)
            closePricing()
          }}
          onClose={() => {
            sale.cart.setApproval(noApproval)
            closePricing()
          }}
        />
      )}
      {sending && (
        <SendOrderDialog
          sale={sale}
          onClose={() => {
            setSending(false)
            focusSearch()
          }}
        />
      )}
      {sale.receipt && (
        <ReceiptOverlay
          sale={sale.receipt}
          cart={sale.cart}
          onNewSale={() => {
            sale.startNew()
            clearSearch()
          }}
        />
      )}
    </Page>
  )
}
