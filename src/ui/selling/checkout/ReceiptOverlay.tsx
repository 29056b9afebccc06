import { useRef } from 'react'
import { Button, Overlay, printOnly, useSession } from '../../kit/index.ts'
import { CustomerReceipt } from './CustomerReceipt.tsx'
import { LeftOutNotice } from './LeftOutNotice.tsx'
import type { ReceiptSale } from './receipt.ts'
import type { Cart } from './useCart.ts'

interface ReceiptOverlayProps {
  readonly sale: ReceiptSale
  /** Names what was scanned too early for the next one. */
  readonly cart: Cart
  readonly onNewSale: () => void
}

/**
 * The paper after a sale; only "New sale" leaves it. The focus lies on the paper, not on a button: a scanner's Enter
 * would open the next sale and lose its first item, or print once more.
 */
export function ReceiptOverlay({ sale, cart, onNewSale }: ReceiptOverlayProps) {
  const { t } = useSession()
  const paper = useRef<HTMLDivElement>(null)
  const print = async () => {
    const receipt = paper.current?.firstElementChild
    if (receipt) await printOnly(receipt)
    paper.current?.focus()
  }
  return (
    <Overlay>
      <div role="dialog" aria-modal="true" aria-label={t('customerReceipt')} className="dialog receipt-dialog">
        <div ref={paper} className="dialog-body" tabIndex={-1} data-focus>
          <CustomerReceipt sale={sale} />
        </div>
        <LeftOutNotice cart={cart} />
        <footer className="dialog-foot">
          <Button look="primary" size="large" waitsWhenNew onClick={onNewSale}>
            {t('newSale')}
          </Button>
          <Button size="large" icon="print" onClick={print}>
            {t('printReceipt')}
          </Button>
        </footer>
      </div>
    </Overlay>
  )
}
