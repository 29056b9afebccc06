/*
 * Draws the cart side of selling in two stages, with `sale.settling` as the switch: first the
 * lines with their actions, then the same lines without them above the receipt, payment and
 * approval fields. The parts keep no state of their own; they read the shared `sale` and call back
 * into it to change the form, leave an order or complete the sale. The foot's first button asks
 * for the second stage through `settle(true)`, and the last button there ends in
 * `sale.complete()`. Handlers that take the keyboard focus away give it back through
 * `focusSearch`.
 */
import type { MouseEvent } from 'react'
import { joined } from '../../../shared/format/joined.ts'
import { askConfirm, Badge, Button, EmptyState, Field, Notice, showRefused, useSession } from '../../kit/index.ts'
import { type CartActions, CartLines } from './CartLines.tsx'
import { hasChangedPrice } from './cart.ts'
import { LeftOutNotice } from './LeftOutNotice.tsx'
import { PaymentFields } from './PaymentFields.tsx'
import { OwnerApprovalFields } from './PriceDialog.tsx'
import { SaleDetails } from './SaleDetails.tsx'
import { customerTotal } from './settlement.ts'
import type { Sale } from './useSale.ts'

interface CartPanelProps {
  readonly sale: Sale
  /**
   * Kept out of the props that go on to Foot, and given to CartLines only before payment and while
   * the cart is not closed.
   */
  readonly actions: CartActions
  /** Goes on to the payment, or back to the cart. */
  readonly settle: (on: boolean) => void
  readonly focusSearch: () => void
  /** Sends the cart to be prepared, and paid later. */
  readonly sendOrder: () => void
}

/** The sale at hand: first what is sold, then how it is paid. The total and the next step never scroll away. */
export function CartPanel({ actions, ...props }: CartPanelProps) {
  const { t, l, money } = useSession()
  const { sale, settle, focusSearch } = props
  const { cart, settling, order, totals } = sale
  const { lines } = cart
  const removal = l('Remove all', 'Kuraho byose')
  const removeAll = async () => {
    // Counts lines, not pieces: one line of 5 and one of 2 make 2 items.
    const message = `${lines.length} ${t('items')} · ${money(totals.gross)}`
    if (await askConfirm({ title: removal, message, confirmLabel: removal, danger: true })) cart.removeAll()
    // Stands outside the `if`, because the dialog takes the focus whichever way it is answered.
    focusSearch()
  }
  // Spreading `false` adds nothing, so a closed cart passes CartLines no `actions` prop at all.
  return (
    <section className="panel cart" aria-label={t('currentSale')}>
      {settling ? (
        <header>
          <Button look="quiet" icon="back" onClick={() => settle(false)}>
            {t('backToSale')}
          </Button>
          <h2 className="end">{t('saleCheckout')}</h2>
        </header>
      ) : (
        <header>
          <h2 className="grow">{order ? joined(' ', t('commande'), order.title) : t('currentSale')}</h2>
          {lines.length > 1 && !cart.isClosed && (
            <Button look="text" onClick={removeAll}>
              {removal}
            </Button>
          )}
          <Badge>
            {lines.length} {t('items')}
          </Badge>
        </header>
      )}
      <div className="cart-body">
        {lines.length === 0 && <EmptyState icon="pos" title={t('cartEmpty')} description={order ? '' : t('search')} />}
        {settling ? (
          <>
            <CartLines lines={lines} />
            <SettlementFields sale={sale} focusSearch={focusSearch} />
          </>
        ) : (
          <CartLines lines={lines} {...(!cart.isClosed && { actions })} />
        )}
      </div>
      <Foot {...props} />
    </section>
  )
}

/**
 * The approval block needs four things at once: an order, a salesperson at the till, the
 * `owner_approval` policy and a changed price in the cart. If one is lacking, as when the owner
 * settles the same order, it stays away.
 */
function SettlementFields({ sale, focusSearch }: Pick<CartPanelProps, 'sale' | 'focusSearch'>) {
  const { t, l, user, settings } = useSession()
  const { form, change } = sale
  // In an ordinary sale the owner approves where the price is changed.
  const needsApproval =
    sale.order !== undefined &&
    user.role === 'salesperson' &&
    settings.salespersonPriceOverridePolicy === 'owner_approval' &&
    hasChangedPrice(sale.cart.lines)
  // The receipt name is not asked on credit, where the credit fields have a customer name of their
  // own. PaymentFields gets the books' currency only if the customer has another one; otherwise
  // `currency` is undefined and the amount labels carry no currency.
  return (
    <>
      {settings.askCustomerNameOnReceipt && !form.credit && (
        <section className="sale-block">
          <Field
            label={l('Customer name on receipt (optional)', 'Izina ry’umukiriya kuri resi (si ngombwa)')}
            placeholder={l('Name or leave blank', 'Izina cyangwa sikipa')}
            value={form.receiptName}
            maxLength={120}
            onChange={(receiptName) => change({ receiptName })}
          />
        </section>
      )}
      <SaleDetails sale={sale} />
      <PaymentFields
        form={form}
        set={change}
        methods={sale.methods}
        total={sale.totals.gross}
        currency={form.currency && sale.baseCurrency}
        check={sale.check}
        focusSearch={focusSearch}
      />
      {needsApproval && (
        <section className="sale-block">
          <OwnerApprovalFields
            approval={sale.cart.approval}
            onApproval={sale.cart.setApproval}
            help={t('commandeOwnerApprovalHelp')}
          />
        </section>
      )}
    </>
  )
}

