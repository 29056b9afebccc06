/*
 * Lists the debts to suppliers and opens one of them in a dialog where it can be paid. The list
 * holds rows for the table only: opening a row reads the full payable by its receipt id and
 * refreshes the purchase choices, and the dialog works on these. After a payment the dialog gets
 * the new payable directly, while the list is read again so that its figures follow.
 */
import type { Answer } from '../../../bridge.ts'
import { formatDay } from '../../../kit/format/dates.ts'
import {
  Badge,
  Button,
  type Column,
  EmptyState,
  Panel,
  TwoLines,
  useApi,
  useOpening,
  useSession,
} from '../../../kit/index.ts'
import { DeliveryName, foreignTotal } from '../../purchases/invoice.tsx'
import { usePurchaseChoices } from '../../purchases/usePurchaseChoices.ts'
import { DebtTable } from '../DebtTable.tsx'
import { useDebtList } from '../useDebtList.ts'
import { PayableDialog } from './PayableDialog.tsx'

type Row = Answer<'payables', 'list'>['rows'][number]

/** What the business owes its suppliers, delivery by delivery. */
export function SupplierPayablesTab() {
  const api = useApi()
  const { t, money } = useSession()
  const list = useDebtList(api.payables.list)
  const { choices, reload: reloadChoices } = usePurchaseChoices()
  // Both reads run side by side, and only the payable is handed on, as the choices come back
  // through their own hook. If either read fails, the whole opening fails.
  const read = async ({ receiptId }: Row) => (await Promise.all([api.payables.get(receiptId), reloadChoices()]))[0]
  const { opened: payable, open, show, close } = useOpening(read, [list.toolbar, list.scope])

  const columns: Column<Row>[] = [
    { title: t('supplier'), cell: (row) => <DeliveryName {...row} /> },
    {
      title: t('originalPayable'),
      number: true,
      // With an invoice in foreign money its total leads and the base value stands beneath.
      // Otherwise the base value is alone.
      cell: (row) => {
        const invoiced = foreignTotal(row)
        const total = money(row.totalPurchaseValue)
        return invoiced ? <TwoLines title={invoiced} detail={total} /> : total
      },
    },
    { title: t('supplierPaid'), number: true, cell: ({ paid }) => money(paid) },
    {
      title: t('outstanding'),
      number: true,
      cell: ({ outstanding }) => (
        <b className={outstanding > 0 ? 'danger strong' : 'good strong'}>{money(outstanding)}</b>
      ),
    },
    {
      title: `${t('status')} / ${t('dueDate')}`,
      cell: (row) => (
        <TwoLines title={<PayableStatus {...row} />} detail={row.dueDate ? formatDay(row.dueDate) : '—'} />
      ),
    },
    {
      actions: true,
      cell: (row) => (
        <Button look="text" onClick={() => open(row)}>
          {t('view')}
        </Button>
      ),
    },
  ]
  return (
    <>
      <Panel eyebrow={t('accountsPayable')} title={t('supplierPayables')} description={t('supplierPayablesHelp')} fill>
        <DebtTable
          list={list}
          searchPlaceholder={t('searchSupplierDebt')}
          label={t('supplierPayables')}
          columns={columns}
          rowKey={({ receiptId }) => receiptId}
          onOpen={open}
          empty={<EmptyState icon="supplier" title={t('noSupplierDebt')} />}
        />
      </Panel>
      {payable && (
        <PayableDialog
          payable={payable}
          choices={choices}
          onClose={close}
          onPaid={(after) => {
            // The open dialog goes on with the payable as it stands after the payment. The promise
            // of the reload is returned, so the caller can wait for the list.
            show(after)
            return list.reload()
          }}
        />
      )}
    </>
  )
}

function PayableStatus({ settlementStatus, overdue }: Row) {
  const { t } = useSession()
  if (settlementStatus === 'paid') return <Badge tone="good">{t('paid')}</Badge>
  // Part payment comes before lateness in the wording, and the tone tells the rest: a late debt
  // with a part paid reads as part paid, but in the danger tone.
  const text = settlementStatus === 'part_paid' ? 'partPaid' : overdue ? 'overdue' : 'outstanding'
  return <Badge tone={overdue ? 'danger' : 'warn'}>{t(text)}</Badge>
}
