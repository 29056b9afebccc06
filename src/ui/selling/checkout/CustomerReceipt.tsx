/*
 * Turns one recorded sale into a receipt to be shown or printed, from the business's head down to
 * what is still due. Language and base currency are settled once at the top and handed to the
 * lines and totals as `words`, so that they agree. Amounts are taken in the customer's own
 * currency where the sale kept them, and otherwise in that of the books. Parts without a value
 * mostly vanish by themselves, since Row draws nothing for an empty child.
 */
import './receipt.css'
import { type ReactNode, useMemo } from 'react'
import { formatFxRate, formatMoney, formatQuantity } from '../../../shared/format/numbers.ts'
import { sumOf } from '../../../shared/sumOf.ts'
import { formatDateTime } from '../../kit/format/dates.ts'
import { formatBaseAmount } from '../../kit/format/numbers.ts'
import { unitLabel } from '../../kit/format/units.ts'
import { paymentMethodLabel } from '../../kit/format/words.ts'
import { useSession } from '../../kit/index.ts'
import { type Translate, translator } from '../../text/index.ts'
import {
  formatLineUnitPrice,
  formatOriginalMoney,
  netMoney,
  paymentsAtSale,
  type ReceiptHeader,
  type ReceiptLine,
  type ReceiptSale,
} from './receipt.ts'
import { ratePercent } from './settlement.ts'

interface CustomerReceiptProps {
  readonly sale: ReceiptSale
  /** The active ones, for a sale that kept no label of its own. */
  readonly paymentMethods?: readonly { readonly code: string; readonly label: string }[]
  /** Marks a reprint. */
  readonly copy?: boolean
}

/**
 * What lines and totals need to write in the receipt's language, which may differ from the one the
 * screen is in.
 */
interface Words {
  readonly t: Translate
  readonly lang: 'en' | 'rw'
  readonly base: string
  /** An amount of the business's own books. */
  readonly amount: (value: number | null | undefined) => string
}

/**
 * The receipt of one sale, from what was frozen with it: neither taxes nor rates are calculated again, and it speaks the
 * language that the business had then. To print it, hand its element to `printOnly`.
 */
export function CustomerReceipt({ sale, paymentMethods = [], copy = false }: CustomerReceiptProps) {
  const { settings } = useSession()
  // The kept header replaces the settings as a whole, not field by field: an address it lacks
  // stays blank and is not filled in from today's settings. The logo is the exception. It is set
  // first, so today's image serves unless the kept header has that key itself.
  const header: ReceiptHeader = {
    businessLogoDataUrl: settings.businessLogoDataUrl,
    ...(sale.receiptBusinessHeader ?? settings),
  }
  // Whatever is not `rw`, a missing language included, is printed in English.
  const lang = header.language === 'rw' ? 'rw' : 'en'
  // With `||` an empty currency code falls back to the settings as well, not only a missing one.
  const base = sale.customerMoney?.gross?.baseCurrency || settings.currency
  // Built anew only when language or currency changes, not on each render.
  const words = useMemo(
    (): Words => ({ t: translator(lang), lang, base, amount: (value) => formatMoney(value, base) }),
    [lang, base],
  )
  const { t, amount } = words
  const payments = paymentsAtSale(sale)
  const isCredit = sale.paymentMethod === 'credit'
  const isVoided = sale.status === 'voided'
  // A missing sale number, cashier or payment method prints a dash and keeps its row, while the
  // order number and the customer rows disappear. Phone and due date belong to credit sales, and a
  // voided one loses its due date because nothing is owed any more.
  return (
    <article className="receipt" lang={lang} aria-label={t('customerReceipt')}>
      <Header header={header} t={t} copy={copy} isVoided={isVoided} />
      <dl>
        <Row label={t('receipt')}>{sale.saleNumber || '—'}</Row>
        <Row label={t('commande')}>{sale.serviceOrderNumber}</Row>
        <Row label={t('date')}>{formatDateTime(sale.createdAt, lang)}</Row>
        <Row label={t('cashier')}>{sale.salesperson || '—'}</Row>
        <Row label={t('payment')}>{paymentMethodLabel(sale, paymentMethods, t) || '—'}</Row>
      </dl>
      {payments.length > 0 && (
        <>
          <h3>{t('salePaymentBreakdown')}</h3>
          <dl>
            {payments.map(({ method, methodLabel, reference, amount: paid }, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: they never change, and one method may have several
              <Row key={index} label={(methodLabel || method) + (reference ? ` · ${reference}` : '')}>
                {amount(paid)}
              </Row>
            ))}
          </dl>
        </>
      )}
      <dl>
        <Row label={t('customer')}>{sale.receiptCustomerName || sale.creditCustomerName}</Row>
        <Row label={t('customerPhone')}>{isCredit && sale.creditCustomerPhone}</Row>
        <Row label={t('dueDate')}>{isCredit && !isVoided && sale.creditDueDate}</Row>
      </dl>
      <h3>
        <span>{t('items')}</span> {sale.items.length}
      </h3>
      <ul>
        {sale.items.map((line, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the lines of a posted sale never change
          <Line key={index} line={line} sale={sale} words={words} />
        ))}
      </ul>
      <Totals sale={sale} words={words} />
      <footer>
        <p>{t('thankYouPurchase')}</p>
        <p>{t('thankYouReturn')}</p>
        <small>{t('poweredBy')}</small>
      </footer>
    </article>
  )
}

interface HeaderProps {
  readonly header: ReceiptHeader
  readonly t: Translate
  readonly copy: boolean
  readonly isVoided: boolean
}

