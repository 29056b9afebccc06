/*
 * Lists individual credit sales and opens one of them in a dialog for details and payment. The
 * list holds rows for the table, while the dialog works on the sale that is read by its id when a
 * row is opened. After a payment both are read again, since both show the balance that it changed.
 */
import type { CreditSale } from '../../../../sales/credit/payments.ts'
import { formatDay } from '../../../kit/format/dates.ts'
import { debtState, debtTones } from '../../../kit/format/debts.ts'
import { Badge, Button, type Column, EmptyState, TwoLines, useApi, useOpening, useSession } from '../../../kit/index.ts'
import { DebtTable } from '../DebtTable.tsx'
import { useDebtList } from '../useDebtList.ts'
import { CreditSaleDialog } from './CreditSaleDialog.tsx'

/**
 * Without a phone number the separator is left out too, so the sale number stands alone.
 */
function SaleName({ customerName, customerPhone, saleNumber }: CreditSale) {
  const detail = (
    <>
      {customerPhone && `${customerPhone} · `}
      <span className="credit-code">{saleNumber}</span>
    </>
  )
  return <TwoLines title={customerName} detail={detail} />
}

export function CreditSalesPanel() {
  const api = useApi()
  const { t, money } = useSession()
  const list = useDebtList(api.credit.list)
  // Takes just the id from the row; the dialog needs more than a row has, such as the payments.
  const read = ({ saleId }: CreditSale) => api.credit.get(saleId)
  const { opened: sale, open, reload, close } = useOpening(read, [list.toolbar, list.scope])

  const columns: Column<CreditSale>[] = [
    // Two facts to a column, here and below: side by side they would push the state out of a small window.
    { title: `${t('customer')} / ${t('saleNumber')}`, cell: (row) => <SaleName {...row} /> },
    { title: t('total'), number: true, cell: ({ total }) => money(total) },
    { title: t('paid'), number: true, cell: ({ paid }) => money(paid) },
    {
      title: t('outstanding'),
      number: true,
      // Red while something is owed and green at 0.
      cell: ({ outstanding }) => <b className={outstanding > 0 ? 'danger' : 'good'}>{money(outstanding)}</b>,
    },
    {
      title: `${t('status')} / ${t('dueDate')}`,
      // The state serves as the key of both the badge's tone and its text, so a new state needs an
      // entry in debtTones and a translation.
      cell: (row) => (
        <TwoLines
          title={<Badge tone={debtTones[debtState(row)]}>{t(debtState(row))}</Badge>}
          detail={row.dueDate ? formatDay(row.dueDate) : '—'}
        />
      ),
    },
    {
      actions: true,
      // Opens the same row as the table's own onOpen, as a visible button beside it.
      cell: (row) => (
        <Button look="text" onClick={() => open(row)}>
          {t('view')}
        </Button>
      ),
    },
  ]

  // The two reloads run side by side, and the dialog's payment action waits for both. If one of
  // them fails, the combined promise fails as well, although the payment is already recorded.
  return (
    <>
      <DebtTable
        list={list}
        searchPlaceholder={t('searchCustomerCredit')}
        label={t('customerCredit')}
        columns={columns}
        rowKey={({ saleId }) => saleId}
        onOpen={open}
        empty={<EmptyState icon="sales" title={t('noCustomerCredit')} />}
      />
      {sale && <CreditSaleDialog sale={sale} onPaid={() => Promise.all([reload(), list.reload()])} onClose={close} />}
    </>
  )
}
