/*
 * Shows the deliveries given to it in a paged table, with their value, what is still owed and how
 * they were paid. It reads nothing itself: the parent owns the list and passes undefined as long
 * as there is none. The column of debts is hidden where the settings have debts switched off.
 */
import type { Answer } from '../../../bridge.ts'
import { formatDateTime } from '../../../kit/format/dates.ts'
import { Badge, type Column, EmptyState, PagedTable, Panel, TwoLines, useSession } from '../../../kit/index.ts'
import { DeliveryName, foreignTotal } from '../../purchases/invoice.tsx'

type Delivery = Answer<'control', 'listReceipts'>[number]

/**
 * Gives the word and the tone of the badge for each settlement status. The cell takes its pair
 * apart without a fallback, so a new status needs an entry here, or drawing the row throws.
 */
const statuses = {
  paid: ['paid', 'good'],
  part_paid: ['partPaid', 'warn'],
  credit: ['outstanding', 'danger'],
} as const

export function RecentDeliveries({ deliveries }: { readonly deliveries: readonly Delivery[] | undefined }) {
  const { t, l, lang, money, settings } = useSession()
  // The invoice total leads if it was in foreign money, with the base value beneath. The landed
  // total is added only when the acquisition cost is above zero.
  const value = (delivery: Delivery) => {
    const base = money(delivery.totalPurchaseValue)
    const invoiced = foreignTotal(delivery)
    const landed = delivery.acquisitionCost > 0 && `landed ${money(delivery.landedTotal)}`
    return (
      <>
        <TwoLines title={invoiced ?? base} detail={invoiced && base} />
        {landed && <small className="muted small">{landed}</small>}
      </>
    )
  }
  const columns: Column<Delivery>[] = [
    {
      title: t('supplier'),
      // The supplier is taken out before the rest is spread. Left in, a null supplier would
      // overwrite the fallback text.
      cell: ({ supplier, ...delivery }) => <DeliveryName supplier={supplier ?? t('noSupplier')} {...delivery} />,
    },
    { title: t('items'), number: true, cell: ({ lineCount }) => lineCount },
    { title: t('totalPurchaseValue'), number: true, cell: value },
    {
      title: t('outstanding'),
      number: true,
      hidden: !settings.debtsEnabled,
      cell: ({ outstanding, settlementStatus }) => {
        const [text, tone] = statuses[settlementStatus]
        return (
          <>
            <div>{money(outstanding)}</div>
            <Badge tone={tone}>{t(text)}</Badge>
          </>
        )
      },
    },
    {
      title: t('paymentMethod'),
      // An opened debt wins over a payment method, even if the delivery has one.
      cell: ({ creditOpened, paymentMethodLabel }) => (creditOpened ? t('supplierDebt') : (paymentMethodLabel ?? '—')),
    },
    {
      title: t('receivedBy'),
      cell: ({ receivedBy, createdAt }) => (
        <>
          {receivedBy}
          <div className="muted small whole">{formatDateTime(createdAt, lang)}</div>
        </>
      ),
    },
  ]
  return (
    <Panel
      title={t('recentDeliveries')}
      description={
        deliveries?.length
          ? l(
              'Take a surplus back under Inventory → Adjust stock (“Returned to supplier”).',
              'Ibyanditswe birenze bikurwemo mu Bubiko → Kosora stock (“Ibyasubijwe uwabizanye”).',
            )
          : undefined
      }
      flush
    >
      <PagedTable
        label={t('recentDeliveries')}
        columns={columns}
        rows={deliveries}
        empty={<EmptyState icon="supplier" title={t('noDeliveries')} />}
      />
    </Panel>
  )
}
