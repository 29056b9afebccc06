/*
 * Shows one sale's facts above its receipt and lets the user print that receipt again. The sale
 * arrives complete through the props, and useReprint supplies the print action together with the
 * ref that ties it to the receipt on screen.
 */
import './sales.css'
import type { Answer } from '../../bridge.ts'
import { formatDateTime } from '../../kit/format/dates.ts'
import { Badge, Button, Drawer, Facts, TwoLines, useSession } from '../../kit/index.ts'
import { CustomerReceipt } from '../checkout/CustomerReceipt.tsx'
import { useReprint } from './useReprint.ts'

type SaleDetail = Answer<'sales', 'get'>

/** One past sale with its receipt, as a copy. */
export function SaleDrawer({ sale, onClose }: { readonly sale: SaleDetail; readonly onClose: () => void }) {
  const { t, l, lang, money } = useSession()
  // The ref goes on the div around CustomerReceipt, and reprint prints that div's first child
  // element. An element placed before the receipt in there would be printed in its stead.
  const { paper, reprint, printing } = useReprint(sale.id)
  // Serves as the condition too: without a credit customer's name, the customer and amount due
  // rows get no value.
  const debtor = sale.creditCustomerName
  // Doubles as a flag: null for a sale that isn't voided, which also brings up the hint about
  // returns below.
  const voided = sale.status === 'voided' ? <Badge tone="danger">{t('voided')}</Badge> : null
  return (
    <Drawer
      title={sale.saleNumber}
      eyebrow={t('saleDetails')}
      description={formatDateTime(sale.createdAt, lang)}
      onClose={onClose}
      closeOnBackdrop
      actions={
        <>
          <Button onClick={onClose}>{t('close')}</Button>
          <Button look="primary" icon="print" busy={printing} onClick={reprint}>
            {t('reprintReceipt')}
          </Button>
        </>
      }
    >
      <Facts
        rows={[
          [t('status'), voided],
          [t('salespersonName'), sale.salesperson],
          [t('paymentMethod'), sale.paymentMethodLabel],
          [t('customer'), debtor && <TwoLines title={debtor} detail={sale.creditCustomerPhone} />],
          [
            t('amountDue'),
            debtor && <span className={sale.outstanding > 0 ? 'danger' : 'good'}>{money(sale.outstanding)}</span>,
          ],
          [t('note'), sale.creditNote],
        ]}
      />
      {!voided && (
        <p className="small muted">
          {l(
            'Entered wrong, or goods come back: Control → Returns & refunds.',
            'Ryanditswe nabi, cyangwa hari ibigaruwe: Igenzura → Ibyagaruwe n’ayasubijwe.',
          )}
        </p>
      )}
      <div ref={paper} className="sale-paper">
        <CustomerReceipt sale={sale} copy />
      </div>
    </Drawer>
  )
}
