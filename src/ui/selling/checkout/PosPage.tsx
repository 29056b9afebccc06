import './till.css'
import { useCallback, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { Badge, Page, useHotkey, usePageError, useSession } from '../../kit/index.ts'
import { SendOrderDialog } from '../restaurant/SendOrderDialog.tsx'
import { lineId } from './CartLines.tsx'
import { CartPanel } from './CartPanel.tsx'
import { Catalogue } from './Catalogue.tsx'
import type { SellableProduct } from './cart.ts'
import { scanned, scannedBehind } from './catalogue.ts'
import { noApproval } from './form.ts'
import { PriceDialog } from './PriceDialog.tsx'
import { ReceiptOverlay } from './ReceiptOverlay.tsx'
import { type HandedOver, useSale } from './useSale.ts'
import { useScannerKeys } from './useScannerKeys.ts'

/** The till. Whatever the cashier does, the next key goes to the search field, which is also the scanner's. */
export function PosPage(handedOver: HandedOver) {
  const { t, user } = useSession()
  const { setError } = usePageError()
  const sale = useSale(handedOver)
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
  useHotkey('F2', focusSearch)
  useHotkey('Escape', () => (sale.settling ? settle(false) : setSearch('')))

  const sell = (product: SellableProduct, quantity?: number): boolean => {
    if (!sale.add(product, quantity)) return false
    flushSync(() => {})
    const line = document.getElementById(lineId(product.id))
    line?.scrollIntoView({ block: 'nearest' })
    line?.animate({ backgroundColor: ['var(--primary-soft)', 'transparent'] }, 900)
    return true
  }
  const sellCode = (code: string): boolean => {
    const product = scanned(sale.products ?? [], code)
    if (!product) setError(t('barcodeNotFound'))
    return product !== undefined && sell(product, 1)
  }
  const add = (product: SellableProduct) => {
    if (sell(product)) clearSearch()
  }
  // For what outlives one drawing: the cards are drawn again only when they change, and a scan may have to wait.
  const latest = useRef({ add, sellCode })
  latest.current = { add, sellCode }
  const addCard = useCallback((product: SellableProduct) => latest.current.add(product), [])

  const sellOnceLoaded = async (code: string) => {
    await sale.productsLoaded
    flushSync(() => latest.current.sellCode(code))
  }
  const scan = (code: string) => {
    if (!code) return
    if (!sale.products) {
      // The first customer does not wait for fifty thousand products, and the scanner's next code needs the field.
      setSearch('')
      sellOnceLoaded(code)
    } else if (sellCode(code)) clearSearch()
    // What is scanned next takes the place of a code that led to nothing.
    else searchField.current?.select()
  }
  useScannerKeys(searchField, {
    find: (...keys) => scannedBehind(sale.products ?? [], ...keys),
    sell(code, place) {
      if (place === searchField.current) return scan(code)
      // A quantity counts once it is left. In any other text the cashier goes on.
      if (place instanceof Element && place.closest('.cart-lines')) focusSearch()
      sellOnceLoaded(code)
    },
  })

  const priced = sale.cart.find((line) => line.product.id === pricing)
  const closePricing = () => {
    setPricing(undefined)
    focusSearch()
  }
  const [key, hint] = t('focusScanner').split(' · ')
  return (
    <Page
      title={t('pos')}
      eyebrow={user.fullName}
      {...(sale.order && { subtitle: `${t('checkoutCommande')}: ${sale.order.number}` })}
      actions={
        <>
          <Badge tone="good" icon="pos">
            {t('keyboardReady')}
          </Badge>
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
            setQuantity(productId, quantity) {
              sale.setQuantity(productId, quantity)
              // An Enter would press the same button again. Who came to it by keys wants that.
              if (!document.activeElement?.matches(':focus-visible')) focusSearch()
            },
            typeQuantity: sale.typeQuantity,
            setUnit(productId, unitId) {
              sale.setUnit(productId, unitId)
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
            onScan={() => scan(search.trim())}
            searchField={searchField}
            onAdd={addCard}
          />
        </fieldset>
      </div>
      {priced && (
        <PriceDialog
          line={priced}
          approval={sale.approval}
          onApproval={sale.setApproval}
          onApply={(price, reason) => {
            sale.setPrice(priced.product.id, price, reason)
            closePricing()
          }}
          onClose={() => {
            sale.setApproval(noApproval)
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
          missed={sale.missed}
          onNewSale={() => {
            sale.startNew()
            clearSearch()
          }}
        />
      )}
    </Page>
  )
}
