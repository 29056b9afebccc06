/*
 * Lists the payments made on one payable, with a cell function that shows a payment in the
 * currency it was made in and, where that is foreign, what it meant in base money.
 */
import { formatDateTime } from '../../../kit/format/dates.ts'
import { formatMinorAmount } from '../../../kit/format/numbers.ts'
import { type Column, DataTable, TwoLines, useSession } from '../../../kit/index.ts'
import type { Payable } from './payment.ts'

type Payment = Payable['payments'][number]

export function PaymentHistory({ payments }: { readonly payments: readonly Payment[] }) {
  const { t, lang, money } = useSession()
  // A payment with no original currency shows its base amount alone. Otherwise the title is the
  // sum in the currency of payment, and the second line sets the actual base cost beside the
  // amount taken off the debt, since the two are kept apart.
  const paid = (payment: Payment) => {
    const { originalCurrency, originalAmountMinor, originalPrecision, amount } = payment
    if (!originalCurrency) return money(amount)
    // A payment may name its currency though it is the base one. The detail is then false, and the
    // title stands alone.
    const isForeign = originalCurrency !== payment.paymentBaseCurrency
    return (
      <TwoLines
        title={formatMinorAmount(originalAmountMinor ?? 0, originalPrecision ?? 0, originalCurrency)}
        detail={isForeign && `${money(payment.actualBaseAmountMinor)} actual · payable −${money(amount)}`}
      />
    )
  }
  const columns: Column<Payment>[] = [
    { title: t('date'), cell: ({ createdAt }) => formatDateTime(createdAt, lang) },
    { title: t('amount'), number: true, cell: paid },
    { title: t('paymentMethod'), cell: ({ paymentMethodLabel }) => paymentMethodLabel },
    {
      title: t('reference'),
      cell: ({ reference, note }) => (
        <>
          {reference ?? '—'}
          {/* What the delivery itself writes there is English, and no person’s note. */}
          <div className="note">{note !== 'Initial payment at receipt' && note}</div>
        </>
      ),
    },
    { title: t('recordedBy'), cell: ({ paidBy }) => paidBy },
  ]
  return (
    <section>
      <h3>{t('paymentHistory')}</h3>
      <DataTable
        label={t('paymentHistory')}
        columns={columns}
        rows={payments}
        rowKey={({ id }) => id}
        empty={<p className="muted">{t('noSupplierPayments')}</p>}
      />
    </section>
  )
}
