import { Badge, Button, EmptyState, Field, Notice, useSession } from '../../kit/index.ts'
import { type CartActions, CartLines } from './CartLines.tsx'
import { PaymentFields } from './PaymentFields.tsx'
import { SaleDetails } from './SaleDetails.tsx'
import { ratePercent } from './settlement.ts'
import type { Sale } from './useSale.ts'

interface CartPanelProps {
  readonly sale: Sale
  readonly actions: CartActions
  readonly focusSearch: () => void
}

/** The sale at hand: first what is sold, then how it is paid. The total and the next step never scroll away. */
export function CartPanel({ sale, actions, focusSearch }: CartPanelProps) {
  const { t } = useSession()
  const { cart, settling } = sale
  return (
    <section className="panel cart" aria-label={t('currentSale')}>
      {settling ? (
        <header>
          <Button look="quiet" icon="back" onClick={() => sale.settle(false)}>
            {t('backToSale')}
          </Button>
          <h2 className="end">{t('saleCheckout')}</h2>
        </header>
      ) : (
        <header>
          <h2 className="grow">{t('currentSale')}</h2>
          <Badge>
            {cart.length} {t('items')}
          </Badge>
        </header>
      )}
      <div className="cart-body">
        {cart.length === 0 && <EmptyState icon="pos" title={t('cartEmpty')} description={t('search')} />}
        {settling ? (
          <>
            <CartLines lines={cart} />
            <SettlementFields sale={sale} focusSearch={focusSearch} />
          </>
        ) : (
          <CartLines lines={cart} actions={actions} />
        )}
      </div>
      <Foot sale={sale} focusSearch={focusSearch} />
    </section>
  )
}

function SettlementFields({ sale, focusSearch }: Omit<CartPanelProps, 'actions'>) {
  const { t, l, settings } = useSession()
  const { form, change, taxes, check } = sale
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
      <SaleDetails
        form={form}
        set={change}
        totals={sale.totals}
        perProduct={taxes.taxes !== undefined}
        profiles={sale.profiles}
        profile={sale.profile}
        onProfile={sale.chooseProfile}
        currencies={sale.currencies}
        baseCurrency={sale.baseCurrency}
      />
      <PaymentFields
        form={form}
        set={change}
        methods={sale.methods}
        total={sale.totals.gross}
        check={check}
        focusSearch={focusSearch}
      />
      <Notice message={taxes.error} />
      {taxes.loading && <p className="muted small late">Confirming product tax amounts…</p>}
      {check.problem && <Notice type="warning" message={t(check.problem)} />}
    </>
  )
}

function Foot({ sale, focusSearch }: Omit<CartPanelProps, 'actions'>) {
  const { t, l, money } = useSession()
  const { cart, totals, settling, taxes, profile, busy } = sale
  const taxName = taxes.taxes
    ? l('Product taxes', 'Imisoro y’ibicuruzwa')
    : profile
      ? `${profile.name} (${ratePercent(profile.rateBps)}%)`
      : t('tax')
  return (
    <footer>
      {settling && totals.tax > 0 && (
        <dl>
          <dt>{t('netAmount')}</dt>
          <dd>{money(totals.net)}</dd>
          <dt>{taxName}</dt>
          <dd>{money(totals.tax)}</dd>
        </dl>
      )}
      <div className="total">
        <span>{t(totals.tax > 0 ? 'grossTotal' : 'total')}</span>
        <output>{money(totals.gross)}</output>
      </div>
      {settling ? (
        <Button
          look="primary"
          size="huge"
          full
          disabled={!sale.isReady}
          busy={busy}
          busyLabel={t('processing')}
          onClick={sale.complete}
        >
          {t('completeSale')}
        </Button>
      ) : (
        <Button
          look="primary"
          size="huge"
          full
          disabled={cart.length === 0 || busy}
          onClick={() => {
            sale.settle(true)
            focusSearch()
          }}
        >
          {t('reviewCompleteSale')}
        </Button>
      )}
    </footer>
  )
}