function Header({ header, t, copy, isVoided }: HeaderProps) {
  // Blank contacts are dropped after trimming, so a phone of two spaces leaves no empty paragraph.
  const contacts = [header.address, header.contactPhone, header.contactEmail]
    .map((line) => line?.trim())
    .filter(Boolean)
  return (
    <header>
      {header.receiptLogoEnabled && header.businessLogoDataUrl && <img src={header.businessLogoDataUrl} alt="" />}
      <strong>{header.shopName}</strong>
      {contacts.map((line) => (
        <p key={line}>{line}</p>
      ))}
      {header.tin && <p>TIN: {header.tin}</p>}
      <h2>{t('customerReceipt')}</h2>
      {copy && <b>{t('receiptCopy')}</b>}
      {isVoided && <strong>{t('voided')}</strong>}
    </header>
  )
}

/** A label with its value; without a value there is no row. */
function Row({ label, strong, children }: { label: string; strong?: boolean; children: ReactNode }) {
  // Drops the row for any falsy child: undefined, an empty text, the `false` of a condition such
  // as `isCredit && …`, and also a bare 0. Pass amounts as formatted text, or a zero would lose
  // its row.
  if (!children) return null
  return (
    <div className={strong ? 'strong' : undefined}>
      <dt>{label}</dt>
      <dd>{children}</dd>
    </div>
  )
}

function Line({ line, sale, words }: { line: ReceiptLine; sale: ReceiptSale; words: Words }) {
  const { lang, amount } = words
  const frozen = line.taxPolicySnapshot
  // Prefers the price in the customer's currency and falls back to the one in the books.
  const unitPrice = formatLineUnitPrice(line, sale) ?? amount(line.unitPrice)
  // The line total tries the customer's gross, then the gross with tax, then the plain line total.
  // As `??` passes over only null and undefined, a total of 0 is kept. The tax in the small print
  // is in the books' currency, even beside a foreign line total.
  return (
    <li>
      <b>{line.productName}</b>
      <b>{formatOriginalMoney(line.customerMoney?.gross) ?? amount(line.taxGrossTotal ?? line.lineTotal)}</b>
      <span>
        {formatQuantity(line.quantity)} {unitLabel(line.unit, line.quantity, lang)} × {unitPrice}
      </span>
      {frozen && (
        <small>
          {frozen.policy.name || frozen.policy.treatment} · {frozen.policy.treatment?.replaceAll('_', ' ')} ·{' '}
          {frozen.tax.components.length} {lang === 'rw' ? 'ibigize umusoro' : 'tax components'} ·{' '}
          {amount(line.taxAmount)} tax
        </small>
      )}
    </li>
  )
}

function Totals({ sale, words }: { sale: ReceiptSale; words: Words }) {
  const { t, base, amount } = words
  // A sale without `customerMoney` leaves all three undefined, and each row below then takes its
  // amount from the books.
  const { tax, gross, outstanding } = sale.customerMoney ?? {}
  const { taxAmount, taxRateBps } = sale
  const payments = paymentsAtSale(sale)
  const taxName = sale.taxName?.trim()
  // A named tax counts even at zero: with a name and an amount of 0 the net and tax rows still
  // appear, and the total is called gross. Without a name the amount has to be above 0.
  const isTaxed = Boolean(taxName) || (taxAmount ?? 0) > 0
  // Negative payments count as nothing instead of lowering the sum: 500, -200 and 300 give 800.
  const paid = sumOf(payments, (payment) => Math.max(0, payment.amount))
  // Set only if the customer's currency differs from the books', since an equivalent and a rate of
  // the same currency would say nothing.
  const foreign = gross && gross.originalCurrency !== gross.baseCurrency ? gross : undefined
  // The amount paid now is in the base currency and rounded to a whole number, so 1999.6 reads as
  // 2000. The amount due prefers the customer's currency, then the sale's `outstanding`, then its
  // full total. An outstanding 0 is shown as 0 and does not fall through to the total.
  return (
    <dl className="receipt-totals">
      {isTaxed && (
        <>
          <Row label={t('netAmount')}>
            {formatOriginalMoney(netMoney(sale.customerMoney ?? {})) ?? amount(sale.taxNetTotal)}
          </Row>
          <Row label={(taxName || t('tax')) + (taxRateBps ? ` (${ratePercent(taxRateBps)}%)` : '')}>
            {formatOriginalMoney(tax) ?? amount(taxAmount)}
          </Row>
        </>
      )}
      <Row strong label={t(isTaxed ? 'grossTotal' : 'total')}>
        {formatOriginalMoney(gross) ?? amount(sale.total)}
      </Row>
      {foreign && (
        <>
          <Row label={t('baseEquivalent')}>{formatBaseAmount(foreign)}</Row>
          <Row label={t('historicalFx')}>
            1 {foreign.originalCurrency} = {formatFxRate(foreign.exchangeRateScaled)} {foreign.baseCurrency}
          </Row>
        </>
      )}
      {payments.length > 0 && (
        <Row label={t('amountPaidNow')}>
          {base} {formatQuantity(Math.round(paid))}
        </Row>
      )}
      {sale.paymentMethod === 'credit' && sale.status !== 'voided' && (
        <div className="receipt-due">
          <dt>{t('amountDue')}</dt>
          <dd>{formatOriginalMoney(outstanding) ?? amount(sale.outstanding ?? sale.total)}</dd>
        </div>
      )}
    </dl>
  )
}