function Foot({ sale, settle, focusSearch, sendOrder }: Omit<CartPanelProps, 'actions'>) {
  const { t, money } = useSession()
  const { cart, totals, settling, busy } = sale
  // What was left out is named in both stages, objections and the tax breakdown only while
  // settling. The two main buttons have different gates: the way to payment needs one line and a
  // sale that is not busy, while recording waits for `sale.isReady`.
  return (
    <footer>
      <LeftOutNotice cart={cart} focusSearch={focusSearch} />
      {settling && <Objections sale={sale} />}
      {settling && <Breakdown sale={sale} />}
      <div className="total">
        <span>{t(totals.tax > 0 ? 'grossTotal' : 'total')}</span>
        <output>{money(totals.gross)}</output>
      </div>
      {!settling && <OrderButton sale={sale} focusSearch={focusSearch} sendOrder={sendOrder} />}
      {settling ? (
        <RecordButton sale={sale} focusSearch={focusSearch} />
      ) : (
        <Button look="primary" size="huge" full disabled={cart.lines.length === 0 || busy} onClick={() => settle(true)}>
          {t('reviewCompleteSale')}
        </Button>
      )}
    </footer>
  )
}

/** The way from a cart to a service order, or from an order back to an empty cart. */
function OrderButton({ sale, focusSearch, sendOrder }: Omit<CartPanelProps, 'actions' | 'settle'>) {
  const { t, settings } = useSession()
  const leave = () => {
    sale.leaveOrder()
    focusSearch()
  }
  // Tested before the business type, so that an order already open can be left even where the
  // settings say `retail`.
  if (sale.order)
    return (
      <Button size="large" full disabled={sale.busy} onClick={leave}>
        {t('newSale')}
      </Button>
    )
  // A retail business sends no orders, so without an open one there is nothing to offer.
  if (settings.businessType === 'retail') return null
  return (
    <Button size="large" icon="kitchen" full disabled={sale.cart.lines.length === 0 || sale.busy} onClick={sendOrder}>
      {t('sendCommande')}
    </Button>
  )
}

/** What holds the sale up, said beside its button, wherever the fields have been scrolled to. */
function Objections({ sale }: { sale: Sale }) {
  const { t } = useSession()
  const { cart, taxPreview, check } = sale
  // This one is said beside what remains to be paid: here it would come and go while the cashier types.
  const problem = check.problem === 'paymentMustMatchTotal' ? undefined : check.problem
  // `check.problem` is a text key and goes through `t`, while `cart.waitsFor` is shown as it
  // comes. Several of these can stand here together, since none shuts out another.
  return (
    <>
      <Notice message={taxPreview.error} />
      {problem && <Notice type="warning" message={t(problem)} />}
      {cart.waitsFor && <p className="muted small late">{cart.waitsFor}</p>}
      {taxPreview.loading && <p className="muted small late">Confirming product tax amounts…</p>}
    </>
  )
}

function Breakdown({ sale }: { sale: Sale }) {
  const { t, l, money } = useSession()
  const { form, totals, taxPreview, profile, currencies, lacksRate } = sale
  // Without a rate there is no total to show in the customer's currency, even if one is chosen.
  const showsCurrency = form.currency !== undefined && !lacksRate
  // Keeps an empty list out of the foot. With no tax but a foreign currency that has a rate, only
  // the customer's total is listed.
  if (totals.tax === 0 && !showsCurrency) return null
  // The tax is named by where it came from: taxes brought by the preview get the product wording,
  // otherwise the profile's name is used, and the general word if there is no profile.
  return (
    <dl>
      {totals.tax > 0 && (
        <>
          <dt>{t('netAmount')}</dt>
          <dd>{money(totals.net)}</dd>
          <dt>{taxPreview.taxes ? l('Product taxes', 'Imisoro y’ibicuruzwa') : (profile?.name ?? t('tax'))}</dt>
          <dd>{money(totals.tax)}</dd>
        </>
      )}
      {showsCurrency && (
        <>
          <dt>{t('customerTotal')}</dt>
          <dd>{customerTotal(totals.gross, form, currencies)}</dd>
        </>
      )}
    </dl>
  )
}

function RecordButton({ sale, focusSearch }: Pick<CartPanelProps, 'sale' | 'focusSearch'>) {
  const { t } = useSession()
  const record = async ({ currentTarget }: MouseEvent) => {
    // Looks through the whole cart section, not just the foot, because the fields that may refuse
    // lie in the body above. It has to come before `complete`, so that nothing is recorded while a
    // field is refused.
    if (showRefused(currentTarget.closest('.cart'))) return
    // A truthy answer means the sale went through and ends the handler. Only after a failure is
    // the focus mended below, so that the cashier can go on scanning.
    if (await sale.complete()) return
    // A disabled button loses the focus, and the next key of a scanner with it. Whoever types elsewhere by now goes on.
    if (!document.activeElement?.matches('input, select, textarea')) focusSearch()
  }
  return (
    <Button
      look="primary"
      size="huge"
      full
      disabled={!sale.isReady}
      busy={sale.busy}
      busyLabel={t('processing')}
      onClick={record}
    >
      {t(sale.order ? 'checkoutCommande' : 'completeSale')}
    </Button>
  )
}
